// The DNx SDK: frames of DNxHD and DNxHR from plain pictures and back. A vendor's library with the
// same entries can take its place.
//
// All functions answer a DNX_Error unless they say otherwise. They may be called from any thread;
// one encoder or decoder serves one thread at a time. Pictures lie in memory with the top row
// first.
#pragma once

#include <cstddef>
#include <cstdint>

#define DNX_API extern "C" __attribute__((visibility("default")))

using DNX_CompressionID_t = int32_t; // 1235 to 1274, as frames carry it

enum DNX_Error : int32_t {
    DNX_NO_ERROR = 0,
    DNX_INVALID_ARGUMENT = -1, // or not initialised
    DNX_UNSUPPORTED = -2,      // an id, size or layout that isn't coded
    DNX_BUFFER_TOO_SMALL = -3,
    DNX_DAMAGED_FRAME = -4, // or one of another id or size
    DNX_CODEC_FAILED = -5,
};

// The layout of a plain picture is a component type with a component order:
//
//     type 8 bits, order YUV         U Y V Y
//     type 10 bits, order YUV        v210
//     type 8 bits, order BGRA        B G R A
//     type 8 bits, order ARGB        A R G B
//     type 16 bits, order BGRA       the same in words, white at 65535
//     type 8 or 16 bits, order 4224  U Y A V Y A, whole pairs
enum DNX_ComponentType : int32_t {
    DNX_8_BITS = 1,
    DNX_16_BITS = 4,
    DNX_10_BITS_PACKED = 1024,
};
enum DNX_ComponentOrder : int32_t {
    DNX_YUV = 2,
    DNX_ARGB = 4,
    DNX_BGRA = 8,
    DNX_YUVA_4224_INTERLEAVED = 0x40000,
    DNX_YUVA_4444_INTERLEAVED = 0x80000,
    DNX_YUVA_MIXED_PLANAR = 0x2000000,
};
enum DNX_ColorFormat : int32_t { DNX_COLOR_YUV = 1, DNX_COLOR_RGB = 2 };
enum DNX_AlphaKind : int32_t { DNX_ALPHA_STRAIGHT = 1, DNX_ALPHA_PREMULTIPLIED = 8 };
// How the fields lie in a plain picture.
enum DNX_FieldLayout : int32_t {
    DNX_INTERLACED = 1,
    DNX_INTERLACED_REDUCED = 16,
    DNX_PROGRESSIVE = 64,
    DNX_PROGRESSIVE_REDUCED = 1024,
};

// Records are packed and begin with their own size. What is reserved holds these values.
#pragma pack(push, 1)

struct DNX_CompressedFormat {
    uint64_t recordSize = sizeof(DNX_CompressedFormat);
    int32_t width = 0;
    int32_t height = 0;
    DNX_CompressionID_t compressionID = 0;
    int32_t reserved20 = 100;
    int32_t alphaKind = 0;
    int32_t pictureColorFormat = 0;
    int32_t colorFormat = 0;
    int32_t depth = 0;
    int32_t isEncoded[2] = {}; // 1 for encoders
    int32_t reserved48[2] = {};
    int32_t alphaPresence = 0; // the frame carries an alpha channel beside its colours
    int32_t reserved60 = 0;
    int32_t isPremultiplied = 0;
};
static_assert(sizeof(DNX_CompressedFormat) == 68);

struct DNX_RawFormat {
    uint64_t recordSize = sizeof(DNX_RawFormat);
    int32_t compType = 0;
    int32_t alphaKind = DNX_ALPHA_STRAIGHT;
    int32_t colorFormat = 0;
    int32_t compOrder = 0;
    int32_t fieldLayout = DNX_PROGRESSIVE;
    int32_t reserved28 = 0;
    int32_t rowBytes = 0;
    uint16_t black = 16 << 8; // levels of Y'CbCr, in 16 bits
    uint16_t white = 235 << 8;
    uint16_t chromaExcursion = 112 << 8;
    int32_t rowBytes2 = 0; // of a second plane
};
static_assert(sizeof(DNX_RawFormat) == 46);

struct DNX_EncodeOptions {
    uint64_t recordSize = sizeof(DNX_EncodeOptions);
    int32_t reserved8 = 0;
    int32_t threadCount = 1;
};
static_assert(sizeof(DNX_EncodeOptions) == 16);

struct DNX_DecodeOptions {
    uint64_t recordSize = sizeof(DNX_DecodeOptions);
    int32_t threadCount = 1;
    // 1, 2 or 4: each side is divided by it and rounded down. A reduced picture has no alpha and no
    // RGB of 16 bits.
    int32_t decodeResolution = 1;
    int32_t reserved16 = 0;
    int32_t decodeAlpha = 0; // else the picture is opaque, as it is where the frame has no alpha
};
static_assert(sizeof(DNX_DecodeOptions) == 24);

#pragma pack(pop)

struct DNX_FrameInfo {
    DNX_CompressionID_t compressionID;
    int32_t codedWidth; // thin rasters hold fewer columns than the picture has
    int32_t height;
    bool isInterlaced;
};

struct DNX_Encoder;
struct DNX_Decoder;

// Calls may be nested. Without the first, everything below is refused.
DNX_API int32_t DNX_Initialize();
DNX_API int32_t DNX_Finalize();

// The most bytes that a frame takes, exactly so many when it is opaque. 0 for ids and sizes that
// don't exist. Reads width, height, id and alphaPresence.
DNX_API uint32_t DNX_GetCompressedBufferSize(const DNX_CompressedFormat* format);

// Not every id that is read is written, too: 1256 isn't, and 1270 holds 10 bits.
DNX_API int32_t DNX_CreateEncoder(const DNX_CompressedFormat* compressed, const DNX_RawFormat* raw,
                                  const DNX_EncodeOptions* options, DNX_Encoder** encoder);
DNX_API int32_t DNX_EncodeFrame(DNX_Encoder* encoder, const void* picture, void* frame,
                                uint32_t pictureBytes, uint32_t frameCapacity,
                                uint32_t* frameBytes);
DNX_API int32_t DNX_DeleteEncoder(DNX_Encoder* encoder);

DNX_API int32_t DNX_CreateDecoder(const DNX_CompressedFormat* compressed, const DNX_RawFormat* raw,
                                  const DNX_DecodeOptions* options, DNX_Decoder** decoder);
// After a failure the decoder is set as before.
DNX_API int32_t DNX_ConfigureDecoder(const DNX_CompressedFormat* compressed,
                                     const DNX_RawFormat* raw, const DNX_DecodeOptions* options,
                                     DNX_Decoder* decoder);
// Whether the bytes begin a frame of this id and size.
DNX_API int32_t DNX_GetInfoFromCompressedFrame(const void* frame, uint32_t frameBytes,
                                               const DNX_CompressedFormat* format,
                                               DNX_FrameInfo* info);
// The picture is whole or, after a failure, as it was.
DNX_API int32_t DNX_DecodeFrame(DNX_Decoder* decoder, const void* frame, void* picture,
                                uint32_t frameBytes, uint32_t pictureBytes);
DNX_API int32_t DNX_DeleteDecoder(DNX_Decoder* decoder);
