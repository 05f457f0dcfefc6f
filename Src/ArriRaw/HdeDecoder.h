/*
 * Defines a decoder for HDE-compressed frames that plugs into the SDK as a transform instance, and
 * the base that the CUDA decoder builds on. The protected helpers are steps for a push: OpenFrame
 * makes a context from the compressed sample, GetPicture asks that context for the size of the
 * picture, and DescribeOutput derives the metadata of the decoded sample. The context has to be
 * opened first, and the input sample must outlive it.
 */
#pragma once

#include <ArriImageSDK/Transform.h>
#include <HDEDecoder/HDEDecoder.h>

#include <memory>

namespace Wendrix::ArriRaw::HdeDecoder {

using ArriImageSdk::Result;
using ArriImageSdk::SharedPtr;
using ArriImageSdk::Platform::ICommandQueueProvider;
using ArriImageSdk::Platform::IMemoryAllocator;
using ArriImageSdk::Transform::IAsyncSample;

// Decodes on the processors, the halves of a frame side by side. Any thread may push.
class HdeDecoder : public ArriImageSdk::Transform::ITransformInstance {
public:
    explicit HdeDecoder(const ArriImageSdk::Metadata::IMetaElement& metadata);

    // The object deletes itself, so it must live on the heap and must not be touched after this
    // call.
    void release() const override { delete this; }
    ArriImageSdk::Types::UUID interfaceId() const override;
    ArriImageSdk::Types::UUID inputPlatform() const override;
    ArriImageSdk::Types::UUID outputPlatform() const override;
    ArriImageSdk::Types::UUID processingPlatform() const override;
    Result push(const SharedPtr<IAsyncSample>& input, const SharedPtr<ICommandQueueProvider>& queue,
                const SharedPtr<IMemoryAllocator>& outputAllocator,
                const SharedPtr<IMemoryAllocator>& allocator,
                SharedPtr<IAsyncSample>& output) override;
    Result precharge(SharedPtr<ArriImageSdk::Platform::ITaskFuture> future) override;

protected:
    // Lets unique_ptr hand the context back to the C library, so an early return from a push frees
    // it too.
    struct DestroyContext {
        void operator()(codex_hde_decode_ctx* context) const { codex_hde_decode_destroy(context); }
    };
    using Context = std::unique_ptr<codex_hde_decode_ctx, DestroyContext>;

    struct Picture {
        // The size that the output block is allocated with.
        size_t bytes = 0;
        uint32_t pitch = 0; // bytes from a row to the next
    };

    // The context refers to the sample's memory.
    Result OpenFrame(const SharedPtr<IAsyncSample>& input, uint32_t parts, Context& context) const;
    Result GetPicture(const codex_hde_decode_ctx& context, Picture& picture) const;

    // Number sets the type in which the pitch is stored as a property; the CUDA decoder passes a
    // uint64_t.
    template<typename Number>
    static SharedPtr<const ArriImageSdk::Metadata::IMetaElement>
    DescribeOutput(const IAsyncSample& input, Number pitch);

private:
    // Fixed at construction, so pushes on several threads can read it without a lock.
    const uint32_t mImageType;
};

template<typename Number>
SharedPtr<const ArriImageSdk::Metadata::IMetaElement>
HdeDecoder::DescribeOutput(const IAsyncSample& input, Number pitch) {
    // The input's metadata may have other holders, so the pitch goes into a clone.
    const auto metadata = input.metadata()->clone();
    metadata->setProperty(ArriImageSdk::Metadata::Structural::Properties::pitch(),
                          ArriImageSdk::Metadata::makePropertyValue(pitch));
    return metadata;
}

} // namespace Wendrix::ArriRaw::HdeDecoder
