#include "NvidiaCodec/NvidiaGeneration.h"

#include "NvidiaCodec/CudaContext.h"

#include <Pelmora/Pelmora.h>
#include <quonsystemcompatibilityreport/SCRRule.h>

namespace Wendrix {

using quoncore::utility::OSComponentVersion;
using quonmediatypes::PixelFormat;
using quonmediatypes::SampleDepth;

namespace {

// The operating system's name for a driver ends in the vendor's own number: 32.0.15.7000 is 570.00.
bool MatchNvidiaDriverRule(const OSComponentVersion& minimum, const OSComponentVersion& maximum) {
    using namespace quoncore::utility;
    const quonsystemcompatibilityreport::SCRRule rule{
        .type = OSComponentType::DisplayDriver,
        .namePattern = R"(^.*\bNVIDIA\b.*$)",
        .version = {minimum, maximum, {0, 0, 65535, 65535}, {0, 0, 10, 65535}},
    };
    return !rule.FindMatchingOSComponents(OSComponentRegistry::Get(false)).empty();
}

} // namespace

bool IsNvidiaSdkV13Usable() {
    return Pelmora::IsGPUAccelerationAvailable() &&
           MatchNvidiaDriverRule({0, 0, 5, 7000}, {0, 0, 9, 7000});
}

bool IsNvidiaSdkV12Required() {
    return !IsNvidiaSdkV13Usable();
}

namespace NvidiaCodec {

namespace {

quoncore::NeverDestroyed<SharedState> gSharedV12, gSharedV13;

// In planes of 4:2:0. Formats with a fourth sample pass too, since only a real frame shows its
// layout; the pictures never fit there.
bool IsQuarter420(const PixelFormat& format) {
    return format.IsDescribed() && format.Chroma() != quonmediatypes::ChromaSampling::Half422 &&
           (format.properties & 0x1F00) != 0;
}

bool AcceptsFormatV12(CodecType type, const PixelFormat& format) {
    if (!IsQuarter420(format))
        return false;
    const bool isHEVC = type == CodecType::HEVC || type == CodecType::HEVCIntra;
    return format.Depth() == SampleDepth::Bits8 ||
           (isHEVC && format.Depth() == SampleDepth::Bits10);
}

bool AcceptsFormatV13(CodecType, const PixelFormat& format) {
    const SampleDepth depth = format.Depth();
    if (IsQuarter420(format))
        return depth == SampleDepth::Bits8 || depth == SampleDepth::Bits10;
    return format.IsDescribed() && format.Chroma() == quonmediatypes::ChromaSampling::Half422 &&
           (depth == SampleDepth::Word || depth == SampleDepth::Bits16);
}

} // namespace

constinit const NvidiaGeneration kNvidiaSdkV12{
    .decoderCategory = "NvidiaDecoderV12",
    .encoderCategory = "NvidiaEncoderV12",
    .acceptsFormat = AcceptsFormatV12,
    .decodes422 = false,
    .encode = kEncodeInterfaceV12,
    .shared = gSharedV12,
    .isV13 = false,
};

constinit const NvidiaGeneration kNvidiaSdkV13{
    .decoderCategory = "NvidiaDecoderV13",
    .encoderCategory = "NvidiaEncoderV13",
    .acceptsFormat = AcceptsFormatV13,
    .decodes422 = true,
    .encode = kEncodeInterfaceV13,
    .shared = gSharedV13,
    .isV13 = true,
};

} // namespace NvidiaCodec

} // namespace Wendrix
