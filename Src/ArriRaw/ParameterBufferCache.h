#pragma once

#include <cstddef>
#include <memory>
#include <mutex>
#include <vector>

namespace Wendrix::ArriRaw::HdeDecoder {

// Page-locked memory that the decoder on the device reads its parameters from.
class ParameterBuffer {
public:
    // Null when CUDA refuses.
    static std::unique_ptr<ParameterBuffer> Allocate(size_t size);
    ~ParameterBuffer();
    ParameterBuffer(const ParameterBuffer&) = delete;
    ParameterBuffer& operator=(const ParameterBuffer&) = delete;

    void* Data() const { return mData; }
    size_t Size() const { return mSize; }

private:
    ParameterBuffer(void* data, size_t size) : mData(data), mSize(size) {}

    void* const mData;
    const size_t mSize;
};

// As many buffers as there ever were frames in flight, since page-locked memory is slow to make.
// Always a shared object. Any thread may call, and give buffers back.
class ParameterBufferCache : public std::enable_shared_from_this<ParameterBufferCache> {
public:
    // The one that was given back last, or a new one in its place when it has another size. Null
    // when CUDA refuses. It comes back with the last pointer.
    std::shared_ptr<ParameterBuffer> GetBuffer(size_t size);

private:
    std::unique_ptr<ParameterBuffer> TakeFreeBuffer();

    std::mutex mMutex;
    std::vector<std::unique_ptr<ParameterBuffer>> mFree;
};

} // namespace Wendrix::ArriRaw::HdeDecoder
