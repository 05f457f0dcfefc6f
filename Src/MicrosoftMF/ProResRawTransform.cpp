#include "MicrosoftMF/ProResRawTransform.h"

#include "Framework/Trace.h"

#include <ios>

namespace Wendrix {

bool ProResRawTransform::Begin() {
    if (!InitializeSession()) {
        WENDRIX_TRACE(5, kProResRawTrace, "Error: Initialization of MFT decoder failed ");
        return false;
    }
    if (!SendStartMessage()) {
        WENDRIX_TRACE(5, kProResRawTrace, "Send start message failed");
        return false;
    }
    return true;
}

bool ProResRawTransform::UpdateTypes() {
    if (!SetMediaTypes())
        WENDRIX_TRACE(5, kProResRawTrace,
                      "UpdateOutputMediaResolution : Setting Media Types returned error");
    else if (!GetBufferRequirements())
        WENDRIX_TRACE(5, kProResRawTrace,
                      "UpdateOutputMediaResolution : GetBufferRequirements returned error");
    else
        return true;
    mMFTOutputWidth = mMFTOutputHeight = 0;
    return false;
}

HRESULT ProResRawTransform::GetSample(const char* traceCategory, COM::Ref<IMFSample>& sample) {
    Dravik::ProResRawUtils::CreateIMFSampleWithMediaBuffer(mOutputBufferSize, sample);
    if (!sample) {
        Framework::TraceIn(traceCategory, 6, "GetSample: failed to create empty output sample");
        return E_OUTOFMEMORY;
    }
    MediaFoundation::OutputBuffer output{.sample = sample.Get()};
    uint32_t status = 0;
    return mTransform->ProcessOutput(0, 1, &output, &status);
}

void ProResRawTransform::ForgetSample() {
    mTransform->ProcessMessage(MFT_MESSAGE_COMMAND_FLUSH, 0);
}

void ProResRawTransform::SendEndMessages(const char* step) {
    constexpr std::pair<MFTMessage, const char*> kMessages[] = {
        {MFT_MESSAGE_NOTIFY_END_OF_STREAM, "MFT_MESSAGE_NOTIFY_END_OF_STREAM"},
        {MFT_MESSAGE_COMMAND_FLUSH, "MFT_MESSAGE_COMMAND_FLUSH"}};
    for (const auto& [message, name] : kMessages) {
        const HRESULT result = mTransform ? mTransform->ProcessMessage(message, 0) : S_OK;
        if (FAILED(result)) {
            WENDRIX_TRACE(6, kProResRawTrace,
                          step << ':' << name << "  failed, hr = 0x" << std::hex
                               << uint32_t(result));
            return;
        }
    }
}

} // namespace Wendrix
