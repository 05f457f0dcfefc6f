#pragma once

#include "Wendrix/H26xCodec.h"

struct hevcenc_instance;

namespace Fennick {
class HEVCModuleLoader;
}

namespace Wendrix {

// The software encoder is a module that the host installs on demand; without it only hardware
// encodes. Frames are always progressive.
class WENDRIX_API HEVCCodec : public H26xCodec {
public:
    HEVCCodec();
    ~HEVCCodec() override;

    // Never: the encoder takes the settings as they are.
    static bool TestVideoSettingsChange(const quonmediatypes::FrameRate& frameRate, int32_t width,
                                        int32_t height,
                                        const quonmediatypes::PixelAspectRatio& pixelAspectRatio,
                                        int32_t fieldType, int32_t profile, int32_t level,
                                        int32_t bitrateMode, double avgBitrate, double maxBitrate,
                                        bool useKeyFrameDistance, int32_t keyFrameDistance,
                                        int32_t tier);

    int32_t PushVideoFrameKPixWithRepeatCount(KPixHand frame, int32_t repeatCount) override;

protected:
    bool HasSoftwareVideoEncoder() const override { return mHEVCEncoder != nullptr; }
    void GetAvailableHWEncoders(HWEncoders& encoders) override;
    void SetHWPreferredPixelFormat() override;
    void SetPixelFormat() override;
    void UpdateColorSpace() override;
    int32_t CreateSoftwareVideoEncoder() override;
    int32_t InitializeVideoEncoder(int32_t pass, bufstream* output) override;
    bool CanEncodeAndMuxTogether() const override;
    void GetVideoStreamSettings(mp4mux_stream_settings& settings,
                                mc_video_format& format) const override;
    bool EndSwVideoEncode(bool abort) override;
    void CleanUpVideoEncoder() override;
    bool NeedsSdtpTableRedaction(bool usedHardware) override { return usedHardware; }
    int32_t PutSoftwareFrame(const void* pixels, int32_t rowBytes, uint32_t format) override;

private:
    std::unique_ptr<Fennick::HEVCModuleLoader> mModule; // outlives the encoder
    hevcenc_instance* mHEVCEncoder = nullptr;
};

} // namespace Wendrix
