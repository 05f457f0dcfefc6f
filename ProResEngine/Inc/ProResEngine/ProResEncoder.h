// Encodes pictures into ProRes frames (SMPTE RDD 36). A handle belongs to one thread at a time;
// handles are independent of each other, each with its own worker threads.
#pragma once

#include <cstdint>

struct ProResEncoderHandle;

struct ProResFrameSettings {
    uint32_t codec;         // "apco", "apcs", "apcn", "apch", "ap4h" or "ap4x"
    uint32_t interlaceMode; // 0 progressive, 1 top field first, 2 bottom field first
    uint8_t hasAlpha;       // code an alpha channel; 4:4:4 frames only
};

// A picture in one of the layouts below; rows follow each other from the top. The encoder only
// reads it. Codes are four characters, the first in the most significant byte.
//
//   "2vuy"  8-bit 4:2:2: Cb Y Cr Y             "yuvs"  8-bit 4:2:2: Y Cb Y Cr
//   "v216"  16-bit 4:2:2, little-endian: Cb Y Cr Y
//   "v210"  10-bit 4:2:2, six pixels in four little-endian words
//   "v408"  8-bit Cb Y Cr A                    "y408"  8-bit A Y Cb Cr
//   "r408"  8-bit A Y Cb Cr, luma less 16      "y416"  16-bit A Y Cb Cr, little-endian
//   "r4fl"  float A Y Cb Cr
//   32      8-bit A R G B                      "b64a"  16-bit A R G B, big-endian, white 65535
//   "b64v"  16-bit A R G B, big-endian, video range
//   "R10k", "r210"  10-bit R G B in a big-endian word
//   "n302"  10-bit R G B in a little-endian word
//
// Rows end with a whole pair of pixels in the 4:2:2 layouts, in "v210" with a whole group of six.
struct ProResSourceFrame {
    const uint8_t* pixels; // the first byte of the top row
    int32_t rowBytes;      // from a row to the next one below; negative for bottom-up frames
    uint32_t pixelFormat;
    uint32_t width;
    uint32_t height;
};

namespace ProResEncoder {

enum Result : int32_t {
    kSuccess = 0,
    kFrameTooLarge = -3, // wider or taller than 65535
    kBadArgument = -50,  // also: output too small, layout not readable
    kOutOfMemory = -108,
    kBadPropertySize = -2184,
    kUnknownProperty = -2195,
};

// The bytes that EncodeFrame needs for its output, and the size it aims at. Either may be null.
void GetFrameBufferSize(uint32_t codec, bool hasAlpha, uint32_t width, uint32_t height,
                        uint32_t* bufferBytes, uint32_t* targetBytes);

// Starts the worker threads; a count below 1 means one a processor, at most 64. The hook, when
// given, runs once on each of them. Null when the threads can't be started.
ProResEncoderHandle* Create(int32_t threadCount, void (*threadStartHook)());

// Properties of all following frames, 4 bytes each: "fcol", "fxfr" and "fmat" (colour primaries,
// transfer and matrix codes), "fasp" (aspect ratio, 0 to 3), "spff" (frame rate, 0 to 8).
int32_t SetProperty(ProResEncoderHandle* handle, uint32_t property, int32_t size,
                    const uint32_t* value);

// Writes one complete frame. On success `written` holds its size and `alphaOpaque` is 1 when the
// frame has no alpha or only opaque alpha; both may be null.
int32_t EncodeFrame(ProResEncoderHandle* handle, const ProResFrameSettings* settings,
                    const ProResSourceFrame* source, uint8_t* output, int32_t capacity,
                    int32_t* written, uint8_t* alphaOpaque);

void Destroy(ProResEncoderHandle* handle);

} // namespace ProResEncoder

namespace ProResCodec {

bool Is422Codec(uint32_t codec);
bool Is4444Codec(uint32_t codec);

// The byte budget of a frame, a multiple of 4096. Layout 0 counts as a 4:4:4 source.
int64_t GetTargetFrameBytes(uint32_t codec, int64_t pixelCount, uint32_t pixelFormat);

void GetCodecDefaults(uint32_t codec, uint32_t* initialQuantiser, uint32_t* matrixIndex);

} // namespace ProResCodec
