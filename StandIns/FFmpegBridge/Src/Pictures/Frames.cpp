#include "Pictures/Frames.h"

#include "Pictures/PixelFormats.h"
#include "Pictures/Sampling.h"
#include "Pictures/SizeConverter.h"

extern "C" {
#include <libavutil/pixdesc.h>
}

#include <cstring>
#include <string_view>

namespace FFmpegBridge {
namespace {

AVPixelFormat NearestDescribed(AVPixelFormat format) {
    const AVPixFmtDescriptor* const description = av_pix_fmt_desc_get(format);
    if (!description || description->flags & AV_PIX_FMT_FLAG_HWACCEL)
        return AV_PIX_FMT_NONE;
    constexpr uint64_t kColors = AV_PIX_FMT_FLAG_RGB | AV_PIX_FMT_FLAG_PAL | AV_PIX_FMT_FLAG_BAYER;
    const bool isDeep = description->comp[0].depth > 8;
    // Cinema's X'Y'Z' has no mark of its own.
    if (description->flags & kColors || std::string_view(description->name).starts_with("xyz"))
        return isDeep ? AV_PIX_FMT_RGBA64 : AV_PIX_FMT_BGRA;
    if (description->flags & AV_PIX_FMT_FLAG_ALPHA)
        return isDeep ? AV_PIX_FMT_YUVA444P16 : AV_PIX_FMT_YUVA444P;
    return isDeep ? AV_PIX_FMT_YUV444P16 : AV_PIX_FMT_YUV444P;
}

FrameOwner ToDescribedFormat(const AVFrame& frame) {
    const auto from = AVPixelFormat(frame.format), to = NearestDescribed(from);
    FrameOwner result = MakeFrame(to, frame.width, frame.height);
    const SizeConverter converter =
        MakeConverter({from, frame.width, frame.height}, {to, frame.width, frame.height});
    if (!result || !converter)
        return nullptr;
    sws_scale(converter.get(), frame.data, frame.linesize, 0, frame.height, result->data,
              result->linesize);
    if (av_frame_copy_props(result.get(), &frame) < 0)
        return nullptr;
    return result;
}

// Streams may carry numbers that FFmpeg has no name for; as such they can't be read from its enums.
template<class Enum>
uint8_t CodeOf(const Enum& value) {
    static_assert(sizeof(Enum) == sizeof(int));
    int code;
    std::memcpy(&code, &value, sizeof(code));
    return uint8_t(code);
}

template<class Picture, class Frame>
Picture PictureOf(Frame& frame) {
    Picture picture{};
    picture.format = Describe(AVPixelFormat(frame.format));
    picture.width = frame.width;
    picture.height = frame.height;
    picture.isInterlaced = frame.interlaced_frame;
    const std::array<int, 4> planes = PlaneNumbers(picture.format);
    for (size_t plane = 0; plane < kComponents; ++plane) {
        picture.planes[plane] = frame.data[planes[plane]];
        picture.rowSteps[plane] = frame.linesize[planes[plane]];
    }
    return picture;
}

} // namespace

PictureType TypeOf(int type) {
    switch (type) {
    case AV_PICTURE_TYPE_I:
        return PictureType::I;
    case AV_PICTURE_TYPE_P:
        return PictureType::P;
    case AV_PICTURE_TYPE_B:
        return PictureType::B;
    default:
        return PictureType::Unknown;
    }
}

PictureView ViewFrame(const AVFrame& frame) {
    return PictureOf<PictureView>(frame);
}

bool HasFieldRows(const AVCodecContext& codec, const AVFrame& frame) {
    return frame.interlaced_frame && codec.codec_id != AV_CODEC_ID_HEVC;
}

PictureView CropPicture(PictureView picture, int left, int top) {
    for (int plane = 0; plane < kComponents; ++plane) {
        const SampleShifts shifts = ShiftsOf(picture.format, plane);
        if (picture.planes[size_t(plane)])
            picture.planes[size_t(plane)] +=
                (top >> shifts.rows) * picture.rowSteps[size_t(plane)] +
                (left >> shifts.columns) * WordBytes(picture.format);
    }
    return picture;
}

PictureTarget TargetFrame(AVFrame& frame) {
    return PictureOf<PictureTarget>(frame);
}

FrameOwner MakeFrame(AVPixelFormat format, int width, int height) {
    FrameOwner frame(av_frame_alloc());
    if (!frame || format == AV_PIX_FMT_NONE)
        return nullptr;
    frame->format = format;
    frame->width = width;
    frame->height = height;
    if (av_frame_get_buffer(frame.get(), 0) < 0)
        return nullptr;
    return frame;
}

Picture TakeFrame(FrameOwner frame) {
    if (Describe(AVPixelFormat(frame->format)).order == SampleOrder::Unknown)
        frame = ToDescribedFormat(*frame);
    if (!frame)
        return {};
    Picture picture;
    picture.view = ViewFrame(*frame);
    picture.time = frame->pts;
    picture.type = TypeOf(CodeOf(frame->pict_type));
    picture.isKeyFrame = frame->key_frame;
    picture.isTopFieldFirst = frame->top_field_first;
    picture.isDamaged = frame->decode_error_flags != 0 || frame->flags & AV_FRAME_FLAG_CORRUPT;
    picture.coding = {ColorMatrix(CodeOf(frame->colorspace)),
                      CodeOf(frame->color_range) == AVCOL_RANGE_JPEG};
    picture.colorPrimaries = CodeOf(frame->color_primaries);
    picture.transferCurve = CodeOf(frame->color_trc);
    picture.pixelAspect = {frame->sample_aspect_ratio.num, frame->sample_aspect_ratio.den};
    picture.memory = std::shared_ptr<const AVFrame>(frame.release(), [](const AVFrame* held) {
        auto* released = const_cast<AVFrame*>(held);
        av_frame_free(&released);
    });
    return picture;
}

} // namespace FFmpegBridge
