#pragma once

#include "Wendrix/CodecFactory.h"

namespace Wendrix::CodecFactory {

// A codec that the factory makes, for every vendor, when none is registered for the type. It isn't
// among the available ones. A static object of the codec's folder.
struct BuiltInCodec {
    BuiltInCodec(CodecType type, CompressorMaker compressor, DecompressorMaker decompressor);
};

} // namespace Wendrix::CodecFactory
