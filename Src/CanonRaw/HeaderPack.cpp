#include "CanonRaw/HeaderPack.h"

#include "CanonRaw/CanonSDKRuntime.h"
#include "Framework/Trace.h"

#include <iterator>
#include <limits>

namespace Wendrix::CanonRaw {

using quoncore::allocator::RecycledMemory;

namespace {

std::shared_ptr<RecycledMemory> MakeHeaderPack(const MetadataPart& clip1, const MetadataPart& clip2,
                                               const MetadataPart& frame) {
    for (const MetadataPart* part : {&clip1, &clip2, &frame})
        if (!part->data || part->size == 0 || part->size > std::numeric_limits<uint32_t>::max())
            return nullptr;
    const CrmHeaderPart parts[] = {{CRM_HEADER_CLIP1, clip1.data, uint32_t(clip1.size)},
                                   {CRM_HEADER_CLIP2, clip2.data, uint32_t(clip2.size)},
                                   {CRM_HEADER_FRAME, frame.data, uint32_t(frame.size)}};
    constexpr auto kCount = uint32_t(std::size(parts));

    // The status says little here: some versions call the missing buffer a failure.
    uint32_t needed = 0, written = 0;
    CrmCreateHeaderPack(parts, kCount, nullptr, 0, &needed);
    if (needed == 0)
        return nullptr;
    auto memory = RecycledMemory::Create(needed);
    if (!memory->Data() ||
        CrmCreateHeaderPack(parts, kCount, memory->Data(), needed, &written) != CRM_OK ||
        written != needed)
        return nullptr;
    return memory;
}

} // namespace

std::optional<HeaderPack> HeaderPack::Make(const MetadataPart& clip1, const MetadataPart& clip2,
                                           const MetadataPart& frame) {
    if (auto memory = MakeHeaderPack(clip1, clip2, frame))
        return HeaderPack(std::move(memory));
    WENDRIX_TRACE(1, kCanonTraceCategory, "Cannot decode: invalid CanonRaw metadata");
    return std::nullopt;
}

bool HeaderPack::IsCinemaRawLight() const {
    uint32_t formatId = 0;
    return CrmGetFormatId(Data(), Size(), &formatId) == CRM_OK &&
           formatId == CRM_FORMAT_CINEMA_RAW_LIGHT;
}

} // namespace Wendrix::CanonRaw
