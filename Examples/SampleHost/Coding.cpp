/*
 * Takes pictures through the factory's compressors and decompressors in the order that a codec
 * expects: agree on a format, begin, one call per frame, end. Compress converts each picture to
 * the agreed format first, while Decompress returns pictures in the format that the decompressor
 * likes best and leaves any conversion to the caller. Only the codec's own calls are timed, not
 * conversion, allocation or copying.
 */
#include "Coding.h"

#include <Wendrix/CodecFactory.h>
#include <Wendrix/ProRes.h>

#include <chrono>
#include <stdexcept>
#include <string>

using namespace Wendrix;
using quonmediatypes::PixelFormat;

namespace {

// The message joins the step and the number of the error, as in "compressing answered 5".
void Check(CodecErrorType result, const char* step) {
    if (result != CodecErrorType::None)
        throw std::runtime_error(std::string(step) + " answered " +
                                 std::to_string(int32_t(result)));
}

// What an exporter sets for the codec. Most codecs need nothing.
CodecParameters CompressorParameters(CodecType type) {
    constexpr uint16_t kBT709 = 1;
    switch (type) {
    case CodecType::ProRes4444XQ:
    case CodecType::ProRes4444:
    case CodecType::ProRes422HQ:
    case CodecType::ProRes422:
    case CodecType::ProRes422LT:
    case CodecType::ProRes422Proxy:
        return MakeProResCompressorParams(quonmediatypes::FieldType::Progressive, kBT709, kBT709,
                                          kBT709);
    default:
        return {};
    }
}

// What an importer reads from the file that the frames come from.
quoncore::proplist::PropList DecompressorParameters(CodecType type) {
    // Only Animation gets an entry. 24 bits are three colours of 8, in keeping with Begin, which
    // announces pictures without alpha.
    quoncore::proplist::PropList parameters;
    if (type == CodecType::Animation)
        parameters.SetValue("kDecoderParameter_VideoBitDepth", uint16_t(24));
    return parameters;
}

// Compressors and decompressors name the formats they take or deliver, the best one first.
template<typename Codec>
PixelFormat BestFormat(Codec& codec) {
    // Relies on a successful answer naming at least one format, since front of an empty list is
    // undefined.
    PixelFormats formats;
    Check(codec.GetSupportedPixelFormats(formats), "asking for pixel formats");
    return formats.front();
}

// Returns the format that the compressor was last begun with, and the caller must deliver exactly
// that. If the codec names A at first and B once it knows the size, it is begun a second time with
// B. It is asked again only once, so a further change of mind would go unnoticed.
PixelFormat Begin(CompressorBase& compressor, CodecType type, int width, int height) {
    const auto begin = [&](const PixelFormat& format) {
        constexpr bool kHasAlpha = false;
        constexpr int kQuality = 100;
        Check(compressor.BeginCompression(width, height, kHasAlpha, kQuality, format,
                                          CompressorParameters(type)),
              "beginning to compress");
    };
    const PixelFormat first = BestFormat(compressor);
    begin(first);
    // Some prefer another one once they know the picture's size.
    const PixelFormat best = BestFormat(compressor);
    if (best != first)
        begin(best);
    return best;
}

// Runs from its construction, so where it is declared decides what is timed. The steady clock
// doesn't jump when the system's time is set.
class Stopwatch {
public:
    double Seconds() const {
        return std::chrono::duration<double>(std::chrono::steady_clock::now() - mStart).count();
    }

private:
    std::chrono::steady_clock::time_point mStart = std::chrono::steady_clock::now();
};

} // namespace

Film<CompressedFrame> Compress(CodecType type, const std::vector<Picture>& pictures) {
    std::shared_ptr<CompressorBase> compressor;
    Check(CodecFactory::MakeCompressor(type, compressor), "making the compressor");
    const PixelFormat format =
        Begin(*compressor, type, pictures.front().Width(), pictures.front().Height());

    Film<CompressedFrame> film;
    std::shared_ptr<quoncore::allocator::RecycledMemory> output; // used again for every frame
    for (const Picture& picture : pictures) {
        // Converted before the watch starts, so that this doesn't count as the codec's time.
        const Picture source = picture.ConvertedTo(format);
        size_t size = 0;
        const Stopwatch watch;
        // The top row and the step belong together: for a format that stores its bottom row first,
        // the step is negative.
        Check(compressor->CompressPixels(source.TopRow(), source.Size(), source.RowStep(), output,
                                         size),
              "compressing");
        film.seconds += watch.Seconds();
        // Only the first bytes of the output, as many as the codec reported, are the frame. They
        // are copied because the next round writes to the same memory.
        const auto* bytes = reinterpret_cast<const uint8_t*>(output->Data());
        film.frames.emplace_back(bytes, bytes + size);
    }
    compressor->EndCompression();
    return film;
}

Film<Picture> Decompress(CodecType type, CodecVendor vendor,
                         const std::vector<CompressedFrame>& frames, int width, int height) {
    std::shared_ptr<DecompressorBase> decompressor;
    Check(CodecFactory::MakeDecompressor(type, decompressor, vendor), "making the decompressor");
    // Asked once, before the beginning, and kept for every frame. The pictures below must have
    // this format too.
    const PixelFormat format = BestFormat(*decompressor);
    Check(decompressor->BeginDecompression(width, height, format, {}, DecompressorParameters(type)),
          "beginning to decompress");

    Film<Picture> film;
    for (const CompressedFrame& frame : frames) {
        // A new picture for each frame, as the film keeps them all. Its memory is already cleared,
        // and so touched, before the watch starts.
        Picture picture(format, width, height);
        KPixHand pixels = picture.Pixels();
        const Stopwatch watch;
        Check(decompressor->DecompressPixels(frame.data(), frame.size(), width, height, format,
                                             pixels, {}),
              "decompressing");
        film.seconds += watch.Seconds();
        film.frames.push_back(std::move(picture));
    }
    decompressor->EndDecompression();
    return film;
}
