#include "SampleHeader.h"

#include <Calls/Calls.h>
#include <FFmpegBridge/Decoder.h>
#include <FFmpegBridge/Planes.h>

#include <algorithm>
#include <cstring>
#include <memory>
#include <new>
#include <optional>
#include <span>

using namespace CFHDDecoder;
using FFmpegBridge::ColorMatrix;
using FFmpegBridge::PictureFormat;
using FFmpegBridge::PictureTarget;
using FFmpegBridge::YCbCrCoding;

namespace {

struct OutputFormat {
    CFHD_PixelFormat code;
    PictureFormat format;
    bool isBottomRowFirst;
};
constexpr OutputFormat kOutputFormats[] = {
    {CFHD_PIXEL_FORMAT_V210, FFmpegBridge::kV210, false},
    {CFHD_PIXEL_FORMAT_YUY2, FFmpegBridge::kYUYV, false},
    {CFHD_PIXEL_FORMAT_B64A, FFmpegBridge::kARGB16, false},
    {CFHD_PIXEL_FORMAT_BGRA, FFmpegBridge::kBGRA, true},
};

const OutputFormat* FindOutputFormat(CFHD_PixelFormat code) {
    const auto* const found = std::ranges::find(kOutputFormats, code, &OutputFormat::code);
    return found == std::end(kOutputFormats) ? nullptr : found;
}

std::span<const uint8_t> BytesOf(const void* sample, uint32_t sampleBytes) {
    return {static_cast<const uint8_t*>(sample), sampleBytes};
}

// Samples don't name their matrix.
ColorMatrix MatrixOfHeight(int height) {
    constexpr int kTallestSD = 576;
    return height <= kTallestSD ? ColorMatrix::BT601 : ColorMatrix::BT709;
}

struct PreparedPicture {
    const OutputFormat* format;
    CFHD_SampleHeader sample;
    int width;
    int height;
};

std::unique_ptr<FFmpegBridge::Decoder> OpenDecoder() {
    return FFmpegBridge::Decoder::Open({.codec = "cfhd"});
}

} // namespace

struct CFHD_Decoder {
    Calls::Alive alive{"Cineform decoder"};
    std::unique_ptr<FFmpegBridge::Decoder> decoder{}; // null behind a damaged sample
    uint32_t precision = 0; // of its first sample: it cuts all later ones to so many bits
    std::optional<PreparedPicture> prepared{};
    std::optional<ColorMatrix> outputMatrix{}; // where the caller has named one

    int32_t Decode(std::span<const uint8_t> sample, uint8_t* pixels, int32_t rowBytes);
};

int32_t CFHD_Decoder::Decode(std::span<const uint8_t> sample, uint8_t* pixels, int32_t rowBytes) {
    const auto& [output, expected, width, height] = *prepared;
    // The header is read before the decoder makes a picture of the size that it names.
    const auto header = ReadSampleHeader(sample);
    if (!header || header->width != expected.width || header->height != expected.height ||
        !HoldsAllChannels(sample))
        return CFHD_ERROR_BADSAMPLE;
    if (const uint32_t told = ReadPrecision(sample); told != precision) {
        precision = told;
        decoder.reset();
    }
    if (!decoder && !(decoder = OpenDecoder()))
        return CFHD_ERROR_INTERNAL;
    const bool isTaken = decoder->Send(sample);
    const auto picture = decoder->Receive();
    if (!isTaken || !picture || picture->isDamaged || picture->view.width != expected.width ||
        picture->view.height != expected.height) {
        decoder.reset(); // it would read later samples by what this one's header said
        return CFHD_ERROR_BADSAMPLE;
    }

    PictureTarget target{output->format, width, height, false, {pixels}, {rowBytes}};
    if (output->isBottomRowFirst) {
        target.planes[0] += ptrdiff_t(rowBytes) * (height - 1);
        target.rowSteps[0] = -rowBytes;
    }
    const YCbCrCoding coded{MatrixOfHeight(expected.height), false};
    const YCbCrCoding wanted = picture->view.format.isRGB
                                   ? YCbCrCoding{outputMatrix.value_or(coded.matrix), false}
                                   : coded;
    return ConvertPlanes(picture->view, coded, target, wanted) ? CFHD_ERROR_OKAY
                                                               : CFHD_ERROR_BADFORMAT;
}

int32_t CFHD_OpenDecoder(CFHD_DecoderRef* decoder, CFHD_Allocator*) {
    if (const auto failure = Calls::Enter("CFHD_OpenDecoder", CFHD_ERROR_INTERNAL))
        return int32_t(*failure);
    if (!decoder)
        return CFHD_ERROR_INVALID_ARGUMENT;
    auto opened = std::make_unique<CFHD_Decoder>();
    opened->decoder = OpenDecoder();
    if (!opened->decoder)
        return CFHD_ERROR_INTERNAL;
    *decoder = opened.release();
    return CFHD_ERROR_OKAY;
}

int32_t CFHD_CloseDecoder(CFHD_DecoderRef decoder) {
    if (const auto failure = Calls::Enter("CFHD_CloseDecoder", CFHD_ERROR_INTERNAL))
        return int32_t(*failure);
    delete decoder;
    return CFHD_ERROR_OKAY;
}

int32_t CFHD_GetOutputFormats(CFHD_DecoderRef decoder, const void* sample, uint32_t sampleBytes,
                              CFHD_PixelFormat* formats, int32_t capacity, int32_t* count) {
    if (const auto failure = Calls::Enter("CFHD_GetOutputFormats", CFHD_ERROR_BADSAMPLE))
        return int32_t(*failure);
    if (!decoder || !sample || !formats || capacity < 0 || !count)
        return CFHD_ERROR_INVALID_ARGUMENT;
    const auto header = ReadSampleHeader(BytesOf(sample, sampleBytes));
    if (!header)
        return CFHD_ERROR_BADSAMPLE;
    *count = 0;
    for (const bool isRGB : {header->encodedFormat == CFHD_ENCODED_FORMAT_RGB,
                             header->encodedFormat != CFHD_ENCODED_FORMAT_RGB})
        for (const OutputFormat& output : kOutputFormats)
            if (output.format.isRGB == isRGB && *count < capacity)
                formats[(*count)++] = output.code;
    return CFHD_ERROR_OKAY;
}

int32_t CFHD_GetSampleInfo(CFHD_DecoderRef decoder, const void* sample, uint32_t sampleBytes,
                           CFHD_SampleInfoTag tag, void* value, uint32_t valueBytes) {
    if (const auto failure = Calls::Enter("CFHD_GetSampleInfo", CFHD_ERROR_BADSAMPLE))
        return int32_t(*failure);
    if (!decoder || !sample || tag != CFHD_SAMPLE_ENCODED_FORMAT || !value ||
        valueBytes != sizeof(uint32_t))
        return CFHD_ERROR_INVALID_ARGUMENT;
    const auto header = ReadSampleHeader(BytesOf(sample, sampleBytes));
    if (!header)
        return CFHD_ERROR_BADSAMPLE;
    std::memcpy(value, &header->encodedFormat, sizeof(uint32_t));
    return CFHD_ERROR_OKAY;
}

int32_t CFHD_PrepareToDecode(CFHD_DecoderRef decoder, int32_t outputWidth, int32_t outputHeight,
                             CFHD_PixelFormat format, CFHD_DecodedResolution resolution, uint32_t,
                             const void* sample, uint32_t sampleBytes, int32_t* actualWidth,
                             int32_t* actualHeight, CFHD_PixelFormat* actualFormat) {
    if (const auto failure = Calls::Enter("CFHD_PrepareToDecode", CFHD_ERROR_BADFORMAT))
        return int32_t(*failure);
    if (!decoder || !sample || resolution < CFHD_DECODED_RESOLUTION_FULL ||
        resolution > CFHD_DECODED_RESOLUTION_QUARTER)
        return CFHD_ERROR_INVALID_ARGUMENT;
    const auto header = ReadSampleHeader(BytesOf(sample, sampleBytes));
    if (!header)
        return CFHD_ERROR_BADSAMPLE;
    const int shift = int(resolution) - 1;
    const int width = header->width >> shift, height = header->height >> shift;
    const OutputFormat* const output = FindOutputFormat(format);
    if (!output || width < 1 || height < 1 || (outputWidth != 0 && outputWidth != width) ||
        (outputHeight != 0 && outputHeight != height))
        return CFHD_ERROR_BADFORMAT;
    decoder->prepared = {output, *header, width, height};
    if (actualWidth)
        *actualWidth = width;
    if (actualHeight)
        *actualHeight = height;
    if (actualFormat)
        *actualFormat = format;
    return CFHD_ERROR_OKAY;
}

int32_t CFHD_DecodeSample(CFHD_DecoderRef decoder, const void* sample, uint32_t sampleBytes,
                          void* pixels, int32_t rowBytes) {
    if (const auto failure = Calls::Enter("CFHD_DecodeSample", CFHD_ERROR_BADSAMPLE))
        return int32_t(*failure);
    if (!decoder || !decoder->prepared || !sample || !pixels)
        return CFHD_ERROR_INVALID_ARGUMENT;
    try {
        return decoder->Decode(BytesOf(sample, sampleBytes), static_cast<uint8_t*>(pixels),
                               rowBytes);
    } catch (const std::bad_alloc&) {
        return CFHD_ERROR_OUTOFMEMORY;
    }
}

int32_t CFHD_ParseSampleHeader(const void* sample, uint32_t sampleBytes,
                               CFHD_SampleHeader* header) {
    if (const auto failure = Calls::Enter("CFHD_ParseSampleHeader", CFHD_ERROR_BADSAMPLE))
        return int32_t(*failure);
    if (!sample || !header)
        return CFHD_ERROR_INVALID_ARGUMENT;
    const auto found = ReadSampleHeader(BytesOf(sample, sampleBytes));
    if (!found)
        return CFHD_ERROR_BADSAMPLE;
    *header = *found;
    return CFHD_ERROR_OKAY;
}

int32_t CFHD_SetActiveMetadata(CFHD_DecoderRef decoder, CFHD_MetadataRef metadata, uint32_t tag,
                               uint32_t type, const void* data, uint32_t bytes) {
    if (const auto failure = Calls::Enter("CFHD_SetActiveMetadata", CFHD_ERROR_INTERNAL))
        return int32_t(*failure);
    if (!decoder || !metadata || tag != CFHD_METADATA_COLOR_SPACE ||
        type != CFHD_METADATA_TYPE_UNSIGNED_LONG || !data || bytes != sizeof(uint32_t))
        return CFHD_ERROR_INVALID_ARGUMENT;
    uint32_t value;
    std::memcpy(&value, data, sizeof(value));
    if (value != 1 && value != 2)
        return CFHD_ERROR_INVALID_ARGUMENT;
    decoder->outputMatrix = value == 1 ? ColorMatrix::BT601 : ColorMatrix::BT709;
    return CFHD_ERROR_OKAY;
}
