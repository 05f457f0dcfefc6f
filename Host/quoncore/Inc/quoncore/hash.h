// Names for things that are made of others.
#pragma once

#include "quoncore/Export.h"
#include "quoncore/guid.h"

#include <array>
#include <cstddef>
#include <cstdint>

namespace quoncore::utility {

// MurmurHash3 with 128 bits, over bytes that arrive in any portions.
class Murmur3MixerState {
private:
    friend QUON_API void UpdateHashState(Murmur3MixerState&, const void*, size_t);
    friend QUON_API Guid GetHashResult(const Murmur3MixerState&);

    std::array<uint64_t, 2> mHash{};
    std::array<uint8_t, 16> mBlock{}; // begun, filled with zeroes
    uint64_t mCount = 0;              // of all bytes
};
using HashValueMixerState = Murmur3MixerState;

QUON_API void UpdateHashState(Murmur3MixerState& state, const void* bytes, size_t count);
QUON_API Guid GetHashResult(const Murmur3MixerState& state); // of the bytes so far

} // namespace quoncore::utility
