/*
 * Turns one frame of ProRes RAW sensor data at a time into a developed picture with the system's
 * debayer transform. Init starts the transform for one size; each Debayer call then matches the
 * media types to the frame, attaches the processing settings to the sample, feeds it in and takes
 * the picture out. The steps depend on each other in that order, so the first failure skips the
 * rest.
 */
#include "MicrosoftMF/MFCPUDebayer.h"

#include "Framework/Trace.h"

#include <MediaFoundation/ProResRaw.h>
#include <Pelmora/Pelmora.h>

#include <optional>

namespace Wendrix {

using namespace Dravik;
using namespace MediaFoundation::ProResRaw;

namespace {

// As the debayer counts them; empty for codes that leave it to the transform.
std::optional<uint32_t> ColorPrimariesFor(uint32_t code) {
    constexpr uint32_t kRec709 = 1, kLastSpace = 8;
    if (code < kRec709 || code > kLastSpace)
        return std::nullopt;
    // Code 1 becomes 0 and codes 2 to 8 stay as they are, so 5 gives 5; 0 and 9 have left empty
    // above.
    return code == kRec709 ? 0 : code;
}

} // namespace

bool MFCPUDebayer::Init(uint32_t width, uint32_t height) {
    ProResRawTransform::Init(kDebayer, kBp16, kDeveloped, width, height, width, height);
    if (!Begin())
        return false;
    COM::Ref<IMFAttributes> attributes; // without them it isn't the system's debayer
    if (SUCCEEDED(mTransform->GetAttributes(attributes.Receive())))
        return true;
    WENDRIX_TRACE(5, kProResRawTrace, "Debayer GetAttributes failed");
    return false;
}

bool MFCPUDebayer::Debayer(IMFSample& sensorData, const GUID& subtype, uint32_t width,
                           uint32_t height, COM::Ref<IMFSample>& developed,
                           const Settings& settings) {
    const bool isDeveloped = UpdateOutputMediaResolution(subtype, width, height) &&
                             DoProcessInputDebayer(sensorData, settings) &&
                             ProcessOutput(developed);
    // Reached after a failure at whichever step, so that the next frame doesn't start with what
    // this one left.
    if (!isDeveloped)
        ForgetSample();
    return isDeveloped;
}

bool MFCPUDebayer::UpdateOutputMediaResolution(const GUID& subtype, uint32_t width,
                                               uint32_t height) {
    // The types are updated only when the subtype or the size differs from the last one.
    if (subtype == mInputSubtype && width == mMFTOutputWidth && height == mMFTOutputHeight)
        return true;
    mInputSubtype = subtype;
    mIsReducedSize = subtype == kBp64;
    mMFTInputWidth = mMFTOutputWidth = width;
    mMFTInputHeight = mMFTOutputHeight = height;
    // UpdateTypes takes no arguments, so what it needs has to be in the fields by now. Input and
    // output keep the same size.
    return UpdateTypes();
}

bool MFCPUDebayer::DoProcessInputDebayer(IMFSample& sensorData, const Settings& settings) {
    ProResRawUtils::FrameMetadata metadata{};
    if (FAILED(sensorData.GetBlob(kFrameMetadata, metadata.data(), uint32_t(metadata.size())))) {
        WENDRIX_TRACE(5, kProResRawTrace,
                      "DoProcessInputDebayer: GetBlob ProResRAW_DECODE_FRAME_METADATA_Attribute "
                      "failed");
        return false;
    }
    // Stays all zero unless a GPU is available; the blob is attached either way.
    ProResRawUtils::ProcessingOverride processing{};
    if (Pelmora::IsGPUAccelerationAvailable())
        ProResRawUtils::GenerateOverrideSettings(settings, metadata, processing);
    if (FAILED(sensorData.SetBlob(kProcessingOverride, processing.data(),
                                  uint32_t(processing.size())))) {
        WENDRIX_TRACE(5, kProResRawTrace,
                      "DoProcessInputDebayer: SetBlob ProResRAW_DECODE_FRAME_METADATA_Attribute "
                      "failed");
        return false;
    }
    const std::optional<uint32_t> primaries = ColorPrimariesFor(settings.colorPrimaries);
    // Attributes have to be on the sample before ProcessInput hands it to the transform. Without a
    // value the key is left untouched.
    if (primaries && FAILED(sensorData.SetUINT32(kColorPrimaries, *primaries))) {
        WENDRIX_TRACE(5, kProResRawTrace, "SetUINT32 MF_MT_VIDEO_PRIMARIES failed");
        return false;
    }
    if (FAILED(mTransform->ProcessInput(0, &sensorData, 0))) {
        WENDRIX_TRACE(5, kProResRawTrace, "Debayer ProcessInput failed");
        return false;
    }
    return true;
}

bool MFCPUDebayer::ProcessOutput(COM::Ref<IMFSample>& developed) {
    const HRESULT result = GetSample("MFDecoder", developed);
    // One input should give one picture, so a request for more is an error here; its code counts
    // as failed, and both traces are written.
    if (result == MF_E_TRANSFORM_NEED_MORE_INPUT)
        WENDRIX_TRACE(6, kProResRawTrace,
                      "Debayer is asking more Input..Invalid State for Pro Res Raw ");
    if (FAILED(result))
        WENDRIX_TRACE(5, kProResRawTrace, "Debayer ProcessOutput failed result:" << result);
    return SUCCEEDED(result);
}

void MFCPUDebayer::EndSession() {
    WENDRIX_TRACE(10, kProResRawTrace, " MFCPUDebayer::Terminate calling");
    SendEndMessages("MFCPUDebayer::Terminate");
}

} // namespace Wendrix
