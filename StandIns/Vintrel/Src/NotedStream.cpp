#include "NotedStream.h"

#include <algorithm>

namespace Vintrel {

int32_t NotedStream::auxinfo(uint32_t id, const void* record, uint32_t size) {
    if (id == kAuxAccessUnit && size >= sizeof(access_unit_info)) {
        const auto& unit = *static_cast<const access_unit_info*>(record);
        const bool isFirst = mNotes.count == 0;
        mNotes.firstTime = isFirst ? unit.time : std::min(mNotes.firstTime, unit.time);
        mNotes.lastTime = isFirst ? unit.time : std::max(mNotes.lastTime, unit.time);
        mNotes.largest = std::max(mNotes.largest, unit.size);
        mNotes.bytes += unit.size;
        ++mNotes.count;
    }
    return mOutput.auxinfo(id, record, size);
}

} // namespace Vintrel
