#include "MicrosoftMF/MFTransform.h"

#include "MicrosoftMF/CheckResult.h"

#include <MediaFoundation/Platform.h>

namespace Wendrix::MFT {

bool MFTransform::InitializeSession() {
    const char* failure = !ActivateDecoder()  ? "Error : Failed to create MFT"
                          : !GetStreamCount() ? "Error : Invalid stream count for decoder"
                          : !SetMediaTypes()  ? "Error : Failed to set media types"
                          : !GetStreamInfo()  ? "Error : Failed to get buffer requirements"
                                              : nullptr;
    if (failure)
        WENDRIX_TRACE(6, kTransformTrace, failure);
    return !failure;
}

bool MFTransform::StartStreaming() {
    if (FAILED(mTransform->ProcessMessage(MFT_MESSAGE_NOTIFY_START_OF_STREAM, 0))) {
        WENDRIX_TRACE(6, kTransformTrace,
                      "Error : ProcessMessage: MFT_MESSAGE_NOTIFY_START_OF_STREAM  failed.");
        return false;
    }
    if (FAILED(mTransform->ProcessMessage(MFT_MESSAGE_NOTIFY_BEGIN_STREAMING, 0))) {
        WENDRIX_TRACE(6, kTransformTrace,
                      "Error : ProcessMessage: MFT_MESSAGE_NOTIFY_BEGIN_STREAMING  failed.");
        return false;
    }
    return true;
}

void MFTransform::InvalidateSession() {
    WENDRIX_TRACE(10, kTransformTrace, "MFT invalidating session");
    if (!mTransform) {
        WENDRIX_TRACE(6, kTransformTrace, "Error : Invalid MFTransform");
        return;
    }
    CheckResult(mTransform->ProcessMessage(MFT_MESSAGE_NOTIFY_END_OF_STREAM, 0));
    CheckResult(mTransform->ProcessMessage(MFT_MESSAGE_NOTIFY_RELEASE_RESOURCES, 0));
}

HRESULT MFTransform::DescribeInput(COM::Ref<IMFMediaType>& type) const {
    HRESULT result = MFCreateMediaType(type.Receive());
    if (SUCCEEDED(result))
        result = type->SetGUID(MF_MT_MAJOR_TYPE, MFMediaType_Video);
    if (SUCCEEDED(result))
        result = type->SetGUID(MF_MT_SUBTYPE, mParameters.inputSubtype);
    if (SUCCEEDED(result))
        result =
            type->SetUINT64(MF_MT_FRAME_SIZE, PackFrameSize(mParameters.width, mParameters.height));
    return result;
}

bool MFTransform::SetInputType() {
    COM::Ref<IMFMediaType> type;
    return CheckResult(DescribeInput(type)) &&
           CheckResult(mTransform->SetInputType(0, type.Get(), 0));
}

bool MFTransform::SetOutputType() {
    COM::Ref<IMFMediaType> type;
    for (uint32_t i = 0; SUCCEEDED(mTransform->GetOutputAvailableType(0, i, type.Receive())); ++i) {
        GUID subtype{};
        uint64_t size = PackFrameSize(mParameters.outputWidth, mParameters.outputHeight);
        if (FAILED(type->GetGUID(MF_MT_SUBTYPE, &subtype)) ||
            (subtype != MFVideoFormat_NV12 && subtype != MFVideoFormat_P010) ||
            (UsesOutputTypeFrameSize() && FAILED(type->GetUINT64(MF_MT_FRAME_SIZE, &size))))
            continue;
        const uint32_t range =
            mParameters.isFullRange ? MFNominalRange_0_255 : MFNominalRange_16_235;
        if (!CheckResult(type->SetUINT32(MF_MT_VIDEO_NOMINAL_RANGE, range)))
            return false;
        if (FAILED(type->SetUINT64(MF_MT_FRAME_SIZE, size)) ||
            FAILED(mTransform->SetOutputType(0, type.Get(), 0)))
            continue;
        mParameters.outputSubtype = subtype;
        mParameters.outputWidth = uint32_t(size >> 32);
        mParameters.outputHeight = uint32_t(size);
        return true;
    }
    WENDRIX_TRACE(6, kTransformTrace, "Error : Failed to set decoder's output type.");
    return false;
}

bool MFTransform::SetMediaTypes() {
    return SetInputType() && SetOutputType();
}

bool MFTransform::GetStreamCount() {
    uint32_t inputs = 0, outputs = 0;
    if (FAILED(mTransform->GetStreamCount(&inputs, &outputs))) {
        WENDRIX_TRACE(6, kTransformTrace, "Failed to get stream count");
        return false;
    }
    return inputs == 1 && outputs == 1;
}

bool MFTransform::GetStreamInfo() {
    MediaFoundation::InputStreamInfo input;
    if (FAILED(mTransform->GetInputStreamInfo(0, &input))) {
        WENDRIX_TRACE(6, kTransformTrace, "Error : Failed to get input stream info.");
        return false;
    }
    WENDRIX_TRACE(10, kTransformTrace, "Min inputStreamInfo buffer size: " << input.cbSize);
    if (input.cbAlignment != 0)
        WENDRIX_TRACE(7, kTransformTrace, "MFT requires input to be aligned");
    mInputBufferSize = input.cbSize;

    MediaFoundation::OutputStreamInfo output;
    if (FAILED(mTransform->GetOutputStreamInfo(0, &output))) {
        WENDRIX_TRACE(6, kTransformTrace, "Error : Failed to get output stream info");
        return false;
    }
    WENDRIX_TRACE(7, kTransformTrace, "Min outputStreamInfo buffer size: " << output.cbSize);
    if (output.cbAlignment != 0)
        WENDRIX_TRACE(7, kTransformTrace, "MFT requires output to be aligned");
    mOutputBufferSize = output.cbSize;
    return true;
}

} // namespace Wendrix::MFT
