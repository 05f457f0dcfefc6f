#pragma once

#include <string_view>

namespace amf {

inline constexpr std::u16string_view kH264Decoder = u"AMFVideoDecoderUVD_H264_AVC";
inline constexpr std::u16string_view kHEVCDecoder = u"AMFVideoDecoderHW_H265_HEVC";
inline constexpr std::u16string_view kHEVCMain10Decoder = u"AMFVideoDecoderHW_H265_MAIN10";
inline constexpr std::u16string_view kMPEG4Decoder = u"AMFVideoDecoderUVD_MPEG4";
inline constexpr std::u16string_view kVideoConverter = u"AMFVideoConverter";
inline constexpr std::u16string_view kH264Encoder = u"AMFVideoEncoderVCE_AVC";
inline constexpr std::u16string_view kHEVCEncoder = u"AMFVideoEncoderHW_HEVC";

} // namespace amf
