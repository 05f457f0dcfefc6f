// The values that name codecs, their makers and their answers.
#pragma once

#include <quoncore/allocator.h>
#include <quonmediatypes/PixelFormat.h>

#include <cstdint>
#include <memory>

namespace Wendrix {

// A four-character code, the first character in the most significant byte.
constexpr uint32_t CodecCode(const char (&text)[5]) {
    return uint32_t(uint8_t(text[0])) << 24 | uint32_t(uint8_t(text[1])) << 16 |
           uint32_t(uint8_t(text[2])) << 8 | uint32_t(uint8_t(text[3]));
}

enum class CodecType : uint32_t {
    JPEG = CodecCode("jpeg"),
    DNxHD = CodecCode("dnhd"),
    JPEG2000 = CodecCode("j2kk"),
    Kakadu = CodecCode("kaka"), // the codestream codec inside JPEG2000
    H264 = CodecCode("h264"),
    AVC = CodecCode("avc "),
    M4V = CodecCode("m4v "),
    AVCIntra = CodecCode("avci"),
    MPEG2Intra = CodecCode("mp2i"),
    HEVC = CodecCode("hevc"),
    HEVCIntra = CodecCode("hvci"),
    ProRes4444XQ = CodecCode("ap4x"),
    ProRes4444 = CodecCode("ap4h"),
    ProRes422HQ = CodecCode("apch"),
    ProRes422 = CodecCode("apcn"),
    ProRes422LT = CodecCode("apcs"),
    ProRes422Proxy = CodecCode("apco"),
    ProResRAWHQ = CodecCode("aprh"),
    ProResRAW = CodecCode("aprn"),
    Animation = CodecCode("anim"),
    ArriRaw = CodecCode("arri"),
    CanonRaw = CodecCode("CRAW"),
    Cineform = CodecCode("CFHD"),
    Hap = CodecCode("hap1"),
    SonyRaw = CodecCode("sraw"),
    Demo = CodecCode("demo"), // built in, never registered
    PNG = CodecCode("png "),  // built in, never registered
};

inline constexpr CodecType kCodecTypes[] = {
    CodecType::JPEG,        CodecType::DNxHD,          CodecType::JPEG2000,
    CodecType::Kakadu,      CodecType::H264,           CodecType::AVC,
    CodecType::M4V,         CodecType::AVCIntra,       CodecType::MPEG2Intra,
    CodecType::HEVC,        CodecType::HEVCIntra,      CodecType::ProRes4444XQ,
    CodecType::ProRes4444,  CodecType::ProRes422HQ,    CodecType::ProRes422,
    CodecType::ProRes422LT, CodecType::ProRes422Proxy, CodecType::ProResRAWHQ,
    CodecType::ProResRAW,   CodecType::Animation,      CodecType::ArriRaw,
    CodecType::CanonRaw,    CodecType::Cineform,       CodecType::Hap,
    CodecType::SonyRaw,     CodecType::Demo,           CodecType::PNG,
};

enum class CodecVendor : uint32_t {
    NVIDIA = 0,
    Intel = 1,
    AMD = 2,
    MediaFoundation = 3,
    Reserved4 = 4, // only a key of the decoder counts
    MainConcept = 5,
    Software = 6,
};

inline constexpr CodecVendor kCodecVendors[] = {
    CodecVendor::NVIDIA,          CodecVendor::Intel,       CodecVendor::AMD,
    CodecVendor::MediaFoundation, CodecVendor::MainConcept, CodecVendor::Software,
};

// What a codec operation answers.
enum class CodecErrorType : int32_t {
    None = 0,
    Failed = -1,       // or not implemented
    FrameTooShort = 1, // or no frame could be created for it
    LimitReached = 2,
    InvalidArgument = 3, // or an unsupported pixel format or size
    Exception = 4,
    BackEndFailed = 5,
    FallBackToSoftware = 6,
    ModuleUnavailable = 7,
    CopyRefused = 8,
    Cancelled = 9, // or another frame of the run failed
};

enum class HwAccCodecType : uint32_t { H264 = 0, HEVC = 1 };

// Travels by value with every decode call. The codec defines what the data mean.
struct PerFrameSettings {
    const void* data = nullptr;
    uint32_t size = 0;
    const std::shared_ptr<quoncore::allocator::RecycledMemory>* metadata = nullptr;
    bool outputAtFrameSize = false;
};

struct DecompressorOutput {
    int32_t width;
    int32_t height;
    quonmediatypes::PixelFormat format;
};

} // namespace Wendrix
