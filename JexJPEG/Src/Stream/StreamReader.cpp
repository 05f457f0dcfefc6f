#include "Stream/StreamReader.h"

#include "Core/Exceptions.h"

#include <algorithm>

namespace JexJPEG::Impl {

bool JPEGStreamReader::Ensure(uint32_t count) {
    const uint32_t wanted = std::min<uint32_t>(count, sizeof(mLookahead));
    uint32_t held = uint32_t(Window().size());
    if (held >= wanted)
        return true;
    std::copy(mNext, mEnd, mLookahead); // at most one byte, to the front
    while (held < wanted) {
        const uint32_t delivered = ReadSource(mLookahead + held, wanted - held);
        if (delivered == 0)
            break;
        held += delivered;
    }
    SetWindow(mLookahead, mLookahead + held);
    return held == wanted;
}

void JPEGStreamReader::Read(void* buffer, uint32_t count) {
    uint8_t* target = static_cast<uint8_t*>(buffer);
    const uint32_t held = uint32_t(std::min<size_t>(count, Window().size()));
    target = std::copy_n(mNext, held, target);
    Advance(held);
    for (uint32_t rest = count - held; rest > 0;) {
        const uint32_t delivered = ReadSource(target, rest);
        if (delivered == 0)
            ThrowReadFailed();
        target += delivered;
        rest -= delivered;
    }
}

void JPEGStreamReader::Skip(uint32_t count) {
    const uint32_t held = uint32_t(std::min<size_t>(count, Window().size()));
    Advance(held);
    const uint32_t rest = count - held;
    if (rest > 0 && !(mSource && mSource->skip && mSource->skip(mSource->context, rest)))
        ThrowSkipFailed();
}

uint32_t JPEGStreamReader::ReadSource(uint8_t* buffer, uint32_t count) {
    if (mSourceFailed || !mSource || !mSource->read)
        return 0;
    uint32_t delivered = 0;
    mSourceFailed = !mSource->read(mSource->context, buffer, count, &delivered);
    return std::min(delivered, count);
}

void JPEGStreamReader::Fetch(uint32_t count) {
    if (!Ensure(count))
        ThrowReadFailed();
}

} // namespace JexJPEG::Impl
