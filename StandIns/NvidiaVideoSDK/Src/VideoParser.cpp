#include "VideoParser.h"

#include <algorithm>
#include <atomic>
#include <new>

using namespace FFmpegBridge;
using namespace NvidiaVideoSDK;

namespace {

constexpr int kStopped = -1; // in place of a surface

uint64_t NextStream() {
    static std::atomic<uint64_t> last{0};
    return ++last;
}

VideoCodec CodecOf(cudaVideoCodec codec) {
    return codec == cudaVideoCodec_HEVC ? VideoCodec::HEVC : VideoCodec::H264;
}

cudaVideoChromaFormat ChromaOf(const PictureFormat& format) {
    switch (format.chroma) {
    case ChromaSampling::Quarter420:
        return cudaVideoChromaFormat_420;
    case ChromaSampling::Half422:
        return cudaVideoChromaFormat_422;
    case ChromaSampling::Full444:
        return cudaVideoChromaFormat_444;
    default:
        return cudaVideoChromaFormat_Monochrome;
    }
}

CUVIDEOFORMAT::Rate RateOf(const Ratio& stream) {
    constexpr int64_t kSlowest = 1000; // seconds a picture; more is a damaged field
    if (stream.denominator > kSlowest * stream.numerator)
        return {};
    return {uint32_t(stream.numerator), uint32_t(stream.denominator)};
}

CUVIDEOFORMAT Describe(cudaVideoCodec codec, const StreamFormat& stream) {
    constexpr int kMostReferences = 16;
    constexpr int kSurfacesInUse = 4; // decoded, or about to be read
    const uint32_t deeper = uint32_t(std::max(stream.format.bits, uint8_t(8)) - 8);
    return {
        .codec = codec,
        .frame_rate = RateOf(stream.frameRate),
        .progressive_sequence = !stream.mayHaveFields,
        .bit_depth_luma_minus8 = deeper,
        .bit_depth_chroma_minus8 = deeper,
        .min_num_decode_surfaces =
            uint32_t(std::clamp(stream.referenceFrames, 1, kMostReferences) + kSurfacesInUse),
        .coded_width = uint32_t(stream.codedWidth),
        .coded_height = uint32_t(stream.codedHeight),
        .display_area = {stream.cropLeft, stream.cropTop, stream.cropLeft + stream.width,
                         stream.cropTop + stream.height},
        .chroma_format = ChromaOf(stream.format),
    };
}

} // namespace

CUvideoparser_st::CUvideoparser_st(const CUVIDPARSERPARAMS& parameters)
    : mOwner(parameters), mCodec(CodecOf(parameters.CodecType)), mCutter(mCodec),
      mStream(NextStream()) {}

bool CUvideoparser_st::Parse(const CUVIDSOURCEDATAPACKET& packet) {
    const std::span<const uint8_t> bytes(packet.payload, packet.payload ? packet.payload_size : 0);
    const bool isEnd = packet.flags & CUVID_PKT_ENDOFSTREAM;
    if (mOwner.pfnDisplayPicture) {
        if (isEnd)
            ParseGroup(bytes, packet.timestamp);
        return isEnd;
    }
    const auto deliver = [this](const CodedPicture& picture) {
        Deliver(picture);
        return true;
    };
    mCutter.Cut(bytes, packet.timestamp, deliver);
    if (isEnd) {
        mCutter.End(deliver);
        mAnnounced.reset();
    }
    return true;
}

// Which picture is shown when, only the headers of all of them tell.
void CUvideoparser_st::ParseGroup(std::span<const uint8_t> group, int64_t time) {
    std::vector<SampleHeader> headers;
    const auto note = [&](const CodedPicture& picture) {
        headers.push_back(picture.header);
        if (picture.isUnpaired) // a second field's number is often one more
            headers.back().displayNumber &= ~1;
        return true;
    };
    PictureCutter reader(mCodec);
    reader.Cut(group, time, note);
    reader.End(note);

    mOrder = DisplayOrder(headers);
    mCutter = PictureCutter(mCodec);
    mStream = NextStream();
    mAnnounced.reset();
    bool goesOn = true;
    const auto deliver = [&](const CodedPicture& picture) {
        return goesOn = goesOn && DeliverAndShow(picture);
    };
    mCutter.Cut(group, time, deliver);
    mCutter.End(deliver);
}

bool CUvideoparser_st::DeliverAndShow(const CodedPicture& picture) {
    const std::optional<int64_t> place = mOrder.NextPlace();
    const SampleHeader& header = picture.header;
    if (!place && !header.isReference)
        return true;
    const int surface = Deliver(picture);
    if (surface == kStopped)
        return false;
    if (!place) // the stream counts it all the same
        return true;
    mOrder.Add(*place, {.picture_index = surface,
                        .progressive_frame = !header.isInterlaced,
                        .top_field_first = header.isTopFieldFirst,
                        .repeat_first_field = picture.isUnpaired ? -1 : 0,
                        .timestamp = picture.time + TimeOf(mOrder.NumberAt(*place))});
    return Show(std::min(DisplayOrder::kMostWaiting, size_t(mSurfaces)));
}

bool CUvideoparser_st::Show(size_t mostWaiting) {
    while (std::optional<CUVIDPARSERDISPINFO> picture = mOrder.Show(mostWaiting))
        if (!mOwner.pfnDisplayPicture(mOwner.pUserData, &*picture))
            return false;
    return true;
}

int64_t CUvideoparser_st::TimeOf(int64_t place) const {
    constexpr uint32_t kUsualClock = 10'000'000;
    constexpr CUVIDEOFORMAT::Rate kUsualRate{30, 1};
    const CUVIDEOFORMAT::Rate rate =
        mAnnounced->frame_rate.numerator != 0 ? mAnnounced->frame_rate : kUsualRate;
    const uint32_t clock = mOwner.ulClockRate != 0 ? mOwner.ulClockRate : kUsualClock;
    using Wide = __int128; // damaged streams name any rate
    return int64_t((Wide(place) * clock * rate.denominator + rate.numerator / 2) / rate.numerator);
}

// Whether the owner has a decoder for it.
bool CUvideoparser_st::Announce(CUVIDEOFORMAT format) {
    if (!Show(0)) // all of the sequence before
        return false;
    mAnnounced = format;
    const int surfaces =
        mOwner.pfnSequenceCallback ? mOwner.pfnSequenceCallback(mOwner.pUserData, &format) : 0;
    mSurfaces = std::max(surfaces, int(std::max(mOwner.ulMaxNumDecodeSurfaces, 1u)));
    mNextSurface = 0;
    return surfaces > 0;
}

// The surface, or kStopped, which only those who show pictures heed.
int CUvideoparser_st::Deliver(const CodedPicture& picture) {
    const CUVIDEOFORMAT format = Describe(mOwner.CodecType, mCutter.Format());
    const bool isFirst = mAnnounced != format;
    if (isFirst && !Announce(format) && mOwner.pfnDisplayPicture)
        return kStopped;
    std::span<const uint8_t> bytes = picture.bytes;
    if (picture.isUnpaired && !picture.header.isReference)
        bytes = {}; // the decoder would put the next picture's first field to it
    if (isFirst || picture.header.isKeyFrame || picture.needsSets || bytes.empty()) {
        mPicture.clear();
        mCutter.AppendSets(mPicture);
        mPicture.insert(mPicture.end(), bytes.begin(), bytes.end());
        bytes = mPicture;
    }
    while (mOrder.IsWaiting(mNextSurface))
        mNextSurface = (mNextSurface + 1) % mSurfaces;
    CUVIDPICPARAMS parameters{.CurrPicIdx = mNextSurface,
                              .pBitstreamData = bytes.data(),
                              .nBitstreamDataLen = uint32_t(bytes.size()),
                              .timestamp = picture.time,
                              .stream = mStream};
    mNextSurface = (mNextSurface + 1) % mSurfaces;
    const int answer =
        mOwner.pfnDecodePicture ? mOwner.pfnDecodePicture(mOwner.pUserData, &parameters) : 0;
    return answer ? parameters.CurrPicIdx : kStopped;
}

CUresult cuvidCreateVideoParser(CUvideoparser* parser, CUVIDPARSERPARAMS* parameters) {
    if (const auto failure = Calls::Enter("cuvidCreateVideoParser", CUDA_ERROR_UNKNOWN))
        return CUresult(*failure);
    if (!parser || !parameters ||
        (parameters->CodecType != cudaVideoCodec_H264 &&
         parameters->CodecType != cudaVideoCodec_HEVC))
        return CUDA_ERROR_INVALID_VALUE;
    try {
        *parser = new CUvideoparser_st(*parameters);
        return CUDA_SUCCESS;
    } catch (const std::bad_alloc&) {
        return CUDA_ERROR_OUT_OF_MEMORY;
    }
}

CUresult cuvidParseVideoData(CUvideoparser parser, CUVIDSOURCEDATAPACKET* packet) {
    if (const auto failure = Calls::Enter("cuvidParseVideoData", CUDA_ERROR_UNKNOWN))
        return CUresult(*failure);
    if (!parser || !packet || (!packet->payload && packet->payload_size > 0))
        return CUDA_ERROR_INVALID_VALUE;
    try {
        return parser->Parse(*packet) ? CUDA_SUCCESS : CUDA_ERROR_INVALID_VALUE;
    } catch (const std::bad_alloc&) {
        return CUDA_ERROR_OUT_OF_MEMORY;
    }
}

CUresult cuvidDestroyVideoParser(CUvideoparser parser) {
    const auto failure = Calls::Enter("cuvidDestroyVideoParser", CUDA_ERROR_UNKNOWN);
    delete parser; // nobody can try again
    return CUresult(failure.value_or(CUDA_SUCCESS));
}
