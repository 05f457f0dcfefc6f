#include "Pictures/SizeConverter.h"

namespace FFmpegBridge {

SizeConverter MakeConverter(const ConverterSide& from, const ConverterSide& to, int filter) {
    if (!sws_isSupportedInput(from.format) || !sws_isSupportedOutput(to.format))
        return nullptr;
    SizeConverter converter(sws_getContext(from.width, from.height, from.format, to.width,
                                           to.height, to.format, filter | SWS_ACCURATE_RND, nullptr,
                                           nullptr, nullptr));
    if (!converter)
        return nullptr;
    // Unless told, it takes grey for full range and everything else for video range.
    const int* const matrix = sws_getCoefficients(SWS_CS_DEFAULT);
    sws_setColorspaceDetails(converter.get(), matrix, 1, matrix, 1, 0, 1 << 16, 1 << 16);
    return converter;
}

} // namespace FFmpegBridge
