// One decode through the flat functions, with everything that a caller can choose.
#pragma once

#include "Pictures.h"

#include "JexJPEG/Functions.h"

#include <algorithm>
#include <cstdint>
#include <ostream>
#include <vector>

// The host's memory: counts what is out, by kind, and can fail.
class CountingMemory {
public:
    CountingMemory(); // initialises the library with itself
    ~CountingMemory();
    CountingMemory(const CountingMemory&) = delete;
    CountingMemory& operator=(const CountingMemory&) = delete;

    static uint64_t BlocksOut();
    static uint64_t Allocations();
    // The n-th allocation from now on and all after it fail; 0 ends that.
    static void FailFrom(uint64_t n);
    // So do those that would bring what is out above a number of bytes; 0 ends that.
    static void LimitTo(uint64_t bytes);
};

struct DecodeSettings {
    uint32_t colorType = eJexJPEGColorNative;
    uint32_t schedulerKind = 0;
    uint32_t threadCount = 8;
    bool vectorKernels = true;
    bool fastTransform = false;
    bool parallelRestartIntervals = true;
    uint32_t upsampling = 0;
    bool buffered = true;
    uint32_t readerStep = UINT32_MAX; // the source delivers no more at once
    bool stripes = false;             // DecodeNextStripe instead of Decode
    bool tolerant = false;
    const JexJPEGWarningHandler* warningHandler = nullptr;
    uint32_t scaleMode = 0; // creation mode, for a decoder over a reader
    uint16_t first = 1;     // the pair of a reduced size, for one over memory
    uint16_t second = 1;
    JexJPEGDecoderOptions options = {1, 1, 0, 0, nullptr};
    uint32_t maxDimension = UINT16_MAX;
    uint32_t columnStep = 4;
    bool bottomUp = false;
    uint8_t background = 0x5B; // what the pixels hold before
};

struct DecodedImage {
    int32_t result = 0;
    JexJPEGImageInfo info = {};
    uint32_t width = 0; // as delivered
    uint32_t height = 0;
    uint32_t channels = 0;       // columnStep
    Bytes samples;               // planes interleaved: plane c of a pixel at offset c
    uint64_t writtenOutside = 0; // bytes changed around the image

    bool operator==(const DecodedImage& other) const {
        return result == other.result && width == other.width && height == other.height &&
               samples == other.samples;
    }
    friend void PrintTo(const DecodedImage& image, std::ostream* out) {
        *out << image.width << " x " << image.height << ", result " << image.result;
    }
};

DecodedImage Decode(const Bytes& stream, const DecodeSettings& settings = {});

// A whole image of 4-byte pixels.
struct Canvas {
    explicit Canvas(uint32_t width = 128, uint32_t height = 128)
        : pixels(size_t{width} * height * 4, 0x5B), layout{{pixels.data(), pixels.data() + 1,
                                                            pixels.data() + 2, pixels.data() + 3},
                                                           4,
                                                           int64_t{width} * 4,
                                                           4} {}
    bool IsUntouched() const {
        return std::ranges::all_of(pixels, [](uint8_t sample) { return sample == 0x5B; });
    }

    Bytes pixels;
    JexJPEGPlaneLayout layout;
};

// A handle over a stream in memory, with a scheduler.
class Handle {
public:
    explicit Handle(Bytes stream, const DecodeSettings& settings = {});
    ~Handle() { JexJPEGDecoderDestroy(mDecoder); }
    Handle(const Handle&) = delete;
    Handle& operator=(const Handle&) = delete;

    operator JexJPEGDecoder*() const { return mDecoder; }
    int32_t CreationResult() const { return mResult; }

private:
    struct Source {
        Bytes stream;
        size_t position;
        uint32_t step;
    } mSource;
    JexJPEGDecoder* mDecoder = nullptr;
    int32_t mResult = 0;
};
