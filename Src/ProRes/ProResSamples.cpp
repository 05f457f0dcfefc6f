#include "Wendrix/ProRes.h"

#include <Samples/Coding.h>

namespace {

using namespace Samples;
using Wendrix::CodecType;

Kind ProResKind(const char* name, CodecType type) {
    const auto make = [type](const std::vector<Picture>& film) {
        constexpr uint16_t kBT709 = 1;
        return Compress(type, film,
                        {.parameters = Wendrix::MakeProResCompressorParams(
                             quonmediatypes::FieldType::Progressive, kBT709, kBT709, kBT709)});
    };
    return {name, type, make, {.codec = "prores", .codecTag = __builtin_bswap32(uint32_t(type))}};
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
