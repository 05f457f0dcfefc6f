/*
 * Decodes a host's samples into the surfaces it hands over. ReadStreamStart, DescribeFrames and
 * RequestSurfaces tell what a stream needs, and Open makes a Decoding from that. DecodeFrame
 * checks a sample, reads its header and queues a copy of it, with surface and sync point if it
 * completes a picture. Decode turns the queued bytes into a picture, and Write copies this to the
 * surface and finishes the point.
 */
#include "Decoding.h"

#include "FrameQueue.h"
#include "VPLRuntime/IntelMachine.h"

#include <FFmpegBridge/Planes.h>
#include <FFmpegBridge/VideoSettings.h>

#include <algorithm>

namespace VPLRuntime {

using namespace FFmpegBridge;

namespace {

struct CodecTraits {
    mfxU32 codec;
    VideoCodec name;
    int longestSide; // of the hardware
};
constexpr CodecTraits kCodecs[] = {{MFX_CODEC_AVC, VideoCodec::H264, 4096},
                                   {MFX_CODEC_HEVC, VideoCodec::HEVC, 8192}};

// Null for other codecs. DescribeFrames uses the result unchecked, so a StreamStart has to come
// from ReadStreamStart, which refuses those.
const CodecTraits* FindCodec(mfxU32 codec) {
    const auto found = std::ranges::find(kCodecs, codec, &CodecTraits::codec);
    return found != std::end(kCodecs) ? found : nullptr;
}

// The surfaces for a stream's pictures; 0 when the hardware doesn't decode them.
mfxU32 FourCCOf(VideoCodec codec, const PictureFormat& format) {
    if (format == kI420)
        return MFX_FOURCC_NV12;
    // From here on only HEVC has surfaces: H.264 with 10 bits or 4:2:2 ends at 0.
    if (codec == VideoCodec::HEVC && format == PlanarYCbCr(ChromaSampling::Quarter420, 10))
        return MFX_FOURCC_P010;
    if (codec == VideoCodec::HEVC && format == PlanarYCbCr(ChromaSampling::Half422, 10))
        return MFX_FOURCC_Y210;
    return 0;
}

constexpr mfxU16 RoundUp(int size, int unit) {
    return mfxU16((size + unit - 1) / unit * unit);
}

// Frame rate and number of references don't count here, so DecodeFrame accepts a stream that
// changes only these.
bool IsSameVideo(const StreamFormat& a, const StreamFormat& b) {
    return a.format == b.format && a.codedWidth == b.codedWidth && a.codedHeight == b.codedHeight &&
           a.width == b.width && a.height == b.height;
}

} // namespace

mfxStatus ReadStreamStart(mfxU32 codec, std::span<const uint8_t> bytes, StreamStart& start) {
    const CodecTraits* const traits = FindCodec(codec);
    if (!traits)
        return MFX_ERR_UNSUPPORTED;
    const auto header = StreamHeader::Open(CodecName(traits->name));
    header->Read(bytes);
    const std::optional<StreamFormat>& format = header->Format();
    // The bytes held no complete description of the video yet, so the host has to bring more. On
    // this and the other failures start stays as it was.
    if (!format)
        return MFX_ERR_MORE_DATA;
    if (!FourCCOf(traits->name, format->format) ||
        std::max(format->codedWidth, format->codedHeight) > traits->longestSide)
        return MFX_ERR_UNSUPPORTED;
    // All the bytes are kept, not just the sets among them; Open gives them to the header reader
    // and the decoder.
    start = {codec, {bytes.begin(), bytes.end()}, *format};
    return MFX_ERR_NONE;
}

// Pictures begin in the surface's corner, whatever the stream cuts off.
mfxFrameInfo DescribeFrames(const StreamStart& start) {
    constexpr int kMacroblock = 16;
    const StreamFormat& format = start.format;
    // Each field needs whole macroblocks of its own, so a frame that may have fields is rounded up
    // to 32 rows: 720 become 736, but stay 720 without fields.
    const int rowUnit = format.mayHaveFields ? 2 * kMacroblock : kMacroblock;
    mfxFrameInfo frames{};
    frames.BitDepthLuma = frames.BitDepthChroma = format.format.bits;
    // P010 and Y210 hold their 10 bits at the upper end of each 16.
    frames.Shift = format.format.bits > 8;
    frames.FourCC = FourCCOf(FindCodec(start.codec)->name, format.format);
    frames.Width = RoundUp(format.codedWidth, kMacroblock);
    frames.Height = RoundUp(format.codedHeight, rowUnit);
    frames.CropW = mfxU16(format.width);
    frames.CropH = mfxU16(format.height);
    frames.FrameRateExtN = mfxU32(format.frameRate.numerator);
    frames.FrameRateExtD = mfxU32(format.frameRate.denominator);
    frames.PicStruct = format.mayHaveFields ? MFX_PICSTRUCT_UNKNOWN : MFX_PICSTRUCT_PROGRESSIVE;
    frames.ChromaFormat = format.format.chroma == ChromaSampling::Half422 ? MFX_CHROMAFORMAT_YUV422
                                                                          : MFX_CHROMAFORMAT_YUV420;
    return frames;
}

mfxFrameAllocRequest RequestSurfaces(const StreamStart& start, const mfxVideoParam& parameters) {
    constexpr int kMostReferences = 16;
    constexpr int kPicturesUnderWay = 4;
    const bool isInSystemMemory = parameters.IOPattern == MFX_IOPATTERN_OUT_SYSTEM_MEMORY;
    mfxFrameAllocRequest request{};
    request.Info = parameters.mfx.FrameInfo;
    request.Type = mfxU16(
        MFX_MEMTYPE_EXTERNAL_FRAME | MFX_MEMTYPE_FROM_DECODE |
        (isInSystemMemory ? MFX_MEMTYPE_SYSTEM_MEMORY : MFX_MEMTYPE_VIDEO_MEMORY_DECODER_TARGET));
    // Room for the references and for pictures still being worked on: 4 references ask for 8
    // surfaces, none for 5, and more than 16 for 20.
    request.NumFrameMin = request.NumFrameSuggested =
        mfxU16(std::clamp(start.format.referenceFrames, 1, kMostReferences) + kPicturesUnderWay);
    return request;
}

SharedSurfaces::~SharedSurfaces() {
    if (mResponse.NumFrameActual && mAllocator.Free)
        mAllocator.Free(mAllocator.pthis, &mResponse);
}

bool SharedSurfaces::Fetch(mfxFrameAllocRequest request) {
    return mAllocator.Alloc &&
           mAllocator.Alloc(mAllocator.pthis, &request, &mResponse) == MFX_ERR_NONE;
}

Decoding::Decoding(const StreamStart& start, const mfxFrameAllocator& allocator, SyncPoints& points)
    : mFormat(start.format), mSurfaceFormat(DescribeFrames(start).FourCC), mAllocator(allocator),
      mPoints(points) {}

mfxStatus Decoding::Open(const StreamStart& start, const mfxVideoParam& parameters, int threads,
                         const mfxFrameAllocator& allocator, SyncPoints& points,
                         std::unique_ptr<Decoding>& decoding) {
    // Pictures come out in the order of their samples, never of their display.
    if (start.codec != parameters.mfx.CodecId || !parameters.mfx.DecodedOrder)
        return MFX_ERR_INVALID_VIDEO_PARAM;
    // The caller's pointer is set only at the end. If a step in between fails, this object goes,
    // and SharedSurfaces gives back what it fetched.
    std::unique_ptr<Decoding> made(new Decoding(start, allocator, points));
    if (parameters.IOPattern == MFX_IOPATTERN_OUT_VIDEO_MEMORY &&
        !made->mSurfaces.Fetch(RequestSurfaces(start, parameters)))
        return MFX_ERR_MEMORY_ALLOC;
    const char* const codec = CodecName(FindCodec(start.codec)->name);
    made->mHeader = StreamHeader::Open(codec, start.parameterSets);
    made->mDecoder =
        DecodingOrder::Open({.codec = codec, .extradata = start.parameterSets, .threads = threads});
    if (!made->mHeader || !made->mDecoder)
        return MFX_ERR_UNSUPPORTED;
    decoding = std::move(made);
    return MFX_ERR_NONE;
}

std::optional<PictureTarget> Decoding::FindMemory(const mfxFrameSurface1& surface) const {
    // A surface may be larger than the picture but not smaller. The visible size counts, not the
    // coded one: 1080 rows are enough for a stream coded with 1088.
    if (surface.Info.FourCC != mSurfaceFormat || surface.Info.Width < mFormat.width ||
        surface.Info.Height < mFormat.height)
        return std::nullopt;
    return FindPicture(surface, mAllocator);
}

mfxStatus Decoding::DecodeFrame(mfxBitstream& sample, mfxFrameSurface1& surface,
                                mfxSyncPoint& point) {
    // Added in 64 bits, since in 32 bits 0xFFFFFFF0 + 0x20 would wrap to 0x10 and pass.
    if (uint64_t(sample.DataOffset) + sample.DataLength > sample.MaxLength)
        return MFX_ERR_UNDEFINED_BEHAVIOR;
    if (sample.DataLength == 0)
        return MFX_ERR_MORE_DATA;
    const std::scoped_lock lock(mMutex);
    // Up to the reading of the header nothing is taken from the sample, so a host that is told to
    // wait or to bring another surface can repeat the call with the same one.
    if (mReader.WaitingJobs() >= kMostWaiting)
        return MFX_WRN_DEVICE_BUSY;
    if (IsInUse(surface))
        return MFX_ERR_MORE_SURFACE;
    const std::optional<PictureTarget> memory = FindMemory(surface);
    if (!memory)
        return MFX_ERR_INVALID_VIDEO_PARAM;

    const std::span bytes(sample.Data + sample.DataOffset, sample.DataLength);
    const std::optional<SampleHeader> header = mHeader->Read(bytes);
    if (mHeader->Format() && !IsSameVideo(*mHeader->Format(), mFormat))
        return MFX_ERR_INCOMPATIBLE_VIDEO_PARAM;
    // A first field alone completes no picture: it is queued without a target and answered with
    // MFX_ERR_MORE_DATA. The surface and sync point that come with the second field serve both.
    const bool hasPicture = header && (!header->isSingleField || header->isSecondField);
    // The bytes are copied because the sample counts as used up on return, and the host may fill
    // its buffer anew.
    Sample job{{bytes.begin(), bytes.end()}, {}};
    if (hasPicture) {
        job.target = {*memory, mPoints.Make(), SurfaceUse(surface)};
        point = job.target.promise.Point();
        surface.Data.TimeStamp = sample.TimeStamp;
    }
    mReader.Add(std::move(job));
    sample.DataOffset += sample.DataLength;
    sample.DataLength = 0;
    return hasPicture ? MFX_ERR_NONE : MFX_ERR_MORE_DATA;
}

void Decoding::Decode(Sample sample) {
    if (Calls::Enter(kDecodePicture))
        return;
    DecodedSample decoded = mDecoder->Decode(sample.bytes);
    // Samples without a target are decoded all the same, as the pictures after them may depend on
    // them.
    if (sample.target.promise.Point())
        mWriter.Add({std::move(decoded), std::move(sample.target)});
}

// A damaged stream may have pictures of other sizes and kinds than its headers say.
bool Decoding::IsGood(const DecodedSample& decoded) const {
    const PictureView& view = decoded.picture.view;
    return decoded.result == SampleResult::Picture && !decoded.picture.isDamaged &&
           view.width == mFormat.width && view.height == mFormat.height &&
           view.format == mFormat.format;
}

void Decoding::Write(Decoded decoded) {
    const PictureTarget& surface = decoded.target.memory;
    // The copy sees the surface cut down to the video's size, while RepeatEdges gets the whole
    // surface and the size of the picture in it.
    PictureTarget picture = surface;
    picture.width = mFormat.width;
    picture.height = mFormat.height;
    if (!IsGood(decoded.sample) || !CopyPlanes(decoded.sample.picture.view, picture))
        return;
    RepeatEdges(surface, picture.width, picture.height);
    // The use ends before the point is finished. The other way round, a host that wakes up and
    // passes the surface again at once could find it in use and get MFX_ERR_MORE_SURFACE.
    decoded.target.use.End();
    decoded.target.promise.Finish(MFX_ERR_NONE);
}

} // namespace VPLRuntime
