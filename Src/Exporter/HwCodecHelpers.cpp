#include "Exporter/HwCodecHelpers.h"

#include "Framework/Trace.h"

#include <quonmediatypes/PixelFormat.h>

namespace exporter {

using namespace quonmediatypes;
using Wendrix::CodecVendor;
using Wendrix::HwAccCodecType;

namespace {

constexpr int32_t kTallestSD = 576;

// Pictures of standard definition are told to be BT.601: then their pixels have to be, too.
KrPixelFormat GetTwoPlanes(bool isBT601) {
    return isBT601 ? kPixelFormat_nv13.code : kPixelFormat_nv12.code;
}

bool HasBT601Codes(const std::optional<EncodeRequest>& request) {
    constexpr int32_t k625Lines = 5, k525Lines = 6;
    return request &&
           (request->colorCodes.matrix == k625Lines || request->colorCodes.matrix == k525Lines);
}

bool IsHeightBelow(const std::optional<EncodeRequest>& request, int32_t height) {
    return request && request->height < height;
}

} // namespace

AMFH264HwCodecHelper::AMFH264HwCodecHelper()
    : HwCodecHelper({CodecVendor::AMD, HwAccCodecType::H264, u"AMD H.264 Codec"}) {}

bool AMFH264HwCodecHelper::GetDefaultPixelFormat(KrPixelFormat* format) {
    constexpr int32_t kFirstHD = 720;
    *format = GetTwoPlanes(IsHeightBelow(GetRequest(), kFirstHD));
    return true;
}

AMFHEVCHwCodecHelper::AMFHEVCHwCodecHelper()
    : HwCodecHelper({CodecVendor::AMD, HwAccCodecType::HEVC, u"AMD HEVC Codec"}) {}

bool AMFHEVCHwCodecHelper::GetDefaultPixelFormat(KrPixelFormat* format) {
    *format = GetTwoPlanes(HasBT601Codes(GetRequest()));
    return true;
}

nVidiaH264HwCodecHelper::nVidiaH264HwCodecHelper()
    : HwCodecHelper({CodecVendor::NVIDIA, HwAccCodecType::H264, u"nVidia H.264 Codec"}) {}

// The encoder takes every field order and makes progressive pictures.
bool nVidiaH264HwCodecHelper::CanFollow(const EncodeRequest& request) const {
    return request.fieldType == int32_t(FieldType::Progressive);
}

bool nVidiaH264HwCodecHelper::GetDefaultPixelFormat(KrPixelFormat* format) {
    if (GetRequest() && Is10Bit(HwAccCodecType::H264, *GetRequest()))
        *format = kPixelFormat_p010.code;
    else
        *format = GetTwoPlanes(IsHeightBelow(GetRequest(), kTallestSD + 1));
    return true;
}

nVidiaHEVCHwCodecHelper::nVidiaHEVCHwCodecHelper()
    : HwCodecHelper({CodecVendor::NVIDIA, HwAccCodecType::HEVC, u"NVidia H.EVC Codec"}) {}

bool nVidiaHEVCHwCodecHelper::GetDefaultPixelFormat(KrPixelFormat* format) {
    *format = GetTwoPlanes(HasBT601Codes(GetRequest()));
    return true;
}

VplHwCodecHelper::VplHwCodecHelper(const Identity& identity, std::string_view traceCategory)
    : HwCodecHelper(identity), mTraceCategory(traceCategory) {}

void VplHwCodecHelper::Trace(int level, std::string_view text) const {
    Wendrix::Framework::TraceIn(mTraceCategory, level, text);
}

bool VplHwCodecHelper::IsAvailable() {
    Trace(6, "checking mEncoder available");
    return HwCodecHelper::IsAvailable();
}

bool VplHwCodecHelper::UpdateParams() {
    Trace(6, "UpdateParams Attempted (return false)");
    return false;
}

void VplHwCodecHelper::OnBegin(const EncodeRequest& request) const {
    Trace(6, "Attempting to start Encode");
    if (HasEncoder() && mIdentity.codec == HwAccCodecType::HEVC)
        WENDRIX_TRACE(6, "Pellock",
                      "exporter::VplHEVCHwCodecHelper::BeginEncode: Quality = "
                          << request.quality << " (will be mapped to Vpl Target Usage)");
}

bool VplHwCodecHelper::EndEncode() {
    Trace(6, "Attempting to End Encode");
    return HwCodecHelper::EndEncode();
}

bool VplHwCodecHelper::EncodeFrameBuffer(const void*, int32_t, int32_t, int32_t) {
    if (mIdentity.codec == HwAccCodecType::HEVC)
        Trace(5, "*DEPRECATED NON-KPIX PATH*: Attempting to Encode a frame");
    return false;
}

bool VplHwCodecHelper::SetOutputFile(bool flag,
                                     const std::shared_ptr<quoncore::filesupport::SafeSave>& file) {
    Trace(6, "Attempting to set output file.");
    return HwCodecHelper::SetOutputFile(flag, file);
}

bool VplHwCodecHelper::GetDefaultPixelFormat(KrPixelFormat* format) {
    const bool isBT601 = mIdentity.codec == HwAccCodecType::HEVC && HasBT601Codes(GetRequest());
    if (*format == kPixelFormat_vup7.code || *format == kPixelFormat_vux7.code)
        *format = GetTwoPlanes(isBT601);
    else if (*format == kPixelFormat_vuyp.code || *format == kPixelFormat_vuyx.code)
        *format = GetTwoPlanes(true);
    return true;
}

bool VplHwCodecHelper::PushFrame(KPixHand frame) {
    Trace(7, "Attempting to Encode a frame");
    Rect bounds;
    kpixGetBounds(frame, &bounds);
    const EncodeFrameRef reference{frame};
    return HasSizeOfEncode(bounds.Width(), bounds.Height()) &&
           Push(&reference, kpixGetRowbytes(frame), bounds.Width(), bounds.Height());
}

namespace {
constexpr int32_t kFramePushed = 0, kFrameFailed = 3;
}

VplH264HwCodecHelper::VplH264HwCodecHelper()
    : VplHwCodecHelper({CodecVendor::Intel, HwAccCodecType::H264, u"VPL H.264 Codec"},
                       "VplH264HwCodecHelper") {
    Trace(6, "mEncoder = GetEncoder(kH264_VPL)");
}

int32_t VplH264HwCodecHelper::EncodeFrame(KPixHand frame, int32_t) {
    return PushFrame(frame) ? kFramePushed : kFrameFailed;
}

VplHEVCHwCodecHelper::VplHEVCHwCodecHelper()
    : VplHwCodecHelper({CodecVendor::Intel, HwAccCodecType::HEVC, u"VPL HEVC Codec"},
                       "VplHEVCHwCodecHelper") {
    Trace(6, "mEncoder = GetEncoder(kHEVC_VPL)");
}

int32_t VplHEVCHwCodecHelper::EncodeFrame(KPixHand frame, int32_t repeatCount) {
    for (int32_t i = 0; i < repeatCount; ++i)
        if (!PushFrame(frame))
            return kFrameFailed;
    return kFramePushed;
}

} // namespace exporter
