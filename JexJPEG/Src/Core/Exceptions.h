#pragma once

#include "JexJPEG/Records.h"

#include <cstdint>
#include <exception>

namespace JexJPEG::Impl {

// What the library throws inside. The functions of the interface turn it into its code.
class Exception : public std::exception {
public:
    // The text must outlive the exception.
    explicit Exception(int32_t code, const char* message = "error") noexcept
        : mCode(code), mMessage(message) {}

    int32_t Code() const noexcept { return mCode; }
    const char* what() const noexcept override { return mMessage; }

private:
    int32_t mCode;
    const char* mMessage;
};

[[noreturn]] void ThrowError(int32_t code);
[[noreturn]] void ThrowInvalidArgument();
[[noreturn]] void ThrowInsufficientMemory();
[[noreturn]] void ThrowReadFailed();
[[noreturn]] void ThrowSkipFailed();

} // namespace JexJPEG::Impl
