#include "AMDMediaFoundation/AMFDecoder.h"

#include "AMDMediaFoundation/DecodingSession.h"
#include "AMDMediaFoundation/RunningCompletions.h"
#include "Framework/Failure.h"
#include "Wendrix/CodecFactory.h"

#include <AMF/ComponentNames.h>
#include <quoncore/config.h>

#include <algorithm>
#include <optional>
#include <utility>

namespace Wendrix {

using namespace AMDMediaFoundation;
using namespace amf;
using Framework::Fail;
using quoncore::allocator::RecycledMemory;
using quonmediatypes::PixelFormat;
using quonmediatypes::SampleLayout;

namespace {

bool IsHEVC(CodecType type) {
    return type == CodecType::HEVC || type == CodecType::HEVCIntra;
}

// How surfaces must be to be copied into frames of the format. Unknown for formats that the
// hardware doesn't have, and for 10 bits of other codecs than HEVC.
AMFSurfaceFormat SurfaceFormatFor(const PixelFormat& format, CodecType type) {
    switch (quonmediatypes::GetSampleLayout(format)) {
    case SampleLayout::NV12:
        return AMF_SURFACE_NV12;
    case SampleLayout::YV12:
        return AMF_SURFACE_YUV420P;
    case SampleLayout::P010:
        return IsHEVC(type) ? AMF_SURFACE_P010 : AMF_SURFACE_UNKNOWN;
    default:
        return AMF_SURFACE_UNKNOWN;
    }
}

std::u16string_view ComponentFor(CodecType type, AMFSurfaceFormat decoded) {
    if (IsHEVC(type))
        return decoded == AMF_SURFACE_P010 ? kHEVCMain10Decoder : kHEVCDecoder;
    return type == CodecType::M4V ? kMPEG4Decoder : kH264Decoder;
}

// A decoder among those that run at once. Small pictures don't count.
std::optional<Hardware::HWDecoderSlot> TakeSlot(int width, int height, bool isHEVC,
                                                bool isLimited) {
    constexpr int kLeastCountedSide = 1920;
    if (width < kLeastCountedSide && height < kLeastCountedSide)
        return Hardware::HWDecoderSlot();
    const bool isUHD = IsUHDResolution(width, height);
    const int uhdLimit = GetMaxNumberOfUHDInstanceToUse(CodecVendor::AMD);
    const int limit = isUHD ? uhdLimit : 3 * uhdLimit;
    const int amount = isHEVC && uhdLimit > 2 ? 2 : 1;
    if (!isLimited)
        return Hardware::HWDecoderSlot::Take(CodecVendor::AMD, isUHD, amount);
    auto slot = Hardware::HWDecoderSlot::TryTake(CodecVendor::AMD, isUHD, limit, amount);
    if (!slot)
        WENDRIX_TRACE(9, kDecoderTrace,
                      "Instance count has exceeded the maximum number, instance count: "
                          << GetHWDecoderCount(CodecVendor::AMD, isUHD)
                          << " maximum number:" << limit);
    return slot;
}

DecompressorOutput ToOutput(const AMFSize& size, const PixelFormat& format) {
    return {size.width, size.height, format};
}

CodecErrorType FailRequest(const std::shared_ptr<DecodingSession>& session) {
    return Fail(kDecoderTrace, CodecErrorType::InvalidArgument,
                session ? "no completion function" : "decompression hasn't begun");
}

void RegisterAMFDecoders() {
    for (const CodecType type : {CodecType::H264, CodecType::AVC, CodecType::M4V,
                                 CodecType::AVCIntra, CodecType::HEVC, CodecType::HEVCIntra})
        CodecFactory::RegisterDecompressor(
            type, [type] { return quoncore::allocator::MakeShared<AMFDecoder>(type); },
            CodecVendor::AMD);
}

const quoncore::config::InitializerRegistrar
    gRegistrar("Wendrix::AMFDecoder", 4, RegisterAMFDecoders, WaitForRunningCompletions);

} // namespace

AMFDecoder::~AMFDecoder() {
    do
        AMFDecoder::EndDecompression();
    while (CurrentSession()); // the last completion function has begun another one
}

bool AMFDecoder::Initialize() {
    return AcquireContext() != nullptr;
}

std::shared_ptr<AMFSharedContext> AMFDecoder::AcquireContext() {
    const std::scoped_lock lock(mMutex);
    if (!mContext || mContext->IsLost())
        mContext = AMFSharedContext::Acquire();
    return mContext;
}

CodecErrorType AMFDecoder::StartSession(const SessionSettings& settings,
                                        const CodecParameters& parameters,
                                        std::shared_ptr<Session>& session) {
    for (int attempt = 0; attempt < 2; ++attempt) {
        const std::shared_ptr<AMFSharedContext> context = AcquireContext();
        if (!context)
            return CodecErrorType::Failed;
        session = std::make_shared<Session>(context, settings);
        const CodecErrorType answer = session->Begin(parameters);
        if (answer != CodecErrorType::BackEndFailed)
            return answer;
    }
    return Fail(kDecoderTrace, CodecErrorType::Failed, "the card has left");
}

CodecErrorType
AMFDecoder::BeginDecompression(int width, int height, PixelFormat format,
                               const CodecParameters& parameters,
                               const quoncore::proplist::PropList& decoderParameters) {
    EndDecompression();
    const AMFSurfaceFormat output = SurfaceFormatFor(format, mCodecType);
    if (output == AMF_SURFACE_UNKNOWN)
        return Fail(kDecoderTrace, CodecErrorType::Failed, "unsupported format ", format);

    bool isLimited = true;
    decoderParameters.GetValue("HEVCRoyaltyCodecEnabled", isLimited);
    auto slot = TakeSlot(width, height, IsHEVC(mCodecType), isLimited);
    if (!slot)
        return CodecErrorType::Failed;

    int32_t decodeWidth = width, decodeHeight = height;
    decoderParameters.GetValue("DecodeWidth", decodeWidth);
    decoderParameters.GetValue("DecodeHeight", decodeHeight);
    if (width == 0 || height == 0 || decodeWidth == 0 || decodeHeight == 0)
        return Fail(kDecoderTrace, CodecErrorType::InvalidArgument, "no size: ", width, " x ",
                    height, ", to decode ", decodeWidth, " x ", decodeHeight);

    const AMFSurfaceFormat decoded =
        output == AMF_SURFACE_P010 ? AMF_SURFACE_P010 : AMF_SURFACE_NV12;
    const SessionSettings settings{.component = ComponentFor(mCodecType, decoded),
                                   .decoded = {decoded, {width, height}},
                                   .converted = {output, {decodeWidth / 2, decodeHeight / 2}},
                                   .outputFormat = format};
    std::shared_ptr<Session> session;
    if (const CodecErrorType answer = StartSession(settings, parameters, session);
        answer != CodecErrorType::None)
        return answer;
    session->Hold(std::move(*slot));

    std::unique_lock lock(mMutex);
    while (mSession) { // a completion function has begun another one meanwhile
        lock.unlock();
        EndDecompression();
        lock.lock();
    }
    const PixelFormat decoderFormat = decoded == AMF_SURFACE_P010
                                          ? quonmediatypes::kPixelFormat_P010
                                          : quonmediatypes::kPixelFormat_nv12;
    mDecoderOutput = ToOutput(settings.decoded.size, decoderFormat);
    mConverterOutput = ToOutput(settings.converted.size, format);
    mSession = std::move(session);
    mFilter = {};
    mFilter.ReadSets(parameters.data(), parameters.size());
    return CodecErrorType::None;
}

std::shared_ptr<AMFDecoder::Session> AMFDecoder::CurrentSession() {
    const std::scoped_lock lock(mMutex);
    return mSession;
}

CodecErrorType AMFDecoder::PrepareSize(Session& session, int width, int height) {
    const std::scoped_lock lock(mMutex);
    for (const DecompressorOutput& output : {mDecoderOutput, mConverterOutput})
        if (output.width == width && output.height == height)
            return CodecErrorType::None;
    const CodecErrorType answer = session.PrepareSize({width, height});
    if (answer == CodecErrorType::None)
        mConverterOutput = {width, height, mConverterOutput.format};
    return answer;
}

CodecErrorType AMFDecoder::GetSupportedOutputs(DecompressorOutputs& outputs) {
    const std::scoped_lock lock(mMutex);
    outputs.insert(outputs.end(), {mDecoderOutput, mConverterOutput});
    return CodecErrorType::None;
}

CodecErrorType AMFDecoder::GetSupportedPixelFormats(PixelFormats& formats) {
    const std::scoped_lock lock(mMutex);
    formats.insert(formats.end(), {mDecoderOutput.format, mConverterOutput.format});
    return CodecErrorType::None;
}

CodecErrorType AMFDecoder::DecompressPixels(const void*, size_t, int, int, PixelFormat, KPixHand&,
                                            PerFrameSettings) {
    return Fail(kDecoderTrace, CodecErrorType::Failed, "pictures come through completions alone");
}

CodecErrorType AMFDecoder::DecompressPixelsAsync(const Completion& completion, const void* data,
                                                 size_t size, int width, int height,
                                                 PixelFormat format, KPixHand& output,
                                                 PerFrameSettings) {
    const std::shared_ptr<Session> session = CurrentSession();
    if (!session || !completion)
        return FailRequest(session);
    if (!data || size == 0) {
        session->Drain();
        return output ? Fail(kDecoderTrace, CodecErrorType::InvalidArgument,
                             "an empty sample has no picture for a frame")
                      : CodecErrorType::None;
    }
    return session->Submit({static_cast<const std::byte*>(data), size},
                           {completion, output, width, height, format});
}

// Nobody wants the picture, and no other one needs it.
bool AMFDecoder::SkipsSample(const RecycledMemory* sample, KPixHand output) {
    if (!sample || (mCodecType != CodecType::H264 && mCodecType != CodecType::AVC))
        return false;
    const std::scoped_lock lock(mMutex);
    return mFilter.IsDroppable(sample->Data(), sample->Size()) && !output;
}

CodecErrorType AMFDecoder::DecompressPixelsMultipleSamplesAsync(
    const Completion& completion, const CompressedSamples& samples, int width, int height,
    PixelFormat format, const std::vector<KPixHand>& outputs, PerFrameSettings settings) {
    const std::shared_ptr<Session> session = CurrentSession();
    if (!session || !completion)
        return FailRequest(session);
    if (outputs.size() < samples.size())
        return Fail(kDecoderTrace, CodecErrorType::Failed, samples.size(), " samples, but ",
                    outputs.size(), " frames");
    CodecErrorType answer = PrepareSize(*session, width, height);

    size_t skipped = 0;
    for (size_t i = 0; i < samples.size() && answer == CodecErrorType::None; ++i) {
        const RecycledMemory* const sample = samples[i].get();
        KPixHand output = outputs[i];
        if (SkipsSample(sample, output)) {
            ++skipped;
            continue;
        }
        answer = DecompressPixelsAsync(completion, sample ? sample->Data() : nullptr,
                                       sample ? sample->Size() : 0, width, height, format, output,
                                       settings);
    }
    if (skipped > 0)
        WENDRIX_TRACE(6, kDecoderTrace,
                      "Skipped Decoding for " << skipped << " frames out of " << outputs.size());
    return answer;
}

// Afterwards the host may free its frames, and what its completion functions use: also when another
// thread, or such a function, has ended the session and isn't through yet.
void AMFDecoder::EndDecompression() {
    std::unique_lock lock(mMutex);
    const std::shared_ptr<Session> session = std::exchange(mSession, nullptr);
    std::erase_if(mEndedSessions, [](const auto& ended) { return ended.expired(); });
    if (session)
        mEndedSessions.push_back(session);
    std::vector<std::shared_ptr<Session>> ended;
    for (const std::weak_ptr<Session>& each : mEndedSessions)
        if (auto stillThere = each.lock())
            ended.push_back(std::move(stillThere));
    lock.unlock();

    if (session)
        session->End();
    const auto own = std::ranges::find_if(ended, &Session::IsPollThread);
    if (own != ended.end())
        (*own)->DropRequests(); // sessions that waited here would wait for each other
    else
        for (const std::shared_ptr<Session>& each : ended)
            each->WaitUntilEnded();
}

} // namespace Wendrix
