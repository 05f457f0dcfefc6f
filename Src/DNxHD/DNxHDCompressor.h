#pragma once

#include "DNxHD/DNxHDCodec.h"
#include "Wendrix/CompressorBase.h"

#include <memory>

namespace Wendrix {

class DNxHDCompressor : public CompressorBase {
public:
    CodecErrorType GetSupportedPixelFormats(PixelFormats& formats) override;
    // Once for each object. Flag and quality aren't read: the compression id sets everything.
    CodecErrorType BeginCompression(int width, int height, bool flag, int quality,
                                    quonmediatypes::PixelFormat format,
                                    const CodecParameters& parameters) override;
    CodecErrorType CompressPixels(const void* pixels, size_t pixelBytes, int rowBytes,
                                  std::shared_ptr<quoncore::allocator::RecycledMemory>& output,
                                  size_t& outputSize) override;

private:
    struct DeleteEncoder {
        void operator()(DNX_Encoder* encoder) const { DNX_DeleteEncoder(encoder); }
    };
    // The frame from its top row on, as the host has it.
    struct Source {
        const uint8_t* top;
        int32_t step;
    };

    const DNxHD::HostFormat* FindSource() const;
    bool IsReadInPlace(const DNxHD::HostFormat& host, const Source& source) const;
    bool Convert(const DNxHD::HostFormat& host, const Source& source, uint8_t* picture) const;

    const DNxHD::SDKUse mSDK;
    std::unique_ptr<DNX_Encoder, DeleteEncoder> mEncoder;
    int mWidth = 0;
    int mHeight = 0;
    quonmediatypes::PixelFormat mFormat = quonmediatypes::kPixelFormat_bgra;
    DNxHD::Parameters mParameters{};
    DNX_CompressedFormat mCompressedFormat;
    int mColumns = 0; // of the rows that the SDK gets
    int mPictureRowBytes = 0;
};

} // namespace Wendrix
