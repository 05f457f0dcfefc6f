#include "Wendrix/ProRes.h"

#include <Samples/Coding.h>

namespace {

using namespace Samples;
using Wendrix::CodecType;

// Of the format that the compressor takes at this height.
uint16_t MatrixOf(const Picture& picture) {
    constexpr uint16_t kBT709 = 1, kBT601 = 6;
    constexpr int kTallestSD = 576;
    return picture.Height() <= kTallestSD ? kBT601 : kBT709;
}

// Into RGB, since the frame's header tells the matrix and a format's name may be the wrong one.
Kind ProResKind(const char* name, CodecType type) {
    const auto make = [type](const std::vector<Picture>& film) {
        const uint16_t matrix = MatrixOf(film.front());
        return Compress(type, film,
                        {.parameters = Wendrix::MakeProResCompressorParams(
                             quonmediatypes::FieldType::Progressive, matrix, matrix, matrix)});
    };
    return {.name = name,
            .type = type,
            .make = make,
            .reader = {.codec = "prores", .codecTag = __builtin_bswap32(uint32_t(type))},
            .format = quonmediatypes::kPixelFormat_argb};
}

const KindRegistrar gKinds{
    ProResKind("ProRes 4444 XQ", CodecType::ProRes4444XQ),
    ProResKind("ProRes 4444", CodecType::ProRes4444),
    ProResKind("ProRes 422 HQ", CodecType::ProRes422HQ),
    ProResKind("ProRes 422", CodecType::ProRes422),
    ProResKind("ProRes 422 LT", CodecType::ProRes422LT),
    ProResKind("ProRes 422 Proxy", CodecType::ProRes422Proxy),
};

} // namespace
