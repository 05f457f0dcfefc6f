/*
 * Drives an FFmpeg encoder from opening to the last packet. Open checks the settings, prepares the
 * statistics files and starts the State; Encode points one reused frame at each picture and sends
 * it; Finish drains the encoder and checks the outcome. Packets reach the caller's Output during
 * Encode and Finish, whenever the encoder releases them. A refused call leaves the encoder usable,
 * while a broken one fails from then on.
 */
#include "FFmpegBridge/VideoEncoder.h"

#include "Encoding/EncoderOptions.h"
#include "Encoding/ForeignLeaks.h"
#include "Encoding/StatisticsFile.h"
#include "FFmpegBridge/Planes.h"
#include "Headers/EncodedUnits.h"

#include <array>
#include <vector>

namespace FFmpegBridge {

namespace {

std::string Describe(const char* what, int error) {
    char text[AV_ERROR_MAX_STRING_SIZE]{};
    av_strerror(error, text, sizeof(text));
    return std::string(what) + ": " + text;
}

// Copies the parameter sets out of the header, drops its other units and gives each set a start
// code of four bytes, whatever preceded it before.
std::vector<uint8_t> ReadParameterSets(VideoCodec codec, std::span<const uint8_t> header) {
    constexpr std::array<uint8_t, 4> kStartCode{0, 0, 0, 1};
    std::vector<uint8_t> sets;
    for (const auto unit : SplitEncoded(header)) {
        if (!IsParameterSet(codec, unit))
            continue;
        sets.insert(sets.end(), kStartCode.begin(), kStartCode.end());
        sets.insert(sets.end(), unit.begin(), unit.end());
    }
    return sets;
}

// Rows must run downwards, and words lie where words may lie.
bool CanReadInPlace(const PictureView& picture, const PictureFormat& format) {
    if (picture.format != format)
        return false;
    // Samples above 8 bits take two bytes. Address and row step are joined with OR, so one odd
    // number among them sets the lowest bit and fails the test.
    const uintptr_t wordMask = format.bits > 8 ? 1 : 0;
    for (int plane = 0; plane < (format.order == SampleOrder::BiPlanar ? 2 : 3); ++plane)
        if (!picture.planes[plane] || picture.rowSteps[plane] <= 0 ||
            picture.rowSteps[plane] > INT32_MAX ||
            ((uintptr_t(picture.planes[plane]) | uintptr_t(picture.rowSteps[plane])) & wordMask))
            return false;
    return true;
}

} // namespace

// Everything that one encoder needs between calls. The settings must be filled in before Start,
// and the destructor reads them to decide whether the statistics files stay.
struct VideoEncoder::State {
    VideoSettings settings;
    CodecContextOwner context;
    FrameOwner frame{av_frame_alloc()};
    PacketOwner packet{av_packet_alloc()};
    std::vector<uint8_t> parameterSets;
    std::vector<uint8_t> converted; // a picture in the encoder's layout
    // Counts the pictures accepted for sending and supplies their time stamps. Finish compares it
    // with the packets delivered.
    int64_t pictures = 0;
    int64_t delivered = 0;
    bool isFinished = false;
    bool isBroken = false;
    std::string reason;

    bool Start(std::string& why);
    void Deliver(const Output& output);
    bool Send(const AVFrame* picture, const Output& output);
    bool Refuse(std::string why); // this call
    bool Break(std::string why);  // and all that follow
    bool PointFrameAt(const PictureView& picture);
    ~State();
};

// Opens the encoder, keeps its parameter sets and fills in the frame fields that stay the same for
// all pictures. On failure, why holds the reason and the State is only fit to be destroyed.
bool VideoEncoder::State::Start(std::string& why) {
    context = MakeEncoderContext(settings);
    if (!context || !frame || !packet) {
        why = "no such encoder, or no memory";
        return false;
    }
    const IgnoreForeignLeaks ignore; // libx265 loses its settings, a kilobyte each time
    if (const int error = avcodec_open2(context.get(), nullptr, nullptr); error < 0) {
        why = Describe("the encoder refuses the settings", error);
        return false;
    }
    parameterSets =
        ReadParameterSets(settings.codec, {context->extradata, size_t(context->extradata_size)});
    frame->format = context->pix_fmt;
    frame->width = settings.width;
    frame->height = settings.height;
    frame->interlaced_frame = settings.fieldOrder != FieldOrder::Progressive;
    frame->top_field_first = settings.fieldOrder == FieldOrder::TopFirst;
    // Set once, this type holds for each picture sent, since nothing resets it.
    if (ForcesKeyPictures(settings))
        frame->pict_type = AV_PICTURE_TYPE_I;
    // libavcodec copies frames that nobody owns. The encoders have read the picture when the call
    // returns, so this one is owned by a single byte.
    frame->buf[0] = av_buffer_alloc(1);
    if (!frame->buf[0])
        why = "no memory";
    return frame->buf[0] != nullptr;
}

VideoEncoder::State::~State() {
    // Closing has to come before the removal below, or the encoder could still write to its files
    // or rename them.
    context.reset(); // closes the statistics file
    // A first pass that was abandoned, or that failed in Finish after isFinished was set, leaves
    // no files that a second pass might take for good ones.
    if (settings.pass == EncoderPass::First && (!isFinished || isBroken))
        RemoveStatistics(settings.statisticsFile);
}

bool VideoEncoder::State::Refuse(std::string why) {
    reason = std::move(why);
    return false;
}

bool VideoEncoder::State::Break(std::string why) {
    isBroken = true;
    return Refuse(std::move(why));
}

void VideoEncoder::State::Deliver(const Output& output) {
    std::span<const uint8_t> data(packet->data, size_t(packet->size));
    // With the parameter sets apart, libavcodec puts libx264's greeting before the first picture,
    // and so before its delimiter.
    if (delivered++ == 0 && settings.codec == VideoCodec::H264) {
        // The units point into the packet, so the greeting's end is a distance from the packet's
        // start: 600 bytes at offset 4 end at 604, and the data goes on with the next start code.
        // Asking for more than one unit keeps the packet from becoming empty.
        const auto units = SplitEncoded(data);
        if (units.size() > 1 && IsGreeting(units[0])) {
            const size_t end = size_t(units[0].data() + units[0].size() - data.data());
            data = data.subspan(end);
        }
    }
    // The span points into the packet, which the next receive call clears. The caller must use or
    // copy the bytes before its Output returns.
    output({data, packet->pts, packet->dts, (packet->flags & AV_PKT_FLAG_KEY) != 0});
}

// Sends one picture, or null to begin draining, then takes out all packets that are ready. One
// picture may yield none or several.
bool VideoEncoder::State::Send(const AVFrame* picture, const Output& output) {
    int result = avcodec_send_frame(context.get(), picture);
    if (result < 0)
        return Break(Describe("the encoder refuses a picture", result));
    while ((result = avcodec_receive_packet(context.get(), packet.get())) >= 0)
        Deliver(output);
    // EAGAIN means that the encoder wants another picture, and EOF that it is drained. Other
    // errors end the stream for good.
    if (result != AVERROR(EAGAIN) && result != AVERROR_EOF)
        return Break(Describe("the encoder fails", result));
    return true;
}

// Uses the caller's memory directly where the layout allows it, and otherwise a converted copy.
// The frame only borrows the planes, so they must stay valid until Send returns.
bool VideoEncoder::State::PointFrameAt(const PictureView& picture) {
    const PictureFormat format = EncoderFormat(settings);
    PictureView view = picture;
    if (!CanReadInPlace(picture, format)) {
        // The buffer belongs to the State because the frame still points into it after this method
        // returns. Later pictures reuse its memory.
        converted.resize(PictureBytes(format, settings.width, settings.height));
        PictureTarget target =
            LayOutPicture(format, settings.width, settings.height, converted.data());
        target.isInterlaced = settings.fieldOrder != FieldOrder::Progressive;
        if (!CopyPlanes(picture, target))
            return false;
        view = target;
    }
    for (int plane = 0; plane < 3; ++plane) {
        frame->data[plane] = const_cast<uint8_t*>(view.planes[plane]);
        frame->linesize[plane] = int(view.rowSteps[plane]);
    }
    return true;
}

VideoEncoder::VideoEncoder(std::unique_ptr<State> state) : mState(std::move(state)) {}

VideoEncoder::~VideoEncoder() = default;

std::unique_ptr<VideoEncoder> VideoEncoder::Open(const VideoSettings& settings,
                                                 std::string& reason) {
    // The settings are checked first, because PrepareStatistics may delete the files of an earlier
    // pass and needs a path that isn't empty.
    reason = FindFault(settings);
    if (reason.empty() && settings.pass != EncoderPass::Single)
        reason = PrepareStatistics(settings);
    if (!reason.empty())
        return nullptr;
    auto state = std::make_unique<State>();
    state->settings = settings;
    // If this fails, the State's destructor also removes the files just prepared for a first pass.
    if (!state->Start(reason))
        return nullptr;
    return std::unique_ptr<VideoEncoder>(new VideoEncoder(std::move(state)));
}

bool VideoEncoder::Encode(const PictureView& picture, const Output& output) {
    State& state = *mState;
    if (state.isBroken)
        return false;
    if (state.isFinished)
        return state.Refuse("the stream has ended");
    if (picture.width != state.settings.width || picture.height != state.settings.height)
        return state.Refuse("the picture has another size");
    if (!state.PointFrameAt(picture))
        return state.Refuse("the picture's layout can't be read");
    // Pictures refused above use up no number, so the time stamps run 0, 1, 2 without gaps.
    state.frame->pts = state.pictures++;
    return state.Send(state.frame.get(), output);
}

bool VideoEncoder::Finish(const Output& output) {
    State& state = *mState;
    if (state.isBroken)
        return false;
    // A second call after success does nothing, so the encoder is drained just once.
    if (state.isFinished)
        return true;
    if (!state.Send(nullptr, output))
        return false;
    state.isFinished = true;
    // The context must be closed before the statistics are read, since the encoder completes its
    // files only then.
    state.context.reset();
    // One packet is expected for each picture. Breaking here makes the destructor drop the files
    // of a first pass.
    if (state.delivered != state.pictures)
        return state.Break("the encoder has lost a picture");
    if (state.settings.pass == EncoderPass::First &&
        !AreStatisticsWhole(state.settings, state.pictures))
        return state.Break("the statistics file is not whole");
    return true;
}

// Holds the latest failure. A later success doesn't clear it, so it means something only after a
// call has returned false.
const std::string& VideoEncoder::FailureReason() const {
    return mState->reason;
}

std::span<const uint8_t> VideoEncoder::ParameterSets() const {
    return mState->parameterSets;
}

// The qualified name reaches the free function, which this method's own name would otherwise hide.
std::optional<int> VideoEncoder::PicturesHeldBack() const {
    return FFmpegBridge::PicturesHeldBack(mState->settings);
}

} // namespace FFmpegBridge
