#include "FFmpegBridge/Scaler.h"

#include "FFmpegBridge/Planes.h"
#include "Pictures/Frames.h"
#include "Pictures/PictureChecks.h"
#include "Pictures/PixelFormats.h"
#include "Pictures/Sampling.h"
#include "Pictures/SizeConverter.h"

namespace FFmpegBridge {
namespace {

struct FFmpegPlanes {
    std::array<uint8_t*, 4> data{};
    std::array<int, 4> steps{};
};

template<class Byte>
FFmpegPlanes PlanesOf(const BasicPicture<Byte>& picture) {
    FFmpegPlanes planes;
    const std::array<int, 4> numbers = PlaneNumbers(picture.format);
    for (size_t plane = 0; plane < kComponents; ++plane) {
        const size_t number = size_t(numbers[plane]);
        planes.data[number] = const_cast<uint8_t*>(picture.planes[plane]);
        planes.steps[number] = int(picture.rowSteps[plane]);
    }
    return planes;
}

// Whether FFmpeg's scaler can work on the memory itself. It complains on the standard error output
// about rows at odd addresses, and reads and writes whole vectors, beyond a row's end.
template<class Byte>
bool SuitsScaler(const BasicPicture<Byte>& picture) {
    constexpr size_t kAlignment = 16, kVector = 32;
    for (int plane = 0; plane < kComponents; ++plane) {
        const PlaneSize size = SizeOfPlane(picture.format, picture.width, picture.height, plane);
        const auto address = reinterpret_cast<uintptr_t>(picture.planes[size_t(plane)]);
        const auto step = size_t(picture.rowSteps[size_t(plane)]);
        if (size.rowBytes % kVector != 0 || address % kAlignment != 0 || step % kAlignment != 0)
            return false;
    }
    return true;
}

// The same samples in planes of their own, which the scaler knows with every sampling.
AVPixelFormat PlanarFormat(const PictureFormat& format) {
    PictureFormat planar = format;
    planar.order = SampleOrder::Planar;
    planar.isHighEnd = false;
    const AVPixelFormat exact = FindPixelFormat(planar);
    if (exact != AV_PIX_FMT_NONE)
        return exact;
    planar.bits = 16;
    return FindPixelFormat(planar);
}

// What lies between a picture and the scaler. Without a frame, the scaler works on the picture
// itself.
struct Stage {
    AVPixelFormat format = AV_PIX_FMT_NONE;
    FrameOwner frame;
};

template<class Byte>
Stage MakeStage(const BasicPicture<Byte>& picture, int (*isSupported)(AVPixelFormat)) {
    const AVPixelFormat own = FindPixelFormat(picture.format);
    if (own != AV_PIX_FMT_NONE && isSupported(own) && SuitsScaler(picture))
        return {own, nullptr};
    const AVPixelFormat planar = PlanarFormat(picture.format);
    if (planar == AV_PIX_FMT_NONE || !isSupported(planar))
        return {};
    FrameOwner frame = MakeFrame(planar, picture.width, picture.height);
    if (!frame)
        return {};
    return {planar, std::move(frame)};
}

} // namespace

struct Scaler::State {
    bool Prepare(const ConverterSide& wantedInput, const ConverterSide& wantedOutput) {
        if (!converter || input != wantedInput || output != wantedOutput)
            converter = MakeConverter(wantedInput, wantedOutput, filter);
        input = wantedInput;
        output = wantedOutput;
        return converter != nullptr;
    }

    const int filter;
    ConverterSide input;
    ConverterSide output;
    SizeConverter converter;
};

Scaler::Scaler(ScalerFilter filter)
    : mState(new State{filter == ScalerFilter::Bicubic ? SWS_BICUBIC : SWS_BILINEAR, {}, {}, {}}) {}
Scaler::~Scaler() = default;
Scaler::Scaler(Scaler&&) noexcept = default;
Scaler& Scaler::operator=(Scaler&&) noexcept = default;

bool Scaler::Scale(const PictureView& source, const PictureTarget& target) {
    if (!IsUsable(source) || !IsUsable(target) || source.format.isRGB != target.format.isRGB)
        return false;
    if (source.width == target.width && source.height == target.height)
        return CopyPlanes(source, target);

    const Stage input = MakeStage(source, sws_isSupportedInput);
    const Stage output = MakeStage(target, sws_isSupportedOutput);
    if (input.format == AV_PIX_FMT_NONE || output.format == AV_PIX_FMT_NONE ||
        !mState->Prepare({input.format, source.width, source.height},
                         {output.format, target.width, target.height}))
        return false;
    if (input.frame && !CopyPlanes(source, TargetFrame(*input.frame)))
        return false;
    const FFmpegPlanes from = PlanesOf(input.frame ? ViewFrame(*input.frame) : source);
    const FFmpegPlanes to = PlanesOf(output.frame ? TargetFrame(*output.frame) : target);
    sws_scale(mState->converter.get(), from.data.data(), from.steps.data(), 0, source.height,
              to.data.data(), to.steps.data());
    return !output.frame || CopyPlanes(ViewFrame(*output.frame), target);
}

} // namespace FFmpegBridge
