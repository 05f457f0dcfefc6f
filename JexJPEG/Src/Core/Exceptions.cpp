#include "Core/Exceptions.h"

namespace JexJPEG::Impl {

const char* ErrorName(int32_t code) noexcept {
#define NAME(code)                                                                                 \
    case code:                                                                                     \
        return #code
    switch (code) {
        NAME(eJexJPEGErrorQuantTable);
        NAME(eJexJPEGErrorQuantTableNumber);
        NAME(eJexJPEGErrorHuffmanTable);
        NAME(eJexJPEGErrorStartOfScan);
        NAME(eJexJPEGErrorStartOfFrame);
        NAME(eJexJPEGErrorNoScanData);
        NAME(eJexJPEGErrorQuantPrecision);
        NAME(eJexJPEGErrorComponentCount);
        NAME(eJexJPEGErrorEmptyImage);
        NAME(eJexJPEGErrorInvalidArgument);
        NAME(eJexJPEGErrorInsufficientMemory);
        NAME(eJexJPEGErrorImageEnded);
        NAME(eJexJPEGErrorWriteFailed);
        NAME(eJexJPEGErrorReadFailed);
        NAME(eJexJPEGErrorSkipFailed);
        NAME(eJexJPEGErrorForeignException);
        NAME(eJexJPEGErrorScanBeforeFrame);
        NAME(eJexJPEGErrorScanBeforeQuantTable);
        NAME(eJexJPEGErrorScanBeforeHuffmanTable);
        NAME(eJexJPEGErrorSamplingFactor);
        NAME(eJexJPEGErrorNoPreview);
        NAME(eJexJPEGErrorHuffmanSymbol);
        NAME(eJexJPEGErrorDataEndsEarly);
        NAME(eJexJPEGErrorContentWriter);
        NAME(eJexJPEGErrorInvalidTaskScheduler);
        NAME(eJexJPEGErrorNotImplemented);
        NAME(eJexJPEGErrorTooManyScans);
        NAME(eJexJPEGErrorImageTooLarge);
        NAME(eJexJPEGErrorNoReducedPath);
    }
#undef NAME
    return "error";
}

void ThrowError(int32_t code) {
    throw Exception(code);
}

void ThrowInvalidArgument() {
    ThrowError(eJexJPEGErrorInvalidArgument);
}

void ThrowInsufficientMemory() {
    ThrowError(eJexJPEGErrorInsufficientMemory);
}

void ThrowReadFailed() {
    ThrowError(eJexJPEGErrorReadFailed);
}

void ThrowSkipFailed() {
    ThrowError(eJexJPEGErrorSkipFailed);
}

} // namespace JexJPEG::Impl
