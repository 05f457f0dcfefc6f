/*
 * Puts the host's decoder interface on top of DecodeSession and registers it with the factory.
 * BeginDecompression retires the former session, passes the limits, starts a new session and only
 * then publishes it in mSession. DecompressPixelsMultipleSamplesAsync takes its own reference to
 * that session and hands it the samples one by one. mMutex is not held while a session starts,
 * decodes or finishes, because a completion function may call back into the decoder and need it.
 */
#include "IntelVPL/Decoder/IntelVPLDecoder.h"

#include "Framework/DebugSwitches.h"
#include "Framework/Failure.h"
#include "IntelVPL/Decoder/DecodeSession.h"
#include "Wendrix/CodecFactory.h"

#include <quoncore/config.h>

#include <algorithm>
#include <atomic>
#include <optional>
#include <span>
#include <utility>

namespace Wendrix {

using namespace IntelVPL;
using Framework::Fail;
using quoncore::allocator::RecycledMemory;
using quonmediatypes::PixelFormat;
using quonmediatypes::SampleLayout;

namespace {

constexpr char kCategory[] = "IntelVPLDecoder";

// Decoders that are inside BeginDecompression, by size.
class StartUnderWay {
public:
    explicit StartUnderWay(bool isUHD) : mCount(CountOf(isUHD)) { ++mCount; }
    ~StartUnderWay() { --mCount; }
    StartUnderWay(const StartUnderWay&) = delete;
    StartUnderWay& operator=(const StartUnderWay&) = delete;

    // Asked before the new decoder counts itself. With 4 large ones under way, 4 > 4 is false and
    // a fifth may begin; the next is refused while all five last. For the smaller size, seven can
    // be under way.
    static bool AreTooMany(bool isUHD) { return CountOf(isUHD) > (isUHD ? 4 : 6); }

private:
    static std::atomic<int32_t>& CountOf(bool isUHD) {
        static std::atomic<int32_t> uhd, hd;
        return isUHD ? uhd : hd;
    }

    std::atomic<int32_t>& mCount;
};

// The limit holds only with the debug switch on; it is off by default.
bool MayBegin(bool isUHD) {
    return !IsDebugSwitchEnabled(quoncore::debug::DebugDatabase::Instance(),
                                 "IntelVPLDecoder.useInstanceLimit", false) ||
           !StartUnderWay::AreTooMany(isUHD);
}

// Large and smaller streams have separate limits on open decoders. The slot moves into the
// session, so it stays taken beyond the start, unlike the count in StartUnderWay.
std::optional<Hardware::HWDecoderSlot> TakeSlot(bool isUHD) {
    constexpr int kMostUHD = 8, kMostHD = 18;
    return Hardware::HWDecoderSlot::TryTake(CodecVendor::Intel, isUHD, isUHD ? kMostUHD : kMostHD);
}

// A null sample becomes an empty span. The span owns nothing, so the sample must outlive its use.
std::span<const std::byte> BytesOf(const std::shared_ptr<RecycledMemory>& sample) {
    if (!sample)
        return {};
    return {reinterpret_cast<const std::byte*>(sample->Data()), sample->Size()};
}

void RegisterIntelVPLDecoder() {
    for (const CodecType type : {CodecType::H264, CodecType::AVC, CodecType::M4V,
                                 CodecType::AVCIntra, CodecType::HEVC, CodecType::HEVCIntra})
        CodecFactory::RegisterDecompressor(
            type, [type] { return quoncore::allocator::MakeShared<IntelVPLDecoder>(type); },
            CodecVendor::Intel);
}

void IntelVPLDecoderShutdownHook() {
    IVFA::Terminate();
}

const quoncore::config::InitializerRegistrar
    gRegistrar("Wendrix::IntelVPLDecoder", 4, RegisterIntelVPLDecoder, IntelVPLDecoderShutdownHook);

} // namespace

IntelVPLDecoder::IntelVPLDecoder(CodecType type) : mCodecType(type) {}

IntelVPLDecoder::~IntelVPLDecoder() {
    // A decode call that still runs has its own reference, so the session object may outlive the
    // decoder, but it is ended here.
    if (mSession)
        mSession->End();
}

bool IntelVPLDecoder::IsHEVC() const {
    return mCodecType == CodecType::HEVC || mCodecType == CodecType::HEVCIntra;
}

bool IntelVPLDecoder::IsSupported(const PixelFormat& format) const {
    const SampleLayout layout = LayoutForPictures(format);
    // The 8-bit layouts go with every codec type, other known ones with HEVC only: P010 is refused
    // for H.264.
    const bool is8Bit = layout == SampleLayout::NV12 || layout == SampleLayout::YV12;
    return layout != SampleLayout::Unknown && (is8Bit || IsHEVC());
}

// Made by the first start, and kept whether it is any good or not.
std::shared_ptr<IntelD3D11Context> IntelVPLDecoder::GetDevice() {
    // Two starts at once thus share one device. The caller must not hold mMutex, which can't be
    // locked twice by one thread.
    const std::scoped_lock lock(mMutex);
    if (!mDevice)
        mDevice = std::make_shared<IntelD3D11Context>();
    return mDevice;
}

CodecErrorType
IntelVPLDecoder::BeginDecompression(int width, int height, PixelFormat format,
                                    const CodecParameters& parameters,
                                    const quoncore::proplist::PropList& decoderParameters) {
    std::unique_lock lock(mMutex);
    // Taken out under the lock, so that decode calls from now on find no session, but finished
    // after the unlock. If the start fails later, the decoder stays without a session.
    const std::shared_ptr<Session> former = std::exchange(mSession, nullptr);
    mWidth = width;
    mHeight = height;
    lock.unlock();
    if (former)
        former->Finish();

    if (width < 1 || height < 1)
        return Fail(kCategory, CodecErrorType::InvalidArgument, "a stream of ", width, " x ",
                    height);
    const bool isUHD = IsUHDResolution(width, height);
    if (!MayBegin(isUHD))
        return Fail(kCategory, CodecErrorType::LimitReached, "too many decoders begin at once");
    if (!IsSupported(format))
        return Fail(kCategory, CodecErrorType::Failed, "unsupported format ", format);
    auto slot = TakeSlot(isUHD);
    if (!slot)
        return Fail(kCategory, CodecErrorType::Failed, "the limit of open decoders is reached");
    // Counts this start until the function returns, whichever way it does.
    const StartUnderWay start(isUHD);
    const std::shared_ptr<IntelD3D11Context> device = GetDevice();
    if (!device->Valid())
        return Fail("VPLDecoderWithMCDemux", CodecErrorType::InvalidArgument,
                    "No Intel device D3D11 context created, hardware decode not available.");

    SessionSettings settings{
        .isHEVC = IsHEVC(), .width = width, .height = height, .format = format};
    decoderParameters.GetValue("UseSystemMemory", settings.useSystemMemory);
    auto session = std::make_shared<Session>(settings, device, std::move(*slot));
    const mfxStatus status = session->Start(std::as_bytes(std::span(parameters)));
    // Kept apart from other failures, so that the host can tell a lack of memory from a stream
    // that can't be decoded.
    if (status == MFX_ERR_MEMORY_ALLOC)
        return CodecErrorType::LimitReached;
    if (status != MFX_ERR_NONE) { // the session has told why
        WENDRIX_TRACE(
            6, kCategory,
            "InitializeSession Failed, due to video unsupported, sts = " << int32_t(status));
        return CodecErrorType::InvalidArgument;
    }
    lock.lock();
    // After the swap the local pointer holds what was published before, normally nothing. When two
    // threads begin together, the later one wins and finishes the other's session outside the
    // lock.
    std::swap(mSession, session);
    lock.unlock();
    if (session) // of another thread that began meanwhile
        session->Finish();
    return CodecErrorType::None;
}

CodecErrorType IntelVPLDecoder::GetSupportedOutputs(DecompressorOutputs& outputs) {
    const std::scoped_lock lock(mMutex);
    outputs.insert(outputs.end(), {{mWidth, mHeight, quonmediatypes::kPixelFormat_Yvi7},
                                   {mWidth, mHeight, quonmediatypes::kPixelFormat_nvi2}});
    return CodecErrorType::None;
}

CodecErrorType IntelVPLDecoder::GetSupportedPixelFormats(PixelFormats& formats) {
    formats.insert(formats.end(),
                   {quonmediatypes::kPixelFormat_Yvi7, quonmediatypes::kPixelFormat_nvi2});
    return CodecErrorType::None;
}

// A completion function may release the decoder while this runs: it works with what it has taken.
CodecErrorType IntelVPLDecoder::DecompressPixelsMultipleSamplesAsync(
    const Completion& completion, const CompressedSamples& samples, int, int, PixelFormat,
    const std::vector<KPixHand>& outputs, PerFrameSettings) {
    std::unique_lock lock(mMutex);
    const std::shared_ptr<Session> session = mSession;
    const bool maySkip = mCodecType == CodecType::H264 || mCodecType == CodecType::AVC;
    lock.unlock();
    if (!session)
        return Fail(kCategory, CodecErrorType::Failed, "nothing has begun");
    if (samples.empty() || outputs.size() != samples.size())
        return Fail(kCategory, CodecErrorType::Failed, samples.size(), " samples for ",
                    outputs.size(), " frames");
    // Without a completion function nobody would learn when a frame is filled, so that is allowed
    // only if all the outputs are null.
    if (!completion && std::ranges::any_of(outputs, [](KPixHand pixels) { return pixels; }))
        return Fail(kCategory, CodecErrorType::Failed, "frames without a completion function");

    // Gathers the pictures of this call alone, so a failure needn't wait for those of other calls.
    const PictureGroup run;
    size_t skipped = 0;
    for (size_t i = 0; i < samples.size(); ++i) {
        const std::span<const std::byte> sample = BytesOf(samples[i]);
        // All three must hold: a plain H.264 type, a sample the session calls droppable, and no
        // frame wanted for it. A skipped sample gets no completion.
        if (maySkip && session->IsDroppable(sample) && !outputs[i]) {
            ++skipped;
            continue;
        }
        const CodecErrorType answer = session->Decode(sample, {completion, outputs[i]}, run);
        if (answer != CodecErrorType::None) {
            // Earlier samples may still be writing into their frames. If the third of five is
            // refused, the first two are waited for and the last two are not handed in.
            session->WaitFor(run); // the host may dispose of its frames then
            return answer;
        }
    }
    if (skipped > 0)
        WENDRIX_TRACE(6, kCategory,
                      "Skipped Decoding for " << skipped << " frames out of " << samples.size());
    return CodecErrorType::None;
}

} // namespace Wendrix
