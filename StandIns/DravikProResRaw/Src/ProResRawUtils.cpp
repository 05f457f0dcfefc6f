/*
 * Gives the host its hold on a Media Foundation transform: making samples, turning exposure into
 * the debayer's override, and feeding input. Init only stores the class, subtypes and sizes;
 * InitializeSession creates the transform, sets its types from those fields and reads the output
 * size it asks for. Code that changes the fields later must run SetMediaTypes and then
 * GetBufferRequirements, or mOutputBufferSize stays that of the earlier types. Failures are told
 * by false or by an empty sample.
 */
#include "Dravik/ProResRawUtils.h"

#include <MediaFoundation/LockedBuffer.h>
#include <MediaFoundation/Platform.h>
#include <MediaFoundation/ProResRaw.h>

#include <algorithm>
#include <bit>
#include <cmath>

namespace Dravik::ProResRawUtils {

using namespace MediaFoundation;

namespace {

// Each step runs only if those before it succeeded, so the first failure is the one returned.
HRESULT MakeVideoType(const GUID& subtype, uint32_t width, uint32_t height,
                      COM::Ref<IMFMediaType>& type) {
    HRESULT result = MFCreateMediaType(type.Receive());
    if (SUCCEEDED(result))
        result = type->SetGUID(MF_MT_MAJOR_TYPE, MFMediaType_Video);
    if (SUCCEEDED(result))
        result = type->SetGUID(MF_MT_SUBTYPE, subtype);
    // The width goes into the upper 32 bits and the height into the lower: 64 by 48 gives
    // 0x4000000030. The width is widened first, as a 32-bit value cannot be shifted by 32.
    if (SUCCEEDED(result))
        result = type->SetUINT64(MF_MT_FRAME_SIZE, uint64_t(width) << 32 | height);
    return result;
}

} // namespace

void CreateIMFSampleWithMediaBuffer(uint32_t size, COM::Ref<IMFSample>& sample) {
    // The sample is built aside and handed over only when complete, so a failure leaves the
    // caller's reference empty, not holding an old sample or one without a buffer.
    sample = {};
    COM::Ref<IMFSample> made;
    COM::Ref<IMFMediaBuffer> buffer;
    if (SUCCEEDED(MFCreateSample(made.Receive())) &&
        SUCCEEDED(MFCreateMemoryBuffer(size, buffer.Receive())) &&
        SUCCEEDED(made->AddBuffer(buffer.Get())))
        sample = std::move(made);
}

void GenerateOverrideSettings(const ProResRawShared::ProResRawSourceSettingsData& settings,
                              const FrameMetadata& metadata,
                              ProcessingOverride& processingOverride) {
    // bit_cast compiles only for equal sizes, so the structures must stay at 60 and 48 bytes.
    const auto frame = std::bit_cast<ProResRaw::FrameMetadata>(metadata);
    ProResRaw::ProcessingOverride wanted{};
    if (frame.version == ProResRaw::kMetadataVersion) {
        wanted = frame.asShot;
        for (float& gain : wanted.gains)
            gain *= std::exp2(settings.exposure);
    }
    processingOverride = std::bit_cast<ProcessingOverride>(wanted);
}

void MFTransform::Init(const GUID& classId, const GUID& inputSubtype, const GUID& outputSubtype,
                       uint32_t inputWidth, uint32_t inputHeight, uint32_t outputWidth,
                       uint32_t outputHeight) {
    mClassId = classId;
    mInputSubtype = inputSubtype;
    mOutputSubtype = outputSubtype;
    mMFTInputWidth = inputWidth;
    mMFTInputHeight = inputHeight;
    mMFTOutputWidth = outputWidth;
    mMFTOutputHeight = outputHeight;
}

bool MFTransform::InitializeSession() {
    void* transform = nullptr;
    if (FAILED(CoCreateInstance(mClassId, nullptr, CLSCTX_INPROC_SERVER, IMFTransform::kId,
                                &transform)))
        return false;
    // CoCreateInstance hands over a reference of its own, which Adopt takes without adding
    // another.
    mTransform = COM::Ref<IMFTransform>::Adopt(static_cast<IMFTransform*>(transform));
    return SetMediaTypes() && GetBufferRequirements();
}

bool MFTransform::SendStartMessage() {
    return mTransform &&
           SUCCEEDED(mTransform->ProcessMessage(MFT_MESSAGE_NOTIFY_BEGIN_STREAMING, 0)) &&
           SUCCEEDED(mTransform->ProcessMessage(MFT_MESSAGE_NOTIFY_START_OF_STREAM, 0));
}

bool MFTransform::SendInput(const void* data, uint32_t byteCount) {
    COM::Ref<IMFSample> sample;
    CreateIMFSampleWithMediaBuffer(byteCount, sample);
    COM::Ref<IMFMediaBuffer> buffer;
    if (!mTransform || !sample || FAILED(sample->GetBufferByIndex(0, buffer.Receive())))
        return false;
    {
        const LockedBuffer locked(buffer);
        if (FAILED(locked.Result()))
            return false;
        std::copy_n(static_cast<const uint8_t*>(data), byteCount, locked.Room().data());
    }
    // A new buffer has a current length of zero, whatever its capacity; without this the transform
    // would find no data.
    return SUCCEEDED(buffer->SetCurrentLength(byteCount)) &&
           SUCCEEDED(mTransform->ProcessInput(0, sample.Get(), 0));
}

bool MFTransform::SetMediaTypes() {
    COM::Ref<IMFMediaType> input, output;
    // Both types are made before either is set, so failing to make one leaves the transform as it
    // was. Input goes first, since what a decoder can put out depends on it.
    return mTransform &&
           SUCCEEDED(MakeVideoType(mInputSubtype, mMFTInputWidth, mMFTInputHeight, input)) &&
           SUCCEEDED(MakeVideoType(mOutputSubtype, mMFTOutputWidth, mMFTOutputHeight, output)) &&
           SUCCEEDED(mTransform->SetInputType(0, input.Get(), 0)) &&
           SUCCEEDED(mTransform->SetOutputType(0, output.Get(), 0));
}

bool MFTransform::GetBufferRequirements() {
    OutputStreamInfo info;
    if (!mTransform || FAILED(mTransform->GetOutputStreamInfo(0, &info)))
        return false;
    mOutputBufferSize = info.cbSize;
    return true;
}

} // namespace Dravik::ProResRawUtils
