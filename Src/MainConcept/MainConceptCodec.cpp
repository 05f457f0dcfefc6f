/*
 * Finds or creates support library decoders, checks and flips output buffers, and registers the
 * decompressors with the codec factory. The three Acquire functions share one template that looks
 * in the decoder pool before creating an instance. Registration hands the factory functions that
 * build a decompressor on request, with the HEVC types registered through Fennick.
 */
#include "MainConcept/MainConceptCodec.h"

#include "MainConcept/MainConceptGOPDecompressor.h"
#include "Wendrix/CodecFactory.h"

#include <Plexar/Copy.h>
#include <quoncore/config.h>
#include <Tarvel/KPix.h>

#include <new>

namespace Wendrix {

namespace MainConcept {

namespace {

template<class Decoder>
std::shared_ptr<MainConceptDecoder> Acquire(const MainConceptDecoder::Parameters& parameters) {
    MainConceptDecoderPool& pool = MainConceptDecoder::sDecoderPool;
    // Held from before the search until the function returns, so it covers both borrowing and
    // creating.
    const MainConceptDecoderPoolAllocPending pending(pool);
    try {
        // A borrowed instance is already known to the pool, so it is wrapped without AddInstance.
        if (const auto idle = pool.BorrowInstance(parameters.poolKey, Decoder::kCodec))
            return std::make_shared<Decoder>(idle, parameters);
        const auto instance = Decoder::CreateDecoder(parameters);
        if (!instance)
            return nullptr;
        // The wrapper comes before AddInstance: if its allocation throws, the pool has not yet
        // been given the new instance.
        auto decoder = std::make_shared<Decoder>(instance, parameters);
        pool.AddInstance(parameters.poolKey, instance);
        return decoder;
    } catch (const std::bad_alloc&) {
        // Running out of memory looks to the caller like having no decoder; other exceptions pass
        // through.
        return nullptr;
    }
}

} // namespace

std::shared_ptr<MainConceptDecoder>
AcquireH264Decoder(const MainConceptDecoder::Parameters& parameters) {
    return Acquire<H264Decoder>(parameters);
}

std::shared_ptr<MainConceptDecoder>
AcquireHEVCDecoder(const MainConceptDecoder::Parameters& parameters) {
    return Acquire<HEVCDecoder>(parameters);
}

std::shared_ptr<MainConceptDecoder>
AcquireMPEG2Decoder(const MainConceptDecoder::Parameters& parameters) {
    return Acquire<MPEG2Decoder>(parameters);
}

std::optional<FramePlanes> FindPlanes(KPixHand pixels, const quonmediatypes::PixelFormat& format,
                                      int width, int height) {
    const quonmediatypes::PixelFormat present = Tarvel::GetUnderlyingVideoFramePixelFormat(pixels);
    // Planar formats must match exactly. For the others an equal sample layout is enough, provided
    // that the requested format has a Plexar equivalent, where 0 means none.
    const bool isAsAsked = format.IsPlanar()
                               ? present == format
                               : Plexar_QUONPixelFormatToPlexarPixelFormat(format) != 0 &&
                                     GetSampleLayout(present) == GetSampleLayout(format);
    return isAsAsked ? Framework::FindFramePlanes(pixels, width, height) : std::nullopt;
}

void PutBottomRowFirst(const FramePlanes& frame, const quonmediatypes::PixelFormat& format,
                       int width, int height) {
    // Flips the first plane in place after decoding, and does nothing for formats that start with
    // the top row.
    if (format.IsBottomRowFirst())
        Plexar_FlipInPlace(frame.planes[0], frame.rowBytes[0], width, height,
                           Plexar_QUONPixelFormatToPlexarPixelFormat(format));
}

} // namespace MainConcept

namespace {

template<class Decompressor>
void Register(CodecType type, CodecVendor vendor) {
    // The type is captured by value because the factory calls the function after Register has
    // returned. One class can thus serve several types and learn which one it was made for.
    CodecFactory::RegisterDecompressor(
        type, [type] { return quoncore::allocator::MakeShared<Decompressor>(type); }, vendor);
}

void RegisterMainConceptCodec() {
    using Intra = MainConceptIntraDecompressor;
    using GOP = MainConceptGOPDecompressor;
    Register<Intra>(CodecType::MPEG2Intra, CodecVendor::Software);
    Register<GOP>(CodecType::H264, CodecVendor::MainConcept);
    Register<GOP>(CodecType::AVC, CodecVendor::MainConcept);
    Register<GOP>(CodecType::M4V, CodecVendor::MainConcept);
    Register<Intra>(CodecType::AVCIntra, CodecVendor::MainConcept);
    // Both HEVC types depend on Fennick being available; the registrations above do not.
    Fennick::WhenAvailable([] {
        Register<GOP>(CodecType::HEVC, CodecVendor::MainConcept);
        Register<Intra>(CodecType::HEVCIntra, CodecVendor::MainConcept);
    });
}

const quoncore::config::InitializerRegistrar
    gRegistrar("Wendrix::MainConceptCodec", 4, RegisterMainConceptCodec, {}, {{"Fennick"}});

} // namespace

} // namespace Wendrix
