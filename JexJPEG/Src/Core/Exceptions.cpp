#include "Core/Exceptions.h"

namespace JexJPEG::Impl {

void ThrowError(int32_t code) {
    throw Exception(code);
}

void ThrowInvalidArgument() {
    throw Exception(eJexJPEGErrorInvalidArgument, "eJexJPEGErrorInvalidArgument");
}

void ThrowInsufficientMemory() {
    throw Exception(eJexJPEGErrorInsufficientMemory, "eJexJPEGErrorInsufficientMemory");
}

void ThrowReadFailed() {
    throw Exception(eJexJPEGErrorReadFailed, "eJexJPEGErrorReadFailed");
}

void ThrowSkipFailed() {
    throw Exception(eJexJPEGErrorSkipFailed, "eJexJPEGErrorSkipFailed");
}

} // namespace JexJPEG::Impl
