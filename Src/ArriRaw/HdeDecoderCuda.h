#pragma once

#include "ArriRaw/HdeDecoder.h"
#include "ArriRaw/ParameterBufferCache.h"

namespace Wendrix::ArriRaw::HdeDecoder {

// Decodes on the stream of a CUDA queue: push returns before the picture is there, and the output
// sample's future tells when it is.
class HdeDecoderCuda final : public HdeDecoder {
public:
    explicit HdeDecoderCuda(const ArriImageSdk::Metadata::IMetaElement& metadata)
        : HdeDecoder(metadata) {}

    ArriImageSdk::Types::UUID outputPlatform() const override;
    ArriImageSdk::Types::UUID processingPlatform() const override;
    Result push(const SharedPtr<IAsyncSample>& input, const SharedPtr<ICommandQueueProvider>& queue,
                const SharedPtr<IMemoryAllocator>& outputAllocator,
                const SharedPtr<IMemoryAllocator>& allocator,
                SharedPtr<IAsyncSample>& output) override;

private:
    const std::shared_ptr<ParameterBufferCache> mParameterBuffers =
        std::make_shared<ParameterBufferCache>();
};

} // namespace Wendrix::ArriRaw::HdeDecoder
