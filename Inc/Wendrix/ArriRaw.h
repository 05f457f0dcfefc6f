// What the host tells the ARRI RAW decoder of each frame, and ARRI RAW frames that stay compressed
// until the host wants their pixels.
#pragma once

#include "Wendrix/Export.h"

#include <ArriImageSDK/Transform.h>
#include <Pelmora/IVideoFrame.h>
#include <quoncore/allocator.h>
#include <quoncore/classref.h>
#include <quoncore/guid.h>

#include <cstdint>
#include <memory>
#include <vector>

namespace Wendrix {

struct ArriRawChainSettings {
    uint32_t hostWord0 = 0;            // not read, as all host words
    int32_t keepDecoderColorSpace = 0; // 0 converts to Rec. 709
    uint32_t hostWord8 = 0;
    uint32_t exposureIndex = 800;
    double tint = 0;
    double colorTemperature = 5600; // kelvin
    uint64_t hostValues[2] = {};
};

// PerFrameSettings::data of an ARRI RAW decompressor.
struct ArriRawFrameDescription {
    ArriImageSdk::SharedPtr<const ArriImageSdk::Metadata::IMetaElement> metadata;
    int32_t sampleIndex = 0;
    int32_t numerator = 0; // of the frame's time
    int32_t denominator = 1;
    ArriRawChainSettings settings;
    uint8_t isValid = 0;         // others are refused
    uint8_t isSingleChannel = 0; // of a camera without a colour filter
};

// How an ARRI RAW video frame becomes pixels: a sample, and the transforms that it goes through.
// The record goes to the frame's SetDecodeParams as a std::shared_ptr<ArriRawDecodeParams>, and is
// shared from then on: it must not change any more.
struct WENDRIX_API ArriRawDecodeParams {
    ArriRawDecodeParams();
    ArriRawDecodeParams(const ArriRawDecodeParams& other);
    ArriRawDecodeParams(ArriRawDecodeParams&& other) noexcept; // leaves no pointers behind
    ArriRawDecodeParams& operator=(const ArriRawDecodeParams& other);
    ArriRawDecodeParams& operator=(ArriRawDecodeParams&& other) noexcept;
    ~ArriRawDecodeParams();

    uint32_t hostWord0 = 0; // not read
    uint32_t hostWord1 = 0;
    uint64_t hostValue64 = 0;
    std::shared_ptr<quoncore::allocator::RecycledMemory> compressedSample; // for its size alone

    // The renderer's platform is that of the frame. What transforms answer in its memory, and what
    // they need besides, comes from `platformAllocator`, other output from `hostAllocator`.
    ArriImageSdk::SharedPtr<ArriImageSdk::Platform::IMemoryAllocator> hostAllocator;
    ArriImageSdk::SharedPtr<ArriImageSdk::Platform::IMemoryAllocator> platformAllocator;
    ArriImageSdk::SharedPtr<ArriImageSdk::Platform::IComputeDevice> computeDevice;
    uint32_t cudaDevice = 0; // with `selectCudaDevice`

    ArriImageSdk::SharedPtr<ArriImageSdk::Transform::IAsyncSample> inputSample;
    std::vector<ArriImageSdk::SharedPtr<ArriImageSdk::Transform::ITransformInstance>>
        transformInstances;
    bool monochrome = false; // the last one answers one channel, not three
    bool selectCudaDevice = false;
};

// A frame without pixels; it offers the interfaces of Tarvel/HardwareResident.h, and needs
// parameters before it is converted. The renderer (see GPURenderers.h) is the frame's for good, and
// that of its clones. 0xa00f000c without GPU acceleration.
//
// Conversions answer 0, or with the picture unchanged
// - 0xa00f0001 when parameters are missing, the frame can't be decoded, or its picture doesn't fit
//   the target,
// - 0xa00f0006 without memory, or for host frames of a renderer without a device.
// Exceptions of the SDK leave them.
WENDRIX_API int32_t CreateArriRawVideoFrame(
    quoncore::classref::InterfaceRef<Pelmora::IVideoFrame>& frame,
    quonmediatypes::PixelFormat format, uint32_t width, uint32_t height,
    const quonmediatypes::PixelAspectRatio& ratio,
    const quonmediatypes::color::ColorSpace& colorSpace, const quoncore::utility::Guid& renderer);

} // namespace Wendrix
