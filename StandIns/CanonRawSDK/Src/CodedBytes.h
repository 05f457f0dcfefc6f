// Numbers in headers and frames, the lowest byte first.
#pragma once

#include <cstdint>
#include <cstring>
#include <span>
#include <vector>

namespace CanonRawSDK {

using Bytes = std::span<const uint8_t>;

template<typename Number>
void Append(std::vector<uint8_t>& data, Number number) {
    for (size_t i = 0; i < sizeof(number); ++i)
        data.push_back(uint8_t(number >> 8 * i));
}

// The data reach so far.
template<typename Number>
Number NumberAt(Bytes data, size_t place) {
    Number number;
    std::memcpy(&number, data.data() + place, sizeof(number));
    return number;
}

} // namespace CanonRawSDK
