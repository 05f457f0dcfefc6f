#include "Core/Exceptions.h"
#include "Core/PlaneLayout.h"
#include "Decoding/JPEGDecoder.h"

#include <algorithm>

namespace JexJPEG::Impl {

JPEGDecoder* CreateJPEGDecoder() noexcept {
    try {
        return new JPEGDecoder({}, {1, 1, 0, 0, nullptr}, true, nullptr, true);
    } catch (...) {
        return nullptr;
    }
}

void DestroyJPEGDecoder(JPEGDecoder* decoder) noexcept {
    delete decoder;
}

void JPEGDecoder::ConfigureFromEncoder(const FrameHeader& frame, uint32_t colorType,
                                       std::span<const uint32_t* const> quantTables,
                                       bool sixteenBitTables, uint8_t fillByte) {
    SetColorType(colorType);
    mStream.frame = frame;
    for (uint32_t c = 0; c < frame.componentCount; ++c) {
        uint16_t values[64];
        std::transform(quantTables[c], quantTables[c] + 64, values, [=](uint32_t value) {
            return uint16_t(sixteenBitTables ? value : value & 0xFF);
        });
        mStream.componentTables[c] = BuildQuantTableRecord(values);
    }
    mDelivery.output.fillByte = fillByte;
    ChooseOutput();
}

void JPEGDecoder::SetTaskScheduler(const JexJPEGTaskScheduler& scheduler) {
    mOptions.taskScheduler = scheduler;
}

void JPEGDecoder::SetPlaneLayout(const JexJPEGPlaneLayout& layout) {
    mDelivery.output.planes = layout;
}

void JPEGDecoder::SetRegionOptions(ColorTransform transform) {
    mRegionTransform = transform;
}

void JPEGDecoder::OutputRegion(const ChunkRecord& region) const {
    ConverterRequest request = mDelivery.request;
    request.transform = mRegionTransform;
    ImageOutput output = mDelivery.output;
    output.convert = ChooseRowConverter(request);
    if (!output.convert)
        ThrowInvalidArgument();
    if (HasPlanes(output.planes, PlaneCount(request.colorType, request.componentCount)))
        OutputChunk(region, output);
}

} // namespace JexJPEG::Impl
