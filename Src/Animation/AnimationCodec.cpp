#include "Animation/AnimationCodec.h"

#include "Animation/RLECoder.h"
#include "Framework/Completions.h"
#include "Framework/Failure.h"
#include "Framework/PixelRows.h"
#include "Wendrix/CodecFactory.h"

#include <quoncore/config.h>

#include <algorithm>
#include <climits>
#include <cstring>

namespace Wendrix {

using Framework::Fail;
using quoncore::allocator::RecycledMemory;
using quonmediatypes::kPixelFormat_argb;
using quonmediatypes::PixelFormat;

namespace {

constexpr char kTraceCategory[] = "AnimationCodec";

// What FFmpeg delivers, as 'argb'. False for the layouts of other depths.
bool CopyRow(const uint8_t* from, AVPixelFormat format, uint8_t* to, int width) {
    switch (format) {
    case AV_PIX_FMT_ARGB:
        std::memcpy(to, from, 4 * size_t(width));
        return true;
    case AV_PIX_FMT_RGB24:
        Animation::AddOpaqueAlpha(from, width, to);
        return true;
    case AV_PIX_FMT_BGR24:
        Animation::AddOpaqueAlpha(from, width, to);
        for (int x = 0; x < width; ++x)
            std::swap(to[4 * x + 1], to[4 * x + 3]);
        return true;
    default:
        return false;
    }
}

} // namespace

CodecErrorType AnimationCompressor::GetSupportedPixelFormats(PixelFormats& formats) {
    formats.push_back(kPixelFormat_argb);
    return CodecErrorType::None;
}

CodecErrorType AnimationCompressor::BeginCompression(int width, int height, bool hasAlpha, int,
                                                     PixelFormat format, const CodecParameters&) {
    mWidth = width;
    mHeight = height;
    mHasAlpha = hasAlpha;
    mFormat = format;
    return CodecErrorType::None;
}

CodecErrorType AnimationCompressor::CompressPixels(const void* pixels, size_t pixelBytes,
                                                   int rowBytes,
                                                   std::shared_ptr<RecycledMemory>& output,
                                                   size_t& outputSize) {
    outputSize = 0;
    if (!pixels || mWidth <= 0 || mHeight <= 0)
        return Fail(kTraceCategory, CodecErrorType::InvalidArgument,
                    "no picture: ", pixels ? "" : "no pixels, ", mWidth, " x ", mHeight);
    using enum quonmediatypes::SampleLayout;
    if (const auto layout = GetSampleLayout(mFormat); layout != ARGB8 && layout != Unknown)
        return Fail(kTraceCategory, CodecErrorType::InvalidArgument, "unsupported pixel format ",
                    mFormat);
    const size_t largest = Animation::LargestFrame(mWidth, mHeight, mHasAlpha);
    if (largest == 0)
        return Fail(kTraceCategory, CodecErrorType::Failed, mWidth, " x ", mHeight,
                    " is too large for a frame");
    if (!Framework::HoldsPicture(pixels, pixelBytes, rowBytes, quonmediatypes::kPixelFormat_argb,
                                 mWidth, mHeight))
        return Fail(kTraceCategory, CodecErrorType::InvalidArgument, pixelBytes,
                    " bytes in rows of ", rowBytes, " don't hold ", mWidth, " x ", mHeight,
                    " pixels");
    output = RecycledMemory::Create(largest);
    if (!output->Data())
        return Fail(kTraceCategory, CodecErrorType::Failed, "no memory for ", largest, " bytes");
    outputSize =
        Animation::WriteFrame(static_cast<const uint8_t*>(pixels), rowBytes, mWidth, mHeight,
                              mHasAlpha, reinterpret_cast<uint8_t*>(output->Data()));
    return CodecErrorType::None;
}

CodecErrorType
AnimationDecompressor::BeginDecompression(int width, int height, PixelFormat format,
                                          const CodecParameters& parameters,
                                          const quoncore::proplist::PropList& decoderParameters) {
    if (!mFFmpeg.Load())
        return Fail(kTraceCategory, CodecErrorType::Failed,
                    "FFmpeg is missing or of another version: no ", mFFmpeg.sought);
    FixedFormatDecompressor::BeginDecompression(width, height, format, parameters,
                                                decoderParameters);
    decoderParameters.GetValue("kDecoderParameter_VideoBitDepth", mBitDepth);
    decoderParameters.GetValue("DecoderParameter_HasDeltaFrames", mHasDeltaFrames);
    return mHasDeltaFrames ? OpenDecoder() : CodecErrorType::None;
}

CodecErrorType AnimationDecompressor::OpenDecoder() {
    const AVCodec* decoder = mFFmpeg.avcodec_find_decoder(AV_CODEC_ID_QTRLE);
    mContext = {decoder ? mFFmpeg.avcodec_alloc_context3(decoder) : nullptr,
                [free = mFFmpeg.avcodec_free_context](AVCodecContext* context) { free(&context); }};
    if (!mContext)
        return Fail(kTraceCategory, CodecErrorType::Failed,
                    "FFmpeg can't decode QuickTime Animation");
    mContext->width = Width();
    mContext->height = Height();
    mContext->pix_fmt = AV_PIX_FMT_ARGB;
    mContext->bits_per_coded_sample = mBitDepth;
    if (const int result = mFFmpeg.avcodec_open2(mContext.get(), decoder, nullptr); result != 0) {
        mContext.reset();
        return Fail(kTraceCategory, CodecErrorType::Failed, "avcodec_open2 answered ", result,
                    " for ", Width(), " x ", Height(), ", depth ", mBitDepth);
    }
    return CodecErrorType::None;
}

CodecErrorType AnimationDecompressor::DecompressPixels(const void* data, size_t size, int width,
                                                       int height, PixelFormat format,
                                                       KPixHand& output, PerFrameSettings) {
    return Decode(data, size, width, height, format, output);
}

CodecErrorType AnimationDecompressor::DecompressPixelsMultipleSamplesAsync(
    const Completion& completion, const CompressedSamples& samples, int width, int height,
    PixelFormat format, const std::vector<KPixHand>& outputs, PerFrameSettings) {
    if (outputs.size() < samples.size())
        return Fail(kTraceCategory, CodecErrorType::InvalidArgument, outputs.size(),
                    " pixel buffers for ", samples.size(), " samples");
    // A completion may drop the last other reference.
    const auto self = SharedAs<AnimationDecompressor>();
    for (size_t i = 0; i < samples.size(); ++i) {
        const RecycledMemory* sample = samples[i].get();
        const CodecErrorType result =
            Decode(sample ? sample->Data() : nullptr, sample ? sample->Size() : 0, width, height,
                   format, outputs[i]);
        if (completion)
            Framework::Complete(*this, completion, result, outputs[i]);
        if (result != CodecErrorType::None)
            return result;
    }
    return CodecErrorType::None;
}

CodecErrorType AnimationDecompressor::Decode(const void* data, size_t size, int width, int height,
                                             const PixelFormat& format, KPixHand output) {
    if (!data)
        return Fail(kTraceCategory, CodecErrorType::InvalidArgument, "no frame");
    if (GetSampleLayout(format) != quonmediatypes::SampleLayout::ARGB8)
        return Fail(kTraceCategory, CodecErrorType::InvalidArgument, "unsupported pixel format ",
                    format);
    const auto rows = Framework::FindPixelRows(output, format, width, height);
    if (!rows)
        return Fail(kTraceCategory, CodecErrorType::InvalidArgument,
                    "no room in the pixel buffer for ", width, " x ", height, " pixels of ",
                    format);
    if (mBitDepth != 24 && mBitDepth != 32)
        return Fail(kTraceCategory, CodecErrorType::InvalidArgument, "unsupported depth ",
                    mBitDepth);
    const std::span frame(static_cast<const uint8_t*>(data), size);
    return mHasDeltaFrames ? DecodeSample(frame, *rows, width, height)
                           : DecodeKeyFrame(frame, *rows, width, height);
}

CodecErrorType AnimationDecompressor::DecodeKeyFrame(std::span<const uint8_t> frame,
                                                     const Framework::PixelRows& rows, int width,
                                                     int height) const {
    switch (Animation::ReadFrame(frame, mBitDepth, rows, width, height)) {
    case Animation::FrameResult::Complete:
        return CodecErrorType::None;
    case Animation::FrameResult::Damaged:
        return Fail(kTraceCategory, CodecErrorType::Failed, "a damaged line in a frame of ",
                    frame.size(), " bytes, for ", width, " x ", height);
    case Animation::FrameResult::Unreadable:
        break;
    }
    return Fail(kTraceCategory, CodecErrorType::Failed, "no lines in a frame of ", frame.size(),
                " bytes, for ", width, " x ", height);
}

CodecErrorType AnimationDecompressor::DecodeSample(std::span<const uint8_t> sample,
                                                   const Framework::PixelRows& rows, int width,
                                                   int height) {
    if (!mContext)
        return Fail(kTraceCategory, CodecErrorType::Failed, "BeginDecompression opened no decoder");
    // FFmpeg would accept it, and the frames that follow would build on a wrong picture.
    if (Animation::IsDamagedDelta(sample, mBitDepth, Width(), Height()))
        return Fail(kTraceCategory, CodecErrorType::Failed, "a cut or damaged frame of ",
                    sample.size(), " bytes, for ", Width(), " x ", Height());

    const auto freePacket = [this](AVPacket* packet) { mFFmpeg.av_packet_free(&packet); };
    const auto freeFrame = [this](AVFrame* frame) { mFFmpeg.av_frame_free(&frame); };
    const std::unique_ptr<AVPacket, decltype(freePacket)> packet(mFFmpeg.av_packet_alloc(),
                                                                 freePacket);
    const std::unique_ptr<AVFrame, decltype(freeFrame)> frame(mFFmpeg.av_frame_alloc(), freeFrame);
    if (!packet || !frame)
        return Fail(kTraceCategory, CodecErrorType::Failed,
                    "no memory for FFmpeg's packet and frame");

    // A packet without a buffer of its own: the decoder copies and pads the bytes.
    mFFmpeg.av_init_packet(packet.get());
    packet->data = const_cast<uint8_t*>(sample.data());
    packet->size = int(std::min<size_t>(sample.size(), INT_MAX)); // frames are smaller
    if (const int result = mFFmpeg.avcodec_send_packet(mContext.get(), packet.get()); result != 0)
        return Fail(kTraceCategory, CodecErrorType::Failed, "avcodec_send_packet answered ",
                    result);
    if (const int result = mFFmpeg.avcodec_receive_frame(mContext.get(), frame.get()); result < 0)
        return Fail(kTraceCategory, CodecErrorType::Failed, "avcodec_receive_frame answered ",
                    result);
    if (frame->width < Width() || frame->height < Height())
        return Fail(kTraceCategory, CodecErrorType::Failed, "FFmpeg's picture has ", frame->width,
                    " x ", frame->height, " pixels in place of ", Width(), " x ", Height());

    for (int y = 0; y < std::min(height, Height()); ++y)
        if (!CopyRow(frame->data[0] + ptrdiff_t(frame->linesize[0]) * y,
                     AVPixelFormat(frame->format), rows.Row(y), std::min(width, Width())))
            return Fail(kTraceCategory, CodecErrorType::InvalidArgument, "unsupported depth ",
                        mBitDepth);
    return CodecErrorType::None;
}

namespace {

void RegisterAnimationCodecs() {
    using quoncore::allocator::MakeShared;
    CodecFactory::RegisterCompressor(CodecType::Animation,
                                     [] { return MakeShared<AnimationCompressor>(); });
    CodecFactory::RegisterDecompressor(
        CodecType::Animation, [] { return MakeShared<AnimationDecompressor>(); },
        CodecVendor::Software);
}

const quoncore::config::InitializerRegistrar gRegistrar("Wendrix::AnimationCodec", 4,
                                                        RegisterAnimationCodecs);

} // namespace

} // namespace Wendrix
