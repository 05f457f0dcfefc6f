#include "CodecRun.h"

#include "OutsideCodec.h"

#include <Wendrix/CodecFactory.h>
#include <Wendrix/ProRes.h>

#include <algorithm>
#include <chrono>
#include <stdexcept>

using namespace Wendrix;
using quonmediatypes::PixelFormat;
using Bytes = std::vector<uint8_t>;

namespace {

// The compressors of these types hand raw rows to the host; what their decompressors read comes
// from elsewhere.
const char* OutsideEncoderFor(CodecType type) {
    switch (type) {
    case CodecType::JPEG:
        return "mjpeg";
    case CodecType::PNG:
        return "png";
    case CodecType::Hap:
        return "hap";
    default:
        return nullptr;
    }
}

bool IsProRes(CodecType type) {
    switch (type) {
    case CodecType::ProRes4444XQ:
    case CodecType::ProRes4444:
    case CodecType::ProRes422HQ:
    case CodecType::ProRes422:
    case CodecType::ProRes422LT:
    case CodecType::ProRes422Proxy:
        return true;
    default:
        return false;
    }
}

CodecParameters ParametersFor(CodecType type) {
    constexpr uint16_t kBT709 = 1;
    if (IsProRes(type))
        return MakeProResCompressorParams(quonmediatypes::FieldType::Progressive, kBT709, kBT709,
                                          kBT709);
    return {};
}

// What an importer reads from the file that a stream comes from.
quoncore::proplist::PropList DecoderParametersFor(CodecType type) {
    quoncore::proplist::PropList parameters;
    if (type == CodecType::Animation)
        parameters.SetValue("kDecoderParameter_VideoBitDepth", uint16_t(24));
    return parameters;
}

void Check(CodecErrorType result, const char* step) {
    if (result != CodecErrorType::None)
        throw std::runtime_error(std::string(step) + " answered " +
                                 std::to_string(int32_t(result)));
}

class Stopwatch {
public:
    double FramesPerSecond(size_t frames) const {
        const std::chrono::duration<double> elapsed = std::chrono::steady_clock::now() - mStart;
        return double(frames) / elapsed.count();
    }

private:
    std::chrono::steady_clock::time_point mStart = std::chrono::steady_clock::now();
};

PixelFormat FirstFormat(CompressorBase& compressor) {
    PixelFormats formats;
    Check(compressor.GetSupportedPixelFormats(formats), "asking for pixel formats");
    return formats.front();
}

// Some compressors prefer another format once they know the picture's size.
PixelFormat Begin(CompressorBase& compressor, CodecType type, int width, int height) {
    PixelFormat format = FirstFormat(compressor);
    for (;;) {
        Check(compressor.BeginCompression(width, height, false, 100, format, ParametersFor(type)),
              "beginning to compress");
        const PixelFormat preferred = FirstFormat(compressor);
        if (preferred == format)
            return format;
        format = preferred;
    }
}

std::vector<Bytes> Compress(CodecType type, const std::vector<Picture>& film, double& perSecond) {
    std::shared_ptr<CompressorBase> compressor;
    Check(CodecFactory::MakeCompressor(type, compressor), "making the compressor");
    const PixelFormat format =
        Begin(*compressor, type, film.front().Width(), film.front().Height());

    std::vector<Picture> sources;
    for (const Picture& picture : film)
        sources.push_back(picture.ConvertedTo(format));

    std::vector<Bytes> frames;
    std::shared_ptr<quoncore::allocator::RecycledMemory> frame;
    const Stopwatch watch;
    for (const Picture& source : sources) {
        size_t size = 0;
        Check(compressor->CompressPixels(source.TopRow(), source.Size(), source.RowStep(), frame,
                                         size),
              "compressing");
        const auto* bytes = reinterpret_cast<const uint8_t*>(frame->Data());
        frames.emplace_back(bytes, bytes + size);
    }
    perSecond = watch.FramesPerSecond(frames.size());
    compressor->EndCompression();
    return frames;
}

std::vector<Picture> Decompress(const Offer& offer, const std::vector<Bytes>& frames, int width,
                                int height, double& perSecond) {
    std::shared_ptr<DecompressorBase> decompressor;
    Check(CodecFactory::MakeDecompressor(offer.type, decompressor, offer.vendor),
          "making the decompressor");
    PixelFormats formats;
    Check(decompressor->GetSupportedPixelFormats(formats), "asking for pixel formats");
    const PixelFormat format = formats.front();
    Check(decompressor->BeginDecompression(width, height, format, {},
                                           DecoderParametersFor(offer.type)),
          "beginning to decompress");

    std::vector<Picture> pictures;
    const Stopwatch watch;
    for (const Bytes& frame : frames) {
        Picture picture(format, width, height);
        KPixHand pixels = picture.Pixels();
        Check(decompressor->DecompressPixels(frame.data(), frame.size(), width, height, format,
                                             pixels, {}),
              "decompressing");
        pictures.push_back(std::move(picture));
    }
    perSecond = watch.FramesPerSecond(frames.size());
    decompressor->EndDecompression();
    return pictures;
}

size_t AverageSize(const std::vector<Bytes>& frames) {
    size_t sum = 0;
    for (const Bytes& frame : frames)
        sum += frame.size();
    return sum / frames.size();
}

} // namespace

std::vector<Offer> ListOffers() {
    std::vector<Offer> offers;
    for (const CodecType type : kCodecTypes) {
        const bool builtIn = type == CodecType::Demo || type == CodecType::PNG;
        const bool compresses = builtIn || CodecFactory::IsCompressorAvailable(type);
        bool decompresses = false;
        for (const CodecVendor vendor : kCodecVendors)
            if (CodecFactory::IsDecompressorAvailable(type, vendor) ||
                (builtIn && vendor == CodecVendor::Software)) {
                offers.push_back({type, vendor, compresses, true});
                decompresses = true;
            }
        if (compresses && !decompresses)
            offers.push_back({type, CodecVendor::Software, true, false});
    }
    return offers;
}

RunResult Run(const Offer& offer, const std::vector<Picture>& film) {
    RunResult result;
    const int width = film.front().Width(), height = film.front().Height();
    std::vector<Bytes> frames;
    if (offer.compresses)
        frames = Compress(offer.type, film, result.compressedPerSecond);
    if (const char* encoder = OutsideEncoderFor(offer.type)) {
        result.remark = std::string("frames by another program's ") + encoder;
        frames.clear();
        OutsideEncoder outside(encoder, width, height);
        for (const Picture& picture : film)
            frames.push_back(outside.Encode(picture));
    }
    if (frames.empty())
        throw std::runtime_error("nobody here makes frames for it");
    result.bytesPerFrame = AverageSize(frames);

    std::vector<Picture> pictures;
    if (offer.decompresses) {
        pictures = Decompress(offer, frames, width, height, result.decompressedPerSecond);
    } else if (IsProRes(offer.type)) {
        result.remark = "read by another program's prores";
        OutsideDecoder outside("prores", __builtin_bswap32(uint32_t(offer.type)), width, height);
        for (const Bytes& frame : frames)
            pictures.push_back(outside.Decode(frame.data(), frame.size()));
    } else {
        throw std::runtime_error("nobody here reads its frames");
    }

    result.psnr = 99;
    for (size_t i = 0; i < film.size(); ++i) {
        const Picture picture = pictures[i].ConvertedTo(quonmediatypes::kPixelFormat_bgra);
        result.psnr = std::min(result.psnr, PSNR(film[i], picture));
    }
    result.firstPicture = pictures.front().ConvertedTo(quonmediatypes::kPixelFormat_bgra);
    return result;
}
