// Beside programs that do the same.
#include "RawCamera/CameraColor.h"
#include "SpeedRatio.h"

#include <OpenColorIO/OpenColorIO.h>
extern "C" {
#include <libswscale/swscale.h>
}

#include <random>

namespace OCIO = OCIO_NAMESPACE;
using namespace RawCamera;

namespace {

// A sensor's noise on a slope.
Mosaic MakeNoisyMosaic(int32_t width, int32_t height) {
    // A fixed seed gives the same noise in each run, so that times can be compared. The largest
    // sample is 3999 + 63 = 4062, which fits in 12 bits.
    std::mt19937 random(1);
    Mosaic mosaic{width, height, ColorFilter::RGGB, {}};
    for (int32_t y = 0; y < height; ++y)
        for (int32_t x = 0; x < width; ++x)
            mosaic.samples.push_back(uint16_t((x + y) / 4 % 4000 + int32_t(random() % 64)));
    return mosaic;
}

void MeasureDebayering(int32_t width, int32_t height) {
    const Mosaic mosaic = MakeNoisyMosaic(width, height);
    std::vector<uint16_t> rgb(size_t(width) * size_t(height) * 3);
    const auto develop = [&] {
        DevelopRows(mosaic, 0, height, rgb.data(), width * 3);
        KeepMemory(rgb.data());
    };
    SwsContext* const scaler =
        sws_getContext(width, height, AV_PIX_FMT_BAYER_RGGB16LE, width, height, AV_PIX_FMT_RGB48LE,
                       SWS_BILINEAR, nullptr, nullptr, nullptr);
    const auto scale = [&] {
        const uint8_t* const from[] = {reinterpret_cast<const uint8_t*>(mosaic.samples.data())};
        uint8_t* const to[] = {reinterpret_cast<uint8_t*>(rgb.data())};
        // swscale counts steps in bytes, DevelopRows in values: a row of 1920 pixels is 11520
        // bytes here and 5760 values there.
        const int fromStep[] = {width * 2}, toStep[] = {width * 6};
        sws_scale(scaler, from, fromStep, 0, height, to, toStep);
        KeepMemory(rgb.data());
    };
    const std::string name = std::to_string(width) + " x " + std::to_string(height);
    PrintSpeedRatio(name.c_str(), develop, scale);
    sws_freeContext(scaler);
}

void MeasureColors() {
    const auto camera = OCIO::BuiltinTransform::Create();
    camera->setStyle("SONY_SLOG3-SGAMUT3_to_ACES2065-1");
    const auto processor =
        OCIO::Config::CreateRaw()->getProcessor(camera)->getDefaultCPUProcessor();
    // This ends in Rec. 709 and the processor above in ACES, so the results differ. What compares
    // is the work: a curve, then a matrix.
    const ColorConversion conversion(kSonySLog3, kLinearRec709);

    constexpr long kPixels = 100'000;
    std::vector<float> codes(kPixels * 3), rgb;
    std::mt19937 random(1);
    // Multiples of 1/4095, as a sensor of 12 bits gives them.
    for (float& code : codes)
        code = float(random() % 4096) / 4095;
    const auto convert = [&] {
        // Convert works in place, so each run needs fresh codes, or it would take the last run's
        // light for codes. The copy is timed on both sides alike.
        rgb = codes;
        conversion.Convert(rgb.data(), kPixels);
    };
    const auto apply = [&] {
        rgb = codes;
        // Described after the copy, since `rgb` is empty until a first assignment gives it memory.
        OCIO::PackedImageDesc image(rgb.data(), kPixels, 1, 3);
        processor->apply(image);
    };
    PrintSpeedRatio("100000 pixels of S-Log3", convert, apply);
}

} // namespace

int main() {
    PrintSpeedHeader("debayering", "FFmpeg");
    MeasureDebayering(1920, 1080);
    MeasureDebayering(4096, 2160);
    PrintSpeedHeader("colours", "OpenColorIO");
    MeasureColors();
}
