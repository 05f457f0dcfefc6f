// Exports into H.264 and HEVC files. A host makes an H264Codec or an HEVCCodec as a shared object
// and drives it from one thread:
//
//     const auto codec = std::make_shared<Wendrix::H264Codec>();
//     if (!codec->Init(settings))
//         return false;
//     int32_t result = 0;
//     for (int32_t pass = 0; pass < codec->DesiredVideoPasses() && result == 0; ++pass) {
//         result = codec->StartVideoPass(pass);
//         for (size_t i = 0; i < frames.size() && result == 0; ++i) { // as FinalPixelFormat says
//             result = codec->PushVideoFrameKPix(frames[i]);
//             if (result == kExport_NotThisWay)
//                 result = codec->PushVideoFrame(topRow(frames[i]), rowStep, width, height);
//             // In the last pass: PushAudioBuffer with the sound up to here.
//         }
//     }
//     return codec->Finish(result) == 0;
//
// The output appears under its name only when it is complete. Until then, and after a failure, a
// file that had this name stays as it was. A symbolic link is replaced itself, not what it names.
#pragma once

#include "Wendrix/CodecTypes.h"
#include "Wendrix/Export.h"
#include "Wendrix/HwAccEncVideoCodecHelper.h"

#include <KrSDK/KrSDK.h>
#include <quonmediatypes/AudioChannels.h>
#include <quonmediatypes/MediaTypes.h>

#include <array>
#include <atomic>
#include <cstdint>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

class AudioEncoder; // Hessar/AudioEncoder.h
class bufstream;    // MainConceptSDK/Bufstreams.h
class MainConceptEncoderHelper;
struct mc_video_format;
struct mp4mux_settings;
struct mp4mux_stream_settings;

namespace Kep {
class File;
}

namespace Wendrix {

namespace H26x {

class AudioPipe;
class InlineMux;

struct BufstreamCloser { // aborts the stream
    void operator()(bufstream* stream) const;
};
using BufstreamPtr = std::unique_ptr<bufstream, BufstreamCloser>;

} // namespace H26x

// What sessions answer, beside results of the HEVC encoder.
enum ExportResult : int32_t {
    kExport_Success = 0,
    kExport_EncodeError =
        3, // this push or an earlier one failed, or bytes of the stream are missing
    kExport_AudioEncoderFailed = 4,
    kExport_AudioPipeFull = 5,
    kExport_FrameRefused = 6, // by the H.264 encoder
    kExport_OutputNotOpened = 14,
    kExport_Exceeds4GiB = 21, // a 3GPP file that some players can't open; it is complete
    kExport_SoftwareNotAllowed = 24,
    kExport_MultiplexerFailed = 39,
    kExport_Failed = -1,
    kExport_NotThisWay = -100, // the encoder takes frames through PushVideoFrame alone
};

enum class MuxType : uint32_t {
    MP4 = CodecCode("MP4 "),
    ThreeGPP = CodecCode("3GPP"),
    Transport = CodecCode("TS  "), // an MP4 file unless the export is for a disc
    None = CodecCode("NONE"),      // the elementary streams themselves, beside the output's name
};

enum class MuxSubType : uint32_t {
    Standard = CodecCode("STD "),
    IPOD = CodecCode("IPOD"),
    PSP = CodecCode("PSP "),
};

// Both kinds of disc get an MPEG-2 transport stream and a session file.
enum class BurnType : int32_t { None = 0, BluRay = 1, AVCHD = 2 };

// What the host wants, in the order of the long Init.
struct H26xSettings {
    bool mEncodeVideo = true;
    bool mEncodeAudio = false;
    quonmediatypes::FrameRate mFrameRate;
    int32_t mWidth = 0;
    int32_t mHeight = 0;
    quonmediatypes::PixelAspectRatio mPixelAspectRatio;
    int32_t mFieldType = 0;      // as in EncodeSettings.h
    int32_t mHWEncodeOption = 0; // for the hardware encoders
    int32_t mProfile = 0;        // H.264: 0 Baseline, 1 Main, 3 High, 4 High with 10 bits
                                 // HEVC: 1 Main, 2 Main 10
    int32_t mLevel = 0;          // times ten; 100 is whatever an H.264 stream needs
    int32_t mTier = 0;           // HEVC: 0 Main, any other value High
    bool mWriteHDRMetadata = false;
    colorimetry_t mColorimetry;
    int32_t mBitrateMode = 0; // 0 and 1 constant, 2 variable, 3 variable in two passes
    double mAvgBitrate = 0;   // Mbit/s, of 1024 * 1024 bits for hardware
    double mMaxBitrate = 0;   // lowers a higher average; 0: none
    bool mUseKeyFrameDistance = false;
    int32_t mKeyFrameDistance = 0;
    std::shared_ptr<AudioEncoder> mAudioEncoder;
    MuxType mMuxType = MuxType::MP4;
    MuxSubType mMuxSubType = MuxSubType::Standard;
    int32_t mMPEG2MuxValue = 0;      // rate of a transport stream, in units of 1024 bit/s
    std::u16string mSessionTexts[3]; // for a disc's session file
    std::u16string mOutputPath;
    int32_t mQuality = 15; // from fast to good: 1, 7, 15, 23, 30
    bool mSoftwareEncodeAllowed = true;
    bool mHWEncodeWanted = true;
    bool mRec2020 = false;
    bool mHDR = false; // PQ, or HLG where the host's colour codes say so
    krSEIColorCodesRec mSEIColorCodes;
    bool mHostColorCodes = false;        // frames come in the colours of mSEIColorCodes
    int64_t mAudioStartFrames = 0;       // in frames of mTimelineFrameRate, from 0 on
    uint64_t mAudioSamplesPerBuffer = 0; // of each PushAudioBuffer
    quonmediatypes::TickTime mStartTime; // with the end: for hardware that delivers its stream
    quonmediatypes::TickTime mEndTime;   // through the host
    // Tarvel::GetKPixCreatorSuite(): makes the frames when pixel buffers become Rec. 2020.
    const KrSDKKPixCreatorSuite* mPixCreatorSuite = nullptr;
    quonmediatypes::FrameRate mTimelineFrameRate; // counts for mAudioStartFrames alone
    BurnType mBurnType = BurnType::None;
    bool mWriteToFile = true;
};

// Exceptions stay inside: they are answered as failures.
class WENDRIX_API H26xCodec : public std::enable_shared_from_this<H26xCodec>,
                              protected H26xSettings {
public:
    // Where an export goes whose mWriteToFile is false; both members have to be set. Called for
    // each access unit, on the thread that pushes: its bytes can be read from `reader` then. 0 is
    // success.
    //
    // Sound goes into the pipe that the audio encoder has after Init: AudioEncoder::GetOutput is a
    // bufstream_pipe. Take it by SetSink: the last bytes come during Finish, which ends the pipe.
    struct OutputSink {
        int32_t (*function)(void* context, bufstream& reader, uint32_t message, const void* record,
                            uint32_t size) = nullptr;
        void* context = nullptr;
    };

    // The host sets what it needs before Init.
    OutputSink mOutputSink;
    std::function<void(const std::u16string& path)> mFileDoneCallback; // not for discs
    std::function<void(mp4mux_settings&)> mMuxSettingsCallback;
    // Called after the one above, where the file is written during the encode.
    std::function<void(mp4mux_settings&)> mInlineMuxSettingsCallback;
    std::function<void(int32_t severity, const std::u16string& title, const std::u16string& text)>
        mWarningCallback;
    // For hardware that delivers its stream through the host: where that goes. Set after Init.
    std::shared_ptr<Kep::File> mHWOutputFile;

    // Chooses an encoder: a free hardware encoder that takes the settings, else software. False
    // leaves nothing behind, and the session is finished. A session exports once: a further Init
    // answers false and changes nothing.
    bool Init(const H26xSettings& settings);
    bool Init(bool encodeVideo, bool encodeAudio, const quonmediatypes::FrameRate& frameRate,
              int32_t width, int32_t height,
              const quonmediatypes::PixelAspectRatio& pixelAspectRatio, int32_t fieldType,
              int32_t hwEncodeOption, int32_t profile, int32_t level, int32_t tier,
              bool writeHDRMetadata, const colorimetry_t& colorimetry, int32_t bitrateMode,
              double avgBitrate, double maxBitrate, bool useKeyFrameDistance,
              int32_t keyFrameDistance, std::shared_ptr<AudioEncoder> audioEncoder, MuxType muxType,
              MuxSubType muxSubType, int32_t mpeg2MuxValue, const std::u16string& sessionText1,
              const std::u16string& sessionText2, const std::u16string& sessionText3,
              const std::u16string& outputPath, int32_t quality, bool softwareEncodeAllowed,
              bool hwEncodeWanted, bool rec2020, bool hdr, const krSEIColorCodesRec& seiColorCodes,
              bool hostColorCodes, int64_t audioStartFrames, uint64_t audioSamplesPerBuffer,
              quonmediatypes::TickTime startTime, quonmediatypes::TickTime endTime,
              const KrSDKKPixCreatorSuite* pixCreatorSuite,
              quonmediatypes::FrameRate timelineFrameRate, BurnType burnType, bool writeToFile);

    // After a successful Init.
    KrPixelFormat FinalPixelFormat() const { return mPixelFormat; }
    int32_t DesiredVideoPasses() const { return mVideoPasses; }
    bool EncodingVideo() const;
    bool EncodingAudio() const { return mAudioEncoder != nullptr; }

    // A software encoder's pass that starts again drops its frames; it can't while they go into the
    // file together with the sound. Hardware keeps its frames, and all sound stays: push neither
    // again.
    int32_t StartVideoPass(int32_t pass);

    // Samples as the audio encoder wants them. Without one they are accepted and dropped.
    int32_t PushAudioBuffer(const char* data, uint64_t size);
    // These two need an audio encoder, or answer 0 and false.
    uint32_t NumAudioChannelsWanted(uint32_t offered) const;
    bool WantsCustomAudioChannelLayout(
        std::vector<quonmediatypes::AudioChannelDescription>& layout) const;

    // `error` is the host's result so far, or 1 to cancel the export. Whatever isn't 0 leaves no
    // output; 2 keeps a file that was written during the encode. Answers the export's result, again
    // with every further call.
    //
    // Encoders queue frames up. With 0 they are encoded now, which may take longer than all pushes
    // did; the software encoders drop them when the export is cancelled or has failed.
    int32_t Finish(int32_t error);

protected:
    using HWEncoders = std::vector<std::shared_ptr<exporter::IHwAccEncVideoCodecHelper>>;
    using SafeSavePtr = std::shared_ptr<quoncore::filesupport::SafeSave>;

    H26xCodec();

    // From here on the operations stand in the order of their slots: hosts are built against it.
    virtual bool HasSoftwareVideoEncoder() const = 0;
    virtual void Reserved1() {}
    virtual void Reserved2() {}
    virtual void Reserved3() {}
    virtual void Reserved4() {}
    virtual bool CanUseHWEnc(bool wanted) { return wanted; }
    virtual void GetAvailableHWEncoders(HWEncoders& encoders) = 0;
    virtual void SetHWPreferredPixelFormat() = 0;
    virtual void SetHWFrameCompletionCallback(const quonmediatypes::TickTime& start,
                                              const quonmediatypes::TickTime& end,
                                              const KrSDKKPixCreatorSuite* creator);
    virtual void SetPixelFormat() = 0;
    virtual void UpdateColorSpace() {} // of what is signalled to hardware encoders
    virtual int32_t CreateSoftwareVideoEncoder() = 0;
    virtual int32_t InitializeVideoEncoder(int32_t pass, bufstream* output) = 0;
    virtual bool CanEncodeAndMuxTogether() const;
    virtual void GetVideoStreamSettings(mp4mux_stream_settings& settings,
                                        mc_video_format& format) const = 0;
    virtual int32_t DoMPEG2Mux(SafeSavePtr video, SafeSavePtr audio);
    // False when bytes of the stream are missing.
    virtual bool EndSwVideoEncode(bool abort) = 0;
    virtual void CleanUpVideoEncoder() = 0;
    virtual int32_t CleanUpAudioEncoder(bool abort);
    virtual bool FinishSessionFile();
    virtual bool NeedsSdtpTableRedaction(bool usedHardware) = 0;

public:
    // The stream's parameter sets, with start codes, where the software encoder writes H.264.
    // `size` is the buffer's before and theirs after the call. HEVC sessions answer 0 and change
    // nothing.
    virtual int32_t GetParameterSets([[maybe_unused]] uint8_t* buffer,
                                     [[maybe_unused]] int32_t& size) {
        return kExport_Success;
    }
    // The address of the top row; negative row bytes for rows that are stored bottom-up.
    virtual int32_t PushVideoFrame(const char* pixels, int32_t rowBytes, int32_t width,
                                   int32_t height);
    // Hardware encoders may take pixel buffers as they are; H.264 and HEVC sessions have one of
    // these each. kExport_NotThisWay sends the host to PushVideoFrame.
    virtual int32_t PushVideoFrameKPix(KPixHand frame);
    // The frame stands `repeatCount` times in the film, usually once; 0 leaves it out. After
    // kExport_NotThisWay the host calls PushVideoFrame as often.
    virtual int32_t PushVideoFrameKPixWithRepeatCount(KPixHand frame, int32_t repeatCount);

    virtual ~H26xCodec();
    H26xCodec(const H26xCodec&) = delete;
    H26xCodec& operator=(const H26xCodec&) = delete;

protected:
    // A frame for the software encoder, in one of its own formats.
    virtual int32_t PutSoftwareFrame(const void* pixels, int32_t rowBytes, uint32_t format) = 0;

    // The common body of both pushes of pixel buffers.
    int32_t PushPixelBuffer(KPixHand frame, int32_t repeatCount);

    KrPixelFormat mPixelFormat = 0; // what frames have to come in
    int32_t mVideoPasses = 1;
    bool mUseHWEncoding = false;
    bool mBiplanarSoftware = false;
    std::shared_ptr<exporter::IHwAccEncVideoCodecHelper> mHWCodecHelper; // empty: software
    H26x::BufstreamPtr
        mMultipassBufstream; // the first pass writes its notes, the second reads them
    uint32_t mVideoEncodeMilliseconds = 0;

private:
    int32_t StartEncoders();
    int32_t StartVideo();
    void MakeVideoFile();
    void ChooseHWEncoder();
    bool TryHWEncoder(const std::shared_ptr<exporter::IHwAccEncVideoCodecHelper>& helper);
    int32_t StartAudio();

    int32_t BeginPass(int32_t pass);
    bool OpenStatistics();
    bufstream* OpenPassOutput(bool isLast);
    bool StartInlineMux();
    bool EndVideoPass(bool abort);
    bool EndStatistics();

    int32_t Push(const std::function<int32_t()>& push);
    int32_t PushFrame(const char* pixels, int32_t rowBytes, int32_t width, int32_t height);
    int32_t EncodeRows(const void* pixels, int32_t rowBytes);
    bool NeedsOwnFormat(const quonmediatypes::PixelFormat& format) const;
    int32_t EncodeConvertedPixelBuffer(KPixHand frame, int32_t repeatCount);
    int32_t EncodeRec2020PixelBuffer(KPixHand frame, int32_t repeatCount);
    bool NeedsRec2020Conversion(const quonmediatypes::PixelFormat& format) const;
    int32_t EncodeAudio(const char* data, uint64_t size);
    int32_t WriteAudioToPipe(const std::vector<uint8_t>& encoded);
    void OnHWFrameCompleted(bool succeeded, const quonmediatypes::TickTime& time,
                            const exporter::EncodedBuffer* buffer);

    int32_t FinishExport(int32_t error);
    void EndHWEncoder();
    int32_t FinishInlineMux(int32_t error, bool usedHardware);
    int32_t WriteOutput(bool usedHardware);
    int32_t CommitStreams();
    bool CompleteVideoFile();
    int32_t MuxToFile(bool usedHardware);
    void RedactSdtpTable(const std::u16string& path);
    void WarnOfFileSize() const;
    void TellFileIsDone() const;
    void ReleaseAll();

    bool mWriteSeparateFiles = false;
    bool mMuxesMeanwhile = false; // the file is written during the encode
    bool mPassStarted = false;
    bool mIsPushing = false;
    int32_t mPass = 0;
    std::array<int64_t, 2> mPassFrames{};   // that the software encoder took in each pass
    std::atomic<bool> mEncodeError = false; // never cleared
    std::optional<int32_t> mResult;         // of Finish

    SafeSavePtr mVideoSafeSave; // the elementary streams
    SafeSavePtr mAudioSafeSave;
    H26x::BufstreamPtr mVideoBufstream; // where the software encoder's current pass goes
    std::unique_ptr<MainConceptEncoderHelper> mSessionHelper;
    std::unique_ptr<H26x::AudioPipe> mAudioPipe;
    std::unique_ptr<H26x::InlineMux> mInlineMux;

    // Hardware may call back from a thread of its own while the session ends.
    exporter::FrameCompletionFunction mFrameCompletion;
    std::mutex mCompletionMutex;

    uint32_t mAudioEncodeMilliseconds = 0;
    uint32_t mMuxMilliseconds = 0;
};

} // namespace Wendrix
