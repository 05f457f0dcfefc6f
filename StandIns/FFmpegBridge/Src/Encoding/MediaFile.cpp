/*
 * Writes encoded tracks into a container with libavformat, whose bytes go to the caller's write
 * and seek functions. Open sets up the output and the streams and writes the header straight away;
 * Describe then completes a stream's parameters, Write adds samples, and Finish writes the
 * trailer. A track's index is also its stream's index throughout. The first failure sets isBroken
 * for good, after which Write and Finish return false.
 */
#include "FFmpegBridge/MediaFile.h"

#include "Encoding/SideData.h"
#include "FFmpeg/FFmpegObjects.h"

#include <algorithm>
#include <cstring>

extern "C" {
#include <libavformat/avformat.h>
}

namespace FFmpegBridge {

namespace {

constexpr int kBufferBytes = 1 << 20;

AVCodecID CodecID(TrackCodec codec) {
    switch (codec) {
    case TrackCodec::H264:
        return AV_CODEC_ID_H264;
    case TrackCodec::HEVC:
        return AV_CODEC_ID_HEVC;
    case TrackCodec::AAC:
        return AV_CODEC_ID_AAC;
    case TrackCodec::MPEGLayer1:
        return AV_CODEC_ID_MP1;
    case TrackCodec::MPEGLayer2:
        return AV_CODEC_ID_MP2;
    }
    return AV_CODEC_ID_NONE;
}

bool IsVideo(const MediaTrack& track) {
    return track.codec == TrackCodec::H264 || track.codec == TrackCodec::HEVC;
}

// The number of samples in a frame is fixed by the format: a Layer 2 frame at 48000 Hz lasts 1152
// / 48000 s, or 24 ms.
int SamplesPerFrame(TrackCodec codec) {
    return codec == TrackCodec::AAC ? 1024 : codec == TrackCodec::MPEGLayer1 ? 384 : 1152;
}

// Turns a rate into the length of one tick: 30000/1001 pictures per second become 1001/30000 s,
// and 48000 samples per second become 1/48000 s.
AVRational Unit(const Ratio& rate) {
    return {rate.denominator, rate.numerator};
}

// libavformat's contexts have no level of their own, and would write their warnings to the standard
// error output. This class has one, in a field that only readers use.
const AVClass* SilentClass() {
    static const AVClass silent = [] {
        // Starting from a copy keeps the names and options of the original class. It is static
        // because contexts keep a pointer to it.
        AVClass result = *avformat_get_class();
        result.log_level_offset_offset = offsetof(AVFormatContext, max_probe_packets);
        return result;
    }();
    return &silent;
}

// Copies the data, so the caller needn't keep it, and frees an earlier copy first, so a second
// call doesn't leak. The zeroed padding is there because libavcodec's parsers may read a little
// beyond the end. The size is 0 until the copy is complete, so an exception leaves the parameters
// consistent.
void SetExtradata(AVCodecParameters* parameters, std::span<const uint8_t> data) {
    av_freep(&parameters->extradata);
    parameters->extradata_size = 0;
    parameters->extradata =
        static_cast<uint8_t*>(av_mallocz(data.size() + AV_INPUT_BUFFER_PADDING_SIZE));
    if (!parameters->extradata)
        throw std::bad_alloc();
    std::memcpy(parameters->extradata, data.data(), data.size());
    parameters->extradata_size = int(data.size());
}

// Freeing the context doesn't free its buffer. The pointer must come from the context, as
// libavformat may have replaced the buffer that OpenOutput allocated.
struct FreeOutput {
    void operator()(AVIOContext* output) const {
        av_freep(&output->buffer);
        avio_context_free(&output);
    }
};

} // namespace

// Its address is handed to libavformat for the callbacks, so it must not move while io exists.
// Members are destroyed from last to first, so the context goes before the io it points to.
struct MediaFile::State {
    std::vector<MediaTrack> tracks;
    MediaOutput output;
    // Where the next byte goes, while end is the furthest point reached. After 1000 bytes, a seek
    // to 40 and 8 more bytes, position is 48 and end is still 1000.
    int64_t position = 0;
    int64_t end = 0;
    bool isBroken = false;
    // The shift counts microseconds, whatever the tracks' own rates are.
    AVRational shiftUnit{1, AV_TIME_BASE};
    int64_t shift = 0;
    std::unique_ptr<AVIOContext, FreeOutput> io;
    std::unique_ptr<AVFormatContext, decltype(&avformat_free_context)> context{
        nullptr, avformat_free_context};
    PacketOwner packet{av_packet_alloc()};

    bool OpenOutput();
    bool AddTrack(const MediaTrack& track);
    bool Begin(const MediaFileSettings& settings, std::string& reason);

    static int WriteBytes(void* state, uint8_t* data, int size);
    static int64_t Seek(void* state, int64_t offset, int whence);
};

// libavformat calls this when it empties its buffer. After one failure nothing more reaches the
// output, so no later bytes can follow a gap.
int MediaFile::State::WriteBytes(void* opaque, uint8_t* data, int size) {
    State& state = *static_cast<State*>(opaque);
    if (state.isBroken || !state.output.write({data, size_t(size)})) {
        state.isBroken = true;
        return AVERROR(EIO);
    }
    state.position += size;
    state.end = std::max(state.end, state.position);
    return size;
}

int64_t MediaFile::State::Seek(void* opaque, int64_t offset, int whence) {
    State& state = *static_cast<State*>(opaque);
    // This asks for the size and moves nothing, so it is answered even when the output is broken.
    if (whence == AVSEEK_SIZE)
        return state.end;
    const int64_t position = offset + (whence == SEEK_CUR   ? state.position
                                       : whence == SEEK_END ? state.end
                                                            : 0);
    if (state.isBroken || !state.output.seek(position)) {
        state.isBroken = true;
        return AVERROR(EIO);
    }
    return state.position = position;
}

bool MediaFile::State::OpenOutput() {
    auto* const buffer = static_cast<uint8_t*>(av_malloc(kBufferBytes));
    if (!buffer)
        return false;
    // Without a seek function libavformat treats the output as a stream, and muxers can't go back
    // to fill in sizes.
    io.reset(avio_alloc_context(buffer, kBufferBytes, 1, this, nullptr, WriteBytes,
                                output.seek ? Seek : nullptr));
    // Until the context exists the buffer has no other owner; from then on FreeOutput releases it.
    if (!io)
        av_free(buffer);
    return io != nullptr;
}

bool MediaFile::State::AddTrack(const MediaTrack& track) {
    AVStream* const stream = avformat_new_stream(context.get(), nullptr);
    if (!stream)
        return false;
    // This is only a wish: writing the header may replace it with a unit that suits the container,
    // which is why Write converts every time.
    stream->time_base = Unit(track.rate);
    AVCodecParameters& parameters = *stream->codecpar;
    parameters.codec_id = CodecID(track.codec);
    // libavformat's own choice says that parameter sets may change, which some players refuse.
    if (track.codec == TrackCodec::HEVC && context->oformat->codec_tag)
        parameters.codec_tag = MKTAG('h', 'v', 'c', '1');
    if (IsVideo(track)) {
        parameters.codec_type = AVMEDIA_TYPE_VIDEO;
        parameters.width = track.width;
        parameters.height = track.height;
        stream->avg_frame_rate = {track.rate.numerator, track.rate.denominator};
    } else {
        parameters.codec_type = AVMEDIA_TYPE_AUDIO;
        parameters.sample_rate = track.rate.numerator;
        parameters.frame_size = SamplesPerFrame(track.codec);
        av_channel_layout_default(&parameters.ch_layout, track.channels);
    }
    return true;
}

bool MediaFile::State::Begin(const MediaFileSettings& settings, std::string& reason) {
    AVFormatContext* made = nullptr;
    avformat_alloc_output_context2(&made, nullptr, settings.format.c_str(), nullptr);
    // A failed allocation leaves a null pointer, so the test below covers an unknown format name
    // as well as a lack of memory.
    context.reset(made);
    if (!context || !packet || !OpenOutput()) {
        reason = "no such container, or no memory";
        return false;
    }
    // Has to happen before the header is written, or warnings about the tracks would still be
    // printed. The next line puts the level into the field that this class names.
    context->av_class = SilentClass();
    context->max_probe_packets = kSilent;
    // The format context doesn't own this; io stays responsible for it.
    context->pb = io.get();
    context->flags |= AVFMT_FLAG_BITEXACT; // no notes about the program that wrote it
    // Otherwise libavformat might move all times so that none is negative. Here they are changed
    // by the given shift alone.
    context->avoid_negative_ts = AVFMT_AVOID_NEG_TS_DISABLED;
    shift = settings.shift;
    if (!std::ranges::all_of(tracks, [this](const MediaTrack& track) { return AddTrack(track); })) {
        reason = "no memory";
        return false;
    }
    AVDictionary* options = nullptr;
    for (const auto& [name, value] : settings.options)
        av_dict_set(&options, name.c_str(), value.c_str(), 0);
    // Leaves a dictionary of the options that nobody used, so it has to be freed whether the call
    // succeeds or not.
    const int result = avformat_write_header(context.get(), &options);
    av_dict_free(&options);
    if (result < 0)
        reason = "the container can't hold these tracks, or the file can't be written";
    return result >= 0;
}

MediaFile::MediaFile(std::unique_ptr<State> state) : mState(std::move(state)) {}

// Defined here because State must be complete to be destroyed. It writes no trailer; that takes a
// call to Finish.
MediaFile::~MediaFile() = default;

std::unique_ptr<MediaFile> MediaFile::Open(const MediaFileSettings& settings,
                                           std::span<const MediaTrack> tracks, MediaOutput output,
                                           std::string& reason) {
    // On the heap before Begin runs, because Begin passes its address to libavformat. Moving the
    // pointer into the MediaFile later doesn't change that address.
    auto state = std::make_unique<State>();
    state->tracks.assign(tracks.begin(), tracks.end());
    state->output = std::move(output);
    if (!state->Begin(settings, reason))
        return nullptr;
    return std::unique_ptr<MediaFile>(new MediaFile(std::move(state)));
}

// Changes the stream after Open has already written the header. The pixel aspect goes into both
// the stream and its parameters so that the two agree.
void MediaFile::Describe(size_t track, const VideoDescription& description) {
    AVStream& stream = *mState->context->streams[track];
    AVCodecParameters& parameters = *stream.codecpar;
    SetExtradata(&parameters, description.parameterSets);
    parameters.sample_aspect_ratio = {description.pixelAspect.numerator,
                                      description.pixelAspect.denominator};
    stream.sample_aspect_ratio = parameters.sample_aspect_ratio;
    parameters.color_primaries = AVColorPrimaries(description.colors.primaries);
    parameters.color_trc = AVColorTransferCharacteristic(description.colors.transfer);
    parameters.color_space = AVColorSpace(description.colors.matrix);
    parameters.color_range = description.colors.isFullRange ? AVCOL_RANGE_JPEG : AVCOL_RANGE_MPEG;
    parameters.field_order = description.fieldOrder == FieldOrder::Progressive
                                 ? AV_FIELD_PROGRESSIVE
                             : description.fieldOrder == FieldOrder::TopFirst ? AV_FIELD_TT
                                                                              : AV_FIELD_BB;
    if (description.masteringDisplay)
        AddSideData(stream, *description.masteringDisplay);
    if (description.contentLight)
        AddSideData(stream, *description.contentLight);
}

void MediaFile::Describe(size_t track, const AudioDescription& description) {
    AVCodecParameters& parameters = *mState->context->streams[track]->codecpar;
    parameters.sample_rate = description.sampleRate;
    // Releases the layout that AddTrack set before another takes its place. The frame size from
    // AddTrack stays.
    av_channel_layout_uninit(&parameters.ch_layout);
    av_channel_layout_default(&parameters.ch_layout, description.channels);
    if (!description.configuration.empty())
        SetExtradata(&parameters, description.configuration);
}

// Samples go to the muxer in the order of the calls, without being interleaved here, so the caller
// has to order them by decoding time across tracks.
bool MediaFile::Write(const MediaSample& sample) {
    State& state = *mState;
    if (state.isBroken || sample.data.size() > INT32_MAX)
        return false;
    const AVStream& stream = *state.context->streams[sample.track];
    const AVRational unit = Unit(state.tracks[sample.track].rate);
    // Times and shift have different units and meet in the stream's. If that is 1/90000 s, picture
    // 3 at 30 per second is at 9000, a shift of 2,000,000 is 180000, and pts becomes 189000.
    const int64_t shift = av_rescale_q(state.shift, state.shiftUnit, stream.time_base);
    AVPacket& packet = *state.packet;
    packet.stream_index = int(sample.track);
    // The packet borrows the sample's bytes and has no buffer of its own, so the unref below
    // resets its fields without freeing them.
    packet.data = const_cast<uint8_t*>(sample.data.data());
    packet.size = int(sample.data.size());
    packet.pts = av_rescale_q(sample.time, unit, stream.time_base) + shift;
    packet.dts = av_rescale_q(sample.decodingTime, unit, stream.time_base) + shift;
    packet.duration = av_rescale_q(sample.duration, unit, stream.time_base);
    packet.flags = sample.isKeyFrame ? AV_PKT_FLAG_KEY : 0;
    const int result = av_write_frame(state.context.get(), &packet);
    av_packet_unref(&packet);
    state.isBroken |= result < 0;
    return !state.isBroken;
}

bool MediaFile::Finish() {
    State& state = *mState;
    if (state.isBroken)
        return false;
    // The trailer comes first in the expression because writing it flushes the buffer, and
    // WriteBytes may set isBroken meanwhile. The error kept in io is checked as well, for failures
    // that the muxer didn't return.
    state.isBroken = av_write_trailer(state.context.get()) < 0 || state.isBroken;
    const bool isWhole = !state.isBroken && state.io->error >= 0;
    state.isBroken = true; // nothing can follow
    return isWhole;
}

} // namespace FFmpegBridge
