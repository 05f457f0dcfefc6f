// What the helpers of all vendors have in common.
#pragma once

#include "Exporter/EncodeRequest.h"
#include "Exporter/HwEncoderSupportChecker.h"
#include "Wendrix/HwAccEncVideoCodecHelper.h"

#include <memory>
#include <optional>
#include <string_view>

namespace exporter {

class HwCodecHelper : public IHwAccEncVideoCodecHelper {
public:
    virtual ~HwCodecHelper();
    HwCodecHelper(const HwCodecHelper&) = delete;
    HwCodecHelper& operator=(const HwCodecHelper&) = delete;

    bool IsEncodeSettingsSupported(const void* reserved, const quonmediatypes::FrameRate& frameRate,
                                   int32_t width, int32_t height,
                                   const quonmediatypes::PixelAspectRatio& pixelAspectRatio,
                                   int32_t fieldType, int32_t hwEncodeOption, int32_t profile,
                                   int32_t level, int32_t tier, int32_t bitrateMode,
                                   double avgBitrate, double maxBitrate, bool useKeyFrameDistance,
                                   int32_t keyFrameDistance, int32_t bufferConstraint,
                                   const krSEIColorCodesRec* colorCodes) override;
    Wendrix::HwAccCodecType GetCodecType() override { return mIdentity.codec; }
    Wendrix::CodecVendor GetVendor() override { return mIdentity.vendor; }
    std::u16string GetName() override { return std::u16string(mIdentity.name); }
    bool IsAvailable() override;
    bool UpdateParams() override { return false; }
    bool ReservedQuery() override { return false; }

    // Refused without an output file, which is emptied. An encode that is still open ends first.
    bool BeginEncode(const quonmediatypes::FrameRate& frameRate, int32_t width, int32_t height,
                     const quonmediatypes::PixelAspectRatio& pixelAspectRatio, int32_t fieldType,
                     int32_t hwEncodeOption, int32_t profile, int32_t level, int32_t tier,
                     int32_t bitrateMode, double avgBitrate, double maxBitrate,
                     bool useKeyFrameDistance, int32_t keyFrameDistance, int32_t bufferConstraint,
                     const krSEIColorCodesRec* colorCodes, int32_t quality,
                     bool useHardwareEncoding) override;
    // Whether the whole stream is in the file; false when no encode is open.
    bool EndEncode() override;

    // Takes frames of the encode's size only, from the top row down.
    bool EncodeFrameBuffer(const void* pixels, int32_t rowBytes, int32_t width,
                           int32_t height) override;

    bool SetOutputFile(bool flag,
                       const std::shared_ptr<quoncore::filesupport::SafeSave>& file) override;
    bool GetPixelFormatFor(KrPixelFormat* format, bool is10Bit, bool isRec2020, bool isPQ,
                           bool hasHostColorCodes) override;

protected:
    struct Identity {
        Wendrix::CodecVendor vendor;
        Wendrix::HwAccCodecType codec;
        std::u16string_view name;
    };
    // Takes the encoder that is registered and free now.
    explicit HwCodecHelper(const Identity& identity);

    virtual void OnBegin(const EncodeRequest&) const {}
    // False for what the encoder would take and not follow.
    virtual bool CanFollow(const EncodeRequest&) const { return true; }

    bool HasEncoder() const { return mEncoder != nullptr; }
    // Of the latest BeginEncode, whether it succeeded or not.
    const std::optional<EncodeRequest>& GetRequest() const { return mRequest; }
    bool HasSizeOfEncode(int32_t width, int32_t height) const;
    bool Push(const void* pixels, int32_t rowBytes, int32_t width, int32_t height);

    const Identity mIdentity;

private:
    bool Start();

    const std::shared_ptr<Wendrix::Encoder> mEncoder;
    const HwEncoderSupportChecker mSupportChecker;
    std::shared_ptr<quoncore::filesupport::SafeSave> mOutputSafeSave;
    std::optional<EncodeRequest> mRequest;
    bool mEncodeStarted = false;
};

} // namespace exporter
