#include "H26x/PixelFormatChoice.h"

#include "Framework/Trace.h"
#include "H26x/StreamSettings.h"

#include <MainConceptSDK/EncoderOptions.h>

#include <cstdlib>

using namespace quonmediatypes;

namespace Wendrix::H26x {

KrPixelFormat ChoosePixelFormat(const H26xSettings& settings, const SoftwareFormats& formats,
                                bool isBiplanar, bool usesHardware) {
    const bool isLarge = settings.mHeight > 576;
    if (!settings.mHostColorCodes && settings.mRec2020)
        return kPixelFormat_VUp7.code; // converted in floating point
    if (formats.is10Bit && isBiplanar)
        return kPixelFormat_p010.code;
    if (!settings.mHostColorCodes && settings.mHDR)
        return kPixelFormat_VUp7.code;
    if (formats.is10Bit)
        return (isLarge ? kPixelFormat_v211 : kPixelFormat_v210).code;
    if (isBiplanar && !usesHardware) {
        WENDRIX_TRACE(5, "Pellock", "Using Biplanar for Software Encoding");
        return (isLarge ? kPixelFormat_nv12 : kPixelFormat_nv13).code;
    }
    return (isLarge ? formats.large : formats.small).code;
}

KrPixelFormat WithFieldChroma(const H26xSettings& settings, KrPixelFormat format) {
    if (!HasFields(settings))
        return format;
    switch (format) {
    case kPixelFormat_nv12.code:
        return kPixelFormat_nvi2.code;
    case kPixelFormat_nv13.code:
        return kPixelFormat_nvi3.code;
    case kPixelFormat_p010.code:
        return kPixelFormat_p0i0.code;
    default:
        return format;
    }
}

// Encoders reduce the chroma of packed frames themselves, but don't change the matrix.
bool CanStandFor(const PixelFormat& frame, const PixelFormat& wanted) {
    return frame == wanted ||
           (frame.IsYCbCr() && !frame.IsPlanar() && frame.Matrix() == wanted.Matrix());
}

PixelFormat PackedFormat(int32_t matrixCode, SampleDepth depth) {
    const bool is8Bit = depth == SampleDepth::Bits8;
    switch (matrixCode) {
    case 1:
        return is8Bit ? kPixelFormat_vux7 : kPixelFormat_VUx7;
    case 5:
    case 6:
        return is8Bit ? kPixelFormat_vuyx : kPixelFormat_VUyx;
    default:
        return {};
    }
}

uint32_t SoftwarePictureCode(KrPixelFormat format) {
    switch (format) {
    case kPixelFormat_p010.code:
    case kPixelFormat_p0i0.code:
        return kPictureP010;
    case kPixelFormat_v210.code:
    case kPixelFormat_v211.code:
        return kPictureV210;
    case kPixelFormat_VUp7.code:
        return kPictureY32F;
    case kPixelFormat_nv12.code:
    case kPixelFormat_nv13.code:
    case kPixelFormat_nvi2.code:
    case kPixelFormat_nvi3.code:
        return kPictureNV12;
    default:
        return kPictureVUYA;
    }
}

bool RowsFit(const PixelFormat& format, int32_t rowBytes, int32_t width) {
    if (!format.IsPlanar())
        return std::abs(int64_t{rowBytes}) >= UncompressedPixelFormatRowBytes(format, width);
    const int32_t bytesPerSample = format.Depth() == SampleDepth::Bits8 ? 1 : 2;
    return rowBytes >= (int64_t{width} + width % 2) * bytesPerSample;
}

} // namespace Wendrix::H26x
