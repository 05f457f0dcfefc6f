// The Cineform decoder SDK: samples into plain pictures. A vendor's library with the same entries
// can take its place.
//
// All functions answer a CFHD_Error and may be called from any thread; one decoder or metadata
// reference serves one thread at a time.
#pragma once

#include <cstdint>

#define CFHD_API extern "C" __attribute__((visibility("default")))

enum CFHD_Error : int32_t {
    CFHD_ERROR_OKAY = 0,
    CFHD_ERROR_INVALID_ARGUMENT = 1,
    CFHD_ERROR_OUTOFMEMORY = 2,
    CFHD_ERROR_BADFORMAT = 3, // an output format or size that isn't delivered
    CFHD_ERROR_BADSAMPLE = 4, // damaged, or not the one that was prepared for
    CFHD_ERROR_NOT_FOUND = 5, // no such metadata
    CFHD_ERROR_INTERNAL = 6,
};

// Four characters, the first in the highest byte.
enum CFHD_PixelFormat : uint32_t {
    CFHD_PIXEL_FORMAT_BGRA = 0x42475241, // 'BGRA', the bottom row first
    CFHD_PIXEL_FORMAT_B64A = 0x62363461, // 'b64a', A R G B in words of this machine
    CFHD_PIXEL_FORMAT_YUY2 = 0x59555932, // 'YUY2'
    CFHD_PIXEL_FORMAT_V210 = 0x76323130, // 'v210'
};

enum CFHD_DecodedResolution : uint32_t {
    CFHD_DECODED_RESOLUTION_FULL = 1,
    CFHD_DECODED_RESOLUTION_HALF = 2, // of each side, rounded down
    CFHD_DECODED_RESOLUTION_QUARTER = 3,
};

enum CFHD_EncodedFormat : uint32_t {
    CFHD_ENCODED_FORMAT_YUV_422 = 0,
    CFHD_ENCODED_FORMAT_YUVA_4444 = 1,
    CFHD_ENCODED_FORMAT_RGB = 2, // also with alpha
    CFHD_ENCODED_FORMAT_BAYER = 3,
    CFHD_ENCODED_FORMAT_UNKNOWN = 4,
};

enum CFHD_FieldType : uint32_t {
    CFHD_FIELD_TYPE_UNKNOWN = 0,
    CFHD_FIELD_TYPE_PROGRESSIVE = 1,
    CFHD_FIELD_TYPE_UPPER_FIELD_FIRST = 2,
    CFHD_FIELD_TYPE_LOWER_FIELD_FIRST = 3,
};

struct CFHD_SampleHeader {
    uint32_t encodedFormat;
    uint32_t fieldType;
    int32_t width;
    int32_t height;
};

enum CFHD_SampleInfoTag : uint32_t { CFHD_SAMPLE_ENCODED_FORMAT = 5 };

// Tags of metadata have their first character in the lowest byte.
inline constexpr uint32_t CFHD_METADATA_COLOR_SPACE = 0x59534C43; // 'CLSY': 1 BT.601, 2 BT.709
inline constexpr uint32_t CFHD_METADATA_TYPE_UNSIGNED_LONG = 2;
inline constexpr uint32_t CFHD_METADATATRACK_SAMPLE = 2;

struct CFHD_Decoder;
struct CFHD_Metadata;
struct CFHD_Allocator;
using CFHD_DecoderRef = CFHD_Decoder*;
using CFHD_MetadataRef = CFHD_Metadata*;

// The allocator is null: the library has its own memory.
CFHD_API int32_t CFHD_OpenDecoder(CFHD_DecoderRef* decoder, CFHD_Allocator* allocator);
CFHD_API int32_t CFHD_CloseDecoder(CFHD_DecoderRef decoder);

// The formats that the sample can be decoded to, the best one first.
CFHD_API int32_t CFHD_GetOutputFormats(CFHD_DecoderRef decoder, const void* sample,
                                       uint32_t sampleBytes, CFHD_PixelFormat* formats,
                                       int32_t capacity, int32_t* count);
CFHD_API int32_t CFHD_GetSampleInfo(CFHD_DecoderRef decoder, const void* sample,
                                    uint32_t sampleBytes, CFHD_SampleInfoTag tag, void* value,
                                    uint32_t valueBytes);

// Sets what the following samples become. The first 512 bytes of one are enough. An output size of
// 0 is that of the resolution, no other is delivered. Afterwards `actual...` tell the picture.
CFHD_API int32_t CFHD_PrepareToDecode(CFHD_DecoderRef decoder, int32_t outputWidth,
                                      int32_t outputHeight, CFHD_PixelFormat format,
                                      CFHD_DecodedResolution resolution, uint32_t flags,
                                      const void* sample, uint32_t sampleBytes,
                                      int32_t* actualWidth, int32_t* actualHeight,
                                      CFHD_PixelFormat* actualFormat);
// Samples of another size than the prepared one are refused. After a failure the pixels are as they
// were.
CFHD_API int32_t CFHD_DecodeSample(CFHD_DecoderRef decoder, const void* sample,
                                   uint32_t sampleBytes, void* pixels, int32_t rowBytes);

// Needs no decoder.
CFHD_API int32_t CFHD_ParseSampleHeader(const void* sample, uint32_t sampleBytes,
                                        CFHD_SampleHeader* header);

CFHD_API int32_t CFHD_OpenMetadata(CFHD_MetadataRef* metadata);
CFHD_API int32_t CFHD_CloseMetadata(CFHD_MetadataRef metadata);
// The sample has to stay until the reference is closed.
CFHD_API int32_t CFHD_InitSampleMetadata(CFHD_MetadataRef metadata, uint32_t track,
                                         const void* sample, uint32_t sampleBytes);
CFHD_API int32_t CFHD_FindMetadata(CFHD_MetadataRef metadata, uint32_t tag, const void** data,
                                   uint32_t* type, uint32_t* bytes);
// Overrides what the decoder takes from samples, until it is closed.
CFHD_API int32_t CFHD_SetActiveMetadata(CFHD_DecoderRef decoder, CFHD_MetadataRef metadata,
                                        uint32_t tag, uint32_t type, const void* data,
                                        uint32_t bytes);
