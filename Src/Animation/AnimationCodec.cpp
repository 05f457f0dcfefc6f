#include "Animation/AnimationCodec.h"

#include "Animation/RLECoder.h"
#include "Framework/PixelRows.h"
#include "Wendrix/CodecFactory.h"

#include <quoncore/config.h>

#include <climits>
#include <cstring>

namespace Wendrix {

using quoncore::allocator::RecycledMemory;
using quonmediatypes::kPixelFormat_argb;
using quonmediatypes::PixelFormat;

namespace {

// What FFmpeg delivers, as 'argb'. False for the layouts of other depths.
bool CopyRow(const uint8_t* from, AVPixelFormat format, uint8_t* to, int width) {
    if (format == AV_PIX_FMT_ARGB) {
        std::memcpy(to, from, 4 * size_t(width));
        return true;
    }
    if (format != AV_PIX_FMT_RGB24 && format != AV_PIX_FMT_BGR24)
        return false;
    const int red = format == AV_PIX_FMT_RGB24 ? 0 : 2;
    for (int x = 0; x < width; ++x, from += 3, to += 4) {
        to[0] = 255;
        to[1] = from[red];
        to[2] = from[1];
        to[3] = from[2 - red];
    }
    return true;
}

} // namespace

CodecErrorType AnimationCompressor::GetSupportedPixelFormats(PixelFormats& formats) {
    formats.push_back(kPixelFormat_argb);
    return CodecErrorType::None;
}

CodecErrorType AnimationCompressor::BeginCompression(int width, int height, bool hasAlpha, int,
                                                     PixelFormat, const CodecParameters&) {
    mWidth = width;
    mHeight = height;
    mHasAlpha = hasAlpha;
    return CodecErrorType::None;
}

CodecErrorType AnimationCompressor::CompressPixels(const void* pixels, size_t, int rowBytes,
                                                   std::shared_ptr<RecycledMemory>& output,
                                                   size_t& outputSize) {
    if (!pixels || mWidth <= 0 || mHeight <= 0)
        return CodecErrorType::InvalidArgument;
    constexpr int kSizeLimit = 1 << 30; // of the size field
    if (mWidth >= kSizeLimit || mHeight >= kSizeLimit)
        return CodecErrorType::Failed;
    const size_t largest = LargestAnimationFrame(mWidth, mHeight, mHasAlpha);
    output = largest < kSizeLimit ? RecycledMemory::Create(largest) : nullptr;
    if (!output || !output->Data())
        return CodecErrorType::Failed;
    outputSize = WriteAnimationFrame(static_cast<const uint8_t*>(pixels), rowBytes, mWidth, mHeight,
                                     mHasAlpha, reinterpret_cast<uint8_t*>(output->Data()));
    return CodecErrorType::None;
}

CodecErrorType
AnimationDecompressor::BeginDecompression(int width, int height, PixelFormat format,
                                          const CodecParameters& parameters,
                                          const quoncore::proplist::PropList& decoderParameters) {
    if (!mFFmpeg.Load())
        return CodecErrorType::Failed;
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
        return CodecErrorType::Failed;
    mContext->width = Width();
    mContext->height = Height();
    mContext->pix_fmt = AV_PIX_FMT_ARGB;
    mContext->bits_per_coded_sample = mBitDepth;
    return mFFmpeg.avcodec_open2(mContext.get(), decoder, nullptr) == 0 ? CodecErrorType::None
                                                                        : CodecErrorType::Failed;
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
        return CodecErrorType::InvalidArgument;
    for (size_t i = 0; i < samples.size(); ++i) {
        const RecycledMemory* sample = samples[i].get();
        const CodecErrorType result =
            sample ? Decode(sample->Data(), sample->Size(), width, height, format, outputs[i])
                   : CodecErrorType::InvalidArgument;
        if (completion)
            completion(result, outputs[i]);
        if (result != CodecErrorType::None)
            return result;
    }
    return CodecErrorType::None;
}

CodecErrorType AnimationDecompressor::Decode(const void* data, size_t size, int width, int height,
                                             const PixelFormat& format, KPixHand output) {
    return mHasDeltaFrames ? DecodeSample(data, size, format, output)
                           : DecodeKeyFrame(data, size, width, height, format, output);
}

CodecErrorType AnimationDecompressor::DecodeKeyFrame(const void* data, size_t size, int width,
                                                     int height, const PixelFormat& format,
                                                     KPixHand output) {
    const auto rows = FindPixelRows(output, format, width, height);
    if (!data || !rows || (mBitDepth != 24 && mBitDepth != 32))
        return CodecErrorType::InvalidArgument;
    const AnimationFrameResult result = ReadAnimationFrame(
        {static_cast<const uint8_t*>(data), size}, mBitDepth, *rows, width, height);
    return result == AnimationFrameResult::Complete ? CodecErrorType::None : CodecErrorType::Failed;
}

CodecErrorType AnimationDecompressor::DecodeSample(const void* data, size_t size,
                                                   const PixelFormat& format, KPixHand output) {
    const auto rows = FindPixelRows(output, format, Width(), Height());
    if (!data || !rows || size > INT_MAX)
        return CodecErrorType::InvalidArgument;
    if (!mContext)
        return CodecErrorType::Failed;

    const auto freePacket = [this](AVPacket* packet) { mFFmpeg.av_packet_free(&packet); };
    const auto freeFrame = [this](AVFrame* frame) { mFFmpeg.av_frame_free(&frame); };
    const std::unique_ptr<AVPacket, decltype(freePacket)> packet(mFFmpeg.av_packet_alloc(),
                                                                 freePacket);
    const std::unique_ptr<AVFrame, decltype(freeFrame)> frame(mFFmpeg.av_frame_alloc(), freeFrame);
    if (!packet || !frame)
        return CodecErrorType::Failed;

    // A packet without a buffer of its own: the decoder copies and pads the bytes.
    mFFmpeg.av_init_packet(packet.get());
    packet->data = static_cast<uint8_t*>(const_cast<void*>(data));
    packet->size = int(size);
    if (mFFmpeg.avcodec_send_packet(mContext.get(), packet.get()) != 0 ||
        mFFmpeg.avcodec_receive_frame(mContext.get(), frame.get()) < 0 || frame->width < Width() ||
        frame->height < Height())
        return CodecErrorType::Failed;

    for (int y = 0; y < Height(); ++y)
        if (!CopyRow(frame->data[0] + ptrdiff_t(frame->linesize[0]) * y,
                     AVPixelFormat(frame->format), rows->Row(y), Width()))
            return CodecErrorType::InvalidArgument;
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
