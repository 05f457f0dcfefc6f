#pragma once

#include "Core/Allocation.h"
#include "JexJPEG/Records.h"

#include <cstdint>

namespace JexJPEG::Impl {

// What a decoder handle does, whichever way the output size is reached. Failures are thrown as
// Exception. Every operation that needs the header reads it first.
class JPEGDecoderBase : public JPEGAllocator {
public:
    // The handler may be null and stays in use until the next call; the tables may be null. The
    // info is filled before an image above the maximum dimensions is refused.
    virtual void ReadHeader(const JexJPEGMetaDataHandler* handler, JexJPEGImageInfo& info,
                            JexJPEGTables* tables) = 0;

    // The whole image to a writer or into the caller's planes, or stripe by stripe; each way once.
    virtual void Decode(uint32_t colorType, const JexJPEGTiledContentWriter& writer) = 0;
    virtual void DecodeInto(uint32_t colorType, const JexJPEGPlaneLayout& image);
    virtual JexJPEGStripe GetStripeInfo() = 0;
    virtual void DecodeNextStripe(const JexJPEGPlaneLayout& layout) = 0;
    virtual bool HasMoreRows() = 0;

    virtual void SetColorType(uint32_t colorType) = 0;
    virtual void SetUpsampling(uint32_t mode) = 0;
    virtual const JexJPEGDecodeOptions& GetOptions() const = 0;
    virtual void SetOptions(const JexJPEGDecodeOptions& options) = 0;
    virtual void SetMaxDimensions(uint32_t width, uint32_t height) = 0;
    virtual bool FitsMaxDimensions() = 0;
    // Whether the reduced transforms serve the image's sampling and colour type.
    virtual bool HasFastPath() = 0;
};

} // namespace JexJPEG::Impl
