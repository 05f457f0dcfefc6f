/*
 * Wraps a real transform and passes calls on to it, changing answers where the script says so. The
 * two install methods register factories that make the wrapper together with the transform behind
 * it. ProcessInput and ProcessOutput share mGivesKept and mKept, through which pictures can come
 * out one sample late.
 */
#include "ScriptedDecoder.h"

#include <MediaFoundation/Transforms.h>

#include <utility>

using namespace MediaFoundation;

namespace {

// Looks at the first buffer only, and gives 0 if the sample has none. The member pointer chooses
// between the buffer's capacity and its filled length.
uint32_t LengthOf(IMFSample& sample, HRESULT (IMFMediaBuffer::*length)(uint32_t*)) {
    COM::Ref<IMFMediaBuffer> buffer;
    uint32_t bytes = 0;
    if (SUCCEEDED(sample.GetBufferByIndex(0, buffer.Receive())))
        (buffer.Get()->*length)(&bytes);
    return bytes;
}

COM::Ref<IMFTransform> MakeOwn(const GUID& classId) {
    void* transform = nullptr;
    CoCreateInstance(classId, nullptr, CLSCTX_INPROC_SERVER, IMFTransform::kId, &transform);
    // Adopt takes over the reference that CoCreateInstance gave. If that failed, the pointer is
    // still null and so is the result.
    return COM::Ref<IMFTransform>::Adopt(static_cast<IMFTransform*>(transform));
}

} // namespace

void ScriptedDecoder::Install(const DecoderScript& script) {
    // The order decides which decoder is found first: all are removed, the scripted one goes in,
    // and the system's follow. The factory needs kH264Decoder, which is there again by the time a
    // program makes the transform.
    RemoveTransforms();
    constexpr GUID kClass = COM::ParseGuid("5C41970D-0000-4000-8000-000000000001");
    InstallTransform({kClass, MFT_CATEGORY_VIDEO_DECODER, {MFVideoFormat_H264}, [script] {
                          return COM::Make<ScriptedDecoder>(script, MakeOwn(kH264Decoder));
                      }});
    InstallTransforms();
}

void ScriptedDecoder::InstallAsProcessor(const DecoderScript& script) {
    InstallTransform({.classId = CLSID_VideoProcessorMFT, .make = [script] {
                          // Has to come before MakeOwn, which asks for the same class and would
                          // otherwise end up in this factory again.
                          InstallTransforms(); // takes this one's place
                          return COM::Make<ScriptedDecoder>(script,
                                                            MakeOwn(CLSID_VideoProcessorMFT));
                      }});
}

HRESULT ScriptedDecoder::GetOutputAvailableType(uint32_t stream, uint32_t index,
                                                IMFMediaType** type) {
    if (!mScript.firstOffer)
        return mDecoder->GetOutputAvailableType(stream, index, type);
    // The offers move up by one: index 1 gives the decoder's type 0, index 2 its type 1. Index 0
    // takes type 0 as well, but with the subtype replaced, so size and other attributes stay
    // plausible.
    const HRESULT result =
        mDecoder->GetOutputAvailableType(stream, index == 0 ? 0 : index - 1, type);
    return SUCCEEDED(result) && index == 0 ? (*type)->SetGUID(MF_MT_SUBTYPE, *mScript.firstOffer)
                                           : result;
}

// It would take the packed type, too.
HRESULT ScriptedDecoder::SetOutputType(uint32_t stream, IMFMediaType* type, uint32_t flags) {
    GUID subtype{};
    type->GetGUID(MF_MT_SUBTYPE, &subtype);
    // The scripted subtype is accepted without telling the decoder, which keeps the type it had.
    // Without a firstOffer the comparison is false for every subtype, and all types go to the
    // decoder.
    return subtype == mScript.firstOffer ? S_OK : mDecoder->SetOutputType(stream, type, flags);
}

HRESULT ScriptedDecoder::ProcessInput(uint32_t stream, IMFSample* sample, uint32_t flags) {
    (void)Calls::Enter("Scripted.Input");
    // A buffer of 4096 bytes around a sample of 900 counts; one that is filled to its end doesn't.
    if (LengthOf(*sample, &IMFMediaBuffer::GetMaxLength) >
        LengthOf(*sample, &IMFMediaBuffer::GetCurrentLength))
        (void)Calls::Enter("Scripted.InputBytes");
    mGivesKept = true;
    return mDecoder->ProcessInput(stream, sample, flags);
}

HRESULT ScriptedDecoder::ProcessOutput(uint32_t flags, uint32_t count, OutputBuffer* outputs,
                                       uint32_t* status) {
    (void)Calls::Enter("Scripted.Output");
    if (mScript.changesForEver)
        return MF_E_TRANSFORM_STREAM_CHANGE;
    if (!mScript.keepsAPicture)
        return mDecoder->ProcessOutput(flags, count, outputs, status);
    // Each input allows one pass to the decoder. A second call before the next input ends here.
    if (!std::exchange(mGivesKept, false))
        return MF_E_TRANSFORM_NEED_MORE_INPUT;
    OutputBuffer latest;
    const HRESULT result = mDecoder->ProcessOutput(flags, count, &latest, status);
    // The new picture is kept and the one before it goes out. After the first picture nothing was
    // kept yet, so the caller is asked for more input; the second input then brings out the first
    // picture.
    outputs->sample = std::exchange(mKept, COM::Ref<IMFSample>::Adopt(latest.sample)).Detach();
    return FAILED(result) ? result : outputs->sample ? S_OK : MF_E_TRANSFORM_NEED_MORE_INPUT;
}
