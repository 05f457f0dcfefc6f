#include <Session/HostSession.h>
#include <Wendrix/CodecFactory.h>
#include <Wendrix/Wendrix.h>

#include <cstring>

using namespace Wendrix;

int main() {
    const Session::HostSession session({.terminateLibrary = Wendrix::Terminate});
    std::shared_ptr<CompressorBase> compressor;
    if (CodecFactory::MakeCompressor(CodecType::Demo, compressor) != CodecErrorType::None)
        return 1;

    constexpr int kWidth = 2, kHeight = 2, kRowBytes = 4 * kWidth;
    const char pixels[] = "0123456789abcde"; // with its end as many bytes as the picture has
    compressor->BeginCompression(kWidth, kHeight, false, 100, quonmediatypes::kPixelFormat_bgra,
                                 {});
    std::shared_ptr<quoncore::allocator::RecycledMemory> frame;
    size_t size = 0;
    if (compressor->CompressPixels(pixels, sizeof(pixels), kRowBytes, frame, size) !=
        CodecErrorType::None)
        return 2;
    return size == sizeof(pixels) && std::memcmp(frame->Data(), pixels, size) == 0 ? 0 : 3;
}
