// Of the two generations of the SDK one registers its codecs: the one that the driver speaks.
#include "NvidiaCodec/NvidiaDecoder.h"
#include "NvidiaCodec/NvidiaEncoder.h"
#include "NvidiaCodec/NvidiaGeneration.h"
#include "Wendrix/CodecFactory.h"
#include "Wendrix/EncoderManager.h"
#include "Wendrix/HWVendors.h"

#include <quoncore/config.h>

#include <atomic>

namespace Wendrix {

using namespace NvidiaCodec;

namespace {

constexpr uint32_t kFlags = 4;

// The session's. The factory keeps the makers of the first one, so that these have to ask.
std::atomic<const NvidiaGeneration*> gGeneration = nullptr;

void RegisterNvidiaDecoders(const NvidiaGeneration& generation) {
    gGeneration = &generation;
    // The host may still have decoders of the last session, and their card may have left.
    ForgetNvidiaDecoderLibrary();
    {
        const std::scoped_lock lock(generation.shared->mutex);
        generation.shared->decoderContext.reset();
    }
    for (const CodecType type : {CodecType::H264, CodecType::AVC, CodecType::M4V,
                                 CodecType::AVCIntra, CodecType::HEVC, CodecType::HEVCIntra})
        CodecFactory::RegisterDecompressor(
            type,
            [type] { return quoncore::allocator::MakeShared<NvidiaDecoder>(type, *gGeneration); },
            CodecVendor::NVIDIA);
}

void RegisterNvidiaEncoders(const NvidiaGeneration& generation) {
    if (!IsNvidiaHWEncodeEnabled())
        return;
    for (const HwAccCodecType codec : {HwAccCodecType::H264, HwAccCodecType::HEVC}) {
        std::shared_ptr<EncoderNvidia> encoder;
        CreateNvidiaEncoder(generation, codec, encoder);
        EncoderManager::RegisterEncoder(encoder); // ignores what isn't there
    }
}

const quoncore::config::InitializerRegistrarCanBeSkipped gDecodersV12(
    "Wendrix::NvidiaDecoderV12", kFlags, [] { RegisterNvidiaDecoders(kNvidiaSdkV12); },
    IsNvidiaSdkV13Usable);
const quoncore::config::InitializerRegistrarCanBeSkipped gDecodersV13(
    "Wendrix::NvidiaDecoderV13", kFlags, [] { RegisterNvidiaDecoders(kNvidiaSdkV13); },
    IsNvidiaSdkV12Required);
const quoncore::config::InitializerRegistrarCanBeSkipped
    gEncodersV12("Wendrix::NvidiaHWEncoder", kFlags, [] { RegisterNvidiaEncoders(kNvidiaSdkV12); },
                 IsNvidiaSdkV13Usable, {}, {{"Hessar::RaiiExporterHost"}});
const quoncore::config::InitializerRegistrarCanBeSkipped
    gEncodersV13("Wendrix::NvidiaHWEncoderV13", kFlags,
                 [] { RegisterNvidiaEncoders(kNvidiaSdkV13); }, IsNvidiaSdkV12Required, {},
                 {{"Hessar::RaiiExporterHost"}});

} // namespace

} // namespace Wendrix
