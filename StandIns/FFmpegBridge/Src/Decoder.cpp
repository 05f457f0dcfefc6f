#include "FFmpegBridge/Decoder.h"

#include "CodecContext.h"
#include "Frames.h"

#include <new>

namespace FFmpegBridge {

struct Decoder::Context {
    CodecContextOwner codec;
};

Decoder::Decoder(std::unique_ptr<Context> context) : mContext(std::move(context)) {}
Decoder::~Decoder() = default;

std::unique_ptr<Decoder> Decoder::Open(const CodecSettings& settings) {
    CodecContextOwner codec = MakeDecoderContext(settings);
    if (!codec || avcodec_open2(codec.get(), nullptr, nullptr) < 0)
        return nullptr;
    return std::unique_ptr<Decoder>(
        new Decoder(std::unique_ptr<Context>(new Context{std::move(codec)})));
}

bool Decoder::Send(std::span<const uint8_t> bytes, int64_t time) {
    const PacketOwner packet = MakePacket(bytes, time);
    if (!packet)
        return false;
    if (mDrained)
        avcodec_flush_buffers(mContext->codec.get());
    mDrained = false;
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
        if (result < 0)
            return result == AVERROR(EAGAIN) || result == AVERROR_EOF;
        Picture picture = TakeFrame(std::move(frame));
        if (!picture.memory)
            return false;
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
    avcodec_flush_buffers(mContext->codec.get());
    mPictures.clear();
    mDrained = false;
}

} // namespace FFmpegBridge
