/*
 * Decodes Cineform samples into the host's pixel formats through the CFHD SDK, and registers the
 * decompressor together with a compressor that passes raw pixels on. BeginDecompression opens the
 * decoder and remembers the full size; DecompressPixels checks its arguments, prepares the decoder
 * for the sample and decodes straight into the host's buffer. The remembered width decides the
 * resolution and the remembered height the matrix, so a beginning has to come first. Argb pictures
 * are then finished in place.
 */
#include "Cineform/CineformCodec.h"

#include "Cineform/CineformMetadata.h"
#include "Framework/Failure.h"
#include "Framework/PixelRows.h"
#include "Wendrix/CodecFactory.h"

#include <Plexar/Convert.h>
#include <Plexar/Copy.h>
#include <quoncore/config.h>

#include <algorithm>
#include <limits>

namespace Wendrix {

using Framework::Fail;
using namespace quonmediatypes;

namespace {

constexpr char kTraceCategory[] = "CineformCodec";

struct OutputFormat {
    PixelFormat format;
    CFHD_PixelFormat decoded;
};
// Two host formats may share one SDK format, as v210 and v211 do, so the SDK's answer can't tell
// which of them was asked for.
constexpr OutputFormat kOutputFormats[] = {
    {kPixelFormat_bgra, CFHD_PIXEL_FORMAT_BGRA}, {kPixelFormat_Argb, CFHD_PIXEL_FORMAT_B64A},
    {kPixelFormat_v210, CFHD_PIXEL_FORMAT_V210}, {kPixelFormat_v211, CFHD_PIXEL_FORMAT_V210},
    {kPixelFormat_yuy2, CFHD_PIXEL_FORMAT_YUY2}, {kPixelFormat_yuy3, CFHD_PIXEL_FORMAT_YUY2},
};

// With a full width of 1920, 960 means half and 480 a quarter. Any other width, such as 700, asks
// for full resolution, and DecompressPixels then refuses it because the actual size differs.
CFHD_DecodedResolution ResolutionOf(int width, int fullWidth) {
    if (width == fullWidth / 2)
        return CFHD_DECODED_RESOLUTION_HALF;
    if (width == fullWidth / 4)
        return CFHD_DECODED_RESOLUTION_QUARTER;
    return CFHD_DECODED_RESOLUTION_FULL;
}

// Samples in RGB become Y'CbCr by the matrix that the host expects at this height.
void SetColorSpace(CFHD_DecoderRef decoder, CFHD_MetadataRef metadata, int fullHeight) {
    // Takes the full height, not that of the output: 1080 rows decoded at half size give 540,
    // which would otherwise pick the matrix for SD. A height of 576 still gives 1, 720 gives 2.
    const uint32_t colorSpace = fullHeight <= Cineform::kTallestSD ? 1 : 2;
    CFHD_SetActiveMetadata(decoder, metadata, CFHD_METADATA_COLOR_SPACE,
                           CFHD_METADATA_TYPE_UNSIGNED_LONG, &colorSpace, sizeof(colorSpace));
}

// From the top row first and white at 65535 to the host's order and levels.
bool FinishArgb(char* pixels, int32_t rowBytes, int width, int height) {
    const auto format = Plexar_QUONPixelFormatToPlexarPixelFormat(kPixelFormat_Argb);
    // Both steps use the same memory as source and destination, and the levels are left alone if
    // flipping fails.
    return Plexar_FlipInPlace(pixels, rowBytes, width, height, format) == kPlexar_Success &&
           Plexar_Scale16uBufferTo15uSIMD(pixels, rowBytes, pixels, rowBytes, width, height,
                                          false) == kPlexar_Success;
}

} // namespace

CineformCompressor::CineformCompressor() : RawCompressor(kPixelFormat_vuyx, kTraceCategory) {}

CodecErrorType CineformDecompressor::BeginDecompression(int width, int height, PixelFormat,
                                                        const CodecParameters&,
                                                        const quoncore::proplist::PropList&) {
    // Closes the decoder of an earlier beginning. Should opening fail below, none is left over and
    // DecompressPixels refuses to work.
    EndDecompression();
    mWidth = width;
    mHeight = height;
    CFHD_DecoderRef decoder = nullptr;
    if (const int32_t error = CFHD_OpenDecoder(&decoder, nullptr); error != CFHD_ERROR_OKAY)
        return Fail(kTraceCategory, CodecErrorType::Failed, "CFHD_OpenDecoder answered ", error);
    mDecoder.reset(decoder);
    return CodecErrorType::None;
}

// Announces only bgra, though DecompressPixels takes every entry of kOutputFormats.
// FillCineformHeaderInfo names the formats that suit a particular sample.
CodecErrorType CineformDecompressor::GetSupportedPixelFormats(PixelFormats& formats) {
    formats.push_back(kPixelFormat_bgra);
    return CodecErrorType::None;
}

CodecErrorType CineformDecompressor::DecompressPixels(const void* data, size_t size, int width,
                                                      int height, PixelFormat format,
                                                      KPixHand& output, PerFrameSettings) {
    using enum CodecErrorType;
    // The SDK counts bytes in 32 bits. Without this limit a size of 4294967296 would turn into 0
    // in the cast below.
    if (!data || !output || size > std::numeric_limits<uint32_t>::max())
        return Fail(kTraceCategory, InvalidArgument, "a sample of ", size,
                    " bytes, or no pixel buffer");
    if (!mDecoder)
        return Fail(kTraceCategory, InvalidArgument, "no decompression has begun");
    const auto* const wanted = std::ranges::find(kOutputFormats, format, &OutputFormat::format);
    if (wanted == std::end(kOutputFormats))
        return Fail(kTraceCategory, InvalidArgument, "unsupported pixel format ", format);
    // The SDK is given only an address and a row length, so the room has to be checked before it
    // writes.
    if (!Framework::FindPixelRows(output, format, width, height))
        return Fail(kTraceCategory, InvalidArgument, "no room in the pixel buffer for ", width,
                    " x ", height, " pixels of ", format);

    const CFHD_DecoderRef decoder = mDecoder.get();
    const auto sampleBytes = uint32_t(size);
    CFHD_PixelFormat formats[4];
    int32_t formatCount = 0;
    CFHD_GetOutputFormats(decoder, data, sampleBytes, formats, 4, &formatCount);

    // Preparing gets no more than the start of the sample; one of 300 bytes passes 300, so the
    // stated length never exceeds the data.
    constexpr uint32_t kBytesToPrepare = 512;
    int32_t actualWidth = 0, actualHeight = 0;
    CFHD_PixelFormat actualFormat{};
    if (const int32_t error = CFHD_PrepareToDecode(
            decoder, 0, 0, wanted->decoded, ResolutionOf(width, mWidth), 0, data,
            std::min(sampleBytes, kBytesToPrepare), &actualWidth, &actualHeight, &actualFormat);
        error != CFHD_ERROR_OKAY)
        return Fail(kTraceCategory, InvalidArgument, "CFHD_PrepareToDecode answered ", error);
    // The SDK may settle on another size or format than requested. Decoding then would write rows
    // of a different shape from the one checked above.
    if (actualWidth != width || actualHeight != height || actualFormat != wanted->decoded)
        return Fail(kTraceCategory, InvalidArgument, "the sample gives ", actualWidth, " x ",
                    actualHeight, " pixels in place of ", width, " x ", height);
    uint32_t encodedFormat = 0;
    CFHD_GetSampleInfo(decoder, data, sampleBytes, CFHD_SAMPLE_ENCODED_FORMAT, &encodedFormat,
                       sizeof(encodedFormat));

    const auto metadata = Cineform::OpenMetadata(data, sampleBytes);
    // Metadata can be null, and then the matrix is not set. It has to be set before
    // CFHD_DecodeSample, which does the conversion.
    if (metadata && wanted->decoded == CFHD_PIXEL_FORMAT_YUY2)
        SetColorSpace(decoder, metadata.get(), mHeight);
    char* const pixels = kpixGetPixels(output);
    const int32_t rowBytes = kpixGetRowbytes(output);
    if (const int32_t error = CFHD_DecodeSample(decoder, data, sampleBytes, pixels, rowBytes);
        error != CFHD_ERROR_OKAY)
        return Fail(kTraceCategory, Failed, "CFHD_DecodeSample answered ", error);
    if (format == kPixelFormat_Argb && !FinishArgb(pixels, rowBytes, width, height))
        return Fail(kTraceCategory, Failed, "no conversion to ", format);
    return None;
}

void CineformDecompressor::EndDecompression() {
    // Does nothing when there is no decoder, which the first BeginDecompression relies on.
    mDecoder.reset();
}

namespace {

const quoncore::config::InitializerRegistrar gRegistrar("Wendrix::CineformCodec", 10, [] {
    // Registered under the Software vendor, the one that callers name when they ask the factory
    // for it.
    CodecFactory::RegisterDecompressor(
        CodecType::Cineform, [] { return quoncore::allocator::MakeShared<CineformDecompressor>(); },
        CodecVendor::Software);
    CodecFactory::RegisterCompressor(
        CodecType::Cineform, [] { return quoncore::allocator::MakeShared<CineformCompressor>(); });
});

} // namespace

} // namespace Wendrix
