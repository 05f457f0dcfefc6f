// An encoder without hardware, for any vendor and codec: it really writes its stream, and can be
// told to be busy or to fail. For tests of what drives encoders, and as a measure for vendors'
// encoders.
#pragma once

#include "Wendrix/Encoder.h"
#include "Wendrix/EncodeSettings.h"

#include <atomic>
#include <fstream>
#include <memory>

namespace FFmpegBridge {
class VideoEncoder;
}

class FileEncoder final : public Wendrix::Encoder {
public:
    FileEncoder(Wendrix::CodecVendor vendor, Wendrix::HwAccCodecType codec);
    virtual ~FileEncoder();

    // What a test wants to go wrong. May change at any time.
    struct Faults {
        std::atomic<bool> isBusy = false;
        std::atomic<bool> refusesSettings = false;
        std::atomic<bool> failsStart = false;
        std::atomic<int> failsPush = 0; // the n-th of an encode; 0: none
        std::atomic<bool> failsFinish = false;
    } faults;

    int EncodesStarted() const { return mEncodesStarted; }
    int FramesPushed() const { return mFramesPushed; } // in the last encode
    // What PutSettings accepted last; null before.
    const Wendrix::EncodeSettings* Settings() const { return mSettings.get(); }

    Wendrix::HwAccCodecType GetCodecType() override { return mCodec; }
    Wendrix::CodecVendor GetVendor() override { return mVendor; }
    bool IsAvailable() override { return !faults.isBusy && !mIsEncoding; }
    int32_t Reserved3() override { return 0; }
    int32_t PutSettings(std::shared_ptr<Wendrix::EncodeSettings> settings) override;
    int32_t PushSingleFrame(const void* pixels, int32_t rowBytes, int32_t width,
                            int32_t height) override;
    int32_t StartEncode() override;
    int32_t FinishEncode() override;

private:
    bool Is10Bit() const;

    const Wendrix::CodecVendor mVendor;
    const Wendrix::HwAccCodecType mCodec;
    std::shared_ptr<Wendrix::EncodeSettings> mSettings;
    std::unique_ptr<FFmpegBridge::VideoEncoder> mEncoder;
    std::ofstream mFile;
    std::atomic<bool> mIsEncoding = false;
    std::atomic<int> mEncodesStarted = 0;
    std::atomic<int> mFramesPushed = 0;
};
