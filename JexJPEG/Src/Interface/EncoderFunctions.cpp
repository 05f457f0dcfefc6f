#include "Core/Guard.h"
#include "Encoding/JPEGEncoder.h"
#include "JexJPEG/Functions.h"

#include <algorithm>
#include <limits>
#include <memory>

using namespace JexJPEG::Impl;

struct JexJPEGEncoder final : JPEGAllocator {
    std::unique_ptr<JPEGEncoder> encoder;
};

namespace {

// Null handles and arguments are refused before any work.
template<typename Work, typename... Arguments>
int32_t Call(JexJPEGEncoder* handle, Work work, const Arguments*... arguments) {
    if (!handle || (... || !arguments))
        return eJexJPEGErrorInvalidArgument;
    return Guard([&] { work(*handle->encoder); });
}

} // namespace

int32_t JexJPEGEncoderParametersInit(JexJPEG::EncoderOptions* options) {
    if (!options)
        return eJexJPEGErrorInvalidArgument;
    *options = {.method = 8};
    return eJexJPEGErrorNone;
}

int32_t JexJPEGEncoderCreate(const JexJPEGWriter* writer, const JexJPEG::EncoderOptions* options,
                             JexJPEGEncoder** encoder, uint32_t variant) {
    if (!encoder)
        return eJexJPEGErrorNone;
    *encoder = nullptr;
    return GuardAllocating([&] {
        if (!writer || !options)
            ThrowInvalidArgument();
        auto handle = std::make_unique<JexJPEGEncoder>();
        handle->encoder = std::make_unique<JPEGEncoder>(*writer, *options, variant);
        *encoder = handle.release();
    });
}

void JexJPEGEncoderDestroy(JexJPEGEncoder* encoder) {
    delete encoder;
}

int32_t JexJPEGEncoderGetEncodedSize(JexJPEGEncoder* encoder, uint32_t* size) {
    return Call(
        encoder,
        [&](const JPEGEncoder& impl) {
            constexpr uint64_t kMost = std::numeric_limits<uint32_t>::max();
            *size = uint32_t(std::min(impl.GetBytesWritten(), kMost));
        },
        size);
}

int32_t JexJPEGEncoderGetParameters(JexJPEGEncoder* encoder,
                                    JexJPEG::EncoderParameters* parameters) {
    return Call(
        encoder, [&](const JPEGEncoder& impl) { *parameters = impl.GetParameters(); }, parameters);
}

int32_t JexJPEGEncoderSetParameters(JexJPEGEncoder* encoder,
                                    const JexJPEG::EncoderParameters* parameters) {
    return Call(
        encoder, [&](JPEGEncoder& impl) { impl.SetParameters(*parameters); }, parameters);
}

int32_t JexJPEGEncoderSetMode(JexJPEGEncoder* encoder, uint32_t mode) {
    return Call(encoder, [&](JPEGEncoder& impl) { impl.SetMode(mode); });
}

int32_t JexJPEGEncoderSetPreviewPlanes(JexJPEGEncoder* encoder, const JexJPEGPlaneLayout* planes) {
    return Call(
        encoder, [&](JPEGEncoder& impl) { impl.SetPreviewPlanes(*planes); }, planes);
}

int32_t JexJPEGEncoderSetPreviewTaskScheduler(JexJPEGEncoder* encoder,
                                              const JexJPEGTaskScheduler* scheduler) {
    return Call(
        encoder, [&](JPEGEncoder& impl) { impl.SetPreviewTaskScheduler(*scheduler); }, scheduler);
}

int32_t JexJPEGEncoderWriteBytes(JexJPEGEncoder* encoder, const void* data, uint32_t size) {
    return Call(encoder, [&](JPEGEncoder& impl) { impl.WriteBytes(data, size); });
}

int32_t JexJPEGEncoderWriteMarkerSegment(JexJPEGEncoder* encoder,
                                         const JexJPEGMarkerSegment* segment) {
    return Call(
        encoder, [&](JPEGEncoder& impl) { impl.WriteMarkerSegment(*segment); }, segment);
}

int32_t JexJPEGEncoderEncodeImage(JexJPEGEncoder* encoder, const JexJPEGImageInfo* info,
                                  const JexJPEGTiledContentReader* reader) {
    return Call(
        encoder, [&](JPEGEncoder& impl) { impl.Encode(*info, *reader); }, info, reader);
}

int32_t JexJPEGEncoderEncodeToMemory(JexJPEGEncoder* encoder, const JexJPEGImageInfo* info,
                                     const JexJPEGPlaneLayout* planes) {
    return Call(
        encoder, [&](JPEGEncoder& impl) { impl.Encode(*info, *planes); }, info, planes);
}

int32_t JexJPEGEncoderBeginEncode(JexJPEGEncoder* encoder, const JexJPEGImageInfo* info) {
    return Call(
        encoder, [&](JPEGEncoder& impl) { impl.BeginEncode(*info); }, info);
}

int32_t JexJPEGEncoderEncodeFromContentReader(JexJPEGEncoder* encoder, JexJPEGStripe band,
                                              const JexJPEGPlaneLayout* planes) {
    return Call(
        encoder, [&](JPEGEncoder& impl) { impl.EncodeFromContentReader(band, *planes); }, planes);
}

int32_t JexJPEGEncoderGetBandInfo(JexJPEGEncoder* encoder, JexJPEGStripe band,
                                  JexJPEGStripe* encoded) {
    return Call(
        encoder, [&](const JPEGEncoder& impl) { *encoded = impl.GetBandInfo(band); }, encoded);
}

int32_t JexJPEGEncodeFromTiles(const JexJPEGTiledContentReader*, const JexJPEGWriter*,
                               const JexJPEG::EncoderOptions*) {
    return eJexJPEGErrorNotImplemented;
}
