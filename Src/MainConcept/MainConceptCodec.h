// What the decompressors for single frames and for runs of samples share.
#pragma once

#include "Framework/FramePlanes.h"

#include <Fennick/Fennick.h>
#include <KrSDK/KrSDK.h>
#include <Vintrel/MainConceptDecoder.h>

#include <memory>
#include <optional>

namespace Wendrix::MainConcept {

// An idle decoder with the same key, or a new one; empty when there is none.
using DecoderSource = std::shared_ptr<MainConceptDecoder>(const MainConceptDecoder::Parameters&);
DecoderSource AcquireH264Decoder, AcquireHEVCDecoder, AcquireMPEG2Decoder;

// What a decoder has to know of the pictures that it is to write.
struct OutputFormat {
    Plexar_PixelFormat pixelFormat = 0;
    int32_t chromaFormat = 0;
    int bitDepth = 0; // 0: not told

    friend bool operator==(const OutputFormat&, const OutputFormat&) = default;
};

using Framework::FramePlanes;

// Empty when the buffer has another kind of format, or no room for a picture of this size.
std::optional<FramePlanes> FindPlanes(KPixHand pixels, const quonmediatypes::PixelFormat& format,
                                      int width, int height);

// Decoders write the top row first.
void PutBottomRowFirst(const FramePlanes& frame, const quonmediatypes::PixelFormat& format,
                       int width, int height);

// The host may install the HEVC decoder on demand. Each class of decompressors asks once.
template<class Decompressor>
bool HasHEVCModule() {
    static const bool isInstalled = [] {
        bool enabled = false;
        Fennick::WhenAvailable([&] {
            enabled = Fennick::DecoderInstallerEnabled(Fennick::InstallableCodecID::HEVCDecoder);
        });
        return enabled;
    }();
    return isInstalled;
}

} // namespace Wendrix::MainConcept
