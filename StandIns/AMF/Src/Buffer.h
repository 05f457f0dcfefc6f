/*
 * Buffer holds a sample's bytes, its own or a caller's, and EmptyData just a time stamp. Readers
 * go through mBytes, which points into mOwn once Convert has asked for memory other than the
 * host's.
 */
#pragma once

#include "Object.h"

#include "AMF/Data.h"

#include <atomic>
#include <span>
#include <vector>

namespace AMFRuntime {

class Buffer final : public Object<AMFBuffer, AMFData> {
public:
    explicit Buffer(std::vector<uint8_t> bytes) : mOwn(std::move(bytes)), mBytes(mOwn) {}
    // Nothing is copied here: the caller's bytes must stay until Convert copies them or the buffer
    // is gone.
    explicit Buffer(std::span<uint8_t> callersBytes) : mBytes(callersBytes) {}

    void SetPts(int64_t stamp) override { mStamp = stamp; }
    int64_t GetPts() override { return mStamp; }
    AMFResult Convert(AMFMemoryType type) override;
    void* GetNative() override { return mBytes.data(); }
    size_t GetSize() override { return mBytes.size(); }

private:
    std::vector<uint8_t> mOwn;
    std::span<uint8_t> mBytes;
    int64_t mStamp = 0;
};

// Stands for the picture that a sample doesn't have.
class EmptyData final : public Object<AMFData> {
public:
    explicit EmptyData(int64_t stamp) : mStamp(stamp) {}

    void SetPts(int64_t stamp) override { mStamp = stamp; }
    int64_t GetPts() override { return mStamp; }
    AMFResult Convert(AMFMemoryType) override { return AMF_NOT_SUPPORTED; }

private:
    int64_t mStamp;
};

} // namespace AMFRuntime
