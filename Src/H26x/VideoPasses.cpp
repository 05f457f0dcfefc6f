// Where the software encoder's stream goes in each pass.
#include "H26x/Answers.h"
#include "H26x/AudioPipe.h"
#include "H26x/Bufstreams.h"
#include "H26x/InlineMux.h"

#include <quoncore/filesupport.h>
#include <Vintrel/MainConceptEncoderHelper.h>

namespace Wendrix {

using namespace H26x;

namespace {

constexpr uint32_t kFileBuffer = 0x10000, kLargestUnit = 0x20100;
constexpr uint32_t kPipeSize = 0x4000000, kPipeChunk = 0x800000;

BufstreamPtr OpenSinkPipe(const H26xCodec::OutputSink& sink) {
    bufstream_pipe* const pipe = MainConceptSDK::NewPipe(kPipeSize, kPipeChunk);
    if (pipe)
        pipe->SetSink([sink](bufstream& reader, uint32_t id, const void* record, uint32_t size) {
            return sink.function(sink.context, reader, id, record, size);
        });
    return BufstreamPtr(pipe);
}

} // namespace

int32_t H26xCodec::StartVideoPass(int32_t pass) {
    if (mResult || !mEncodeVideo)
        return Fail(kExport_Failed, mResult ? "the export has ended" : "an export without video");
    const auto alive = weak_from_this().lock();
    return AnswerExceptions([&] { return BeginPass(pass); });
}

int32_t H26xCodec::BeginPass(int32_t pass) {
    mVideoEncodeMilliseconds = mAudioEncodeMilliseconds = mMuxMilliseconds = 0;
    if (mMuxesMeanwhile && !mInlineMux && !StartInlineMux())
        return Fail(kExport_Failed, "the multiplexer doesn't start");
    if (mHWCodecHelper) // its stream is on its way since Init
        return kExport_Success;
    if (!HasSoftwareVideoEncoder())
        return Fail(kExport_Failed, "no encoder");
    if (pass < 0 || pass >= mVideoPasses || (pass > 0 && mPassFrames[0] == 0))
        return Fail(kExport_Failed, "pass ", pass, " of ", mVideoPasses, " can't come now");
    if (mInlineMux && mPassStarted)
        return Fail(kExport_Failed, "the file has pictures of this pass already");
    const bool startsAgain = pass <= mPass; // and drops what the encoder holds back
    if (!EndVideoPass(startsAgain))
        return kExport_EncodeError;

    const bool isLast = pass == mVideoPasses - 1;
    if (!isLast && !OpenStatistics())
        return Fail(kExport_Failed, "no file for the notes of the first pass");
    bufstream* output = OpenPassOutput(isLast);
    if (!output)
        return Fail(kExport_Failed, "no output for pass ", pass);
    if (isLast && mBurnType != BurnType::None && mWriteSeparateFiles)
        output = mSessionHelper->StartVideoPassForSession(
            mVideoSafeSave->GetTempFile().FullPath().u16string(), output,
            mMuxType != MuxType::None);
    const int32_t result = InitializeVideoEncoder(pass, output);
    mPassStarted = result == kExport_Success;
    mPass = pass;
    mPassFrames[size_t(pass)] = 0;
    return mPassStarted ? result
                        : Fail(ExportResult(result), "the encoder begins no pass: ", result);
}

bool H26xCodec::OpenStatistics() {
    if (!mVideoSafeSave) // the export writes no files
        mVideoSafeSave = std::make_shared<quoncore::filesupport::SafeSave>(
            quoncore::filesupport::Dir::TempDir().FullPath() / "FirstPass.m4v");
    // The second pass writes its stream under the name itself.
    const std::u16string path =
        mVideoSafeSave->GetTempFile().FullPath().u16string() + u".statistics";
    mMultipassBufstream.reset(MainConceptSDK::OpenStatistics(path));
    return mMultipassBufstream != nullptr;
}

// The first of two passes leaves only its notes.
bufstream* H26xCodec::OpenPassOutput(bool isLast) {
    if (mInlineMux)
        return &mInlineMux->VideoPipe();
    if (!isLast)
        mVideoBufstream.reset(MainConceptSDK::NewMemorySink(kLargestUnit));
    else if (mWriteSeparateFiles)
        mVideoBufstream.reset(MainConceptSDK::OpenFileWriter(
            mVideoSafeSave->GetTempFile().FullPath().u16string(), kFileBuffer));
    else if (!mWriteToFile && mOutputSink.function && mOutputSink.context)
        mVideoBufstream = OpenSinkPipe(mOutputSink);
    return mVideoBufstream.get();
}

bool H26xCodec::StartInlineMux() {
    mp4mux_stream_settings video;
    mc_video_format format;
    GetVideoStreamSettings(video, format);
    const auto adjust = [this](mp4mux_settings& settings) {
        if (mMuxSettingsCallback)
            mMuxSettingsCallback(settings);
        if (mInlineMuxSettingsCallback)
            mInlineMuxSettingsCallback(settings);
    };
    if (mAudioPipe)
        mInlineMux = InlineMux::Start(*this, adjust, video, *mAudioPipe);
    return mInlineMux != nullptr;
}

// False when bytes of the stream are missing; nobody misses those of an aborted one.
bool H26xCodec::EndVideoPass(bool abort) {
    if (!std::exchange(mPassStarted, false))
        return true;
    const bool isWhole = EndSwVideoEncode(abort);
    mSessionHelper->EndVideoPassForSession(abort);
    if (abort)
        mVideoBufstream.reset();
    else if (!Close(mVideoBufstream) || !isWhole)
        FailSession(mEncodeError, "bytes of the video are missing");
    return !mEncodeError;
}

bool H26xCodec::EndStatistics() {
    if (mMultipassBufstream)
        mMultipassBufstream->auxinfo(kAuxFlush, nullptr, 0);
    return Close(mMultipassBufstream);
}

} // namespace Wendrix
