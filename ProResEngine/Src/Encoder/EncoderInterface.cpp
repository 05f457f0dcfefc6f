/*
 * Checks what callers pass in and turns codec, picture size and source layout into the byte
 * budgets and parameters that the engine works with. Colour properties rest in the handle and are
 * copied into each frame's parameters, so a change counts from the next frame on.
 * GetFrameBufferSize and EncodeFrame share RequiredCapacity: a buffer of the reported size passes
 * the capacity check, as long as that size fits a signed 32-bit number. Running out of memory is
 * reported as null or an error code.
 */
#include "Encoder/FrameEncoder.h"
#include "ProResEngine/ProResEncoder.h"
#include "Syntax/Macroblock.h"
#include "Syntax/PixelFormats.h"

#include <algorithm>
#include <cstdlib>
#include <limits>
#include <new>

using namespace ProResCodec;

struct ProResEncoderHandle {
    ProResEncoderHandle(int32_t threadCount, void (*threadStartHook)())
        : engine(threadCount, threadStartHook) {}

    ProResEncoderEngine engine;
    uint32_t colourPrimaries = 2; // unspecified
    uint32_t transferCharacteristic = 2;
    uint32_t matrixCoefficients = 2;
};

namespace {

constexpr uint32_t kApco = FourCharCode("apco");
constexpr uint32_t kApcs = FourCharCode("apcs");
constexpr uint32_t kApcn = FourCharCode("apcn");
constexpr uint32_t kApch = FourCharCode("apch");
constexpr uint32_t kAp4h = FourCharCode("ap4h");
constexpr uint32_t kAp4x = FourCharCode("ap4x");

constexpr int64_t kMaxBytes = std::numeric_limits<int32_t>::max();

// Sizes that no frame can have are held where their budgets still fit 64 bits.
int64_t PixelCount(uint32_t width, uint32_t height) {
    // Widened before the product: 65536 by 65536 would be 0 in 32 bits.
    return int64_t(std::min(uint64_t{width} * height, uint64_t{1} << 40));
}

// Aims at eight ninths of the budget: 1'032'192 bytes give 917'504.
int64_t TargetBytes(int64_t frameBytes) {
    return 8 * frameBytes / 9;
}

int64_t RequiredCapacity(uint32_t codec, bool hasAlpha, uint32_t width, uint32_t height) {
    const int64_t pixelCount = PixelCount(width, height);
    // Matches the 3 bytes per sample that SelectAlphaEncoder states as the most for 16-bit alpha,
    // and is reserved for 8-bit alpha too: 1920 by 1080 adds 6'220'800 bytes.
    const int64_t alphaBytes = Is4444Codec(codec) && hasAlpha ? 3 * pixelCount : 0;
    return GetTargetFrameBytes(codec, pixelCount, 0) + alphaBytes;
}

// Interlaced pictures need at least one row for each field, and a field's rows lie two strides
// apart, so the doubled stride has to fit as well. Negative strides are allowed; widening comes
// first so that abs can't overflow on a 32-bit value.
bool IsReadable(const ProResSourceFrame& source, uint32_t interlaceMode) {
    const uint32_t fieldCount = interlaceMode == 0 ? 1 : 2;
    const int64_t rowBytes = std::abs(int64_t{source.rowBytes});
    return source.pixels && source.width > 0 && source.height >= fieldCount &&
           rowBytes >= ProResPixelFormat::MinRowBytes(source.pixelFormat, source.width) &&
           rowBytes * fieldCount <= kMaxBytes;
}

ProResFrameParams FrameParams(const ProResEncoderHandle& handle,
                              const ProResFrameSettings& settings,
                              const ProResSourceFrame& source) {
    ProResFrameParams params = {};
    GetCodecDefaults(settings.codec, &params.initialQuantiser, &params.matrixIndex);
    params.frameBytes = GetTargetFrameBytes(settings.codec, PixelCount(source.width, source.height),
                                            source.pixelFormat);
    params.targetBytes = TargetBytes(params.frameBytes);
    params.interlaceMode = settings.interlaceMode;
    // Either side can force 4:2:2. An ap4h frame from a 4:2:2 source thus has no alpha, even if
    // the settings ask for it.
    params.chromaFormat = Is422Codec(settings.codec) || ProResPixelFormat::Is422(source.pixelFormat)
                              ? kChroma422
                              : kChroma444;
    params.colourPrimaries = handle.colourPrimaries;
    params.transferCharacteristic = handle.transferCharacteristic;
    params.matrixCoefficients = handle.matrixCoefficients;
    // Only these codecs reserve room for alpha.
    params.hasAlpha =
        settings.hasAlpha && params.chromaFormat == kChroma444 && Is4444Codec(settings.codec);
    return params;
}

} // namespace

bool ProResCodec::Is422Codec(uint32_t codec) {
    return codec == kApch || codec == kApcn || codec == kApco || codec == kApcs;
}

bool ProResCodec::Is4444Codec(uint32_t codec) {
    return codec == kAp4h || codec == kAp4x;
}

int64_t ProResCodec::GetTargetFrameBytes(uint32_t codec, int64_t pixelCount, uint32_t pixelFormat) {
    static constexpr struct {
        int64_t pixels, bytes;
    } kSizeClasses[] = {
        {349'920, 294'912},   {414'720, 344'064},     {691'200, 442'368},     {921'600, 516'096},
        {1'555'200, 884'736}, {2'073'600, 1'032'192}, {2'359'296, 1'179'648},
    };
    // Takes the first class that holds the picture, so the table has to ascend. 1280 by 720 has
    // 921'600 pixels and gets 516'096 bytes; beyond the last class the base is half a byte per
    // pixel.
    const auto* sizeClass = std::ranges::find_if(
        kSizeClasses, [=](const auto& candidate) { return pixelCount <= candidate.pixels; });
    const int64_t base = sizeClass != std::end(kSizeClasses) ? sizeClass->bytes : pixelCount / 2;

    const bool is422Source = ProResPixelFormat::Is422(pixelFormat);
    // Stays the result for apch and for codecs not listed below.
    int64_t bytes = base;
    switch (codec) {
    case kApcn:
        bytes = 2 * base / 3;
        break;
    case kApcs:
        bytes = 13 * base / 28;
        break;
    case kApco:
        bytes = 13 * base / 63;
        break;
    case kAp4h:
        bytes = is422Source ? base : 3 * base / 2;
        break;
    case kAp4x:
        bytes = is422Source ? 3 * base / 2 : 9 * base / 4;
        break;
    }
    // Rounds down to whole 4096 bytes: apch at 3840 by 2160 has a base of 4'147'200 and gets 1012
    // * 4096 = 4'145'152.
    return bytes / 4096 * 4096;
}

void ProResCodec::GetCodecDefaults(uint32_t codec, uint32_t* initialQuantiser,
                                   uint32_t* matrixIndex) {
    // Codecs without an entry, ap4x among them, keep the quantiser 1 and the matrix 0 set before
    // the loop.
    static constexpr struct {
        uint32_t codec, quantiser, matrix;
    } kDefaults[] = {{kApco, 8, 4}, {kApcs, 3, 3}, {kApcn, 2, 2}, {kApch, 1, 1}, {kAp4h, 1, 1}};
    *initialQuantiser = 1;
    *matrixIndex = 0;
    for (const auto& entry : kDefaults) {
        if (entry.codec == codec) {
            *initialQuantiser = entry.quantiser;
            *matrixIndex = entry.matrix;
        }
    }
}

void ProResEncoder::GetFrameBufferSize(uint32_t codec, bool hasAlpha, uint32_t width,
                                       uint32_t height, uint32_t* bufferBytes,
                                       uint32_t* targetBytes) {
    if (bufferBytes)
        *bufferBytes =
            uint32_t(std::min(RequiredCapacity(codec, hasAlpha, width, height), kMaxBytes));
    // Alpha isn't counted here, so the target can be far below the buffer size.
    if (targetBytes)
        *targetBytes = uint32_t(
            std::min(TargetBytes(RequiredCapacity(codec, false, width, height)), kMaxBytes));
}

ProResEncoderHandle* ProResEncoder::Create(int32_t threadCount, void (*threadStartHook)()) {
    try {
        return new ProResEncoderHandle(threadCount, threadStartHook);
    } catch (const std::bad_alloc&) {
        return nullptr;
    }
}

void ProResEncoder::Destroy(ProResEncoderHandle* handle) {
    delete handle;
}

int32_t ProResEncoder::SetProperty(ProResEncoderHandle* handle, uint32_t property, int32_t size,
                                   const uint32_t* value) {
    if (!handle || !value)
        return kBadArgument;

    constexpr uint32_t kMaxCode = std::numeric_limits<int32_t>::max();
    // Built at each call, since the destinations lie in this handle. A value is stored only after
    // its size and range have passed, so a refused one leaves the old setting in place.
    const struct {
        uint32_t property;
        uint32_t largest;
        uint32_t* destination;
    } properties[] = {
        {FourCharCode("fasp"), 3, &handle->engine.aspectRatioCode},
        {FourCharCode("spff"), 8, &handle->engine.frameRateCode},
        {FourCharCode("fcol"), kMaxCode, &handle->colourPrimaries},
        {FourCharCode("fxfr"), kMaxCode, &handle->transferCharacteristic},
        {FourCharCode("fmat"), kMaxCode, &handle->matrixCoefficients},
    };
    for (const auto& entry : properties) {
        if (entry.property != property)
            continue;
        if (size != sizeof(*value))
            return kBadPropertySize;
        if (*value > entry.largest)
            return kBadArgument;
        *entry.destination = *value;
        return kSuccess;
    }
    return kUnknownProperty;
}

int32_t ProResEncoder::EncodeFrame(ProResEncoderHandle* handle, const ProResFrameSettings* settings,
                                   const ProResSourceFrame* source, uint8_t* output,
                                   int32_t capacity, int32_t* written, uint8_t* alphaOpaque) {
    // The pointers are tested first because the later conditions read through them. Where the
    // needed capacity exceeds the largest int32_t, no capacity is enough and the frame is refused.
    if (!handle || !settings || !source || !output || settings->interlaceMode > 2 ||
        !IsReadable(*source, settings->interlaceMode) ||
        capacity <
            RequiredCapacity(settings->codec, settings->hasAlpha, source->width, source->height))
        return kBadArgument;

    // Kept in locals, so that the caller's `written` and `alphaOpaque` change only on success.
    int32_t frameBytes = 0;
    bool isOpaque = true;
    try {
        const int32_t result =
            handle->engine.EncodeFrame(FrameParams(*handle, *settings, *source), *source,
                                       {output, size_t(capacity)}, frameBytes, isOpaque);
        if (result != kSuccess)
            return result;
    } catch (const std::bad_alloc&) {
        return kOutOfMemory;
    }
    if (written)
        *written = frameBytes;
    if (alphaOpaque)
        *alphaOpaque = isOpaque;
    return kSuccess;
}
