/*
 * Makes frames as a camera would record them, out of a picture that is a formula. Record samples
 * CodesAt at each pixel, reduces the colours to a mosaic, encodes it plainly or with HDE, and
 * describes it with the same settings. ColorAt sends the same codes through CameraWitness, so a
 * test can compare a decoded pixel with the colour due at its place.
 */
#include "Recording.h"

#include "CameraWitness.h"

#include <HDEDecoder/Encoder.h>

using ArriImageSdk::CameraSettings;
namespace Coding = ArriImageSdk::Metadata::PictureEssenceCoding;

const CameraSettings kUncompressed12{.coding = Coding::arriraw_uncompressed_12bit()};
const CameraSettings kUncompressed13{.coding = Coding::arriraw_uncompressed_13bit(), .bits = 13};
const CameraSettings kHde12{.coding = "ARRIRAW HDE Compressed Picture Coding 12bit"};
const CameraSettings kHde12Reverse{.coding = "ARRIRAW HDE Compressed Picture Coding 12bit Reverse"};
const CameraSettings kHde13{.coding = "ARRIRAW HDE Compressed Picture Coding 13bit", .bits = 13};

std::array<float, 3> CodesAt(double x, double y) {
    // Over the whole picture the three channels stay between 0.25 and 0.57, so neither end of the
    // code range cuts a slope off.
    const double code = 0.25 + 0.2 * x + 0.1 * y;
    return {float(code + 0.02 * x), float(code + 0.01 - 0.02 * y), float(code - 0.01 * x)};
}

std::array<float, 3> ColorAt(double x, double y) {
    // Made at the first call and kept for later ones.
    static const CameraWitness witness("ARRI_ALEXA-LOGC-EI800-AWG_to_ACES2065-1");
    return witness.Rec709(CodesAt(x, y));
}

Recording Record(const CameraSettings& camera, int width, int height) {
    std::vector<float> codes;
    for (int y = 0; y < height; ++y)
        for (int x = 0; x < width; ++x) {
            // Samples lie at the centres of pixels: in a width of 162 the first is at 0.5 / 162,
            // the last at 161.5 / 162.
            const auto rgb = CodesAt((x + 0.5) / width, (y + 0.5) / height);
            codes.insert(codes.end(), rgb.begin(), rgb.end());
        }
    const RawCamera::Mosaic mosaic =
        RawCamera::TakeMosaic(codes.data(), width, height, camera.bits, camera.filter);
    Recording recording;
    // The name of the coding decides. One with HDE in it that is neither of the two 12-bit names
    // is encoded as 13-bit.
    if (camera.coding.find("HDE") == camera.coding.npos)
        recording.bytes = ArriImageSdk::WriteFrame(mosaic);
    else
        recording.bytes = HDEDecoder::EncodeFrame(
            mosaic, camera.coding == kHde12.coding          ? codex_hde_native_12bit
                    : camera.coding == kHde12Reverse.coding ? codex_hde_native_12bit_reverse
                                                            : codex_hde_native_13bit);
    recording.description.metadata = ArriImageSdk::DescribeFrame(width, height, camera);
    recording.description.settings.exposureIndex = camera.exposureIndex;
    recording.description.settings.colorTemperature = camera.colorTemperature;
    recording.description.settings.tint = camera.tint;
    recording.description.isValid = 1;
    recording.description.isSingleChannel = camera.filter == RawCamera::ColorFilter::None;
    return recording;
}
