/*
 * Makes the ProRes codecs known to CodecFactory: a compressor and a software decompressor for each
 * of the six types, created only when the factory calls the registered function.
 */
#include "ProRes/ProResCompressor.h"
#include "ProRes/ProResDirectDecompressor.h"
#include "Wendrix/CodecFactory.h"

#include <quoncore/config.h>

namespace Wendrix {

namespace {

constexpr CodecType kTypes[] = {CodecType::ProRes4444XQ, CodecType::ProRes4444,
                                CodecType::ProRes422HQ,  CodecType::ProRes422,
                                CodecType::ProRes422LT,  CodecType::ProRes422Proxy};

void RegisterCodecs() {
    // The compressor has to know its type, which selects the engine's codec. The decompressor
    // takes what it needs from the frame.
    for (const CodecType type : kTypes)
        CodecFactory::RegisterCompressor(
            type, [type] { return quoncore::allocator::MakeShared<ProResCompressor>(type); });
    for (const CodecType type : kTypes)
        CodecFactory::RegisterDecompressor(
            type, [] { return quoncore::allocator::MakeShared<ProResDirectDecompressor>(); },
            CodecVendor::Software);
}

const quoncore::config::InitializerRegistrar gRegistrar("Wendrix::ProResCodec", 10, RegisterCodecs);

} // namespace

} // namespace Wendrix
