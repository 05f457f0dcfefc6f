/*
 * Registers nine DNxHD and DNxHR ids as sample kinds, each able to compress a film and naming the
 * smallest picture it takes.
 */
#include "Wendrix/DNxHD.h"

#include <Samples/Coding.h>

namespace {

using namespace Samples;
using namespace Wendrix;

Kind DNxKind(const char* name, DNX_CompressionID_t id) {
    const auto format = GetPreferredPixelFormat(id, DnxAlphaType::None);
    const auto make = [=](const std::vector<Picture>& film) {
        // The id's preferred format without alpha serves both the parameters and the film, so the
        // two can't disagree.
        const CodecParameters parameters = MakeDNxHDCodecParams(format, id, 0, DnxAlphaType::None);
        Stream stream =
            Compress(CodecType::DNxHD, film, {.parameters = parameters, .format = format});
        // Whoever reads the stream gets the very parameters it was compressed with.
        stream.parameters = parameters;
        return stream;
    };
    constexpr int kLeastWidth = 256, kLeastHeight = 120; // of DNxHR
    // Ids before DNxHR are bound to one size, so their least size is the only one: 1235 needs 1920
    // x 1080.
    return {.name = name,
            .type = CodecType::DNxHD,
            .make = make,
            .reader = {.codec = "dnxhd"},
            .format = format,
            .leastWidth = IsDNxHR(id) ? kLeastWidth : GetWidth(id),
            .leastHeight = IsDNxHR(id) ? kLeastHeight : GetHeight(id)};
}

const KindRegistrar gKinds{
    DNxKind("DNxHD HQX", 1235), DNxKind("DNxHD HQ", 1238),  DNxKind("DNxHD SQ", 1237),
    DNxKind("DNxHD LB", 1253),  DNxKind("DNxHR 444", 1270), DNxKind("DNxHR HQX", 1271),
    DNxKind("DNxHR HQ", 1272),  DNxKind("DNxHR SQ", 1273),  DNxKind("DNxHR LB", 1274),
};

} // namespace
