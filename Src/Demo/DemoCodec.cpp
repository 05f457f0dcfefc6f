#include "Demo/DemoCodec.h"

#include "Framework/BuiltInCodec.h"
#include "Framework/Failure.h"

#include <cstring>

namespace Wendrix {

using Framework::Fail;

namespace {

constexpr char kTraceCategory[] = "DemoCodec";

} // namespace

DemoCompressor::DemoCompressor()
    : RawCompressor(quonmediatypes::kPixelFormat_bgra, kTraceCategory) {}

CodecErrorType DemoDecompressor::DecompressPixels(const void* data, size_t size, int, int,
                                                  quonmediatypes::PixelFormat, KPixHand& output,
                                                  PerFrameSettings) {
    if (!data || size == 0)
        return Fail(kTraceCategory, CodecErrorType::InvalidArgument, "no frame");
    char* const pixels = kpixGetPixels(output);
    Rect bounds;
    kpixGetBounds(output, &bounds);
    const size_t room = pixels ? size_t(kpixGetRowbytes(output)) * size_t(bounds.Height()) : 0;
    if (size > room)
        return Fail(kTraceCategory, CodecErrorType::InvalidArgument, "a frame of ", size,
                    " bytes, room for ", room);
    std::memcpy(pixels, data, size);
    return CodecErrorType::None;
}

namespace {

using quoncore::allocator::MakeShared;

const CodecFactory::BuiltInCodec gBuiltIn(
    CodecType::Demo, [] { return MakeShared<DemoCompressor>(); },
    [] { return MakeShared<DemoDecompressor>(); });

} // namespace

} // namespace Wendrix
