/*
 * Scales decoded pictures or changes their subtype with the platform's video processor.
 * InitializeConverter creates it and sets its types; ConfigureConverter sets them again when the
 * wanted size or the decoder's output changes. The input type is read from the decoder, so the
 * decoder's output type has to be set before. ConvertSample then feeds one picture and fetches its
 * result, with the device manager that the decoder uses too.
 */
#include "MicrosoftMF/CheckResult.h"
#include "MicrosoftMF/DecoderMFT.h"
#include "MicrosoftMF/FetchSample.h"

#include <cstdio>

namespace Wendrix::MFT {

namespace {

// E_FAIL is traced as 0x80004005 here, where CheckResult gives -2147467259.
void TraceHexadecimal(int level, const char* text, HRESULT result) {
    char line[96];
    std::snprintf(line, sizeof(line), "%s, hr = 0x%08x", text, uint32_t(result));
    Framework::TraceIn(kTransformTrace, level, line);
}

// What else a type says of its pictures' layout is that of the former size or subtype.
HRESULT SetPicture(IMFMediaType& type, uint32_t width, uint32_t height, const GUID& subtype) {
    // A size with a 0 in it, or GUID_NULL, leaves what the type already says.
    HRESULT result = S_OK;
    if (width != 0 && height != 0)
        result = type.SetUINT64(MF_MT_FRAME_SIZE, PackFrameSize(width, height));
    if (SUCCEEDED(result) && subtype != GUID_NULL)
        result = type.SetGUID(MF_MT_SUBTYPE, subtype);
    // A stride of 1920 bytes for NV12 would be wrong for P010, which takes 3840 at the same width.
    // Deleting a key that isn't there succeeds.
    for (const GUID& key :
         {MediaFoundation::kAperture, MediaFoundation::kStride, MediaFoundation::kSampleSize})
        if (SUCCEEDED(result))
            result = type.DeleteItem(key);
    return result;
}

// Empty when the transform offers none.
COM::Ref<IMFMediaType> FindOutputType(IMFTransform& transform, const GUID& subtype) {
    COM::Ref<IMFMediaType> type;
    GUID offered{};
    // The transform lists its types by index and fails past the last one, which ends the loop.
    // Without a match the first offer is taken, although its subtype is another.
    for (uint32_t i = 0; SUCCEEDED(transform.GetOutputAvailableType(0, i, type.Receive())); ++i)
        if (SUCCEEDED(type->GetGUID(MF_MT_SUBTYPE, &offered)) && offered == subtype)
            return type;
    CheckResult(transform.GetOutputAvailableType(0, 0, type.Receive()));
    return type;
}

} // namespace

bool DecoderMFT::InitializeConverter(uint32_t width, uint32_t height, const GUID& subtype) {
    return CreateConverter() && ConfigureConverter(width, height, subtype);
}

bool DecoderMFT::CreateConverter() {
    void* converter = nullptr;
    COM::Ref<IMFAttributes> attributes;
    if (!CheckResult(CoCreateInstance(CLSID_VideoProcessorMFT, nullptr, CLSCTX_INPROC_SERVER,
                                      IMFTransform::kId, &converter)))
        return false;
    mConverter = COM::Ref<IMFTransform>::Adopt(static_cast<IMFTransform*>(converter));
    // Without frame rate conversion the converter neither drops nor repeats pictures by their
    // times, which are mere sample numbers here.
    return CheckResult(mConverter->GetAttributes(attributes.Receive())) &&
           CheckResult(attributes->SetUINT32(MF_XVP_DISABLE_FRC, 1)) &&
           CheckResult(mConverter->ProcessMessage(
               MFT_MESSAGE_SET_D3D_MANAGER,
               reinterpret_cast<uintptr_t>(mMFContext->GetDeviceManager())));
}

bool DecoderMFT::ConfigureConverter(uint32_t width, uint32_t height, const GUID& subtype) {
    if (!mConverter || !mTransform) {
        WENDRIX_TRACE(6, kTransformTrace, "Video converter or MFT is not initialized");
        return false;
    }
    const GUID wanted = subtype; // may be the member that changes here
    const bool isSet = CheckResult(SetConverterTypes(width, height, wanted));
    // A failure leaves 0 x 0, which no request matches, so DecodeSample configures again for the
    // next sample. The subtype stays known for FollowStreamChange.
    mConverterOutputWidth = isSet ? width : 0;
    mConverterOutputHeight = isSet ? height : 0;
    mConverterOutputSubtype = wanted;
    return isSet;
}

HRESULT DecoderMFT::SetConverterTypes(uint32_t width, uint32_t height, const GUID& subtype) {
    COM::Ref<IMFMediaType> decoded, wanted;
    HRESULT result = mConverter->ProcessMessage(MFT_MESSAGE_NOTIFY_END_OF_STREAM, 0);
    if (SUCCEEDED(result))
        result = mTransform->GetOutputCurrentType(0, decoded.Receive());
    // Removed before the copy below, so that neither type carries it.
    if (SUCCEEDED(result))
        result = decoded->DeleteItem(MF_MT_PIXEL_ASPECT_RATIO);
    if (SUCCEEDED(result))
        result = mConverter->SetInputType(0, decoded.Get(), 0);
    if (SUCCEEDED(result))
        result = MFCreateMediaType(wanted.Receive());
    // The wanted type starts as a copy, so that it differs from the decoded one just in size,
    // subtype and layout.
    if (SUCCEEDED(result))
        result = decoded->CopyAllItems(wanted.Get());
    if (SUCCEEDED(result))
        result = SetPicture(*wanted, width, height, subtype);
    return SUCCEEDED(result) ? mConverter->SetOutputType(0, wanted.Get(), 0) : result;
}

// The converter has announced that its output changes.
bool DecoderMFT::ReconfigureConverterOutput(const GUID& subtype) {
    const COM::Ref<IMFMediaType> type = FindOutputType(*mConverter, subtype);
    return type &&
           CheckResult(
               SetPicture(*type, mConverterOutputWidth, mConverterOutputHeight, GUID_NULL)) &&
           CheckResult(mConverter->SetOutputType(0, type.Get(), 0));
}

bool DecoderMFT::NeedsConverter() const {
    // Compares what is asked for now with what the session was set up for. In a session of 1920 x
    // 1080, pictures of that size and subtype pass straight through, while a request for 960 x 540
    // goes to the converter.
    return mConverterOutputWidth != mParameters.outputWidth ||
           mConverterOutputHeight != mParameters.outputHeight ||
           mConverterOutputSubtype != mParameters.outputSubtype;
}

HRESULT DecoderMFT::FeedConverter(IMFSample& sample) {
    const HRESULT result = mConverter->ProcessInput(0, &sample, 0);
    if (result != MF_E_NOTACCEPTING)
        return result;
    COM::Ref<IMFSample> earlier; // that a failure has left inside
    // Taking that picture out makes room for the new one. The result is ignored, as the second
    // attempt tells whether it helped.
    FetchSample(*mConverter, earlier);
    return mConverter->ProcessInput(0, &sample, 0);
}

TransformStatus DecoderMFT::ConvertSample(const COM::Ref<IMFSample>& input,
                                          COM::Ref<IMFSample>& output) {
    MediaFoundation::OutputStreamInfo info;
    // FetchSample hands in no sample of its own, so the converter has to provide one.
    if (!mConverter || !input || FAILED(mConverter->GetOutputStreamInfo(0, &info)) ||
        !(info.flags & MFT_OUTPUT_STREAM_PROVIDES_SAMPLES))
        return kTransformUnavailable;
    if (const HRESULT result = FeedConverter(*input); FAILED(result)) {
        TraceHexadecimal(6, "Video processor ProcessInput failed", result);
        return kTransformUnavailable;
    }

    HRESULT result = FetchPicture(*mConverter, output);
    // A change is followed once. Behind it a failure, even a request for more input, ends as
    // kTransformUnavailable; just the first fetch can lead to kTransformNeedMoreInput.
    if (result == MF_E_TRANSFORM_STREAM_CHANGE) {
        if (!ReconfigureConverterOutput(mConverterOutputSubtype)) {
            WENDRIX_TRACE(6, kTransformTrace,
                          "Failed to reconfigure video processor after stream change");
            return kTransformUnavailable;
        }
        result = FetchPicture(*mConverter, output);
        if (FAILED(result)) {
            TraceHexadecimal(6, "Video processor output failed", result);
            return kTransformUnavailable;
        }
    }
    if (result == MF_E_TRANSFORM_NEED_MORE_INPUT) {
        WENDRIX_TRACE(10, kTransformTrace, "Video processor needs more input");
        return kTransformNeedMoreInput;
    }
    if (FAILED(result) || !output) {
        TraceHexadecimal(10, "Video processor output failed", result);
        return kTransformFailed;
    }
    WENDRIX_TRACE(10, kTransformTrace, "Video processor output succeeded");
    return kTransformOk;
}

} // namespace Wendrix::MFT
