#include "Samples/Kind.h"

#include <algorithm>

namespace Samples {

namespace {

// Registrars of other files may come before this file's statics.
std::vector<Kind>& Registered() {
    static std::vector<Kind> kinds;
    return kinds;
}

} // namespace

std::shared_ptr<quoncore::allocator::RecycledMemory> ToMemory(std::span<const uint8_t> bytes) {
    auto memory = quoncore::allocator::RecycledMemory::Create(bytes.size());
    std::ranges::copy(std::as_bytes(bytes), memory->Data());
    return memory;
}

KindRegistrar::KindRegistrar(std::initializer_list<Kind> kinds) {
    Registered().insert(Registered().end(), kinds);
}

std::vector<Kind> Kinds() {
    std::vector<Kind> kinds = Registered();
    std::ranges::sort(kinds, {}, &Kind::name);
    return kinds;
}

std::vector<Kind> KindsOf(Wendrix::CodecType type) {
    std::vector<Kind> kinds = Kinds();
    std::erase_if(kinds, [&](const Kind& kind) { return kind.type != type; });
    return kinds;
}

} // namespace Samples
