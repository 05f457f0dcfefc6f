#include "VideoParser.h"

#include <algorithm>
#include <new>

using namespace FFmpegBridge;

namespace {

// What damaged streams call parameter sets must not fill the memory.
constexpr size_t kLongestSet = 16384;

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

CUVIDEOFORMAT Describe(cudaVideoCodec codec, const StreamFormat& stream) {
    constexpr int kMostReferences = 16;
    constexpr int kSurfacesInUse = 4; // decoded, or about to be read
    const uint32_t deeper = uint32_t(std::max(stream.format.bits, uint8_t(8)) - 8);
    return {
        .codec = codec,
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

void Append(std::vector<uint8_t>& bytes, std::span<const uint8_t> more) {
    bytes.insert(bytes.end(), more.begin(), more.end());
}

} // namespace

CUvideoparser_st::CUvideoparser_st(const CUVIDPARSERPARAMS& parameters)
    : mOwner(parameters), mCodec(CodecOf(parameters.CodecType)),
      mHeader(StreamHeader::Open(CodecName(mCodec))) {}

void CUvideoparser_st::KeepSet(const StreamUnit& unit) {
    if (unit.set && unit.bytes.size() <= kLongestSet)
        mSets[*unit.set].assign(unit.bytes.begin(), unit.bytes.end());
}

void CUvideoparser_st::Parse(const CUVIDSOURCEDATAPACKET& packet) {
    Part part;
    StreamUnits units(mCodec, {packet.payload, packet.payload ? packet.payload_size : 0});
    while (const std::optional<StreamUnit> unit = units.Next()) {
        if (part.hasSlices && unit->role != UnitRole::Other) {
            Finish(part, packet.timestamp);
            part = {};
        }
        const uint8_t* const begin = part.bytes.empty() ? unit->bytes.data() : part.bytes.data();
        part.bytes = {begin, unit->bytes.data() + unit->bytes.size()};
        part.hasSlices |= unit->role == UnitRole::FirstSlice;
        if (unit->role == UnitRole::ParameterSet) {
            part.hasSets = true;
            KeepSet(*unit);
        }
    }
    Finish(part, packet.timestamp);
    if (packet.flags & CUVID_PKT_ENDOFSTREAM) {
        EndField();
        mAnnounced.reset();
    }
}

void CUvideoparser_st::Finish(const Part& part, int64_t time) {
    if (part.bytes.empty())
        return;
    const std::optional<SampleHeader> header = mHeader->Read(part.bytes);
    mHasNewSets |= part.hasSets && !part.hasSlices;
    if (!header || !mHeader->Format())
        return;
    if (header->isSingleField)
        return FinishField(part.bytes, *header, time);
    EndField();
    Deliver(part.bytes, header->isKeyFrame, time);
}

void CUvideoparser_st::FinishField(std::span<const uint8_t> field, const SampleHeader& header,
                                   int64_t time) {
    if (mField.empty() || !header.isSecondField) {
        EndField();
        mField.assign(field.begin(), field.end());
        mIsKeyField = header.isKeyFrame;
        mFieldTime = time;
        return;
    }
    Append(mField, field);
    mFieldTime = time; // of the sample that completes the picture
    EndField();
}

void CUvideoparser_st::EndField() {
    if (mField.empty())
        return;
    const std::vector<uint8_t> picture = std::move(mField);
    mField.clear();
    Deliver(picture, mIsKeyField, mFieldTime);
}

// Whether the picture begins a sequence.
bool CUvideoparser_st::AnnounceChange() {
    CUVIDEOFORMAT format = Describe(mOwner.CodecType, *mHeader->Format());
    if (mAnnounced == format)
        return false;
    mAnnounced = format;
    const int surfaces =
        mOwner.pfnSequenceCallback ? mOwner.pfnSequenceCallback(mOwner.pUserData, &format) : 0;
    mSurfaces = std::max(surfaces, int(std::max(mOwner.ulMaxNumDecodeSurfaces, 1u)));
    mNextSurface = 0;
    return true;
}

void CUvideoparser_st::Deliver(std::span<const uint8_t> picture, bool isKeyPicture, int64_t time) {
    const bool isFirst = AnnounceChange();
    if (isFirst || isKeyPicture || mHasNewSets) {
        mPicture.clear();
        for (const auto& [place, set] : mSets)
            Append(mPicture, set);
        Append(mPicture, picture);
        picture = mPicture;
        mHasNewSets = false;
    }
    CUVIDPICPARAMS parameters{.CurrPicIdx = mNextSurface,
                              .pBitstreamData = picture.data(),
                              .nBitstreamDataLen = uint32_t(picture.size()),
                              .timestamp = time};
    mNextSurface = (mNextSurface + 1) % mSurfaces;
    if (mOwner.pfnDecodePicture)
        mOwner.pfnDecodePicture(mOwner.pUserData, &parameters);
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
        parser->Parse(*packet);
        return CUDA_SUCCESS;
    } catch (const std::bad_alloc&) {
        return CUDA_ERROR_OUT_OF_MEMORY;
    }
}

CUresult cuvidDestroyVideoParser(CUvideoparser parser) {
    const auto failure = Calls::Enter("cuvidDestroyVideoParser", CUDA_ERROR_UNKNOWN);
    delete parser; // nobody can try again
    return CUresult(failure.value_or(CUDA_SUCCESS));
}
