/*
 * Turns raw pictures into DNxHD and DNxHR frames with libavcodec's dnxhd encoder. Creation
 * resolves the compression id and the raw layout once and stores both, so a later call needs just
 * the pixels and a place for the frame. A picture is viewed where it lies, squeezed if its coding
 * stores fewer columns, encoded, and followed by its coded alpha when the format asks for it.
 * Callers size their buffer with the size query, which leaves room for the largest alpha.
 */
#include "AlphaChannel.h"
#include "Codings.h"
#include "RawPictures.h"
#include "Runtime.h"

#include <Calls/Calls.h>
#include <FFmpegBridge/PictureEncoder.h>
#include <FFmpegBridge/Scaler.h>

#include <cstring>
#include <map>
#include <memory>
#include <string>

using namespace DNxSDK;
using namespace FFmpegBridge;

struct DNX_Encoder {
    Calls::Alive alive{"DNx encoder"};
    DNX_CompressedFormat format;
    const Coding* coding;
    // Points into the constant table behind FindRawLayout, so it outlives the encoder and is not
    // freed.
    const RawLayout* layout;
    int rowBytes;
    std::unique_ptr<PictureEncoder> encoder;
    Scaler scaler{};
    std::vector<uint8_t> thinPicture{}; // as wide as a thin raster
};

namespace {

std::map<std::string, std::string> OptionsOf(const Coding& coding, int threads) {
    std::map<std::string, std::string> options{{"threads", std::to_string(threads)},
                                               {"thread_type", "slice"},    // a frame comes at once
                                               {"strict", "experimental"}}; // id 1260
    // libavcodec picks an HD id by raster, samples and bit rate, so 145 megabits become "145M";
    // DNxHR goes by profile.
    if (coding.IsDNxHR())
        options["profile"] = coding.profile;
    else
        options["b"] = std::to_string(coding.megabits) + "M";
    if (coding.isInterlaced)
        options["flags"] = "+ildct";
    return options;
}

// The view returned points into thinPicture and holds until the next call, so one encoder can't
// serve two threads at once. It is empty when scaling fails.
PictureView Narrow(DNX_Encoder& encoder, const PictureView& picture, int width) {
    encoder.thinPicture.resize(PictureBytes(picture.format, width, picture.height));
    const PictureTarget target =
        LayOutPicture(picture.format, width, picture.height, encoder.thinPicture.data());
    return encoder.scaler.Scale(picture, target) ? target : PictureView();
}

} // namespace

uint32_t DNX_GetCompressedBufferSize(const DNX_CompressedFormat* format) {
    if (const auto failure = Calls::Enter("DNX_GetCompressedBufferSize", 0))
        return uint32_t(*failure);
    const Coding* const coding = format ? FindCoding(format->compressionID) : nullptr;
    if (!coding || !coding->Fits(format->width, format->height))
        return 0;
    // Added in 64 bits, so that a sum past UINT32_MAX is answered with 0 and doesn't wrap to a
    // small size.
    const uint64_t bytes =
        uint64_t(coding->FrameBytes(format->width, format->height)) +
        (format->alphaPresence ? LargestAlphaBytes(format->width, format->height) : 0);
    return bytes <= UINT32_MAX ? uint32_t(bytes) : 0;
}

int32_t DNX_CreateEncoder(const DNX_CompressedFormat* compressed, const DNX_RawFormat* raw,
                          const DNX_EncodeOptions* options, DNX_Encoder** encoder) {
    if (const auto failure = Calls::Enter("DNX_CreateEncoder", DNX_CODEC_FAILED))
        return int32_t(*failure);
    if (!IsInitialized() || !compressed || !raw || !options || !encoder || options->threadCount < 1)
        return DNX_INVALID_ARGUMENT;
    const int width = compressed->width, height = compressed->height;
    const Coding* const coding = FindCoding(compressed->compressionID);
    const RawLayout* const layout = FindRawLayout(*raw);
    // A known coding may have no samples to encode with, and is refused like an unknown id.
    if (!coding || !coding->samples || !coding->Fits(width, height) || !layout ||
        !HoldsPicture(*layout, raw->rowBytes, width, height))
        return DNX_UNSUPPORTED;

    // RGB stays RGB just where the coding has samples for it.
    const bool isRGB = layout->format.isRGB && coding->rgbSamples;
    std::string reason;
    auto opened = PictureEncoder::Open({.codec = "dnxhd",
                                        .pixelFormat = isRGB ? coding->rgbSamples : coding->samples,
                                        .width = coding->CodedWidth(width),
                                        .height = height,
                                        .options = OptionsOf(*coding, options->threadCount)},
                                       reason);
    if (!opened)
        return DNX_CODEC_FAILED;
    *encoder = new DNX_Encoder{.format = *compressed,
                               .coding = coding,
                               .layout = layout,
                               .rowBytes = raw->rowBytes,
                               .encoder = std::move(opened)};
    return DNX_NO_ERROR;
}

int32_t DNX_EncodeFrame(DNX_Encoder* encoder, const void* picture, void* frame,
                        uint32_t pictureBytes, uint32_t frameCapacity, uint32_t* frameBytes) {
    if (const auto failure = Calls::Enter("DNX_EncodeFrame", DNX_CODEC_FAILED))
        return int32_t(*failure);
    if (!encoder || !picture || !frame || !frameBytes)
        return DNX_INVALID_ARGUMENT;
    const int width = encoder->format.width, height = encoder->format.height;
    // Counts whole rows, padding and the last row included: 3840 bytes by 1080 rows need 4147200.
    if (pictureBytes < uint64_t(encoder->rowBytes) * uint64_t(height))
        return DNX_BUFFER_TOO_SMALL;
    const PictureView view = ViewPicture(*encoder->layout, static_cast<const uint8_t*>(picture),
                                         encoder->rowBytes, width, height);

    const int codedWidth = encoder->coding->CodedWidth(width);
    std::vector<uint8_t> coded =
        encoder->encoder->Encode(codedWidth == width ? view : Narrow(*encoder, view, codedWidth));
    // The alpha begins right behind the colour, so the colour must have exactly its prescribed
    // size.
    if (coded.size() != encoder->coding->FrameBytes(width, height))
        return DNX_CODEC_FAILED;
    std::vector<uint8_t> alpha;
    // Taken from the full view, not the narrowed one, so alpha keeps the raster's width. Without
    // samples nothing is appended.
    if (encoder->format.alphaPresence && encoder->layout->HasAlpha())
        if (const AlphaChannel channel = TakeAlpha(*encoder->layout, view);
            !channel.samples.empty())
            alpha = CodeAlpha(channel, coded.size());
    // The alpha's length is known just now; until here neither the frame nor its size has been
    // written.
    if (frameCapacity < coded.size() + alpha.size())
        return DNX_BUFFER_TOO_SMALL;
    std::memcpy(frame, coded.data(), coded.size());
    if (!alpha.empty())
        std::memcpy(static_cast<uint8_t*>(frame) + coded.size(), alpha.data(), alpha.size());
    *frameBytes = uint32_t(coded.size() + alpha.size());
    return DNX_NO_ERROR;
}

int32_t DNX_DeleteEncoder(DNX_Encoder* encoder) {
    if (const auto failure = Calls::Enter("DNX_DeleteEncoder", DNX_CODEC_FAILED))
        return int32_t(*failure);
    delete encoder;
    return DNX_NO_ERROR;
}
