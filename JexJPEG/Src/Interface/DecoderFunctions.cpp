#include "Core/Allocation.h"
#include "Core/Guard.h"
#include "Core/Initialize.h"
#include "Decoding/JPEGDecoder.h"
#include "Interface/MemoryReader.h"
#include "JexJPEG/Functions.h"
#include "Scaling/ScaledDecoder.h"

#include <algorithm>
#include <memory>

using namespace JexJPEG::Impl;

struct JexJPEGDecoder final : JPEGAllocator {
    std::unique_ptr<JPEGStreamData> data; // of a memory source; the decoder reads it
    std::unique_ptr<JPEGDecoderBase> decoder;
    CreationMode mode = CreationMode::Normal;
};

namespace {

struct Source {
    const JexJPEGReader* reader;
    bool buffered;
    CreationMode mode;
};

std::unique_ptr<JPEGDecoderBase> MakeDecoder(const Source& source,
                                             const JexJPEGDecoderOptions& options, bool tolerant,
                                             const JexJPEGWarningHandler* warningHandler) {
    if (HasDivisors(options, 1) || HasDivisors(options, 8)) {
        return std::unique_ptr<JPEGDecoderBase>(new JPEGDecoder(
            *source.reader, options, !tolerant, warningHandler, source.buffered, source.mode));
    }
    return std::unique_ptr<JPEGDecoderBase>(
        new JPEGScaledDecoder(*source.reader, options, !tolerant, warningHandler, source.buffered));
}

int32_t CreateFromReader(const Source& source, const JexJPEGDecoderOptions* options,
                         uint8_t tolerant, const JexJPEGWarningHandler* warningHandler,
                         JexJPEGDecoder** decoder) {
    return GuardAllocating([&] {
        if (!source.reader || !options || !decoder)
            ThrowInvalidArgument();
        auto handle = std::make_unique<JexJPEGDecoder>();
        handle->decoder = MakeDecoder(source, *options, tolerant, warningHandler);
        handle->mode = source.mode;
        *decoder = handle.release();
    });
}

int32_t CreateFromMemory(const JexJPEGMemorySource* source, const JexJPEGDecoderOptions* options,
                         uint8_t tolerant, const JexJPEGWarningHandler* warningHandler,
                         JexJPEGDecoder** decoder, CreationMode mode) {
    return GuardAllocating([&] {
        if (!source || !options || !decoder)
            ThrowInvalidArgument();
        auto handle = std::make_unique<JexJPEGDecoder>();
        handle->data = std::make_unique<JPEGStreamData>(*source);
        const JexJPEGReader reader = handle->data->Reader();
        handle->decoder = MakeDecoder({&reader, true, mode}, *options, tolerant, warningHandler);
        handle->mode = mode;
        *decoder = handle.release();
    });
}

// The pairs by which callers name a reduced size.
struct ScalePair {
    uint16_t first;
    uint16_t second;
    CreationMode mode;
};
constexpr ScalePair kScalePairs[] = {
    {1, 1, CreationMode::Normal},        {2, 2, CreationMode::Half},
    {4, 4, CreationMode::Quarter},       {8, 8, CreationMode::Eighth},
    {3, 4, CreationMode::ThreeQuarters},
};

const ScalePair* FindScalePair(uint16_t first, uint16_t second) {
    const auto found = std::ranges::find_if(kScalePairs, [=](const ScalePair& pair) {
        return pair.first == first && pair.second == second;
    });
    return found != std::end(kScalePairs) ? found : nullptr;
}

// Most functions: arguments that must be there, then one operation of the decoder.
template<typename Work>
int32_t WithDecoder(JexJPEGDecoder* decoder, bool argumentsGiven, Work work) {
    if (!decoder || !argumentsGiven)
        return eJexJPEGErrorInvalidArgument;
    return Guard([&] { work(*decoder->decoder); });
}

} // namespace

int32_t JexJPEGInitialize(const JexJPEGAllocatorHooks* hooks) {
    return Guard([&] {
        if (!hooks || !hooks->allocate || !hooks->free)
            ThrowInvalidArgument();
        InitializeLibrary(*hooks);
    });
}

void JexJPEGTerminate() {
    TerminateLibrary();
}

int32_t JexJPEGDecoderOptionsInit(JexJPEGDecoderOptions* options) {
    if (!options)
        return eJexJPEGErrorInvalidArgument;
    *options = {1, 1, 0, 0, nullptr};
    return eJexJPEGErrorNone;
}

int32_t JexJPEGDecoderCreate(const JexJPEGReader* source, const JexJPEGDecoderOptions* options,
                             uint8_t tolerant, const JexJPEGWarningHandler* warningHandler,
                             JexJPEGDecoder** decoder, uint32_t scaleMode) {
    return CreateFromReader({source, true, static_cast<CreationMode>(scaleMode)}, options, tolerant,
                            warningHandler, decoder);
}

int32_t JexJPEGDecoderCreateFromMemory(const JexJPEGMemorySource* source,
                                       const JexJPEGDecoderOptions* options, uint8_t tolerant,
                                       const JexJPEGWarningHandler* warningHandler,
                                       JexJPEGDecoder** decoder) {
    return CreateFromMemory(source, options, tolerant, warningHandler, decoder,
                            CreationMode::Normal);
}

int32_t JexJPEGDecoderCreateFromMemoryScaled(const JexJPEGMemorySource* source,
                                             const JexJPEGDecoderOptions* options, uint8_t tolerant,
                                             const JexJPEGWarningHandler* warningHandler,
                                             JexJPEGDecoder** decoder, uint16_t first,
                                             uint16_t second) {
    const ScalePair* pair = FindScalePair(first, second);
    if (!options || !pair || (IsReduced(pair->mode) && !HasDivisors(*options, 1)))
        return eJexJPEGErrorInvalidArgument;
    return CreateFromMemory(source, options, tolerant, warningHandler, decoder, pair->mode);
}

int32_t JexJPEGDecoderCreateUnbuffered(const JexJPEGReader* source,
                                       const JexJPEGDecoderOptions* options, uint8_t tolerant,
                                       const JexJPEGWarningHandler* warningHandler,
                                       JexJPEGDecoder** decoder) {
    return CreateFromReader({source, false, CreationMode::Normal}, options, tolerant,
                            warningHandler, decoder);
}

void JexJPEGDecoderDestroy(JexJPEGDecoder* decoder) {
    delete decoder;
}

int32_t JexJPEGDecoderGetOptions(JexJPEGDecoder* decoder, JexJPEGDecodeOptions* options) {
    return WithDecoder(decoder, options,
                       [&](JPEGDecoderBase& base) { *options = base.GetOptions(); });
}

int32_t JexJPEGDecoderSetOptions(JexJPEGDecoder* decoder, const JexJPEGDecodeOptions* options) {
    return WithDecoder(decoder, options, [&](JPEGDecoderBase& base) { base.SetOptions(*options); });
}

int32_t JexJPEGDecoderSetColorType(JexJPEGDecoder* decoder, uint32_t colorType) {
    return WithDecoder(decoder, true, [&](JPEGDecoderBase& base) { base.SetColorType(colorType); });
}

int32_t JexJPEGDecoderSetUpsampling(JexJPEGDecoder* decoder, uint32_t mode) {
    return WithDecoder(decoder, true, [&](JPEGDecoderBase& base) { base.SetUpsampling(mode); });
}

int32_t JexJPEGDecoderSetMaxDimensions(JexJPEGDecoder* decoder, uint32_t width, uint32_t height) {
    return WithDecoder(decoder, true,
                       [&](JPEGDecoderBase& base) { base.SetMaxDimensions(width, height); });
}

int32_t JexJPEGDecoderHasFastPath(JexJPEGDecoder* decoder, uint8_t* hasFastPath) {
    return WithDecoder(decoder, hasFastPath,
                       [&](JPEGDecoderBase& base) { *hasFastPath = base.HasFastPath(); });
}

int32_t JexJPEGDecoderHasMoreRows(JexJPEGDecoder* decoder, uint8_t* hasMoreRows) {
    return WithDecoder(decoder, true, [&](JPEGDecoderBase& base) {
        const bool more = base.HasMoreRows();
        if (hasMoreRows)
            *hasMoreRows = more;
    });
}

int32_t JexJPEGDecoderGetStripeInfo(JexJPEGDecoder* decoder, JexJPEGStripe* stripe) {
    return WithDecoder(decoder, true, [&](JPEGDecoderBase& base) {
        const JexJPEGStripe next = base.GetStripeInfo();
        if (stripe)
            *stripe = next;
    });
}

int32_t JexJPEGDecoderReadHeader(JexJPEGDecoder* decoder, const JexJPEGMetaDataHandler* handler,
                                 JexJPEGImageInfo* info) {
    return JexJPEGDecoderReadHeaderAndTables(decoder, handler, info, nullptr);
}

int32_t JexJPEGDecoderReadHeaderAndTables(JexJPEGDecoder* decoder,
                                          const JexJPEGMetaDataHandler* handler,
                                          JexJPEGImageInfo* info, JexJPEGTables* tables) {
    return WithDecoder(decoder, info,
                       [&](JPEGDecoderBase& base) { base.ReadHeader(handler, *info, tables); });
}

int32_t JexJPEGDecoderDecode(JexJPEGDecoder* decoder, uint32_t colorType,
                             const JexJPEGPlaneLayout* layout) {
    return JexJPEGDecoderDecodeScaled(decoder, colorType, layout, 1, 1);
}

int32_t JexJPEGDecoderDecodeScaled(JexJPEGDecoder* decoder, uint32_t colorType,
                                   const JexJPEGPlaneLayout* layout, uint16_t first,
                                   uint16_t second) {
    const ScalePair* pair = FindScalePair(first, second);
    if (!decoder || !layout || !pair || pair->mode == CreationMode::Eighth)
        return eJexJPEGErrorInvalidArgument;
    // The caller's planes are as small as the pair says.
    if (IsReduced(pair->mode) && pair->mode != decoder->mode)
        return eJexJPEGErrorInvalidArgument;
    return GuardAllocating([&] { decoder->decoder->DecodeInto(colorType, *layout); });
}

int32_t JexJPEGDecoderDecodeToWriter(JexJPEGDecoder* decoder, uint32_t colorType,
                                     const JexJPEGTiledContentWriter* writer) {
    return WithDecoder(decoder, writer,
                       [&](JPEGDecoderBase& base) { base.Decode(colorType, *writer); });
}

int32_t JexJPEGDecoderDecodeNextStripe(JexJPEGDecoder* decoder, const JexJPEGPlaneLayout* layout) {
    return WithDecoder(decoder, layout,
                       [&](JPEGDecoderBase& base) { base.DecodeNextStripe(*layout); });
}
