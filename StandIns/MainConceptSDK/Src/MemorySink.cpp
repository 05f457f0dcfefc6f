#include "MainConceptSDK/Bufstreams.h"

#include <Calls/Calls.h>

#include <memory>
#include <new>
#include <vector>

namespace MainConceptSDK {

namespace {

class MemorySink final : public bufstream {
public:
    explicit MemorySink(uint32_t size) : mMemory(size) {}

    uint8_t* request(uint32_t size) override {
        return size <= mMemory.size() ? mMemory.data() : nullptr;
    }
    uint32_t confirm(uint32_t size) override { return size; }

private:
    uint32_t LargestRequest() const override { return uint32_t(mMemory.size()); }

    Calls::Alive mAlive{"bufstream"};
    std::vector<uint8_t> mMemory;
};

} // namespace

bufstream* NewMemorySink(uint32_t size) try {
    if (size == 0 || Calls::Enter("NewMemorySink"))
        return nullptr;
    return new MemorySink(size);
} catch (const std::bad_alloc&) {
    return nullptr;
}

} // namespace MainConceptSDK
