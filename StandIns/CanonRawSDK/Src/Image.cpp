#include "CodedFrame.h"
#include "Development.h"
#include "Devices.h"
#include "Entry.h"
#include "HeaderPack.h"
#include "ProcessReference.h"

#include <CUDA/Runtime.h>

#include <bit>

namespace CanonRawSDK {
namespace {

struct Output {
    void* data;
    uint32_t size;
    uint32_t bits, channels, rowBytes, layout;

    bool Holds(uint64_t bytesOfRow, uint64_t height) const {
        return data && rowBytes >= bytesOfRow && uint64_t(rowBytes) * height <= size;
    }
};

// Rows of samples hold an even number, and there is an even number of rows.
uint32_t Even(uint32_t side) {
    return side + (side & 1);
}

CrmStatus GetSamples(const Output& output, Bytes frame, const ClipInfo& clip, uint32_t scale,
                     uint32_t* written) {
    const uint32_t width = clip.width / scale, height = Even(clip.height / scale);
    if (output.layout != CRM_OUTPUT_SAMPLES || output.rowBytes % 2 != 0 ||
        !output.Holds(uint64_t(width) * 2, height))
        return CRM_ERROR_INVALID_ARGUMENT;
    if (!ReadSamples(frame, clip.width, clip.height, scale, static_cast<uint16_t*>(output.data),
                     ptrdiff_t(output.rowBytes / 2)))
        return CRM_ERROR_DAMAGED_DATA;
    *written = output.rowBytes * height;
    return CRM_OK;
}

bool Fits(const Output& output, uint32_t width, uint32_t height) {
    const bool isRGB = output.layout == CRM_OUTPUT_RGB && output.bits == 8 && output.channels == 3;
    const bool isARGB =
        output.layout == CRM_OUTPUT_ARGB && output.bits == 16 && output.channels == 4;
    return (isRGB || isARGB) &&
           output.Holds(uint64_t(width) * output.channels * output.bits / 8, height);
}

CrmStatus Develop(CrmProcess& reference, const Output& output, Bytes samples, const ClipInfo& clip,
                  const CrmDevelopSettings& settings, const CrmImageSettings& image,
                  uint32_t* written) {
    const uint32_t width = clip.width / image.scale, height = clip.height / image.scale;
    const auto colors = FindColorRoad(settings, clip.colorTemperature);
    if (!colors || image.imageWidth != clip.width || image.imageHeight != clip.height ||
        image.quality < 1 || image.quality > 2 || !Fits(output, width, height) ||
        samples.size() < uint64_t(Even(width)) * Even(height) * 2 || !reference.team)
        return CRM_ERROR_INVALID_ARGUMENT;
    const RawCamera::MosaicRows mosaic{reinterpret_cast<const uint16_t*>(samples.data()),
                                       ptrdiff_t(Even(width)), int32_t(width), int32_t(height)};
    auto development =
        std::make_unique<Development>(mosaic, *colors, static_cast<uint8_t*>(output.data),
                                      ptrdiff_t(output.rowBytes), output.layout, *reference.team);
    if (image.deviceKind == CRM_DEVICE_CUDA) {
        const auto run = [](void* work) {
            std::unique_ptr<Development>(static_cast<Development*>(work))->Run();
        };
        if (cudaLaunchHostFunc(CurrentDevice().stream, run, development.get()) != cudaSuccess)
            return CRM_ERROR_NO_DEVICE;
        development.release(); // the stream's
    } else
        development->Run();
    *written = output.rowBytes * height;
    return CRM_OK;
}

bool MayUse(const CrmProcess& reference, uint32_t deviceKind) {
    return deviceKind == CRM_DEVICE_CPU || deviceKind == reference.settings.deviceKind;
}

} // namespace
} // namespace CanonRawSDK

using namespace CanonRawSDK;

CrmStatus CrmGetImage(CrmProcessRef reference, void* output, uint32_t outputSize, uint32_t* written,
                      uint32_t bits, uint32_t channels, uint32_t rowBytes, uint32_t layout,
                      const void* data, uint32_t dataSize, const CrmDevelopSettings* develop,
                      const CrmImageSettings* image, const void* pack, uint32_t packSize) {
    // Tests fail a stage by its own name.
    const char* const entry = image->develops ? "CrmGetImage, colors" : "CrmGetImage, samples";
    return Answer(entry, [&]() -> CrmStatus {
        const auto clip = ReadPack(pack, packSize);
        if (!clip)
            return CRM_ERROR_DAMAGED_DATA;
        if (CurrentDevice().kind == 0)
            return CRM_ERROR_NOT_INITIALIZED;
        if (!reference || !data || image->scale > 4 || !std::has_single_bit(image->scale) ||
            !MayUse(*reference, image->deviceKind))
            return CRM_ERROR_INVALID_ARGUMENT;
        if (reference->isBusy.exchange(true))
            return CRM_ERROR_BUSY;
        const struct Release {
            ~Release() { isBusy = false; }
            std::atomic<bool>& isBusy;
        } release{reference->isBusy};

        const Output target{output, outputSize, bits, channels, rowBytes, layout};
        const Bytes source{static_cast<const uint8_t*>(data), dataSize};
        return image->develops
                   ? Develop(*reference, target, source, *clip, *develop, *image, written)
                   : GetSamples(target, source, *clip, image->scale, written);
    });
}
