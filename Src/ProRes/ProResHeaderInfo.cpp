/*
 * Reads the few header fields that callers ask for from fixed byte positions, without the decoder
 * library. AnalyzeFrame has to succeed before the getters tell of a frame; after a refusal they
 * give the defaults, since the reset comes before the checks.
 */
#include "Wendrix/ProRes.h"

#include <cstring>

namespace Wendrix {

bool ProResHeaderInfo::AnalyzeFrame(const void* frame, int32_t size) {
    constexpr int32_t kSmallestFrame = 36;
    *this = ProResHeaderInfo();
    const auto* bytes = static_cast<const uint8_t*>(frame);
    if (!bytes || size < kSmallestFrame || std::memcmp(bytes + 4, "icpf", 4) != 0)
        return false;

    const int chromaFormat = bytes[20] >> 6;
    // One byte holds both: 0x84 gives chroma format 2, which is 4:2:2, and interlace mode 1.
    const int interlaceMode = bytes[20] >> 2 & 3;
    mValid = true;
    mIs422 = chromaFormat != 3;
    mHasAlpha = !mIs422 && (bytes[25] & 0x0F) != 0;
    mFieldType = interlaceMode == 3 ? 0 : interlaceMode;
    mWidth = bytes[16] << 8 | bytes[17];
    mHeight = bytes[18] << 8 | bytes[19];
    mColorPrimaries = bytes[22];
    mTransferCharacteristic = bytes[23];
    mMatrixCoefficients = bytes[24];
    return true;
}

bool ProResHeaderInfo::IsValid() const {
    return mValid;
}
bool ProResHeaderInfo::Is422() const {
    return mIs422;
}
bool ProResHeaderInfo::HasAlpha() const {
    return mHasAlpha;
}
int ProResHeaderInfo::GetFieldType() const {
    return mFieldType;
}

bool ProResHeaderInfo::HasColorInfo() const {
    // Codes 0, 2 and 3 describe nothing, so a frame with 2, 0, 3 leaves IsRec601 to the height.
    const auto describes = [](uint8_t code) { return code == 1 || code >= 4; };
    return describes(mColorPrimaries) || describes(mTransferCharacteristic) ||
           describes(mMatrixCoefficients);
}

bool ProResHeaderInfo::IsRec601() const {
    if (!HasColorInfo())
        return mHeight <= 576;
    return mColorPrimaries == 5 || mColorPrimaries == 6 || mTransferCharacteristic == 6 ||
           mMatrixCoefficients == 5 || mMatrixCoefficients == 6;
}

} // namespace Wendrix
