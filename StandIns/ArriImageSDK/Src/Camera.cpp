/*
 * Plays the camera's part: makes mosaics from Rec.709 pictures and the metadata that describe
 * them. ExposeSensor converts to the camera's colours and takes the mosaic, WriteFrame lays out
 * its samples as bytes, and DescribeFrame writes properties that the decoder reads. The same
 * CameraSettings must go to ExposeSensor and DescribeFrame, or the described filter and coding
 * won't fit the samples.
 */
#include "ArriImageSDK/Camera.h"

#include "CameraColors.h"

#include <quoncore/neverdestroyed.h>
#include <RawCamera/CameraColor.h>

#include <cstring>

namespace ArriImageSdk {

using namespace Metadata;

// Expects 3 * width * height floats. They are copied, as Convert works in place and the caller's
// picture is const. The conversion is built at the first call and kept for later ones.
RawCamera::Mosaic ExposeSensor(const float* rgb, int32_t width, int32_t height,
                               const CameraSettings& settings) {
    static quoncore::NeverDestroyed<const RawCamera::ColorConversion> conversion(
        RawCamera::kRec709, RawCamera::kArriLogC);
    const size_t pixelCount = size_t(width) * size_t(height);
    std::vector<float> colors(rgb, rgb + 3 * pixelCount);
    conversion->Convert(colors.data(), pixelCount);
    return RawCamera::TakeMosaic(colors.data(), width, height, settings.bits, settings.filter);
}

// Flip and flop are only noted here as 0 or 1; the decoder turns the picture by its own
// parameters, applyFlip and applyFlop.
SharedPtr<const IMetaElement> DescribeFrame(int32_t width, int32_t height,
                                            const CameraSettings& settings) {
    namespace Properties = Structural::Properties;
    const SharedPtr<IMetaElement> frame =
        makeMetaElement(Structural::Elements::arriRawPictureTrackDescriptor());
    const auto set = [&](std::string_view name, const auto& value) {
        frame->setProperty(name, makePropertyValue(value));
    };
    set(Properties::pictureEssenceCoding(), settings.coding);
    set(Properties::bitPackingType(), BitPackingType::unpacked_LSB_16bit());
    for (const std::string_view name : {Properties::width(), Properties::displayWidth()})
        set(name, uint32_t(width));
    for (const std::string_view name : {Properties::height(), Properties::displayHeight()})
        set(name, uint32_t(height));
    set(Properties::colorFilterArrayLayout(), settings.filter == RawCamera::ColorFilter::None
                                                  ? ColorFilterArrayLayout::none()
                                                  : ColorFilterArrayLayout::rggb());
    set(Properties::exposureIndex(), settings.exposureIndex);
    set(Properties::colorTemperature(), settings.colorTemperature);
    set(Properties::tint(), settings.tint);
    set(Properties::flip(), uint32_t(settings.flip));
    set(Properties::flop(), uint32_t(settings.flop));
    if (settings.addsGrain)
        frame->element(Structural::Elements::textureGen1());
    DescribeColorSpace(ListColorSpaces().front(),
                       *frame->element(Structural::Elements::colorSpace()));
    return frame;
}

// Samples keep the machine's byte order, two bytes each and without gaps between rows, so a row of
// 1920 samples takes 3840 bytes.
std::vector<uint8_t> WriteFrame(const RawCamera::Mosaic& mosaic) {
    std::vector<uint8_t> bytes(mosaic.samples.size() * sizeof(uint16_t));
    std::memcpy(bytes.data(), mosaic.samples.data(), bytes.size());
    return bytes;
}

} // namespace ArriImageSdk
