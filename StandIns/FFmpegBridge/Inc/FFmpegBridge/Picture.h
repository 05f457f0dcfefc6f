// Pictures as plain records: how the samples lie in memory, and where.
#pragma once

#include "FFmpegBridge/Export.h"

#include <array>
#include <cstddef>
#include <cstdint>
#include <memory>

namespace FFmpegBridge {

enum class SampleOrder : uint8_t {
    Unknown,
    Planar,   // a plane for each component: Y Cb Cr or R G B, then alpha; grey has Y alone
    BiPlanar, // Y, then a plane with Cb and Cr by turns
    // Packed into one plane, in the order of memory. 4:2:2 formats name two pixels.
    UYVY,
    YUYV,
    UYAVYA,
    VUYA,
    AYUV,
    BGRA,
    ARGB,
    RGBA,
    RGB,
    V210, // six pixels of 10 bits in four little-endian words of 32 bits
};

enum class ChromaSampling : uint8_t {
    None,       // grey
    Full444,    // and RGB
    Half422,    // half the columns
    Quarter420, // half the columns, half the rows
    Quarter411, // a quarter of the columns
    Half440,    // half the rows
};

// Samples of more than 8 bits are 16-bit words of this machine.
struct PictureFormat {
    SampleOrder order = SampleOrder::Unknown;
    ChromaSampling chroma = ChromaSampling::None;
    uint8_t bits = 8;       // of a sample, at most 16
    bool isRGB = false;     // else Y'CbCr
    bool hasAlpha = false;  // as many bits as the other components
    bool isHighEnd = false; // the bits lie at the high end of their word, zeros below

    friend constexpr bool operator==(const PictureFormat&, const PictureFormat&) = default;
};

constexpr PictureFormat PlanarYCbCr(ChromaSampling chroma, int bits) {
    return {SampleOrder::Planar, chroma, uint8_t(bits)};
}

inline constexpr PictureFormat kI420 = PlanarYCbCr(ChromaSampling::Quarter420, 8);
inline constexpr PictureFormat kNV12{SampleOrder::BiPlanar, ChromaSampling::Quarter420, 8};
inline constexpr PictureFormat kP010{
    SampleOrder::BiPlanar, ChromaSampling::Quarter420, 10, false, false, true};
inline constexpr PictureFormat kP016{SampleOrder::BiPlanar, ChromaSampling::Quarter420, 16};
inline constexpr PictureFormat kP216{SampleOrder::BiPlanar, ChromaSampling::Half422, 16};
inline constexpr PictureFormat kUYVY{SampleOrder::UYVY, ChromaSampling::Half422, 8};
inline constexpr PictureFormat kYUYV{SampleOrder::YUYV, ChromaSampling::Half422, 8};
inline constexpr PictureFormat kY210{
    SampleOrder::YUYV, ChromaSampling::Half422, 10, false, false, true};
inline constexpr PictureFormat kV210{SampleOrder::V210, ChromaSampling::Half422, 10};
inline constexpr PictureFormat kBGRA{SampleOrder::BGRA, ChromaSampling::Full444, 8, true, true};
inline constexpr PictureFormat kARGB{SampleOrder::ARGB, ChromaSampling::Full444, 8, true, true};
inline constexpr PictureFormat kBGRA16{SampleOrder::BGRA, ChromaSampling::Full444, 16, true, true};
inline constexpr PictureFormat kARGB16{SampleOrder::ARGB, ChromaSampling::Full444, 16, true, true};

// Where the samples lie. Rows may run upwards: the plane's address is the top row's, the step is
// signed. Words need no alignment beyond their own two bytes.
template<class Byte>
struct BasicPicture {
    PictureFormat format;
    int width = 0;
    int height = 0;
    bool isInterlaced = false; // two fields, each with chroma rows of its own
    std::array<Byte*, 4> planes{};
    std::array<ptrdiff_t, 4> rowSteps{}; // in bytes
};

struct PictureView : BasicPicture<const uint8_t> {
    PictureView() = default;
    PictureView(const BasicPicture<const uint8_t>& picture) : BasicPicture(picture) {}
    PictureView(const BasicPicture<uint8_t>& picture)
        : BasicPicture{picture.format,
                       picture.width,
                       picture.height,
                       picture.isInterlaced,
                       {picture.planes[0], picture.planes[1], picture.planes[2], picture.planes[3]},
                       picture.rowSteps} {}
};
using PictureTarget = BasicPicture<uint8_t>;

// The size of a plane: bytes that a row occupies, and rows. 0 for planes that the format hasn't.
struct PlaneSize {
    size_t rowBytes = 0;
    int rows = 0;
};
FFMPEG_BRIDGE_API PlaneSize SizeOfPlane(const PictureFormat& format, int width, int height,
                                        int plane);

// One block of memory with planes one after the other and rows without padding.
FFMPEG_BRIDGE_API size_t PictureBytes(const PictureFormat& format, int width, int height);
FFMPEG_BRIDGE_API PictureTarget LayOutPicture(const PictureFormat& format, int width, int height,
                                              uint8_t* memory);

// The numbers of ITU-T H.273, as streams carry them.
enum class ColorMatrix : uint8_t {
    Identity = 0, // RGB
    BT709 = 1,
    Unspecified = 2,
    BT470BG = 5, // the same as BT601
    BT601 = 6,
    SMPTE240M = 7,
    BT2020 = 9,
};

struct YCbCrCoding {
    ColorMatrix matrix = ColorMatrix::Unspecified;
    bool isFullRange = false; // else black is 16 and white 235 at 8 bits

    friend constexpr bool operator==(const YCbCrCoding&, const YCbCrCoding&) = default;
};

enum class PictureType : uint8_t { Unknown, I, P, B };

struct Ratio {
    int numerator = 0;
    int denominator = 0;

    friend constexpr bool operator==(const Ratio&, const Ratio&) = default;
};

// A decoded picture. Copies share the memory, which nobody writes to any more.
struct Picture {
    PictureView view;
    std::shared_ptr<const void> memory;
    int64_t time = 0; // what came with its sample
    PictureType type = PictureType::Unknown;
    bool isKeyFrame = false;
    bool isTopFieldFirst = false; // of interlaced pictures
    bool isDamaged = false;       // the decoder had to guess parts of it
    YCbCrCoding coding;
    uint8_t colorPrimaries = 2; // H.273; 2 is unspecified
    uint8_t transferCurve = 2;
    Ratio pixelAspect; // 0/0 or 0/1 where the stream doesn't say
};

} // namespace FFmpegBridge
