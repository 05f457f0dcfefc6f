/*
 * Converts developed pictures between the listed colour spaces. Configure offers output
 * descriptions that differ from the input in their colour space alone; MakeWork takes one of them
 * and builds the conversion between the two. The work cuts the picture into pieces of pixels,
 * regardless of rows, and lets the shared Processors convert them into the target, leaving the
 * sample as it was.
 */
#include "CameraColors.h"
#include "PictureTransform.h"
#include "Processors.h"

#include <algorithm>
#include <array>

namespace ArriImageSdk::Transform {

namespace Elements = Metadata::Structural::Elements;
namespace Properties = Metadata::Structural::Properties;

namespace {

// Null and unknown names both throw. The reference points into the static table, so Configure can
// compare entries by address.
const NamedColorSpace& GetColorSpace(const IMetaElement* colorSpace) {
    const NamedColorSpace* named = colorSpace ? FindColorSpace(*colorSpace) : nullptr;
    if (!named)
        throw Result(ErrorCode::InvalidArgument, "Unknown colour space");
    return *named;
}

class Factory final : public PictureFactory {
public:
    Factory() : PictureFactory(UUID("0b1f0b6e-6c35-4d0e-8f59-0f6d5c1f7a11")) {}

private:
    Outputs Configure(const IMetaElement& input, const IMetaElement* parameters) const override {
        if (input.name() != Elements::pictureDescriptor())
            throw Result(ErrorCode::InvalidArgument, "No developed picture: " + input.name());
        // Called just for its check, so that an input in an unknown space is refused here and not
        // first in MakeWork.
        GetColorSpace(input.element(Elements::colorSpace()));
        // The parameters are themselves a colour space element. Without them there is one output
        // for each listed space, the input's own included.
        const NamedColorSpace* wanted = parameters ? &GetColorSpace(parameters) : nullptr;
        Outputs outputs;
        for (const NamedColorSpace& named : ListColorSpaces()) {
            if (wanted && &named != wanted)
                continue;
            // A clone keeps size, pitch and filter layout, which the conversion doesn't change.
            const SharedPtr<IMetaElement> output = input.clone();
            DescribeColorSpace(named, *output->element(Elements::colorSpace()));
            outputs.push_back(output);
        }
        return outputs;
    }

    PictureWork MakeWork(const IMetaElement& input, const IMetaElement*,
                         const IMetaElement& output) const override {
        const auto conversion = std::make_shared<const RawCamera::ColorConversion>(
            GetColorSpace(input.element(Elements::colorSpace())).space,
            GetColorSpace(output.element(Elements::colorSpace())).space);
        const size_t pixels = size_t(GetProperty<uint32_t>(input, Properties::width())) *
                              GetProperty<uint32_t>(input, Properties::height());
        // The channels follow from the pitch: 23040 bytes for 1920 pixels are 23040 / (1920 * 4) =
        // 3, and 7680 bytes are 1. The max keeps a width of 0 from dividing.
        const size_t channels =
            GetProperty<uint32_t>(input, Properties::pitch()) /
            (std::max(GetProperty<uint32_t>(input, Properties::width()), 1u) * sizeof(float));
        const size_t bytes = pixels * channels * sizeof(float);
        return {
            bytes,
            [=](const IAsyncSample& sample) {
                return sample.memory()->size() < bytes
                           ? Result(ErrorCode::InvalidImage, "The sample is too small")
                           : Result::success();
            },
            [=, processors = Processors::Share()](const IAsyncSample& sample, void* target) {
                const auto* const from = static_cast<const float*>(sample.memory()->data());
                auto* const to = static_cast<float*>(target);
                // Pieces don't overlap in the target, so threads need no lock. 10000 pixels make
                // (10000 + 4095) / 4096 = 3 pieces, the last with 10000 - 8192 = 1808.
                const auto convert = [&](int32_t piece, size_t) {
                    const size_t first = size_t(piece) * kPiecePixels;
                    const size_t count = std::min(kPiecePixels, pixels - first);
                    if (channels == 3)
                        ConvertColors(*conversion, from + 3 * first, to + 3 * first, count);
                    else
                        ConvertGrey(*conversion, from + first, to + first, count);
                };
                processors->Run(int32_t((pixels + kPiecePixels - 1) / kPiecePixels), convert);
            },
        };
    }

    // Also sets the size of ConvertGrey's buffer on the stack, so a piece must not hold more
    // pixels than this.
    static constexpr size_t kPiecePixels = 4096;

    static void ConvertColors(const RawCamera::ColorConversion& conversion, const float* from,
                              float* to, size_t pixels) {
        // Convert works in place, so the colours are copied to the target first and the source
        // stays unchanged.
        std::copy_n(from, 3 * pixels, to);
        conversion.Convert(to, pixels);
    }

    // Grey stays grey, so that one channel of the result is all of it.
    static void ConvertGrey(const RawCamera::ColorConversion& conversion, const float* from,
                            float* to, size_t pixels) {
        // Each grey value is repeated as R, G and B, since i / 3 gives 0, 0, 0, 1, 1, 1 and so on.
        // After converting, the green of each pixel is kept.
        std::array<float, 3 * kPiecePixels> rgb;
        for (size_t i = 0; i < 3 * pixels; ++i)
            rgb[i] = from[i / 3];
        conversion.Convert(rgb.data(), pixels);
        for (size_t i = 0; i < pixels; ++i)
            to[i] = rgb[3 * i + 1];
    }
};

} // namespace

SharedPtr<ITransformFactory> ColorSpaceConverter::makeFactory() {
    if (Calls::Enter("ColorSpaceConverter::makeFactory"))
        return {};
    return makeShared<Factory>();
}

} // namespace ArriImageSdk::Transform
