/*
 * Implements the decoder's entry points, which take a frame apart into colours and alpha and write
 * a plain picture. Configuring runs the request through Check and keeps the result as
 * DecodeSettings, on which every later frame relies. DNX_DecodeFrame then compares the frame's
 * header with those settings, reads the alpha behind the colours, has libavcodec's decoder make
 * the planes, and lets Deliver convert them into the caller's memory, where the alpha is put last.
 * Each entry point first asks Calls::Enter and returns its failure, if there is one.
 */
#include "AlphaChannel.h"
#include "Codings.h"
#include "DeepRGB.h"
#include "FrameHeader.h"
#include "RawPictures.h"
#include "Runtime.h"

#include <Calls/Calls.h>
#include <FFmpegBridge/Decoder.h>
#include <FFmpegBridge/Planes.h>
#include <FFmpegBridge/Scaler.h>

#include <algorithm>
#include <memory>
#include <optional>

using namespace DNxSDK;
using FFmpegBridge::ColorMatrix;
using FFmpegBridge::PictureTarget;
using FFmpegBridge::PictureView;
using FFmpegBridge::YCbCrCoding;

namespace {

// What a request's records say, once they are checked.
struct DecodeSettings {
    // Keeps the size of the whole picture, by which frames are checked, beside the reduced one
    // below, by which the target is laid out.
    DNX_CompressedFormat format;
    const Coding* coding = nullptr;
    const RawLayout* layout = nullptr;
    int rowBytes = 0;
    int width = 0; // of the reduced picture
    int height = 0;
    bool decodesAlpha = false;
};

// Empty when such pictures aren't delivered.
std::optional<DecodeSettings> Check(const DNX_CompressedFormat& compressed,
                                    const DNX_RawFormat& raw, const DNX_DecodeOptions& options) {
    const int resolution = options.decodeResolution;
    const Coding* const coding = FindCoding(compressed.compressionID);
    const RawLayout* const layout = FindRawLayout(raw);
    if (!coding || !coding->Fits(compressed.width, compressed.height) || !layout ||
        (resolution != 1 && resolution != 2 && resolution != 4))
        return std::nullopt;
    const bool isDeepRGB = layout->format.isRGB && layout->format.bits > 8;
    const bool isPairsWithAlpha = layout->HasAlpha() && !layout->format.isRGB;
    // Alpha is refused at reduced sizes even for layouts without room for it. DNX_DecodeFrame
    // relies on this: the samples that it reads for the whole picture then match the target one to
    // one.
    if (resolution > 1 && (isDeepRGB || isPairsWithAlpha || options.decodeAlpha))
        return std::nullopt;
    const int width = compressed.width / resolution, height = compressed.height / resolution;
    // The row must hold the reduced picture only: 1920 x 1080 at resolution 4 asks for 480 x 270.
    if (!HoldsPicture(*layout, raw.rowBytes, width, height))
        return std::nullopt;
    return DecodeSettings{
        compressed, coding, layout, raw.rowBytes, width, height, options.decodeAlpha != 0};
}

bool Matches(const DNX_FrameInfo& info, const DNX_CompressedFormat& format) {
    // DNX_GetInfoFromCompressedFrame passes formats that never went through Check, so the id and
    // size are tested here as well. The header's width is held against the coded one: a request
    // for 1920 columns of id 1244 needs a frame that names 1440.
    const Coding* const coding = FindCoding(format.compressionID);
    return coding && coding->Fits(format.width, format.height) &&
           info.compressionID == format.compressionID && info.height == format.height &&
           info.codedWidth == coding->CodedWidth(format.width);
}

YCbCrCoding CodingOf(const PictureView& picture, const YCbCrCoding& told) {
    // The matrix that the frame tells is kept for RGB and BT.2020; everything else is treated as
    // BT.709.
    if (picture.format.isRGB || told.matrix == ColorMatrix::BT2020)
        return {told.matrix, false};
    return {ColorMatrix::BT709, false};
}

} // namespace

struct DNX_Decoder {
    Calls::Alive alive{"DNx decoder"};
    DecodeSettings settings;
    int threads = 0;
    std::unique_ptr<FFmpegBridge::Decoder> decoder{};
    FFmpegBridge::Scaler scaler{};
    // Holds a thin raster between scaling and conversion, and is kept so that its memory serves
    // the next frame.
    std::vector<uint8_t> scaledPicture{};

    int32_t Configure(const DNX_CompressedFormat& compressed, const DNX_RawFormat& raw,
                      const DNX_DecodeOptions& options);
    std::optional<FFmpegBridge::Picture> Decode(std::span<const uint8_t> frame);
    bool Deliver(const FFmpegBridge::Picture& picture, const PictureTarget& target);
};

int32_t DNX_Decoder::Configure(const DNX_CompressedFormat& compressed, const DNX_RawFormat& raw,
                               const DNX_DecodeOptions& options) {
    const auto checked = Check(compressed, raw, options);
    if (!checked)
        return DNX_UNSUPPORTED;
    // Opening is the last step that can fail, and `settings` is replaced after it, so a failure
    // leaves the decoder as it was. With an unchanged thread count the open decoder is kept.
    if (!decoder || threads != options.threadCount) {
        auto opened =
            FFmpegBridge::Decoder::Open({.codec = "dnxhd", .threads = options.threadCount});
        if (!opened)
            return DNX_CODEC_FAILED;
        decoder = std::move(opened);
        threads = options.threadCount;
    }
    settings = *checked;
    return DNX_NO_ERROR;
}

std::optional<FFmpegBridge::Picture> DNX_Decoder::Decode(std::span<const uint8_t> frame) {
    // Both calls are made before either result is judged, so Receive also runs when the frame was
    // refused.
    const bool isTaken = decoder->Send(frame);
    auto picture = decoder->Receive();
    const auto& format = settings.format;
    if (!isTaken || !picture || picture->isDamaged ||
        picture->view.width != settings.coding->CodedWidth(format.width) ||
        picture->view.height != format.height)
        return std::nullopt;
    return picture;
}

bool DNX_Decoder::Deliver(const FFmpegBridge::Picture& picture, const PictureTarget& target) {
    const YCbCrCoding coding = CodingOf(picture.view, picture.coding);
    // JoinDeepRGB writes nothing when it answers false, so ConvertPlanes can take over, also for
    // reduced targets.
    if (picture.view.width == settings.format.width)
        return JoinDeepRGB(picture.view, target) ||
               ConvertPlanes(picture.view, coding, target, coding);
    // A thin raster.
    scaledPicture.resize(PictureBytes(picture.view.format, target.width, target.height));
    // The view points into scaledPicture, so it is made after the resize. Scaling goes straight to
    // the target's size: 1440 x 1080 asked for as 1920 x 1080 at resolution 2 becomes 960 x 540 in
    // one step.
    const PictureTarget scaled =
        LayOutPicture(picture.view.format, target.width, target.height, scaledPicture.data());
    return scaler.Scale(picture.view, scaled) && ConvertPlanes(scaled, coding, target, coding);
}

int32_t DNX_CreateDecoder(const DNX_CompressedFormat* compressed, const DNX_RawFormat* raw,
                          const DNX_DecodeOptions* options, DNX_Decoder** decoder) {
    if (const auto failure = Calls::Enter("DNX_CreateDecoder", DNX_CODEC_FAILED))
        return int32_t(*failure);
    if (!IsInitialized() || !compressed || !raw || !options || !decoder || options->threadCount < 1)
        return DNX_INVALID_ARGUMENT;
    auto made = std::make_unique<DNX_Decoder>();
    const int32_t result = made->Configure(*compressed, *raw, *options);
    // The caller's pointer is set only on success and then owns the decoder until
    // DNX_DeleteDecoder. After a failure `made` destroys it.
    if (result == DNX_NO_ERROR)
        *decoder = made.release();
    return result;
}

int32_t DNX_ConfigureDecoder(const DNX_CompressedFormat* compressed, const DNX_RawFormat* raw,
                             const DNX_DecodeOptions* options, DNX_Decoder* decoder) {
    if (const auto failure = Calls::Enter("DNX_ConfigureDecoder", DNX_CODEC_FAILED))
        return int32_t(*failure);
    if (!compressed || !raw || !options || !decoder || options->threadCount < 1)
        return DNX_INVALID_ARGUMENT;
    return decoder->Configure(*compressed, *raw, *options);
}

int32_t DNX_GetInfoFromCompressedFrame(const void* frame, uint32_t frameBytes,
                                       const DNX_CompressedFormat* format, DNX_FrameInfo* info) {
    if (const auto failure = Calls::Enter("DNX_GetInfoFromCompressedFrame", DNX_DAMAGED_FRAME))
        return int32_t(*failure);
    if (!frame || !format || !info)
        return DNX_INVALID_ARGUMENT;
    const auto header = ReadFrameHeader({static_cast<const uint8_t*>(frame), frameBytes});
    // `info` is written only when the frame matches.
    if (!header || !Matches(*header, *format))
        return DNX_DAMAGED_FRAME;
    *info = *header;
    return DNX_NO_ERROR;
}

int32_t DNX_DecodeFrame(DNX_Decoder* decoder, const void* frame, void* picture, uint32_t frameBytes,
                        uint32_t pictureBytes) {
    if (const auto failure = Calls::Enter("DNX_DecodeFrame", DNX_DAMAGED_FRAME))
        return int32_t(*failure);
    if (!decoder || !frame || !picture)
        return DNX_INVALID_ARGUMENT;
    const DecodeSettings& settings = decoder->settings;
    // Multiplied in 64 bits, so that a large row length can't wrap round and pass. The height is
    // that of the reduced picture.
    if (pictureBytes < uint64_t(settings.rowBytes) * uint64_t(settings.height))
        return DNX_BUFFER_TOO_SMALL;

    // The header is read before the decoder makes a picture of the size that it names.
    const std::span bytes(static_cast<const uint8_t*>(frame), frameBytes);
    const auto header = ReadFrameHeader(bytes);
    const int width = settings.format.width, height = settings.format.height;
    const size_t colorBytes = settings.coding->FrameBytes(width, height);
    // The length must be tested before the frame is split, as first() and subspan() need
    // colorBytes to lie within the span.
    if (!header || !Matches(*header, settings.format) || frameBytes < colorBytes)
        return DNX_DAMAGED_FRAME;
    AlphaChannel alpha;
    AlphaResult alphaResult = AlphaResult::None;
    if (settings.decodesAlpha && settings.layout->HasAlpha())
        alphaResult = ReadAlpha(bytes.subspan(colorBytes), size_t(width) * size_t(height), alpha);
    // The decoder gets the colours alone. Both they and the alpha are judged before anything is
    // written, so a damaged frame leaves the picture untouched.
    const auto decoded = decoder->Decode(bytes.first(colorBytes));
    if (!decoded || alphaResult == AlphaResult::Damaged)
        return DNX_DAMAGED_FRAME;

    const PictureTarget target = ViewPicture(*settings.layout, static_cast<uint8_t*>(picture),
                                             settings.rowBytes, settings.width, settings.height);
    if (!decoder->Deliver(*decoded, target))
        return DNX_CODEC_FAILED;
    // Comes after Deliver, which would otherwise write over the alpha, as JoinDeepRGB does with
    // 0xFFFF. Without alpha in the frame the picture stays as Deliver left it.
    if (alphaResult == AlphaResult::Found)
        PutAlpha(alpha, *settings.layout, target);
    return DNX_NO_ERROR;
}

int32_t DNX_DeleteDecoder(DNX_Decoder* decoder) {
    if (const auto failure = Calls::Enter("DNX_DeleteDecoder", DNX_CODEC_FAILED))
        return int32_t(*failure);
    // Deleting null does nothing, so a null decoder is no error here.
    delete decoder;
    return DNX_NO_ERROR;
}
