// The helpers of each vendor, for each codec.
#pragma once

#include "Exporter/HwCodecHelper.h"

namespace exporter {

class AMFH264HwCodecHelper final : public HwCodecHelper {
public:
    AMFH264HwCodecHelper();
    bool GetDefaultPixelFormat(KrPixelFormat* format) override;
};

class AMFHEVCHwCodecHelper final : public HwCodecHelper {
public:
    AMFHEVCHwCodecHelper();
    bool GetDefaultPixelFormat(KrPixelFormat* format) override;
};

class nVidiaH264HwCodecHelper final : public HwCodecHelper {
public:
    nVidiaH264HwCodecHelper();
    bool GetDefaultPixelFormat(KrPixelFormat* format) override;

private:
    bool CanFollow(const EncodeRequest& request) const override;
};

class nVidiaHEVCHwCodecHelper final : public HwCodecHelper {
public:
    nVidiaHEVCHwCodecHelper();
    bool GetDefaultPixelFormat(KrPixelFormat* format) override;
};

// Intel's encoders take the host's pixel buffers, and nothing else.
class VplHwCodecHelper : public HwCodecHelper {
public:
    bool IsAvailable() override;
    bool UpdateParams() override;
    bool EndEncode() override;
    bool EncodeFrameBuffer(const void* pixels, int32_t rowBytes, int32_t width,
                           int32_t height) override;
    bool SetOutputFile(bool flag,
                       const std::shared_ptr<quoncore::filesupport::SafeSave>& file) override;
    // Turns the format of a packed Y'CbCr frame into that of two planes; others stay.
    bool GetDefaultPixelFormat(KrPixelFormat* format) override;

protected:
    VplHwCodecHelper(const Identity& identity, std::string_view traceCategory);

    void Trace(int level, std::string_view text) const;
    bool PushFrame(KPixHand frame);

private:
    void OnBegin(const EncodeRequest& request) const override;

    const std::string_view mTraceCategory;
};

class VplH264HwCodecHelper final : public VplHwCodecHelper {
public:
    VplH264HwCodecHelper();
    int32_t EncodeFrame(KPixHand frame, int32_t repeatCount) override;
};

class VplHEVCHwCodecHelper final : public VplHwCodecHelper {
public:
    VplHEVCHwCodecHelper();
    int32_t EncodeFrame(KPixHand frame, int32_t repeatCount) override;
};

} // namespace exporter
