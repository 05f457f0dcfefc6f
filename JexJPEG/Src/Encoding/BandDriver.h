#pragma once

#include "Encoding/ImageEncode.h"

#include <cstdint>
#include <memory>

namespace JexJPEG::Impl {

// One way to take an image through the encoder. Rows come from top to bottom; each call brings
// whole MCU rows, but for the image's last one.
class BandDriver : public JPEGAllocator {
public:
    // How many MCU rows the driver can work on at once.
    virtual uint32_t McuRowsAtOnce() const { return 1; }
    // Whether all rows have to go through SampleRows first.
    virtual bool NeedsSample() const { return false; }
    virtual void SampleRows(const SourceRows&) {}

    virtual void EncodeRows(const SourceRows& rows) = 0;
    // After the last row. What is missing then is the end-of-image marker.
    virtual void Finish() {}
};

// Where the coefficients of an image come from that has no pixels.
class CoefficientSource {
public:
    virtual ~CoefficientSource() = default;
    // All quantised blocks of a component, in natural order, MCU after MCU as BlockIndex orders
    // them.
    virtual void Fill(int16_t* values, uint64_t valueCount, uint32_t component) = 0;
};

class StoredImage;

std::unique_ptr<BandDriver> MakeDriver(ImageEncode& image);
// For an image that comes as coefficients.
std::unique_ptr<StoredImage> MakeStoredImage(ImageEncode& image);

} // namespace JexJPEG::Impl
