#pragma once

#include "Core/Exceptions.h"
#include "JexJPEG/Records.h"

#include <cstdint>
#include <new>

namespace JexJPEG::Impl {

// Runs work and turns whatever it throws into its code: the answer of a flat function, or a failure
// that is kept. Functions that allocate answer -103 for exceptions that aren't the library's own.
template<typename Work>
int32_t Guard(Work work, int32_t foreignCode = eJexJPEGErrorForeignException) noexcept {
    try {
        work();
        return eJexJPEGErrorNone;
    } catch (const Exception& exception) {
        return exception.Code();
    } catch (const std::bad_alloc&) {
        return eJexJPEGErrorInsufficientMemory;
    } catch (...) {
        return foreignCode;
    }
}

template<typename Work>
int32_t GuardAllocating(Work work) noexcept {
    return Guard(work, eJexJPEGErrorInsufficientMemory);
}

} // namespace JexJPEG::Impl
