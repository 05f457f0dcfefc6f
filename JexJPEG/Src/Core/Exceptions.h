#pragma once

#include "JexJPEG/Records.h"

#include <cstdint>
#include <exception>

namespace JexJPEG::Impl {

// As JexJPEGError spells it; "error" for any other value.
const char* ErrorName(int32_t code) noexcept;

// What the library throws inside. The functions of the interface turn it into its code.
class Exception : public std::exception {
public:
    explicit Exception(int32_t code) noexcept : mCode(code) {}

    int32_t Code() const noexcept { return mCode; }
    const char* what() const noexcept override { return ErrorName(mCode); }

private:
    int32_t mCode;
};

[[noreturn]] void ThrowError(int32_t code);
[[noreturn]] void ThrowInvalidArgument();
[[noreturn]] void ThrowInsufficientMemory();
[[noreturn]] void ThrowReadFailed();
[[noreturn]] void ThrowSkipFailed();

} // namespace JexJPEG::Impl
