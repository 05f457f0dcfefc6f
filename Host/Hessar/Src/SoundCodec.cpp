#include "SoundCodec.h"

#include "AdtsHeader.h"

extern "C" {
#include <libavcodec/avcodec.h>
}

#include <algorithm>
#include <cmath>

namespace Hessar {

namespace {

// Added to the level of libavcodec's messages: nobody can ask for one of these.
constexpr int kSilent = 100;

} // namespace

template<>
void SoundCodec::Free<AVCodecContext>::operator()(AVCodecContext* codec) const {
    avcodec_free_context(&codec);
}
template<>
void SoundCodec::Free<AVFrame>::operator()(AVFrame* frame) const {
    av_frame_free(&frame);
}
template<>
void SoundCodec::Free<AVPacket>::operator()(AVPacket* packet) const {
    av_packet_free(&packet);
}

SoundCodec::SoundCodec() = default;
SoundCodec::~SoundCodec() = default;

std::unique_ptr<SoundCodec> SoundCodec::Open(const AudioSettings& settings) {
    const bool isAAC = settings.codec == kAudioCodec_AAC;
    if (!isAAC && settings.codec != kAudioCodec_MPEG)
        return nullptr;
    const AVCodec* const codec = avcodec_find_encoder(isAAC ? AV_CODEC_ID_AAC : AV_CODEC_ID_MP2);
    std::unique_ptr<SoundCodec> sound(new SoundCodec);
    sound->mCodec.reset(codec ? avcodec_alloc_context3(codec) : nullptr);
    sound->mFrame.reset(av_frame_alloc());
    sound->mPacket.reset(av_packet_alloc());
    if (!sound->mCodec || !sound->mFrame || !sound->mPacket)
        return nullptr;

    AVCodecContext& context = *sound->mCodec;
    context.log_level_offset = kSilent;
    context.sample_rate = int(settings.sampleRate);
    context.time_base = {1, int(settings.sampleRate)};
    context.bit_rate = settings.bitRate;
    context.sample_fmt = isAAC ? AV_SAMPLE_FMT_FLTP : AV_SAMPLE_FMT_S16;
    av_channel_layout_default(&context.ch_layout, int(settings.channelCount));
    if (avcodec_open2(&context, codec, nullptr) < 0)
        return nullptr;
    return sound;
}

void SoundCodec::StoreSample(float sample, int channel, int place) {
    if (mCodec->sample_fmt == AV_SAMPLE_FMT_FLTP) {
        reinterpret_cast<float*>(mFrame->extended_data[channel])[place] = sample;
        return;
    }
    const int channels = mCodec->ch_layout.nb_channels;
    reinterpret_cast<int16_t*>(mFrame->data[0])[place * channels + channel] =
        int16_t(std::lrint(std::clamp(sample * 32768, -32768.0f, 32767.0f)));
}

bool SoundCodec::Encode(std::span<const float> samples, AudioEncoder::Bytes& stream) {
    const auto channels = size_t(mCodec->ch_layout.nb_channels);
    for (size_t i = 0; i < samples.size(); i += channels) {
        if (mSamplesInFrame == 0) {
            // The codec may still hold the last one's memory.
            av_frame_unref(mFrame.get());
            mFrame->nb_samples = mCodec->frame_size;
            mFrame->format = mCodec->sample_fmt;
            if (av_channel_layout_copy(&mFrame->ch_layout, &mCodec->ch_layout) < 0 ||
                av_frame_get_buffer(mFrame.get(), 0) < 0)
                return false;
        }
        for (size_t channel = 0; channel < channels; ++channel) {
            const float sample = samples[i + channel];
            StoreSample(std::isfinite(sample) ? sample : 0, int(channel), mSamplesInFrame);
        }
        if (++mSamplesInFrame == mCodec->frame_size && !EncodeFrame(stream))
            return false;
    }
    return true;
}

bool SoundCodec::EncodeFrame(AudioEncoder::Bytes& stream) {
    mFrame->nb_samples = mSamplesInFrame; // fewer in the last one
    mSamplesInFrame = 0;
    return avcodec_send_frame(mCodec.get(), mFrame.get()) == 0 && TakePackets(stream);
}

bool SoundCodec::TakePackets(AudioEncoder::Bytes& stream) {
    int result;
    while ((result = avcodec_receive_packet(mCodec.get(), mPacket.get())) == 0) {
        const std::span packet(mPacket->data, size_t(mPacket->size));
        if (mCodec->codec_id == AV_CODEC_ID_AAC) {
            const auto header =
                MakeAdtsHeader(mCodec->sample_rate, mCodec->ch_layout.nb_channels, packet.size());
            stream.insert(stream.end(), header.begin(), header.end());
        }
        stream.insert(stream.end(), packet.begin(), packet.end());
        av_packet_unref(mPacket.get());
    }
    return result == AVERROR(EAGAIN) || result == AVERROR_EOF;
}

bool SoundCodec::Finish(AudioEncoder::Bytes& stream) {
    // Layer 2 is late by some samples, and libavcodec keeps as many at the end.
    const bool hasSound = mCodec->frame_number > 0 || mSamplesInFrame > 0;
    if (hasSound && mCodec->codec_id == AV_CODEC_ID_MP2) {
        const int delay = mCodec->initial_padding * mCodec->ch_layout.nb_channels;
        if (!Encode(std::vector<float>(size_t(delay)), stream))
            return false;
    }
    if (mSamplesInFrame > 0 && !EncodeFrame(stream))
        return false;
    return avcodec_send_frame(mCodec.get(), nullptr) == 0 && TakePackets(stream);
}

} // namespace Hessar
