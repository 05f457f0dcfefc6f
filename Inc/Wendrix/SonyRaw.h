// Sony RAW frames that stay compressed until the host wants their pixels, and what the host tells
// the decoder of each frame.
#pragma once

#include "Wendrix/Export.h"

#include <Pelmora/IVideoFrame.h>
#include <quoncore/allocator.h>
#include <quoncore/classref.h>
#include <quoncore/guid.h>

#include <array>
#include <cstdint>
#include <memory>

namespace Wendrix {

// PerFrameSettings::data of a Sony RAW decompressor.
struct SonyRawFrameSettings {
    uint32_t hostValues[3] = {}; // not read
    uint32_t decodeMode = 0;     // as in SonyRawDecodeParams
};

// How a Sony RAW video frame becomes pixels. The record goes to the frame's SetDecodeParams as a
// std::shared_ptr<SonyRawDecodeParams>, and is shared from then on: it must not change any more.
//
// The decoder gives words of B, G and R from 0 to 32768. Each becomes its entry in the look-up
// table, times the factor of its colour, plus the offset; then the matrix applies, then the limits.
struct WENDRIX_API SonyRawDecodeParams {
    SonyRawDecodeParams();
    SonyRawDecodeParams(const SonyRawDecodeParams& other);
    SonyRawDecodeParams(SonyRawDecodeParams&& other) noexcept;
    SonyRawDecodeParams& operator=(const SonyRawDecodeParams& other);
    SonyRawDecodeParams& operator=(SonyRawDecodeParams&& other) noexcept;
    ~SonyRawDecodeParams();

    uint32_t imageWidth = 0; // of the recorded image, whatever size is asked for
    uint32_t imageHeight = 0;
    uint32_t cameraType = 0; // the importer's number
    int32_t decodeMode = 0;  // 2 and 3 switch the SDK's other mode on

    quoncore::utility::Guid lutId; // devices keep the table of an id; null: loaded for each frame
    std::shared_ptr<quoncore::allocator::RecycledMemory> compressedSample;
    float kernelValue0 = 0; // the factor of red
    float kernelValue1 = 0; // of green
    float kernelValue2 = 0; // of blue
    float kernelValue3 = 0; // the offset
    bool useMatrix = false;
    std::array<float, 9> matrix{};       // of red, green and blue, row by row
    const uint32_t* lutValues = nullptr; // 65536 floats, as their bits; the host's own memory
    uint64_t hostValue0 = 0;             // not read
    uint64_t hostValue1 = 0;
    float kernelValue4 = 0; // the lower limit
    float kernelValue5 = 0; // the upper limit
};

// A frame without pixels; it offers the interfaces of Tarvel/HardwareResident.h, and needs
// parameters before it is converted. Conversions answer 0, or with the picture unchanged
// - 0xa00f0001 when parameters, sample or table are missing, or the frame can't be decoded,
// - 0xa00f0006 without memory, or without a GPU to convert to a host frame,
// - 0xa00f000e for GPU frames of other devices than CUDA's and OpenCL's.
// Any thread may convert any frame.
WENDRIX_API int32_t
CreateSonyRawVideoFrame(quoncore::classref::InterfaceRef<Pelmora::IVideoFrame>& frame,
                        quonmediatypes::PixelFormat format, uint32_t width, uint32_t height,
                        const quonmediatypes::PixelAspectRatio& ratio,
                        const quonmediatypes::color::ColorSpace& colorSpace);

// Whether the SDK itself decodes on the GPU for this renderer (see GPURenderers.h). The first call
// finds the answers until SonyRaw::Terminate.
WENDRIX_API bool IsSonyRawGPUDecodeAvailable(const quoncore::utility::Guid& renderer);

namespace SonyRaw {

// Drops the decoders that conversions share. The host's session ends with it; frames may still be
// converted later, with new ones.
WENDRIX_API void Terminate();

} // namespace SonyRaw
} // namespace Wendrix
