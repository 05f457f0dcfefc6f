// What the SDK reads of a clip and a frame: their three metadata buffers as one.
#pragma once

#include <CanonRawSDK/CrmSdk.h>
#include <quoncore/allocator.h>

#include <cstddef>
#include <memory>
#include <optional>

namespace Wendrix::CanonRaw {

struct MetadataPart {
    MetadataPart() = default;
    MetadataPart(const void* bytes, uint64_t byteCount) : data(bytes), size(byteCount) {}
    explicit MetadataPart(const std::shared_ptr<quoncore::allocator::RecycledMemory>& memory)
        : data(memory ? memory->Data() : nullptr), size(memory ? memory->Size() : 0) {}

    const void* data = nullptr;
    uint64_t size = 0;
};

class HeaderPack {
public:
    // Empty, and traced, when a part is missing or the SDK can't read them.
    static std::optional<HeaderPack> Make(const MetadataPart& clip1, const MetadataPart& clip2,
                                          const MetadataPart& frame);

    const void* Data() const { return mMemory->Data(); }
    uint32_t Size() const { return uint32_t(mMemory->Size()); }

    bool IsCinemaRawLight() const;

    // Whether the SDK knows the item, which has the type that CrmSdk.h names for it.
    template<typename Value>
    bool Read(CrmImageInfoItem item, Value& value) const {
        return CrmGetImageInfo(CRM_FORMAT_CINEMA_RAW_LIGHT, Data(), Size(), item, &value) == CRM_OK;
    }

private:
    using Memory = std::shared_ptr<quoncore::allocator::RecycledMemory>;

    explicit HeaderPack(Memory memory) : mMemory(std::move(memory)) {}

    Memory mMemory;
};

} // namespace Wendrix::CanonRaw
