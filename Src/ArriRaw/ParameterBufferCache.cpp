/*
 * Hands out page-locked parameter buffers and takes them back for reuse. GetBuffer tries the free
 * list first and allocates otherwise; the deleter of the pointer it returns puts the buffer back.
 * The mutex guards the free list alone, so CUDA allocates outside the lock.
 */
#include "ArriRaw/ParameterBufferCache.h"

#include <CUDA/Runtime.h>

#include <utility>

namespace Wendrix::ArriRaw::HdeDecoder {

std::unique_ptr<ParameterBuffer> ParameterBuffer::Allocate(size_t size) {
    constexpr uint32_t kMapped = 2;
    void* data = nullptr;
    if (cudaHostAlloc(&data, size, kMapped) != cudaSuccess)
        return nullptr;
    return std::unique_ptr<ParameterBuffer>(new ParameterBuffer(data, size));
}

ParameterBuffer::~ParameterBuffer() {
    cudaFreeHost(mData);
}

std::unique_ptr<ParameterBuffer> ParameterBufferCache::TakeFreeBuffer() {
    const std::scoped_lock lock(mMutex);
    if (mFree.empty())
        return nullptr;
    std::unique_ptr<ParameterBuffer> buffer = std::move(mFree.back());
    mFree.pop_back();
    return buffer;
}

std::shared_ptr<ParameterBuffer> ParameterBufferCache::GetBuffer(size_t size) {
    std::unique_ptr<ParameterBuffer> buffer = TakeFreeBuffer();
    // A buffer of another size is freed by the assignment: asking for 8192 when 4096 lies on top
    // replaces it.
    if (!buffer || buffer->Size() != size)
        buffer = ParameterBuffer::Allocate(size);
    if (!buffer)
        return nullptr;
    // The deleter shares ownership of the cache, so a buffer still in flight can outlive the
    // decoder and yet find its way back.
    return {buffer.release(), [cache = shared_from_this()](ParameterBuffer* returned) {
                std::unique_ptr<ParameterBuffer> owner(returned);
                const std::scoped_lock lock(cache->mMutex);
                cache->mFree.push_back(std::move(owner));
            }};
}

} // namespace Wendrix::ArriRaw::HdeDecoder
