// What all objects of the host's platform have in common: counted references, and interfaces that
// are asked for by identifier.
#pragma once

#include <compare>
#include <cstdint>
#include <string_view>

struct GUID {
    uint32_t Data1;
    uint16_t Data2;
    uint16_t Data3;
    uint8_t Data4[8];

    friend constexpr auto operator<=>(const GUID&, const GUID&) = default;
};

constexpr GUID GUID_NULL{};

// Negative values are failures.
using HRESULT = int32_t;
constexpr HRESULT S_OK = 0;
constexpr HRESULT S_FALSE = 1;
constexpr HRESULT E_NOTIMPL = HRESULT(0x80004001);
constexpr HRESULT E_NOINTERFACE = HRESULT(0x80004002);
constexpr HRESULT E_POINTER = HRESULT(0x80004003);
constexpr HRESULT E_FAIL = HRESULT(0x80004005);
constexpr HRESULT E_UNEXPECTED = HRESULT(0x8000FFFF);
constexpr HRESULT E_OUTOFMEMORY = HRESULT(0x8007000E);
constexpr HRESULT E_INVALIDARG = HRESULT(0x80070057);

constexpr bool SUCCEEDED(HRESULT result) {
    return result >= 0;
}
constexpr bool FAILED(HRESULT result) {
    return result < 0;
}

namespace COM {

// "770AAE78-F26F-4DBA-A829-253C83D1B387"; any other shape doesn't compile.
consteval GUID ParseGuid(std::string_view text) {
    const auto digit = [](char character) -> uint32_t {
        if (character >= '0' && character <= '9')
            return uint32_t(character - '0');
        const char lowerCase = char(character | 0x20);
        return lowerCase >= 'a' && lowerCase <= 'f' ? uint32_t(lowerCase - 'a' + 10)
                                                    : throw "no hexadecimal digit";
    };
    const auto number = [&](size_t begin, size_t digits) {
        uint32_t value = 0;
        for (size_t i = begin; i < begin + digits; ++i)
            value = value << 4 | digit(text[i]);
        return value;
    };
    if (text.size() != 36 || text[8] != '-' || text[13] != '-' || text[18] != '-' ||
        text[23] != '-')
        throw "no identifier";
    GUID guid{number(0, 8), uint16_t(number(9, 4)), uint16_t(number(14, 4)), {}};
    for (size_t i = 0; i < 8; ++i)
        guid.Data4[i] = uint8_t(number(i < 2 ? 19 + 2 * i : 20 + 2 * i, 2));
    return guid;
}

} // namespace COM

// Every interface says its identifier, kId, and the interface that it extends, Parent.
struct IUnknown {
    static constexpr GUID kId = COM::ParseGuid("00000000-0000-0000-C000-000000000046");

    // Gives a reference with the object. E_NOINTERFACE, and null, when it has no such interface.
    virtual HRESULT QueryInterface(const GUID& id, void** object) = 0;
    virtual uint32_t AddRef() = 0;
    virtual uint32_t Release() = 0;

protected:
    virtual ~IUnknown() = default; // Release destroys
};
