/*
 * Turns a caller's picture into a view that an encoder can read. The size is compared with the
 * stream's and the row length with the format's. Float pictures are converted into memory of this
 * object, while views of other formats point straight into the caller's pixels, which therefore
 * must outlive the view.
 */
#include "InputPictures.h"

#include "FloatPictures.h"
#include "MainConceptSDK/EncoderOptions.h"

#include <cstdlib>

namespace MainConceptSDK {

using namespace FFmpegBridge;

namespace {

constexpr PictureFormat kVUYA{SampleOrder::VUYA, ChromaSampling::Full444, 8, false, true};
// 16 bytes; 64 bits wide so that row sizes can't overflow.
constexpr int64_t kFloatPixel = 4 * sizeof(float);

std::optional<PictureFormat> FormatOf(uint32_t code) {
    switch (code) {
    case kPictureVUYA:
        return kVUYA;
    case kPictureNV12:
        return kNV12;
    case kPictureP010:
        return kP010;
    case kPictureV210:
        return kV210;
    }
    return std::nullopt;
}

// Streams have whole pairs of columns and rows, and pairs in each field.
bool HasSize(const InputPicture& picture, const VideoSettings& settings) {
    // A picture of 1921x1083 fits a progressive stream of 1920x1082 or an interlaced one of
    // 1920x1080.
    const int rows = settings.fieldOrder == FieldOrder::Progressive ? 2 : 4;
    return picture.width / 2 * 2 == settings.width &&
           picture.height / rows * rows == settings.height;
}

} // namespace

std::optional<PictureView> InputPictures::View(const InputPicture& picture,
                                               const VideoSettings& settings) {
    if (!picture.pixels || !HasSize(picture, settings))
        return std::nullopt;
    const bool isInterlaced = settings.fieldOrder != FieldOrder::Progressive;
    const auto* const pixels = static_cast<const uint8_t*>(picture.pixels);
    // Widened first, because the lowest 32-bit number has no positive counterpart. A negative step
    // means rows that run upwards in memory.
    const int64_t rowBytes = std::abs(int64_t(picture.rowBytes));
    if (picture.format == kPictureY32F) {
        if (rowBytes < picture.width * kFloatPixel || rowBytes % sizeof(float) != 0)
            return std::nullopt;
        return ReduceFloats(
            {pixels, picture.rowBytes, settings.width, settings.height, isInterlaced}, mReduced);
    }
    const std::optional<PictureFormat> format = FormatOf(picture.format);
    if (!format || rowBytes < int64_t(SizeOfPlane(*format, picture.width, 1, 0).rowBytes))
        return std::nullopt;
    PictureView view;
    view.format = *format;
    view.width = settings.width;
    view.height = settings.height;
    view.isInterlaced = isInterlaced;
    view.planes[0] = pixels;
    view.rowSteps[0] = picture.rowBytes;
    if (format->order == SampleOrder::BiPlanar) {
        if (picture.rowBytes < 0) // nobody could say where the chroma begins
            return std::nullopt;
        // Counts the caller's rows, not the stream's: with 1083 rows of 1920 bytes the chroma
        // begins at 2,079,360, though only 1082 rows are used.
        view.planes[1] = pixels + rowBytes * picture.height;
        view.rowSteps[1] = picture.rowBytes;
    }
    return view;
}

} // namespace MainConceptSDK
