// Films whose pictures tell their number, as importers hand them to the decoders.
#pragma once

#include "DecodeTools.h"

#include <FFmpegBridge/Planes.h>
#include <Wendrix/MainConcept.h>

using namespace DecodeTools;

class VideoTest : public CodecTest {
protected:
    using Picture = Samples::Picture; // not the bridge's

    static std::shared_ptr<Wendrix::DecompressorBase> MakeDecoder(Wendrix::CodecType type) {
        std::shared_ptr<Wendrix::DecompressorBase> decoder;
        Wendrix::CodecFactory::MakeDecompressor(type, decoder, Wendrix::CodecVendor::MainConcept);
        return decoder;
    }
};
