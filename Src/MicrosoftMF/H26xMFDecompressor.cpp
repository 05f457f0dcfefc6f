/*
 * Decodes H.264 and HEVC for the host with a decoder of Media Foundation. BeginDecompression
 * builds a Session; samples then go through DecodeSample, DecodeFrame and PostPopulation on the
 * caller's thread, while copying into the frame and calling the completion function follow on two
 * queues. mMutex guards the session and the queues. mInterruptions is raised without it and stops
 * a running call at its next sample. Ending a session waits for both queues, so that the host can
 * dispose of its frames afterwards.
 */
#include "MicrosoftMF/H26xMFDecompressor.h"

#include "Framework/Failure.h"
#include "Hardware/HWDecoderSlot.h"
#include "MicrosoftMF/DecoderMFT.h"
#include "MicrosoftMF/DecodingTimes.h"
#include "MicrosoftMF/FramePopulation.h"
#include "MicrosoftMF/MediaFoundationUse.h"
#include "Wendrix/CodecFactory.h"

#include <quoncore/config.h>
#include <quoncore/immutablestring.h>
#include <quoncore/neverdestroyed.h>
#include <quoncore/tracerecorder.h>

#include <optional>
#include <utility>

namespace Wendrix {

using namespace MFT;
using enum CodecErrorType;
using Framework::Fail;
using quoncore::allocator::RecycledMemory;
using quoncore::debug::CodeProfiler;
using quoncore::debug::tracerecorder::BlockSink;
using quoncore::debug::tracerecorder::RegisterBlockProvider;
using quoncore::debug::tracerecorder::ScopedBlock;
using quonmediatypes::PixelFormat;
using quonmediatypes::SampleDepth;
using quonmediatypes::SampleLayout;

namespace {

constexpr char kCategory[] = "H26xMFDecompressor";
constexpr int kMostUHDSessions = 8;
constexpr int kMostHDSessions = 18;

quoncore::NeverDestroyed<const quoncore::utility::ImmutableString> gRunBlock("MF Sample Decode: ");
quoncore::NeverDestroyed<const quoncore::utility::ImmutableString> gFrameBlock("MF Frame Decode: ");
quoncore::NeverDestroyed<const quoncore::utility::ImmutableString>
    gPopulationBlock("MF Populate KPix: ");
BlockSink* const gRunSink = RegisterBlockProvider("import.H26xDecoder.Sample-decode", {}, 560);
BlockSink* const gFrameSink = RegisterBlockProvider("import.H26xDecoder.Frame-decode", {}, 240);
BlockSink* const gPopulationSink =
    RegisterBlockProvider("import.H26xDecoder.Populate-KPix", {}, 560);

// What the importer tells.
struct DecodeSettings {
    int32_t width = 0;
    int32_t height = 0;
    int32_t profile = 0;
    int32_t level = 0;

    // What GetValue doesn't set stays 0, and a size of 0 is refused by IsFormatSupported.
    explicit DecodeSettings(const quoncore::proplist::PropList& properties) {
        properties.GetValue("DecodeWidth", width);
        properties.GetValue("DecodeHeight", height);
        properties.GetValue("Profile", profile);
        properties.GetValue("Level", level);
    }
};

// GUID_NULL means unsupported here. It must not get as far as the converter, for which it stands
// for the decoder's own subtype.
GUID SubtypeFor(const PixelFormat& format) {
    switch (GetSampleLayout(format)) {
    case SampleLayout::NV12:
        return MFVideoFormat_NV12;
    case SampleLayout::P010:
        return MFVideoFormat_P010;
    default:
        return GUID_NULL;
    }
}

// Judges DecodeWidth and DecodeHeight, not the size given to BeginDecompression: 4096 x 2160
// passes, 4097 x 2160 doesn't. P010 passes for HEVC but not for H.264.
bool IsFormatSupported(CodecType type, const DecodeSettings& settings, const PixelFormat& format) {
    constexpr int kMostWidth = 4096, kMostHeight = 2160;
    if (settings.width < 1 || settings.width > kMostWidth || settings.height < 1 ||
        settings.height > kMostHeight) {
        WENDRIX_TRACE(5, kCategory,
                      "Invalid width or height: " << settings.width << "x" << settings.height);
        return false;
    }
    const auto chroma = uint32_t(format.Chroma()), depth = uint32_t(format.Depth());
    if (SubtypeFor(format) == GUID_NULL) {
        WENDRIX_TRACE(5, kCategory,
                      "Unsupported format, chroma:" << chroma << " bit depth:" << depth);
        return false;
    }
    if (type == CodecType::H264 && format.Depth() != SampleDepth::Bits8) {
        WENDRIX_TRACE(5, kCategory, "Unsupported bit depth for H264 codec: " << depth);
        return false;
    }
    return true;
}

// The order is fixed: Initialize reads the parameters, and the converter needs the output type of
// the started decoder. The first failure skips the steps behind it.
bool InitializeDecoder(DecoderMFT& decoder, const TransformParameters& parameters) {
    decoder.SetParameters(parameters);
    const char* failure =
        !decoder.Initialize()       ? "Error: Initialization of MFT decoder failed."
        : !decoder.StartStreaming() ? "Error : Send start message failed."
        : !decoder.InitializeConverter(parameters.outputWidth, parameters.outputHeight,
                                       parameters.outputSubtype)
            ? "Error : Initialization of MFT converter failed."
            : nullptr;
    if (failure)
        WENDRIX_TRACE(5, kCategory, failure);
    return !failure;
}

std::optional<Hardware::HWDecoderSlot> TakeSlot(bool isUHD) {
    const int limit = isUHD ? kMostUHDSessions : kMostHDSessions;
    auto slot = Hardware::HWDecoderSlot::TryTake(CodecVendor::MediaFoundation, isUHD, limit);
    if (!slot)
        WENDRIX_TRACE(5, kCategory,
                      "Instance count limit exceeded. UHD: "
                          << isUHD << ", Current count: "
                          << GetHWDecoderCount(CodecVendor::MediaFoundation, isUHD)
                          << ", Max limit: " << limit);
    return slot;
}

void RegisterMFDecoderForH26x() {
    // The type is captured by value, as the function outlives the loop. The decoder has to be a
    // shared one, because a run holds on to it through SharedAs.
    for (const CodecType type : {CodecType::H264, CodecType::HEVC})
        CodecFactory::RegisterDecompressor(
            type, [type] { return quoncore::allocator::MakeShared<H26xMFDecompressor>(type); },
            CodecVendor::MediaFoundation);
}

const quoncore::config::InitializerRegistrar gRegistrar("Wendrix::MFDecoderForH26x", 4,
                                                        RegisterMFDecoderForH26x);

} // namespace

// What a queued copy needs even after the decompressor has let go of it. It is shared, so that its
// last user destroys it.
struct H26xMFDecompressor::Session {
    Session(Hardware::HWDecoderSlot itsSlot, const GUID& frames)
        : slot(std::move(itsSlot)), subtype(frames) {}

    // Declared first and so destroyed last: the slot outlives the decoder that it stands for.
    const Hardware::HWDecoderSlot slot;
    const GUID subtype; // of the host's frames
    DecoderMFT decoder;
    FramePopulation population;
    std::atomic<bool> isAbandoned = false; // by a host that didn't end it
};

// Where a sample's picture goes, and who hears of it.
struct H26xMFDecompressor::Request {
    const Completion& completion;
    KPixHand target;
    uint32_t width;
    uint32_t height;
    uint32_t run; // the interruptions when it began
};

H26xMFDecompressor::H26xMFDecompressor(CodecType type) : mCodecType(type) {}

H26xMFDecompressor::~H26xMFDecompressor() {
    if (!mSession)
        return;
    // Without an EndDecompression, copies that still wait do nothing when their turn comes, and
    // one that runs is waited for. A report that finds the session gone stays silent.
    mSession->isAbandoned = true;
    mSession->decoder.InvalidateSession();
    mQueues.copies->Flush();
}

H26xMFDecompressor::Queues H26xMFDecompressor::Queues::Create() {
    using namespace quoncore::threads;
    // Two queues: pictures are copied one after the other, as FramePopulation demands, and a slow
    // completion function doesn't hold up the next copy.
    const AsyncExecutorPtr threads = CreateIOBoundExecutor();
    return {CreateSubExecutor(threads, 1), CreateSubExecutor(threads, 1)};
}

void H26xMFDecompressor::Queues::Flush() const {
    if (!copies)
        return;
    // Copies come first, because they post the reports: the other way round, the report of a copy
    // that still runs would be missed.
    copies->Flush();
    reports->Flush();
}

// --- Sessions ----------------------------------------------------------------------------------

CodecErrorType
H26xMFDecompressor::BeginDecompression(int width, int height, PixelFormat format,
                                       const CodecParameters&,
                                       const quoncore::proplist::PropList& decoderParameters) {
    // Lets go of the former session and its slot before a new one is taken, and leaves no session
    // if a step below fails.
    ReplaceSession(nullptr);
    if (width < 1 || height < 1)
        return Fail(kCategory, InvalidArgument, "Error: BeginDecompression mWidth: ", width,
                    " mHeight: ", height);
    if (FAILED(StartupMediaFoundation()))
        return Fail(kCategory, Failed, "Media Foundation doesn't start");
    const DecodeSettings settings(decoderParameters);
    if (!IsFormatSupported(mCodecType, settings, format)) {
        WENDRIX_TRACE(7, kCategory, "Unsupported codec type for MFT.");
        return InvalidArgument;
    }
    // The size given to this call decides which limit counts, not DecodeWidth and DecodeHeight.
    auto slot = TakeSlot(IsUHDResolution(width, height));
    if (!slot)
        return Failed;

    const TransformParameters parameters{
        .inputSubtype = mCodecType == CodecType::H264 ? MFVideoFormat_H264 : MFVideoFormat_HEVC,
        .outputSubtype = SubtypeFor(format),
        .width = uint32_t(width),
        .height = uint32_t(height),
        .outputWidth = uint32_t(settings.width),
        .outputHeight = uint32_t(settings.height),
        .profile = uint32_t(settings.profile),
        .level = uint32_t(settings.level),
        .isFullRange = !format.IsVideoRange()};
    // Others can't see the session until it works. If initialization fails, it goes at the return,
    // and its slot with it.
    auto session = std::make_shared<Session>(std::move(*slot), parameters.outputSubtype);
    if (!InitializeDecoder(session->decoder, parameters)) {
        WENDRIX_TRACE(6, kCategory,
                      "Error: MFT initialization failed, decrementing instance counter.");
        return Failed;
    }
    ReplaceSession(std::move(session));
    WENDRIX_TRACE(10, kCategory, "Begin Decompression for MFT succeeded.");
    return None;
}

// Afterwards the host may dispose of the frames of the former session, and of what its completion
// functions use: all of them have been called. The queues stay, so that this also holds when
// another thread, or such a function, has taken the session away and isn't through yet.
void H26xMFDecompressor::ReplaceSession(std::shared_ptr<Session> next) {
    // Raised before the lock is taken: a run that holds the lock sees it ahead of its next sample
    // and gives up.
    ++mInterruptions;
    std::unique_lock lock(mMutex);
    // Held until the queues are flushed. Reports know the session by a weak pointer and would stay
    // silent if the last reference went earlier.
    const std::shared_ptr<Session> former = std::exchange(mSession, std::move(next));
    if (former)
        former->decoder.InvalidateSession();
    const Queues queues = mQueues;
    // Those of a host session end with it.
    if (mSession && (!mQueues.copies || mQueues.copies->IsStopping()))
        mQueues = Queues::Create();
    // A completion function may call this decoder and need the mutex, so waiting for it with the
    // lock held could block both for good.
    lock.unlock();
    queues.Flush();
}

void H26xMFDecompressor::EndDecompression() {
    WENDRIX_TRACE(7, kCategory, "MFT Decoder EndDecompression called.");
    ReplaceSession(nullptr);
}

// Stops a running call at its next sample and makes the decoder forget its pictures. Copies that
// are already queued are still carried out and reported. Without a session the answer is false.
bool H26xMFDecompressor::RequestCancel() {
    ++mInterruptions;
    const std::scoped_lock lock(mMutex);
    return mSession && mSession->decoder.Flush();
}

// --- Samples in --------------------------------------------------------------------------------

CodecErrorType H26xMFDecompressor::DecompressPixelsMultipleSamplesAsync(
    const Completion& completion, const CompressedSamples& samples, int width, int height,
    PixelFormat, const std::vector<KPixHand>& outputs, PerFrameSettings) {
    if (samples.empty() || outputs.size() != samples.size())
        return Fail(kCategory, Failed, samples.size(), " samples for ", outputs.size(), " frames");
    if (width < 1 || height < 1 || !completion)
        return Fail(kCategory, InvalidArgument, "pictures of ", width, " x ", height,
                    completion ? "" : " without a completion function");
    static quoncore::debug::ProfileDataLog& log = MakeTimeLog("Total time to decompress sample");
    const CodeProfiler profiler(log);
    const ScopedBlock block(gRunSink, *gRunBlock, int(TraceIdentifier()));

    // A completion function may drop the decoder while this runs.
    const auto self = SharedAs<H26xMFDecompressor>();
    // Read once for the whole call. If a cancel comes while the second of three samples holds the
    // lock, that sample is still finished, and the third is answered with Cancelled.
    const uint32_t run = mInterruptions;
    for (size_t i = 0; i < samples.size(); ++i) {
        const CodecErrorType answer = DecodeSample(
            samples[i], {completion, outputs[i], uint32_t(width), uint32_t(height), run});
        if (answer == None)
            continue;
        // At the first sample nothing of this call is queued yet. As in ReplaceSession, the queues
        // are copied under the lock and flushed without it.
        if (i > 0) { // the host may dispose of its frames now
            std::unique_lock lock(mMutex);
            const Queues queues = mQueues;
            lock.unlock();
            queues.Flush();
        }
        return answer;
    }
    return None;
}

CodecErrorType H26xMFDecompressor::DecodeSample(const std::shared_ptr<RecycledMemory>& sample,
                                                const Request& request) {
    constexpr char kInterrupted[] = "another call has interrupted the run";
    // Asked before the lock to save the wait, and again behind it, because the interruption may
    // have come meanwhile and mSession may be another one by now.
    if (request.run != mInterruptions)
        return Fail(kCategory, Cancelled, kInterrupted);
    const std::scoped_lock lock(mMutex);
    if (request.run != mInterruptions)
        return Fail(kCategory, Cancelled, kInterrupted);
    if (!mSession)
        return Fail(kCategory, Failed,
                    "Error : Decompressor not initialized before decode request.");
    DecoderMFT& decoder = mSession->decoder;
    // Just a new size costs a configuration. After a failed one the size is 0 x 0, which differs
    // from any request, so it is tried again.
    if ((decoder.ConverterOutputWidth() != request.width ||
         decoder.ConverterOutputHeight() != request.height) &&
        !decoder.ConfigureConverter(request.width, request.height, mSession->subtype))
        return Fail(kCategory, Failed, "Failed to reconfigure video converter");
    if (!decoder.ProcessInput(sample))
        return Fail(kCategory, LimitReached, "Error : Decoder failed to accept input");
    switch (DecodeFrame(request)) {
    case None:
        WENDRIX_TRACE(10, kCategory, "Frame Decoded Successfully.");
        return None;
    // There was no picture for a sample that has a frame. The host is told Cancelled;
    // FallBackToSoftware goes no further than here.
    case FallBackToSoftware:
        return Fail(kCategory, Cancelled, "Error : Multiple input requested in low latency mode.");
    default:
        return Fail(kCategory, Cancelled, "Error : Failure while Decoding Frame.");
    }
}

// Uses mSession and the queues, so the caller has to hold mMutex, as DecodeSample does.
CodecErrorType H26xMFDecompressor::DecodeFrame(const Request& request) {
    static quoncore::debug::ProfileDataLog& log =
        MakeTimeLog("Time taken to decode a single frame");
    const CodeProfiler profiler(log);
    const ScopedBlock block(gFrameSink, *gFrameBlock, int(TraceIdentifier()));

    COM::Ref<IMFSample> picture;
    TransformStatus status = mSession->decoder.ProcessOutput(picture);
    // Asks up to five times: once, and again after each of four stream changes. If the fifth call
    // reports a change too, that ends as a failure below.
    for (int changes = 1; status == kTransformStreamChanged && changes <= kMostStreamChanges;
         ++changes) {
        WENDRIX_TRACE(7, kCategory, "Stream change.");
        status = mSession->decoder.ProcessOutput(picture);
    }
    // A copy that can't be posted leaves the status at kTransformOk and so falls through to the
    // failure below.
    if (status == kTransformOk && PostPopulation(request, std::move(picture)))
        return None;
    if (status != kTransformNeedMoreInput) {
        WENDRIX_TRACE(6, kCategory, "Error : Decoder in Failure state.");
        return Failed;
    }
    WENDRIX_TRACE(7, kCategory, "Need more Input.");
    // With low latency a picture is due right behind its sample, so a frame that gets none is an
    // error. Without a frame this is a success, and no completion function is called.
    if (request.target) {
        WENDRIX_TRACE(6, kCategory, "Error: kpix not-null returning error");
        return FallBackToSoftware;
    }
    WENDRIX_TRACE(10, kCategory, "kpix null - skipped");
    return None;
}

// --- Pictures out ------------------------------------------------------------------------------

struct H26xMFDecompressor::Population {
    KPixHand target;
    COM::Ref<IMFSample> picture;
    // Taken when the copy is posted, as the decompressor may be gone when it runs.
    int traceTag;
};

CodecErrorType H26xMFDecompressor::PopulateKPix(Session& session, const Population& population) {
    const ScopedBlock block(gPopulationSink, *gPopulationBlock, population.traceTag);
    static quoncore::debug::ProfileDataLog& log = MakeTimeLog("Total time to fill kpix");
    const CodeProfiler profiler(log);
    if (!population.target)
        return None;
    CodecErrorType answer = None;
    bool isThrough = false; // whatever stops the copy, the host waits for its frame
    quoncore::config::ExecuteTopLevelFunction(
        [&] { answer = session.population.Populate(population.picture.Get(), population.target); },
        &isThrough);
    // After an exception the answer may still be None, which must not pass for a success.
    return isThrough ? answer : Fail(kCategory, BackEndFailed, "an exception has stopped a copy");
}

// The host may end the session, or drop the decoder, as soon as it hears of its frame: a report
// holds nothing of them.
bool H26xMFDecompressor::PostPopulation(const Request& request, COM::Ref<IMFSample> picture) {
    // Owns what it needs: the session, the picture and a copy of the completion function, which
    // the request merely refers to. It doesn't hold the decompressor, which may go meanwhile.
    auto copy = [session = mSession, reports = mQueues.reports, completion = request.completion,
                 population = Population{request.target, std::move(picture),
                                         int(TraceIdentifier())}]() mutable {
        if (session->isAbandoned)
            return;
        const CodecErrorType answer = PopulateKPix(*session, population);
        population.picture = {}; // the decoder may need it before the host hears of its frame
        // The weak pointer keeps a waiting report from holding on to the decoder and its slot.
        const auto report = [session = std::weak_ptr(session), completion = std::move(completion),
                             target = population.target, answer] {
            if (!session.expired())
                completion(answer, target);
        };
        // If the queue takes no more, the host is told from the thread of the copy, so that it
        // doesn't wait for its frame in vain.
        if (!CallAsyncImpl(reports, report, 0)) // the host's session ends
            report();
    };
    return CallAsyncImpl(mQueues.copies, std::move(copy), 0);
}

} // namespace Wendrix
