// The end of an export: from encoded streams to the file that the host wanted.
#include "H26x/Answers.h"
#include "H26x/AudioPipe.h"
#include "H26x/Bufstreams.h"
#include "H26x/CompletedStream.h"
#include "H26x/FileMux.h"
#include "H26x/InlineMux.h"
#include "H26x/Stopwatch.h"

#include "Framework/Trace.h"

#include <Brolly/Brolly.h>
#include <Hessar/AudioEncoder.h>
#include <Kep/File.h>
#include <Nolvend/Nolvend.h>
#include <quoncore/config.h>
#include <quoncore/filesupport.h>
#include <quoncore/string.h>
#include <Vintrel/MainConceptEncoderHelper.h>

#include <filesystem>
#include <limits>

namespace Wendrix {

using namespace H26x;

namespace {

// The host goes on after it, as after 0.
constexpr int32_t kHostKeepsFile = 2;

std::u16string PathOf(quoncore::filesupport::SafeSave& file) {
    return file.GetTempFile().FullPath().u16string();
}

bool HasBytes(quoncore::filesupport::SafeSave* file) {
    return file && std::filesystem::file_size(file->GetTempFile().FullPath()) > 0;
}

} // namespace

int32_t H26xCodec::Finish(int32_t error) {
    if (mIsPushing) { // the host's sink ends the export that calls it
        FailSession(mEncodeError, "the output's sink ends its own export");
        return kExport_EncodeError;
    }
    const auto alive = weak_from_this().lock(); // callbacks may drop the session
    if (!mResult) {
        mResult = error; // for callbacks that finish it again
        const int32_t result = AnswerExceptions([&] { return FinishExport(error); });
        ReleaseAll();
        mResult = result;
    }
    return *mResult;
}

int32_t H26xCodec::FinishExport(int32_t error) {
    const bool usedHardware = mHWCodecHelper != nullptr;
    // The software encoder holds many frames back. Nobody waits for those of a film that is lost.
    const bool isLost = mEncodeError || (error != kExport_Success && error != kHostKeepsFile);
    EndHWEncoder();
    if (!EndVideoPass(isLost) || (!isLost && !EndStatistics()))
        FailSession(mEncodeError, "the notes of the first pass aren't whole");
    const int32_t audioResult = CleanUpAudioEncoder(false);
    if (error == kExport_Success)
        error = audioResult;
    if (error == kExport_Success && mEncodeError)
        error = kExport_EncodeError;

    if (mWriteToFile) {
        const Stopwatch time(mMuxMilliseconds);
        if (mMuxesMeanwhile)
            error = FinishInlineMux(error, usedHardware);
        else if (error == kExport_Success)
            error = WriteOutput(usedHardware);
    }
    WENDRIX_TRACE(1, "H26xCodec",
                  "Time taken for; video =" << mVideoEncodeMilliseconds
                                            << " audio=" << mAudioEncodeMilliseconds
                                            << " mux=" << mMuxMilliseconds);
    return error;
}

void H26xCodec::EndHWEncoder() {
    if (mHWCodecHelper) {
        WENDRIX_TRACE(1, "H26xCodec",
                      "Encoded using " << quoncore::string::UTF16ToUTF8(mHWCodecHelper->GetName())
                                       << " (H/W codec) for H.26x");
        if (!mHWCodecHelper->EndEncode())
            FailSession(mEncodeError, "the hardware encoder doesn't end well");
    }
    const std::scoped_lock lock(mCompletionMutex);
    if (mHWOutputFile && !mHWOutputFile->Close())
        FailSession(mEncodeError, "bytes of the hardware encoder's stream are missing");
    mHWOutputFile.reset();
}

int32_t H26xCodec::CleanUpAudioEncoder(bool abort) {
    if (!mAudioEncoder)
        return kExport_Success;
    std::u16string description;
    mAudioEncoder->GetDescription(description);
    AudioEncoder::Bytes rest;
    const int32_t result = mAudioEncoder->Finish(abort, rest);
    if (mEncodeError) // nobody takes the rest
        return kExport_EncodeError;
    return result == 0 ? WriteAudioToPipe(rest)
                       : Fail(ExportResult(result), "the audio encoder's end answered ", result);
}

int32_t H26xCodec::FinishInlineMux(int32_t error, bool usedHardware) {
    if (error != kExport_Success && error != kHostKeepsFile)
        return error;
    if (mEncodeError)
        return kExport_EncodeError;
    {
        const std::scoped_lock lock(mCompletionMutex);
        if (!mInlineMux || !mInlineMux->Finish())
            return Fail(kExport_MultiplexerFailed, "the file isn't whole");
    }
    if (NeedsSdtpTableRedaction(usedHardware))
        RedactSdtpTable(mOutputPath);
    TellFileIsDone();
    return error;
}

int32_t H26xCodec::WriteOutput(bool usedHardware) {
    if (mBurnType == BurnType::None && mMuxType != MuxType::None)
        return MuxToFile(usedHardware);
    if (usedHardware && mVideoSafeSave && !CompleteVideoFile())
        return Fail(kExport_MultiplexerFailed, "the stream's headers can't be written");
    if (mBurnType != BurnType::None)
        return DoMPEG2Mux(mVideoSafeSave, mAudioSafeSave);
    const int32_t result = CommitStreams();
    if (result == kExport_Success)
        TellFileIsDone();
    return result;
}

// The elementary streams become the export's files.
int32_t H26xCodec::CommitStreams() {
    const bool isWhole = (!mEncodeVideo || HasBytes(mVideoSafeSave.get())) &&
                         (!mEncodeAudio || HasBytes(mAudioSafeSave.get())) &&
                         (mEncodeVideo || mEncodeAudio);
    if (mWriteSeparateFiles && !isWhole)
        return Fail(kExport_MultiplexerFailed, "a stream was never written");
    if (mVideoSafeSave)
        mVideoSafeSave->Commit();
    if (mAudioSafeSave)
        mAudioSafeSave->Commit();
    return kExport_Success;
}

// The encoder's own file goes.
bool H26xCodec::CompleteVideoFile() {
    mp4mux_stream_settings video;
    mc_video_format format;
    GetVideoStreamSettings(video, format);
    if (!NeedsHeaders(video))
        return true;
    const SafeSavePtr encoded = mVideoSafeSave;
    MakeVideoFile();
    return CopyCompleted(video, PathOf(*encoded), PathOf(*mVideoSafeSave));
}

int32_t H26xCodec::MuxToFile(bool usedHardware) {
    if ((mEncodeVideo && !mVideoSafeSave) || (mEncodeAudio && !mAudioSafeSave))
        return Fail(kExport_MultiplexerFailed, "a stream was never written");
    const std::scoped_lock lock(GetSharedMP4MuxCriticalSection());
    FinishedStreams streams;
    if (mEncodeVideo)
        streams.video = PathOf(*mVideoSafeSave);
    streams.isFromHardware = usedHardware;
    if (mEncodeAudio)
        streams.audio = PathOf(*mAudioSafeSave);
    streams.soundStartTime = SoundStartTime(*this);
    mp4mux_stream_settings video;
    mc_video_format format;
    GetVideoStreamSettings(video, format);

    quoncore::filesupport::SafeSave output(mOutputPath);
    std::u16string path;
    const auto open = [&] { return path = PathOf(output), int32_t{kExport_Success}; };
    if (const int32_t result = AnswerExceptions(open, kExport_OutputNotOpened))
        return result;
    if (const int32_t result =
            MuxFinishedStreams(MuxSettings(*this, mMuxSettingsCallback), video, streams, path))
        return Fail(ExportResult(result), "the streams don't become a file: ", result);
    const bool exceedsLimit = mMuxType == MuxType::ThreeGPP && ExceedsFileLimit(path);
    output.Commit();
    if (NeedsSdtpTableRedaction(usedHardware))
        RedactSdtpTable(mOutputPath);
    if (exceedsLimit) {
        WarnOfFileSize();
        return kExport_Exceeds4GiB;
    }
    TellFileIsDone();
    return kExport_Success;
}

void H26xCodec::WarnOfFileSize() const {
    if (!mWarningCallback)
        return;
    constexpr int32_t kSeverity_Warning = 2;
    const auto& texts = quoncore::config::Localizer::Get();
    mWarningCallback(
        kSeverity_Warning,
        texts.GetString("$$$/Talvane/Exporters/Ruddex/3GPPMuxExceeds4GBTitle=File size warning"),
        texts.GetString("$$$/Talvane/Exporters/Ruddex/3GPPMuxExceeds4GBText=Your 3GPP encode is "
                        "greater than 4 GB.  Some applications may not be able to open these "
                        "files.  Please lower your bitrate so that final file is smaller than "
                        "4GB."));
}

void H26xCodec::TellFileIsDone() const {
    if (mFileDoneCallback)
        mFileDoneCallback(mOutputPath);
}

void H26xCodec::RedactSdtpTable(const std::u16string& path) {
    if (const int32_t result = QT::MakeFixer()->RedactSdtpTable(path); result < 0)
        WENDRIX_TRACE(5, "H26xCodec",
                      "Redact Sdtp Table failed ( " << result << " ) for "
                                                    << quoncore::string::UTF16ToUTF8(path));
}

int32_t H26xCodec::DoMPEG2Mux(SafeSavePtr video, SafeSavePtr audio) {
    if (mMuxType != MuxType::None && mEncodeVideo && mEncodeAudio) {
        if (!video || !audio)
            return Fail(kExport_MultiplexerFailed, "a stream was never written");
        mp4mux_stream_settings videoSettings;
        mc_video_format format;
        GetVideoStreamSettings(videoSettings, format);
        constexpr int32_t kPreset = 5, kPacketSize = 188;
        mp2muxer_set_struct settings{};
        mp2MuxDefaults(&settings, kPreset);
        settings.packetSize = kPacketSize;
        settings.soundStartTime = SoundStartTime(*this);
        settings.muxRate = int32_t(
            std::min<int64_t>(int64_t{mMPEG2MuxValue} * 1024, std::numeric_limits<int32_t>::max()));
        quoncore::filesupport::SafeSave output(mOutputPath);
        if (mSessionHelper->DoMPEG2Mux(PathOf(*video), videoSettings, PathOf(*audio), settings,
                                       PathOf(output), mEncodeAudio) != 0)
            return Fail(kExport_MultiplexerFailed, "the streams don't become a transport stream");
        output.Commit();
    } else if (const int32_t result = CommitStreams()) {
        return result;
    }
    return FinishSessionFile() ? int32_t{kExport_Success}
                               : Fail(kExport_Failed, "the session file isn't written");
}

bool H26xCodec::FinishSessionFile() {
    return !mEncodeVideo || mBurnType == BurnType::None ||
           mSessionHelper->FinishSessionFile(int32_t(mMuxType), mOutputPath, false);
}

// Whatever is still there after an error, and the temporary files.
void H26xCodec::ReleaseAll() {
    CleanUpVideoEncoder();
    mHWCodecHelper.reset();
    if (mAudioEncoder)
        mAudioEncoder->AttachOutput(nullptr);
    const std::scoped_lock lock(mCompletionMutex);
    mInlineMux.reset();
    mAudioPipe.reset();
    mVideoBufstream.reset();
    mMultipassBufstream.reset();
    mVideoSafeSave.reset();
    mAudioSafeSave.reset();
}

} // namespace Wendrix
