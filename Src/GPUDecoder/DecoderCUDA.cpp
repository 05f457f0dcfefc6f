/*
 * Decodes the group of pictures that holds a requested frame with CUVID and copies the shown
 * pictures into output frames. DecodeGOP hands the stream to a parser, whose callbacks run within
 * that call: they note the format, decode into numbered surfaces and queue what is to be shown. A
 * second executor with one thread maps each surface, copies it and delivers the frame with an
 * event. The current request, the format and the decoder cache belong to the decoding thread; a
 * queued copy carries its own data, and both sides meet in mSurfaces.
 */
#include "GPUDecoder/DecoderCUDA.h"

#include "Framework/Trace.h"
#include "GPUDecoder/DecodeIdentifier.h"

#include <Dravik/CommandQueue.h>
#include <quoncore/debug.h>
#include <quoncore/guard.h>
#include <quoncore/hash.h>

#include <algorithm>
#include <limits>
#include <utility>

namespace Wendrix {

using namespace GPUDecoder;
using namespace quonmediatypes;
using quoncore::utility::Guid;
using Tarvel::VideoFrameRef;

namespace {

constexpr const char* kCategory = "GPU264Decode";
constexpr uint32_t kClockRate = 27'000'000;

bool IsInterlaced(FieldType type) {
    return type == FieldType::UpperFirst || type == FieldType::LowerFirst;
}

// No exception may cross the driver's library.
template<typename Operation>
bool AnswerParser(const Operation& operation) {
    // Stays false when the operation throws, so the parser gets 0 and the group ends.
    bool goesOn = false;
    quoncore::utility::exceptions::RunGuarded([&] { goesOn = operation(); }, __FILE__, __LINE__,
                                              "DecoderCUDA");
    return goesOn;
}

// Whether the driver's call has succeeded; a failure costs pictures.
bool Check(std::string_view step, CUresult result) {
    if (result != CUDA_SUCCESS)
        WENDRIX_TRACE(4, kCategory, "DecoderCUDA - " << step << " failed: " << int(result));
    return result == CUDA_SUCCESS;
}

// Why a frame is blue although nothing in its group is damaged.
void TraceMissingPicture(int64_t frameNumber, uint64_t pictures) {
    WENDRIX_TRACE(4, kCategory,
                  "DecoderCUDA - Frame " << frameNumber << " isn't among the " << pictures
                                         << " pictures of its group");
}

// Runs over the whole stream, so the same group is known again in another source frame, at a cost
// that grows with its size.
Guid MakeContentKey(std::span<const std::byte> stream) {
    quoncore::utility::Murmur3MixerState state;
    UpdateHashState(state, stream.data(), stream.size());
    return GetHashResult(state);
}

// Two requests share a decoder when these values agree. The field order counts although nothing in
// info tells it, so interlaced and progressive frames never share one.
Guid MakeDecoderKey(const CUVIDDECODECREATEINFO& info, bool isInterlaced) {
    constexpr std::string_view kName = "DecoderInfoHash";
    quoncore::utility::Murmur3MixerState state;
    // Takes the fields one by one, since the padding of the whole struct would make equal settings
    // differ.
    const auto add = [&](const auto&... values) {
        (UpdateHashState(state, &values, sizeof(values)), ...);
    };
    UpdateHashState(state, kName.data(), kName.size());
    add(info.ulWidth, info.ulHeight, info.ulNumDecodeSurfaces, info.CodecType, info.ChromaFormat,
        info.ulCreationFlags);
    add(info.OutputFormat, info.DeinterlaceMode, info.ulTargetWidth, info.ulTargetHeight,
        info.ulNumOutputSurfaces);
    const auto& area = info.display_area;
    add(info.vidLock, area.left, area.right, area.top, area.bottom, isInterlaced);
    return GetHashResult(state);
}

} // namespace

// A picture on its way to its frame. However it ends, its surface is free again and nobody waits.
struct DecoderCUDA::PictureCopy {
    // Runs on the decoding thread, while mCurrentRequest is still set.
    PictureCopy(DecoderCUDA& decoder, const CUVIDPARSERDISPINFO& shown, int64_t number)
        : picture(shown), frameNumber(number), request(decoder.mCurrentRequest),
          surface(decoder.mSurfaces, shown.picture_index),
          delivery(decoder, decoder.mCurrentRequest, number) {}

    // A copy, because the parser's own is only there during the callback.
    const CUVIDPARSERDISPINFO picture;
    const int64_t frameNumber;
    // Keeps the request and its device after DecodeGOP has let go of mCurrentRequest.
    const std::shared_ptr<const DecodeRequest> request;
    // Declared before the delivery and therefore released after it.
    const DecodeSurfaces::Reader surface;
    PictureDelivery delivery;
};

bool DecoderCUDA::LoadCuvid() {
    return GetDecoderLibrary() != nullptr;
}

bool DecoderCUDA::IsAvailable(const std::shared_ptr<Dravik::Device>& device) {
    // The library comes last, so it isn't loaded for a missing device or one of another framework.
    return device && device->GetFramework() == Dravik::DeviceFramework::CUDA && LoadCuvid();
}

bool DecoderCUDA::CanDecode(const std::shared_ptr<Dravik::Device>& device, const Rect& frame,
                            int64_t frameDuration, uint32_t codec) {
    constexpr uint32_t kH264 = 0x34504d40;
    if (!IsAvailable(device) || codec != kH264 || frame.right < 1 || frame.bottom < 1 ||
        frameDuration < 1)
        return false;
    const int64_t width = frame.right, height = frame.bottom;
    // Partly covered macroblocks count in full: 1920 x 1080 gives 68 * 120 = 8160, which is just
    // below the limit of 8192 for older devices.
    const int64_t macroblocks = (height + 15) / 16 * ((width + 15) / 16);
    if (device->GetComputeCapability() < 3.0)
        return macroblocks < 8192;
    // A frame of 4096 x 4096 has 256 * 256 = 65536 macroblocks, so the largest one passes at up to
    // 60 frames a second; smaller ones may come faster.
    constexpr int64_t kMostMacroblocks = 65536;
    constexpr int64_t kMostMacroblocksPerSecond = 60 * kMostMacroblocks;
    return width >= 48 && width <= 4096 && height >= 16 && height <= 4096 &&
           macroblocks <= kMostMacroblocks &&
           macroblocks * kTicksPerSecond / frameDuration <= kMostMacroblocksPerSecond;
}

// The copy executor has a single thread, which keeps the copies in the order in which they were
// queued.
DecoderCUDA::DecoderCUDA(const std::shared_ptr<Dravik::Device>& device,
                         std::shared_ptr<const DecoderLibrary> library)
    : DecoderBase(device), mLibrary(std::move(library)),
      mCopyExecutor(
          quoncore::threads::CreateSubExecutor(quoncore::threads::CreateIOBoundExecutor(), 1)) {}

// Tasks use this object.
DecoderCUDA::~DecoderCUDA() {
    // Here and not in the base's destructor, since by then the surfaces and the copy executor
    // would be gone.
    DecoderCUDA::TerminateAndFlush();
}

void DecoderCUDA::TerminateAndFlush() {
    // The base goes before the copy executor, because its requests are what queues copies. The
    // surfaces stop ahead of both.
    mSurfaces.Stop();
    DecoderBase::TerminateAndFlush();
    mCopyExecutor->Terminate();
    mCopyExecutor->Flush();
}

std::shared_ptr<Dravik::Event> DecoderCUDA::GetCompletionEvent() {
    // The device is held weakly; once it is gone there is no queue to record in, and the answer is
    // null.
    const std::shared_ptr<Dravik::Device> device = mDevice.lock();
    return device ? device->GetCommandQueue().RecordEvent() : nullptr;
}

PixelFormat DecoderCUDA::GetOutputPixelFormat(const VideoFrameRef& source, FieldType fieldType) {
    // By range, matrix and field order: video range, BT.709 and progressive give [1][1][0], which
    // is nv12. The masks keep the indices within the table whatever the header holds.
    constexpr PixelFormat kFormats[2][2][2] = {
        {{kPixelFormat_nv11, kPixelFormat_nvi1}, {kPixelFormat_nv10, kPixelFormat_nvi0}},
        {{kPixelFormat_nv13, kPixelFormat_nvi3}, {kPixelFormat_nv12, kPixelFormat_nvi2}},
    };
    const std::optional<DecodeSource> group = ReadDecodeSource(source);
    const DecodeSourceHeader header = group ? group->header : DecodeSourceHeader();
    return kFormats[header.isVideoRange & 1][header.isBT709 & 1][IsInterlaced(fieldType)];
}

uint64_t DecoderCUDA::GetFrameMemorySize(uint64_t width, uint64_t height) {
    // Rounds the width up to 4 and the height up to 2, then adds half for chroma: 50 x 35 becomes
    // 52 * 36 = 1872, and with chroma 2808 bytes.
    const uint64_t luma = (width + 3) / 4 * 4 * ((height + 1) / 2 * 2);
    return luma + luma / 2;
}

int64_t DecoderCUDA::FrameNumberFromTimestamp(int64_t timestamp, const CUVIDEOFORMAT::Rate& rate,
                                              int64_t firstFrameNumber) {
    const bool hasRate = rate.numerator != 0 && rate.denominator != 0;
    using Wide = __int128; // a damaged stream names any rate
    const Wide numerator = Wide(timestamp) * (hasRate ? rate.numerator : 30);
    const Wide denominator = Wide(kClockRate) * (hasRate ? rate.denominator : 1);
    // Half the denominator rounds to the nearest picture. At 30000/1001 a timestamp of 900900
    // gives 27027000000 / 27027000000 = 1, and one that is a few ticks off still does.
    const auto number = uint64_t((numerator + denominator / 2) / denominator);
    return int64_t(uint64_t(firstFrameNumber) + number); // any first number, too
}

// The deleter holds the library and whatever the handle depends on, so these outlast it: a decoder
// keeps the lock, and the lock keeps the context. An empty handle gets no deleter, so Destroy
// isn't called for it.
template<typename Handle>
DecoderCUDA::Owner<Handle> DecoderCUDA::Own(Handle handle, std::shared_ptr<void> needed) const {
    if (!handle)
        return nullptr;
    return {handle, [library = mLibrary, needed = std::move(needed)](Handle owned) {
                library->Destroy(owned);
            }};
}

void DecoderCUDA::DecodeGOP(const std::shared_ptr<const DecodeRequest>& request) {
    const quoncore::debug::TraceAlwaysScoper scope(kCategory, 6, "DecodeGOP");
    const std::span<const std::byte> stream = request->source.stream;
    // The packet's size has 32 bits; a longer stream would be cut by the cast below.
    if (stream.size() > std::numeric_limits<uint32_t>::max()) {
        WENDRIX_TRACE(4, kCategory, "DecoderCUDA - No driver takes " << stream.size() << " bytes");
        return;
    }
    // Unsigned, so a frame before the group's first one gets a huge place and counts as missing
    // instead of overflowing.
    const uint64_t place =
        uint64_t(request->frameNumber) - uint64_t(request->source.header.firstFrameNumber);
    // The hash comes last, since it reads the whole stream. If the group had 12 pictures, place 15
    // is answered here without decoding, while place 5 is decoded as usual.
    if (mShortGroup && place >= mShortGroup->pictures &&
        MakeContentKey(stream) == mShortGroup->content)
        return TraceMissingPicture(request->frameNumber, mShortGroup->pictures);
    // A new parser for each group, so nothing of an earlier group gets into this one.
    const Owner<CUvideoparser> parser = CreateParser();
    if (!parser)
        return;
    // The end-of-stream flag makes the parser give out the pictures it would otherwise hold back,
    // all before the call returns. The group starts at timestamp 0, so picture times count from
    // its first frame.
    CUVIDSOURCEDATAPACKET packet{.flags = CUVID_PKT_ENDOFSTREAM | CUVID_PKT_TIMESTAMP,
                                 .payload_size = uint32_t(stream.size()),
                                 .payload = reinterpret_cast<const uint8_t*>(stream.data()),
                                 .timestamp = 0};
    // The callbacks read these three, so they are set before parsing starts.
    mCurrentRequest = request;
    mShownPictures = 0;
    mIsWhole = true;
    const bool isParsed = Check("Parsing", mLibrary->cuvidParseVideoData(parser.get(), &packet));
    mCurrentRequest.reset();
    // A group that failed on the way proves nothing about its length, so it isn't remembered as
    // short.
    if (isParsed && mIsWhole && place >= mShownPictures) {
        TraceMissingPicture(request->frameNumber, mShownPictures);
        mShortGroup = {MakeContentKey(stream), mShownPictures};
    }
}

DecoderCUDA::Owner<CUvideoparser> DecoderCUDA::CreateParser() {
    // The parser numbers its surfaces below kCount, which is also the decoder's count. A threshold
    // of 100 passes on damaged pictures as well; CopyNV12 sorts them out by their decode status.
    CUVIDPARSERPARAMS parameters{.CodecType = cudaVideoCodec_H264,
                                 .ulMaxNumDecodeSurfaces = DecodeSurfaces::kCount,
                                 .ulClockRate = kClockRate,
                                 .ulErrorThreshold = 100,
                                 .ulMaxDisplayDelay = 4,
                                 .pUserData = this,
                                 .pfnSequenceCallback = SequenceCallback,
                                 .pfnDecodePicture = DecodePictureCallback,
                                 .pfnDisplayPicture = DisplayPictureCallback};
    CUvideoparser parser = nullptr;
    Check("Creating a parser", mLibrary->cuvidCreateVideoParser(&parser, &parameters));
    return Own(parser);
}

int DecoderCUDA::SequenceCallback(void* decoder, CUVIDEOFORMAT* format) {
    auto& self = *static_cast<DecoderCUDA*>(decoder);
    // Only noted here: EnsureDecoder picks the fitting decoder at the next picture.
    self.mVideoFormat = *format;
    // True becomes 1, which leaves the parser's number of surfaces as it is; a greater value would
    // change it.
    return !self.IsExecutorStopping();
}

int DecoderCUDA::DecodePictureCallback(void* decoder, CUVIDPICPARAMS* picture) {
    auto& self = *static_cast<DecoderCUDA*>(decoder);
    // Once false this stays false, so every later picture is answered with 0 as well.
    self.mIsWhole &= AnswerParser(
        [&] { return self.HandlePictureDecode(*picture) && !self.IsExecutorStopping(); });
    return self.mIsWhole;
}

int DecoderCUDA::DisplayPictureCallback(void* decoder, CUVIDPARSERDISPINFO* picture) {
    auto& self = *static_cast<DecoderCUDA*>(decoder);
    self.mIsWhole &= AnswerParser([&] {
        // A copy that can't be queued costs only its picture; the group goes on, since later
        // pictures may refer to this one.
        self.QueueCopySurface(*picture);
        return !self.IsExecutorStopping();
    });
    return self.mIsWhole;
}

bool DecoderCUDA::HandlePictureDecode(CUVIDPICPARAMS& picture) {
    // First, since this forgets what the surface held: without a decoder nothing of it is shown.
    if (!mSurfaces.BeginDecoding(picture.CurrPicIdx))
        return false;
    Owner<CUvideodecoder> decoder = EnsureDecoder();
    if (!decoder || !Check("Decoding", mLibrary->cuvidDecodePicture(decoder.get(), &picture)))
        return false;
    // The surface shares the decoder, so one that leaves the cache lives on until its pictures are
    // copied.
    mSurfaces.SetDecoded(picture.CurrPicIdx, std::move(decoder));
    return true;
}

CUVIDDECODECREATEINFO DecoderCUDA::MakeDecoderCreateInfo() const {
    const CUVIDEOFORMAT::Area& area = mVideoFormat.display_area;
    // The driver scales to the size of the requested frame, so another output size needs another
    // decoder.
    const Rect output = mCurrentRequest->frame->GetBounds();
    return {.ulWidth = mVideoFormat.coded_width,
            .ulHeight = mVideoFormat.coded_height,
            .ulNumDecodeSurfaces = DecodeSurfaces::kCount,
            .CodecType = mVideoFormat.codec,
            .ChromaFormat = mVideoFormat.chroma_format,
            .ulCreationFlags = cudaVideoCreate_PreferCUVID,
            .display_area = {int16_t(area.left), int16_t(area.top), int16_t(area.right),
                             int16_t(area.bottom)},
            .OutputFormat = cudaVideoSurfaceFormat_NV12,
            .DeinterlaceMode = cudaVideoDeinterlaceMode_Weave, // frames keep both fields
            .ulTargetWidth = uint32_t(output.right),
            .ulTargetHeight = uint32_t(output.bottom),
            .ulNumOutputSurfaces = 2,
            .vidLock = mContextLock.get()};
}

bool DecoderCUDA::EnsureContextLock() {
    // Made with the first picture and then kept. After a failure the next picture tries again.
    if (mContextLock)
        return true;
    const std::shared_ptr<CUctx_st>& context = mCurrentRequest->device->GetHandles().cudaContext;
    CUvideoctxlock lock = nullptr;
    Check("Locking the context", mLibrary->cuvidCtxLockCreate(&lock, context.get()));
    mContextLock = Own(lock, context);
    return mContextLock != nullptr;
}

DecoderCUDA::Owner<CUvideodecoder> DecoderCUDA::EnsureDecoder() {
    if (!EnsureContextLock())
        return nullptr;
    CUVIDDECODECREATEINFO info = MakeDecoderCreateInfo();
    const Guid key = MakeDecoderKey(info, IsInterlaced(mCurrentRequest->frame->GetFieldType()));
    const auto known = std::ranges::find(mDecoderCache, key, &CachedDecoder::key);
    if (known != mDecoderCache.end()) {
        // Moving the node leaves the iterator valid, so it can still be read below.
        mDecoderCache.splice(mDecoderCache.begin(), mDecoderCache, known);
        return known->decoder;
    }
    // Makes room before the new decoder takes memory: with six kept, a seventh key drops the one
    // unused for longest. A decoder that the driver refuses isn't kept, so the next picture asks
    // again.
    if (mDecoderCache.size() >= kMostDecoders)
        mDecoderCache.pop_back();
    CUvideodecoder handle = nullptr;
    Check("Creating a decoder", mLibrary->cuvidCreateDecoder(&handle, &info));
    Owner<CUvideodecoder> decoder = Own(handle, mContextLock);
    if (decoder)
        mDecoderCache.push_front({key, decoder});
    return decoder;
}

void DecoderCUDA::QueueCopySurface(const CUVIDPARSERDISPINFO& picture) {
    const int64_t first = mCurrentRequest->source.header.firstFrameNumber;
    const int64_t frameNumber =
        FrameNumberFromTimestamp(picture.timestamp, mVideoFormat.frame_rate, first);
    // Counts up to the furthest picture: with a first number of 100, frame 103 makes it 4, and an
    // earlier one that follows doesn't lower it.
    mShownPictures = std::max(mShownPictures, uint64_t(frameNumber) - uint64_t(first) + 1);
    // Made here and not in the task, so the surface is held before the parser goes on. If the
    // executor refuses the task, the copy ends with it.
    auto copy = std::make_unique<PictureCopy>(*this, picture, frameNumber);
    if (!mCopyExecutor->CallAsync([this, copy = std::move(copy)] { CopyNV12(*copy); }) &&
        !IsExecutorStopping())
        WENDRIX_TRACE(4, kCategory, "DecoderCUDA - Queue of CopySurface failed");
}

void DecoderCUDA::CopyNV12(PictureCopy& copy) const {
    const std::shared_ptr<Dravik::Device>& device = copy.request->device;
    const VideoFrameRef frame =
        copy.surface.GetDecoder() ? copy.delivery.AcquireOutputFrame() : VideoFrameRef();
    if (!frame)
        return;
    // Lives until the function returns, hence past the wait at the end: the surface may not be
    // unmapped while the kernel reads it.
    const MappedSurface mapped(mLibrary, copy.surface.GetDecoder(), copy.picture);
    if (!mapped.IsDecoded()) {
        WENDRIX_TRACE(4, kCategory, "DecoderCUDA - Picture " << copy.frameNumber << " is damaged");
        return;
    }
    std::shared_ptr<Dravik::Event> event;
    {
        // Covers only the enqueuing and the event behind it; the device is free for others during
        // the wait.
        const Dravik::ScopedExclusiveAccess access(device, "DecoderCUDA");
        if (const int32_t status = CopySurfaceToFrame(device, mapped, frame); status < 0) {
            WENDRIX_TRACE(4, kCategory,
                          "DecoderCUDA - Copying picture " << copy.frameNumber
                                                           << " failed: " << status);
            return;
        }
        event = device->GetCommandQueue().RecordEvent();
    }
    // Before the wait, so whoever gets the frame can already queue work behind the event.
    copy.delivery.DeliverDecodedFrame(event);
    event->Wait(); // until then the kernel reads the surface
}

} // namespace Wendrix
