/*
 * Encodes single pictures, each into one packet, with a libavcodec video encoder chosen by name.
 * Open fills in a codec context, applies the caller's options as text and opens the encoder.
 * Encode then brings a picture into the encoder's pixel format, sends it and asks for its packet
 * at once. An encoder that holds pictures back therefore yields an empty result.
 */
#include "FFmpegBridge/PictureEncoder.h"

#include "FFmpeg/FFmpegObjects.h"
#include "FFmpegBridge/Planes.h"
#include "Pictures/Frames.h"
#include "Pictures/PixelFormats.h"
#include "Pictures/SizeConverter.h"

extern "C" {
#include <libavutil/opt.h>
#include <libavutil/pixdesc.h>
}

#include <new>

namespace FFmpegBridge {

// The coding is kept beside the context because Encode needs it whenever an RGB picture meets a
// Y'CbCr encoder.
struct PictureEncoder::State {
    CodecContextOwner context;
    YCbCrCoding coding;
};

namespace {

// Samples stay as they are unless RGB becomes Y'CbCr.
bool Fill(AVFrame& frame, const PictureView& picture, const YCbCrCoding& coding) {
    const PictureTarget target = TargetFrame(frame);
    // When the two differ, exactly one side is Y'CbCr, and the coding describes that side, so the
    // same one can be passed for both.
    return picture.format.isRGB == target.format.isRGB
               ? CopyPlanes(picture, target)
               : ConvertPlanes(picture, coding, target, coding);
}

// Some encoders read words with the highest byte first, which no picture of ours has.
FrameOwner MakeFilledFrame(AVPixelFormat format, const PictureView& picture,
                           const YCbCrCoding& coding) {
    const int width = picture.width, height = picture.height;
    FrameOwner frame = MakeFrame(format, width, height);
    if (!frame)
        return nullptr;
    if (Describe(format).order != SampleOrder::Unknown)
        return Fill(*frame, picture, coding) ? std::move(frame) : nullptr;
    // The same layout with its bytes swapped, such as gray16le for gray16be. The picture is filled
    // into that first.
    const AVPixelFormat twin = av_pix_fmt_swap_endianness(format);
    const FrameOwner swapped = MakeFrame(twin, width, height);
    const SizeConverter converter = MakeConverter({twin, width, height}, {format, width, height});
    if (!swapped || !converter || !Fill(*swapped, picture, coding))
        return nullptr;
    // Size and layout are equal on both sides, so this only swaps bytes. The whole picture goes
    // through as a single slice.
    sws_scale(converter.get(), swapped->data, swapped->linesize, 0, height, frame->data,
              frame->linesize);
    return frame;
}

} // namespace

PictureEncoder::PictureEncoder(std::unique_ptr<State> state) : mState(std::move(state)) {}
PictureEncoder::~PictureEncoder() = default;

// Returns null with a reason when the encoder or its settings are refused, but throws when there
// is no memory for the context.
std::unique_ptr<PictureEncoder> PictureEncoder::Open(const PictureEncoderSettings& settings,
                                                     std::string& reason) {
    const auto refuse = [&](std::string why) {
        reason = std::move(why);
        return nullptr;
    };
    const AVCodec* const codec = avcodec_find_encoder_by_name(settings.codec.c_str());
    // The search by name finds audio encoders too.
    if (!codec || codec->type != AVMEDIA_TYPE_VIDEO)
        return refuse("libavcodec has no encoder " + settings.codec);
    CodecContextOwner context(avcodec_alloc_context3(codec));
    if (!context)
        throw std::bad_alloc();
    context->log_level_offset = kSilent;
    context->width = settings.width;
    context->height = settings.height;
    context->pix_fmt = av_get_pix_fmt(settings.pixelFormat.c_str());
    context->framerate = {settings.frameRate.numerator, settings.frameRate.denominator};
    context->time_base = av_inv_q(context->framerate);
    // An unknown format name has no descriptor, and RGB has no Y'CbCr matrix; in both cases the
    // context keeps its defaults.
    if (const auto* const format = av_pix_fmt_desc_get(context->pix_fmt);
        format && !(format->flags & AV_PIX_FMT_FLAG_RGB)) {
        context->colorspace = AVColorSpace(settings.coding.matrix);
        context->color_range = settings.coding.isFullRange ? AVCOL_RANGE_JPEG : AVCOL_RANGE_MPEG;
    }
    // Set after the fields above, so an option can still override them. Searching the children
    // reaches the encoder's private options as well as the general ones. The first option that
    // fails ends the attempt.
    for (const auto& [name, value] : settings.options)
        if (av_opt_set(context.get(), name.c_str(), value.c_str(), AV_OPT_SEARCH_CHILDREN) < 0)
            return refuse(settings.codec + " has no option " + name + " = " + value);
    if (avcodec_open2(context.get(), codec, nullptr) < 0)
        return refuse(settings.codec + " refuses the size, the pixel format or an option");
    return std::unique_ptr<PictureEncoder>(
        new PictureEncoder(std::unique_ptr<State>(new State{std::move(context), settings.coding})));
}

std::vector<uint8_t> PictureEncoder::Encode(const PictureView& picture) {
    AVCodecContext& context = *mState->context;
    // The encoder was opened for one size, and nothing here scales.
    if (picture.width != context.width || picture.height != context.height)
        return {};
    const FrameOwner frame = MakeFilledFrame(context.pix_fmt, picture, mState->coding);
    const PacketOwner packet(av_packet_alloc());
    if (!frame || !packet)
        return {};
    // Encoders with a fixed quality, such as MJPEG, take it from each frame rather than from the
    // context.
    frame->quality = context.global_quality;
    frame->interlaced_frame = picture.isInterlaced;
    // A request for more input is negative too, so it counts as a failure like real errors.
    if (avcodec_send_frame(&context, frame.get()) < 0 ||
        avcodec_receive_packet(&context, packet.get()) < 0)
        return {};
    // Copies the bytes, since the packet is freed on return.
    return {packet->data, packet->data + packet->size};
}

} // namespace FFmpegBridge
