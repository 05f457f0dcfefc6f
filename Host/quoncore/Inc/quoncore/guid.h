#pragma once

#include "quoncore/Export.h"

#include <array>
#include <compare>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <span>
#include <string_view>

namespace quoncore::utility {

// Sixteen bytes that name a thing, ordered as unsigned bytes. The null GUID names nothing.
class Guid {
public:
    using Bytes = std::array<uint8_t, 16>;

    constexpr Guid() = default;
    // "7EE0AB59-0123-4567-89ab-cdef01234567", in either case. Any other text gives the null GUID.
    constexpr explicit Guid(std::string_view text) : mBytes(Parse(text)) {}

    QUON_API static Guid CreateUnique();
    static constexpr Guid GuidFromBytes(std::span<const uint8_t, 16> bytes) {
        Guid guid;
        for (size_t i = 0; i < bytes.size(); ++i)
            guid.mBytes[i] = bytes[i];
        return guid;
    }
    constexpr const Bytes& GuidToBytes() const { return mBytes; } // in the order of the text

    friend constexpr auto operator<=>(const Guid&, const Guid&) = default;

private:
    static constexpr int GetHexDigit(char character) {
        if (character >= '0' && character <= '9')
            return character - '0';
        const char lowerCase = char(character | 0x20);
        return lowerCase >= 'a' && lowerCase <= 'f' ? lowerCase - 'a' + 10 : -1;
    }

    static constexpr Bytes Parse(std::string_view text) {
        constexpr std::string_view kShape = "00000000-0000-0000-0000-000000000000";
        if (text.size() != kShape.size())
            return {};
        Bytes bytes{};
        size_t digits = 0;
        for (size_t i = 0; i < text.size(); ++i) {
            const int digit = GetHexDigit(text[i]);
            if (kShape[i] == '-' ? text[i] != '-' : digit < 0)
                return {};
            if (digit >= 0) {
                uint8_t& byte = bytes[digits++ / 2];
                byte = uint8_t(byte << 4 | digit);
            }
        }
        return bytes;
    }

    Bytes mBytes{};
};

} // namespace quoncore::utility

template<>
struct std::hash<quoncore::utility::Guid> {
    size_t operator()(const quoncore::utility::Guid& guid) const noexcept {
        const auto& bytes = guid.GuidToBytes();
        return std::hash<std::string_view>()(
            {reinterpret_cast<const char*>(bytes.data()), bytes.size()});
    }
};
