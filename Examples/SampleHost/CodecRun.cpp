#include "CodecRun.h"

#include "Coding.h"
#include "OutsideCodec.h"

#include <Wendrix/CodecFactory.h>

#include <algorithm>
#include <stdexcept>

using namespace Wendrix;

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

std::vector<CompressedFrame> CompressOutside(const char* encoder,
                                             const std::vector<Picture>& pictures) {
    OutsideEncoder outside(encoder, pictures.front().Width(), pictures.front().Height());
    std::vector<CompressedFrame> frames;
    for (const Picture& picture : pictures)
        frames.push_back(outside.Encode(picture));
    return frames;
}

std::vector<Picture> DecompressOutside(CodecType type, const std::vector<CompressedFrame>& frames,
                                       int width, int height) {
    OutsideDecoder outside("prores", __builtin_bswap32(uint32_t(type)), width, height);
    std::vector<Picture> pictures;
    for (const CompressedFrame& frame : frames)
        pictures.push_back(outside.Decode(frame.data(), frame.size()));
    return pictures;
}

size_t AverageSize(const std::vector<CompressedFrame>& frames) {
    size_t sum = 0;
    for (const CompressedFrame& frame : frames)
        sum += frame.size();
    return sum / frames.size();
}

} // namespace

std::vector<Offer> ListOffers() {
    std::vector<Offer> offers;
    for (const CodecType type : kCodecTypes) {
        const bool isBuiltIn = type == CodecType::Demo || type == CodecType::PNG;
        const bool compresses = isBuiltIn || CodecFactory::IsCompressorAvailable(type);
        bool decompresses = false;
        for (const CodecVendor vendor : kCodecVendors)
            if (CodecFactory::IsDecompressorAvailable(type, vendor) ||
                (isBuiltIn && vendor == CodecVendor::Software)) {
                offers.push_back({type, vendor, compresses, true});
                decompresses = true;
            }
        if (compresses && !decompresses)
            offers.push_back({type, CodecVendor::Software, true, false});
    }
    return offers;
}

RunResult Run(const Offer& offer, const std::vector<Picture>& pictures) {
    RunResult result;
    const int width = pictures.front().Width(), height = pictures.front().Height();
    std::vector<CompressedFrame> frames;
    if (offer.compresses) {
        Film<CompressedFrame> film = Compress(offer.type, pictures);
        result.compressedPerSecond = film.FramesPerSecond();
        frames = std::move(film.frames);
    }
    if (const char* encoder = OutsideEncoderFor(offer.type)) {
        result.remark = std::string("frames by another program's ") + encoder;
        frames = CompressOutside(encoder, pictures);
    }
    if (frames.empty())
        throw std::runtime_error("nobody here makes frames for it");
    result.bytesPerFrame = AverageSize(frames);

    std::vector<Picture> decoded;
    if (offer.decompresses) {
        Film<Picture> film = Decompress(offer.type, offer.vendor, frames, width, height);
        result.decompressedPerSecond = film.FramesPerSecond();
        decoded = std::move(film.frames);
    } else {
        // Only ProRes types have no decompressor.
        result.remark = "read by another program's prores";
        decoded = DecompressOutside(offer.type, frames, width, height);
    }

    result.psnr = 99;
    for (size_t i = 0; i < pictures.size(); ++i) {
        const Picture picture = decoded[i].ConvertedTo(quonmediatypes::kPixelFormat_bgra);
        result.psnr = std::min(result.psnr, PSNR(pictures[i], picture));
    }
    result.firstPicture = decoded.front().ConvertedTo(quonmediatypes::kPixelFormat_bgra);
    return result;
}
