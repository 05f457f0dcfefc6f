#include "FFmpegBridge/Decoder.h"

#include "Decoding/CutSlices.h"
#include "Decoding/WrittenBlocks.h"
#include "FFmpeg/CodecContext.h"
#include "Headers/ParameterSets.h"
#include "Pictures/Frames.h"

#include <algorithm>
#include <iterator>
#include <new>
#include <utility>

namespace FFmpegBridge {
namespace {

// These say nothing of slices that are missing.
bool MayLeaveBlocks(const AVCodecContext& codec) {
    return codec.codec_id == AV_CODEC_ID_H264 || codec.codec_id == AV_CODEC_ID_HEVC;
}

int MarkBuffer(AVCodecContext* codec, AVFrame* frame, int flags) {
    const int result = avcodec_default_get_buffer2(codec, frame, flags);
    if (result >= 0)
        MarkBlocks(*frame, codec->width, codec->height);
    return result;
}

// Cuts the picture's margins off, which the blocks begin with.
bool IsComplete(const AVCodecContext& codec, AVFrame& frame) {
    if (!MayLeaveBlocks(codec))
        return true;
    const int width = frame.width - int(frame.crop_left + frame.crop_right);
    const int height = frame.height - int(frame.crop_top + frame.crop_bottom);
    const bool isWritten = CountBlocks(frame, width, height).unwritten == 0;
    return av_frame_apply_cropping(&frame, AV_FRAME_CROP_UNALIGNED) >= 0 && isWritten;
}

// The code of MPEG-2's chroma sampling; 0 where the packet has no sequence extension.
int ReadChromaCode(std::span<const uint8_t> packet) {
    constexpr uint8_t kExtensionCode[] = {0, 0, 1, 0xB5};
    constexpr int kSequenceExtension = 1;
    const auto found = std::search(packet.begin(), packet.end(), std::begin(kExtensionCode),
                                   std::end(kExtensionCode));
    if (packet.end() - found < 6 || found[4] >> 4 != kSequenceExtension)
        return 0;
    return found[5] >> 1 & 3;
}

} // namespace

struct Decoder::Context {
    explicit Context(CodecContextOwner opened) : codec(std::move(opened)) {
        const std::span<const uint8_t> extradata(codec->extradata, size_t(codec->extradata_size));
        if (codec->codec_id == AV_CODEC_ID_H264)
            sets.emplace(UnitSyntax(false, extradata), extradata);
    }

    void Restart();
    bool ChangesChroma(std::span<const uint8_t> packet);

    CodecContextOwner codec;
    std::optional<ParameterSets> sets; // of H.264
    bool isBroken = false;             // a picture since the last restart
    std::optional<int> chromaCode;     // of MPEG-2; empty before the first packet
};

void Decoder::Context::Restart() {
    if (std::exchange(isBroken, false) && sets)
        Renew(codec, sets->Write());
    else
        FFmpegBridge::Restart(*codec);
}

bool Decoder::Context::ChangesChroma(std::span<const uint8_t> packet) {
    if (codec->codec->id != AV_CODEC_ID_MPEG2VIDEO) // a damaged header changes the context's
        return false;
    const int code = ReadChromaCode(packet);
    if (chromaCode && code == 0)
        return false;
    return std::exchange(chromaCode, code).value_or(code) != code;
}

Decoder::Decoder(std::unique_ptr<Context> context) : mContext(std::move(context)) {}
Decoder::~Decoder() = default;

std::unique_ptr<Decoder> Decoder::Open(const CodecSettings& settings) {
    CodecContextOwner codec = MakeDecoderContext(settings);
    if (!codec)
        return nullptr;
    if (MayLeaveBlocks(*codec)) {
        codec->get_buffer2 = MarkBuffer;
        codec->apply_cropping = false;
    }
    if (avcodec_open2(codec.get(), nullptr, nullptr) < 0)
        return nullptr;
    return std::unique_ptr<Decoder>(new Decoder(std::make_unique<Context>(std::move(codec))));
}

bool Decoder::Send(std::span<const uint8_t> bytes, int64_t time) {
    const std::vector<uint8_t> ended = EndSlicesAtHoles(*mContext->codec, bytes);
    const std::span<const uint8_t> sent = ended.empty() ? bytes : ended;
    const PacketOwner packet = MakePacket(sent, time, SliceEndBytes(*mContext->codec, sent));
    if (!packet)
        return false;
    // While the size stays, libavcodec's MPEG-2 decoder keeps the chroma sampling that it began
    // with, also that of a damaged header.
    if (mContext->ChangesChroma(bytes)) {
        Drain();
        Renew(mContext->codec, {});
    }
    if (mDrained)
        mContext->Restart();
    mDrained = false;
    if (mContext->sets)
        mContext->sets->AddAll(bytes);
    const bool taken = avcodec_send_packet(mContext->codec.get(), packet.get()) >= 0;
    return CollectPictures() && taken;
}

// Everything that is ready is taken at once; so the codec never refuses a packet because it is
// full.
bool Decoder::CollectPictures() {
    while (true) {
        FrameOwner frame(av_frame_alloc());
        if (!frame)
            throw std::bad_alloc();
        const int result = avcodec_receive_frame(mContext->codec.get(), frame.get());
        if (result == AVERROR(EAGAIN) || result == AVERROR_EOF)
            return true;
        if (result < 0) {
            mContext->isBroken = true;
            return false;
        }
        const bool isComplete = IsComplete(*mContext->codec, *frame);
        frame->interlaced_frame = HasFieldRows(*mContext->codec, *frame);
        Picture picture = TakeFrame(std::move(frame));
        if (!picture.memory)
            return false;
        picture.isDamaged |= !isComplete;
        mContext->isBroken |= picture.isDamaged;
        mPictures.push_back(std::move(picture));
    }
}

std::optional<Picture> Decoder::Receive() {
    if (mPictures.empty())
        return std::nullopt;
    Picture picture = std::move(mPictures.front());
    mPictures.pop_front();
    return picture;
}

void Decoder::Drain() {
    if (mDrained)
        return;
    avcodec_send_packet(mContext->codec.get(), nullptr);
    while (!CollectPictures()) // a damaged last picture; those behind it still come
        ;
    mDrained = true;
}

void Decoder::Flush() {
    mContext->Restart();
    mPictures.clear();
    mDrained = false;
}

} // namespace FFmpegBridge
