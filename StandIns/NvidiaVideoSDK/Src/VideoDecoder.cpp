#include "VideoDecoder.h"

#include "NvidiaVideoSDK/DecodeLibrary.h"

#include <algorithm>
#include <new>
#include <utility>

using namespace FFmpegBridge;
using namespace NvidiaVideoSDK;

namespace {

constexpr uint32_t kMostSurfaces = 32;

constexpr uint32_t RoundUp(uint32_t value, uint32_t unit) {
    return (value + unit - 1) / unit * unit;
}

PictureFormat FormatOf(cudaVideoSurfaceFormat surface, int bits) {
    if (surface == cudaVideoSurfaceFormat_NV12)
        return kNV12;
    PictureFormat format = surface == cudaVideoSurfaceFormat_P216 ? kP216 : kP016;
    format.bits = uint8_t(bits);
    format.isHighEnd = bits < 16;
    return format;
}

CUVIDDECODECAPS CapsOf(DriverGeneration driver, const CUVIDDECODECAPS& question) {
    CUVIDDECODECAPS caps = question;
    const bool isHEVC = question.eCodecType == cudaVideoCodec_HEVC;
    const bool isNew = driver == DriverGeneration::V13;
    const bool is420 = question.eChromaFormat == cudaVideoChromaFormat_420;
    const bool hasCodec = isHEVC || question.eCodecType == cudaVideoCodec_H264;
    const bool hasChroma = is420 || (isNew && question.eChromaFormat == cudaVideoChromaFormat_422);
    const bool hasDepth =
        question.nBitDepthMinus8 == 0 || (question.nBitDepthMinus8 == 2 && (isHEVC || isNew));
    const uint32_t longest = isHEVC ? 8192 : 4096;
    caps.bIsSupported = hasCodec && hasChroma && hasDepth;
    caps.nMaxWidth = caps.nMaxHeight = caps.bIsSupported ? longest : 0;
    caps.nMaxMBCount = caps.bIsSupported ? (longest / 16) * (longest / 16) : 0;
    return caps;
}

template<DriverGeneration kDriver>
CUresult GetDecoderCaps(CUVIDDECODECAPS* caps) {
    if (const auto failure = Calls::Enter("cuvidGetDecoderCaps", CUDA_ERROR_UNKNOWN))
        return CUresult(*failure);
    if (!caps)
        return CUDA_ERROR_INVALID_VALUE;
    if (!CUDA::HasCurrentContext())
        return CUDA_ERROR_INVALID_CONTEXT;
    *caps = CapsOf(kDriver, *caps);
    return CUDA_SUCCESS;
}

bool IsSound(const CUVIDDECODECREATEINFO& info) {
    constexpr uint32_t kLongest = 8192;
    const auto& area = info.display_area;
    const auto isSide = [](uint32_t side) { return side >= 1 && side <= kLongest; };
    return isSide(info.ulWidth) && isSide(info.ulHeight) && isSide(info.ulTargetWidth) &&
           isSide(info.ulTargetHeight) && area.left >= 0 && area.top >= 0 &&
           area.right > area.left && area.bottom > area.top &&
           uint32_t(area.right) <= info.ulWidth && uint32_t(area.bottom) <= info.ulHeight &&
           info.ulNumDecodeSurfaces >= 1 && info.ulNumDecodeSurfaces <= kMostSurfaces &&
           info.ulNumOutputSurfaces >= 1 && info.ulNumOutputSurfaces <= kMostSurfaces &&
           (info.OutputFormat == cudaVideoSurfaceFormat_P216) ==
               (info.ChromaFormat == cudaVideoChromaFormat_422);
}

} // namespace

CUvideodecoder_st::CUvideodecoder_st(const CUVIDDECODECREATEINFO& info,
                                     std::unique_ptr<DecodingOrder> decoder)
    : mInfo(info), mDecoder(std::move(decoder)), mSurfaces(info.ulNumDecodeSurfaces),
      mMapped(info.ulNumOutputSurfaces) {
    constexpr uint32_t kPitchAlignment = 512;
    const uint32_t sampleBytes = info.OutputFormat == cudaVideoSurfaceFormat_NV12 ? 1 : 2;
    mPitch = RoundUp(RoundUp(info.ulTargetWidth, 2) * sampleBytes, kPitchAlignment);
    const uint32_t lumaRows = RoundUp(info.ulTargetHeight, 2);
    const uint32_t chromaRows =
        info.OutputFormat == cudaVideoSurfaceFormat_P216 ? lumaRows : lumaRows / 2;
    mMappedBytes = size_t(mPitch) * (lumaRows + chromaRows);
}

std::unique_ptr<CUvideodecoder_st> CUvideodecoder_st::Open(const CUVIDDECODECREATEINFO& info) {
    // Starting a thread costs more than it saves in small pictures.
    constexpr uint32_t kFewPixels = 256 * 256;
    const int threads = info.ulWidth * info.ulHeight <= kFewPixels ? 1 : 0;
    const bool isHEVC = info.CodecType == cudaVideoCodec_HEVC;
    auto decoder = DecodingOrder::Open(
        {.codec = CodecName(isHEVC ? VideoCodec::HEVC : VideoCodec::H264), .threads = threads});
    if (!decoder)
        return nullptr;
    return std::unique_ptr<CUvideodecoder_st>(new CUvideodecoder_st(info, std::move(decoder)));
}

bool CUvideodecoder_st::Decode(const CUVIDPICPARAMS& picture) {
    if (picture.CurrPicIdx < 0 || size_t(picture.CurrPicIdx) >= mSurfaces.size())
        return false;
    Surface& surface = mSurfaces[size_t(picture.CurrPicIdx)];
    {
        const std::scoped_lock lock(mMutex);
        surface = {}; // its memory goes back first
    }
    // Cards keep nothing from one stream to the next.
    if (std::exchange(mStream, picture.stream) != picture.stream)
        mDecoder->Flush();
    DecodedSample sample =
        mDecoder->Decode({picture.pBitstreamData, picture.nBitstreamDataLen}, picture.timestamp);
    const std::optional<StreamFormat>& format = mDecoder->Format();
    const std::scoped_lock lock(mMutex);
    surface = {true, std::move(sample)};
    return !format || format->format.bits == mInfo.bitDepthMinus8 + 8;
}

// A damaged stream may have pictures of other sizes and kinds than its parser has read.
bool CUvideodecoder_st::IsGood(const DecodedSample& sample) const {
    const PictureView& view = sample.picture.view;
    const auto& area = mInfo.display_area;
    return sample.result == SampleResult::Picture && !sample.picture.isDamaged &&
           view.width == area.right - area.left && view.height == area.bottom - area.top &&
           view.format == PlanarYCbCr(mInfo.ChromaFormat == cudaVideoChromaFormat_422
                                          ? ChromaSampling::Half422
                                          : ChromaSampling::Quarter420,
                                      int(mInfo.bitDepthMinus8 + 8));
}

std::optional<cuvidDecodeStatus> CUvideodecoder_st::Status(int surface) const {
    const std::scoped_lock lock(mMutex);
    if (surface < 0 || size_t(surface) >= mSurfaces.size() || !mSurfaces[size_t(surface)].isDecoded)
        return std::nullopt;
    return IsGood(mSurfaces[size_t(surface)].sample) ? cuvidDecodeStatus_Success
                                                     : cuvidDecodeStatus_Error;
}

PictureTarget CUvideodecoder_st::LayOut(uint8_t* memory) const {
    PictureTarget target;
    target.format = FormatOf(mInfo.OutputFormat, int(mInfo.bitDepthMinus8 + 8));
    target.width = int(mInfo.ulTargetWidth);
    target.height = int(mInfo.ulTargetHeight);
    target.planes = {memory, memory + size_t(mPitch) * RoundUp(mInfo.ulTargetHeight, 2)};
    target.rowSteps = {ptrdiff_t(mPitch), ptrdiff_t(mPitch)};
    return target;
}

bool CUvideodecoder_st::Read(const PictureView& picture, bool isProgressive, uint8_t* memory) {
    const bool isMixed = picture.isInterlaced && !isProgressive &&
                         mInfo.DeinterlaceMode == cudaVideoDeinterlaceMode_Adaptive;
    return mScaler.Scale(isMixed ? mDeinterlacer.Deinterlace(picture) : picture, LayOut(memory));
}

uint64_t CUvideodecoder_st::Map(int surface, bool isProgressive, uint32_t& pitch) {
    const std::optional<cuvidDecodeStatus> status = Status(surface);
    std::unique_lock lock(mMutex);
    const auto mapped =
        std::ranges::find_if(mMapped, [](const MappedSurface& one) { return !one.isInUse; });
    if (!status || mapped == mMapped.end())
        return 0;
    mapped->memory.resize(mMappedBytes);
    if (*status == cuvidDecodeStatus_Success) {
        const Picture picture = mSurfaces[size_t(surface)].sample.picture;
        lock.unlock(); // the next picture may be decoded meanwhile
        if (!Read(picture.view, isProgressive, mapped->memory.data()))
            return 0;
        lock.lock();
    }
    mapped->isInUse = true;
    pitch = mPitch;
    return mapped->Address();
}

bool CUvideodecoder_st::Unmap(uint64_t address) {
    const std::scoped_lock lock(mMutex);
    for (MappedSurface& mapped : mMapped)
        if (mapped.isInUse && mapped.Address() == address) {
            mapped.isInUse = false;
            return true;
        }
    return false;
}

namespace {

CUvideoctxlock LockOf(CUvideodecoder decoder) {
    return decoder ? decoder->Lock() : nullptr;
}

// How every entry that reaches the card begins.
template<typename Operation>
CUresult EnterCard(const char* entry, bool hasArguments, CUvideoctxlock contextLock,
                   const Operation& operation) {
    if (const auto failure = Calls::Enter(entry, CUDA_ERROR_UNKNOWN))
        return CUresult(*failure);
    if (!hasArguments)
        return CUDA_ERROR_INVALID_VALUE;
    const ScopedContext current(contextLock);
    if (!CUDA::HasCurrentContext())
        return CUDA_ERROR_INVALID_CONTEXT;
    try {
        return operation() ? CUDA_SUCCESS : CUDA_ERROR_INVALID_VALUE;
    } catch (const std::bad_alloc&) {
        return CUDA_ERROR_OUT_OF_MEMORY;
    }
}

} // namespace

CUresult cuvidGetDecoderCaps(CUVIDDECODECAPS* caps) {
    return GetDecoderCaps<DriverGeneration::V13>(caps);
}

CUresult cuvidCreateDecoder(CUvideodecoder* decoder, CUVIDDECODECREATEINFO* parameters) {
    return EnterCard("cuvidCreateDecoder", decoder && parameters && IsSound(*parameters),
                     parameters ? parameters->vidLock : nullptr, [&] {
                         *decoder = CUvideodecoder_st::Open(*parameters).release();
                         return *decoder != nullptr;
                     });
}

CUresult cuvidDestroyDecoder(CUvideodecoder decoder) {
    const auto failure = Calls::Enter("cuvidDestroyDecoder", CUDA_ERROR_UNKNOWN);
    delete decoder; // nobody can try again
    return CUresult(failure.value_or(CUDA_SUCCESS));
}

CUresult cuvidDecodePicture(CUvideodecoder decoder, CUVIDPICPARAMS* picture) {
    return EnterCard("cuvidDecodePicture", decoder && picture && picture->pBitstreamData,
                     LockOf(decoder), [&] { return decoder->Decode(*picture); });
}

CUresult cuvidGetDecodeStatus(CUvideodecoder decoder, int picture, CUVIDGETDECODESTATUS* status) {
    if (const auto failure = Calls::Enter("cuvidGetDecodeStatus", CUDA_ERROR_UNKNOWN))
        return CUresult(*failure);
    const auto known = decoder && status ? decoder->Status(picture) : std::nullopt;
    if (!known)
        return CUDA_ERROR_INVALID_VALUE;
    status->decodeStatus = *known;
    return CUDA_SUCCESS;
}

CUresult cuvidMapVideoFrame64(CUvideodecoder decoder, int picture, uint64_t* address,
                              uint32_t* pitch, CUVIDPROCPARAMS* parameters) {
    return EnterCard(
        "cuvidMapVideoFrame64", decoder && address && pitch && parameters, LockOf(decoder), [&] {
            *address = decoder->Map(picture, parameters->progressive_frame != 0, *pitch);
            return *address != 0;
        });
}

CUresult cuvidUnmapVideoFrame64(CUvideodecoder decoder, uint64_t address) {
    return EnterCard("cuvidUnmapVideoFrame64", decoder != nullptr, LockOf(decoder),
                     [&] { return decoder->Unmap(address); });
}

CUresult cuvidMapVideoFrame(CUvideodecoder decoder, int picture, uint32_t* address, uint32_t* pitch,
                            CUVIDPROCPARAMS* parameters) {
    return EnterCard("cuvidMapVideoFrame", decoder && address && pitch && parameters,
                     LockOf(decoder), [&] {
                         const uint64_t whole =
                             decoder->Map(picture, parameters->progressive_frame != 0, *pitch);
                         *address = uint32_t(whole);
                         if (*address != whole)
                             decoder->Unmap(whole);
                         return whole != 0 && *address == whole;
                     });
}

CUresult cuvidUnmapVideoFrame(CUvideodecoder decoder, uint32_t address) {
    return EnterCard("cuvidUnmapVideoFrame", decoder != nullptr, LockOf(decoder),
                     [&] { return decoder->Unmap(address); });
}

quoncore::utility::ModuleEntries NvidiaVideoSDK::DecodeLibraryEntries(DriverGeneration driver) {
#define ENTRY(name) {#name, reinterpret_cast<void*>(&name)}
    quoncore::utility::ModuleEntries entries{
        ENTRY(cuvidGetDecoderCaps),  ENTRY(cuvidCreateVideoParser),
        ENTRY(cuvidParseVideoData),  ENTRY(cuvidDestroyVideoParser),
        ENTRY(cuvidCreateDecoder),   ENTRY(cuvidDestroyDecoder),
        ENTRY(cuvidDecodePicture),   ENTRY(cuvidGetDecodeStatus),
        ENTRY(cuvidMapVideoFrame),   ENTRY(cuvidUnmapVideoFrame),
        ENTRY(cuvidMapVideoFrame64), ENTRY(cuvidUnmapVideoFrame64),
        ENTRY(cuvidCtxLockCreate),   ENTRY(cuvidCtxLockDestroy),
        ENTRY(cuvidCtxLock),         ENTRY(cuvidCtxUnlock),
    };
#undef ENTRY
    if (driver == DriverGeneration::V12)
        entries["cuvidGetDecoderCaps"] =
            reinterpret_cast<void*>(&GetDecoderCaps<DriverGeneration::V12>);
    return entries;
}
