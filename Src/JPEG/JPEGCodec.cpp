// The compressor: hands on raw pixels, which the host's own writers make into a file.
#include "Framework/RawFrame.h"
#include "Wendrix/CodecFactory.h"

#include <quoncore/config.h>

namespace Wendrix {

namespace {

class JPEGCompressor : public Framework::RawCompressor {
public:
    JPEGCompressor() : RawCompressor(quonmediatypes::kPixelFormat_vuyx, "JPEGCodec") {}
};

const quoncore::config::InitializerRegistrar gRegistrar("Wendrix::JPEGCodec", 10, [] {
    CodecFactory::RegisterCompressor(
        CodecType::JPEG, [] { return quoncore::allocator::MakeShared<JPEGCompressor>(); });
});

} // namespace

} // namespace Wendrix
