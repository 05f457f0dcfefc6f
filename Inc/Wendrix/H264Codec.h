#pragma once

#include "Wendrix/H26xCodec.h"

struct h264_encoder;
struct h264_v_settings;

namespace Wendrix {

class WENDRIX_API H264Codec : public H26xCodec {
public:
    H264Codec();
    ~H264Codec() override;

    // Whether the level doesn't hold this frame rate or frame size. A software export keeps both,
    // and its stream gets another level. Odd sizes lose a row or column and don't count.
    static bool TestVideoSettingsChange(const H26xSettings& settings);
    static bool TestVideoSettingsChange(
        const quonmediatypes::FrameRate& frameRate, int32_t width, int32_t height,
        const quonmediatypes::PixelAspectRatio& pixelAspectRatio, int32_t fieldType,
        int32_t hwEncodeOption, int32_t profile, int32_t level, bool rec2020, bool hdr,
        bool writeHDRMetadata, const colorimetry_t& colorimetry, int32_t bitrateMode,
        double avgBitrate, double maxBitrate, bool useKeyFrameDistance, int32_t keyFrameDistance,
        const krSEIColorCodesRec& seiColorCodes, bool hostColorCodes);

    int32_t GetParameterSets(uint8_t* buffer, int32_t& size) override;
    int32_t PushVideoFrame(const char* pixels, int32_t rowBytes, int32_t width,
                           int32_t height) override;
    int32_t PushVideoFrameKPix(KPixHand frame) override;

protected:
    bool HasSoftwareVideoEncoder() const override { return mH264Encoder != nullptr; }
    bool CanUseHWEnc(bool wanted) override { return wanted && !mRec2020; }
    void GetAvailableHWEncoders(HWEncoders& encoders) override;
    void SetHWPreferredPixelFormat() override;
    void SetPixelFormat() override;
    int32_t CreateSoftwareVideoEncoder() override;
    int32_t InitializeVideoEncoder(int32_t pass, bufstream* output) override;
    void GetVideoStreamSettings(mp4mux_stream_settings& settings,
                                mc_video_format& format) const override;
    bool EndSwVideoEncode(bool abort) override;
    void CleanUpVideoEncoder() override;
    bool NeedsSdtpTableRedaction(bool) override { return false; }
    int32_t PutSoftwareFrame(const void* pixels, int32_t rowBytes, uint32_t format) override;

private:
    bool MakeEncoder();

    std::unique_ptr<h264_v_settings> mH264Settings; // of the software encoder
    h264_encoder* mH264Encoder = nullptr;
};

} // namespace Wendrix
