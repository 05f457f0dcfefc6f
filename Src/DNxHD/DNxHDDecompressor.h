#pragma once

#include "DNxHD/DNxHDCodec.h"
#include "DNxHD/DNxHDLegacyAlpha.h"
#include "Framework/PixelRows.h"
#include "Wendrix/DecompressorBase.h"

#include <memory>
#include <mutex>
#include <optional>
#include <type_traits>

namespace Wendrix {

// Several threads may decode with one object; their frames take turns.
class DNxHDDecompressor : public DecompressorBase {
public:
    // Once for each object.
    CodecErrorType
    BeginDecompression(int width, int height, quonmediatypes::PixelFormat format,
                       const CodecParameters& parameters,
                       const quoncore::proplist::PropList& decoderParameters) override;
    CodecErrorType GetSupportedPixelFormats(PixelFormats& formats) override;
    CodecErrorType DecompressPixels(const void* data, size_t size, int width, int height,
                                    quonmediatypes::PixelFormat format, KPixHand& output,
                                    PerFrameSettings settings) override;

private:
    struct DeleteDecoder {
        void operator()(DNX_Decoder* decoder) const { DNX_DeleteDecoder(decoder); }
    };

    // What the SDK's decoder is set to.
    struct Configuration {
        DNX_CompressedFormat frame;
        DNX_RawFormat picture;
        DNX_DecodeOptions options;

        size_t PictureBytes(int height) const { return size_t(picture.rowBytes) * size_t(height); }
        bool operator==(const Configuration& other) const;
    };
    static_assert(std::has_unique_object_representations_v<Configuration>);

    // The way from a frame to the pixels that the host asks for.
    struct Plan {
        int width;  // of the pixels
        int height; // of these and of the SDK's picture
        quonmediatypes::PixelFormat format;
        int reduction;
        const DNxHD::HostFormat* delivered;
        int columns; // of the SDK's picture
        Configuration configuration;
    };

    struct Sample {
        const uint8_t* data;
        size_t size;
        size_t frameBytes; // without alpha that follows
    };

    int FindReduction(int width, int height) const;
    Plan MakePlan(const DNxHD::HostFormat& delivered, const quonmediatypes::PixelFormat& format,
                  int reduction) const;
    Configuration FillDecoderParams(const DNxHD::HostFormat& delivered, int reduction,
                                    int columns) const;
    int32_t Configure(const Configuration& configuration);
    CodecErrorType CheckFrame(Sample& sample);
    std::optional<DNxHD::Opacity> ReadLegacyAlpha(const Sample& sample, DNxHD::LegacyAlpha kind,
                                                  const Plan& plan);
    CodecErrorType Decode(const Sample& sample, const Plan& plan,
                          const Framework::PixelRows& pixels);
    static bool IsInPlace(const Plan& plan, const Framework::PixelRows& pixels);
    static bool TurnInPlace(const Plan& plan, const Framework::PixelRows& pixels);
    static bool Convert(const Plan& plan, const uint8_t* picture,
                        const Framework::PixelRows& pixels);

    const DNxHD::SDKUse mSDK;
    std::mutex mMutex; // for the whole of a frame: no other one may set the decoder anew
    std::unique_ptr<DNX_Decoder, DeleteDecoder> mDecoder;
    Configuration mConfiguration;
    DNxHD::Parameters mParameters{};
    int mWidth = 0;
    int mHeight = 0;
    int mCodedWidth = 0; // of the last frame
    bool mHasLegacyAlpha = false;
};

} // namespace Wendrix
