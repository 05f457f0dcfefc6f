#pragma once

#include "Decoding/JPEGDecoder.h"
#include "Scaling/ImageResampler.h"

#include <memory>

namespace JexJPEG::Impl {

// Delivers an image at any smaller size: a decoder inside gives it at full size, the resampler
// reduces its planes. Stripes have eight output rows.
class JPEGScaledDecoder final : public JPEGDecoderBase {
public:
    JPEGScaledDecoder(const JexJPEGReader& source, const JexJPEGDecoderOptions& options,
                      bool strict, const JexJPEGWarningHandler* warningHandler, bool buffered);

    void ReadHeader(const JexJPEGMetaDataHandler* handler, JexJPEGImageInfo& info,
                    JexJPEGTables* tables) override;
    void Decode(uint32_t colorType, const JexJPEGTiledContentWriter& writer) override;
    JexJPEGStripe GetStripeInfo() override;
    void DecodeNextStripe(const JexJPEGPlaneLayout& layout) override;
    bool HasMoreRows() override { return GetStripeInfo().rowCount > 0; }
    void SetColorType(uint32_t colorType) override;
    void SetUpsampling(uint32_t mode) override { mInner.SetUpsampling(mode); }
    const JexJPEGDecodeOptions& GetOptions() const override { return mInner.GetOptions(); }
    void SetOptions(const JexJPEGDecodeOptions& options) override { mInner.SetOptions(options); }
    void SetMaxDimensions(uint32_t width, uint32_t height) override {
        mInner.SetMaxDimensions(width, height);
    }
    bool FitsMaxDimensions() override { return mInner.FitsMaxDimensions(); }
    // Resampling has no shortcut; callers know the answer from the colour type alone.
    bool HasFastPath() override { return mColorType == eJexJPEGColorRGB; }

private:
    class InnerRows final : public RowSource {
    public:
        explicit InnerRows(JPEGDecoder& decoder) : mDecoder(decoder) {}
        uint32_t NextRowCount() override { return mDecoder.GetStripeInfo().rowCount; }
        void WriteRows(uint8_t* const (&planes)[4], int64_t rowStep) override;

    private:
        JPEGDecoder& mDecoder;
    };

    JexJPEGImageInfo OutputInfo();

    JPEGDecoder mInner;
    InnerRows mRows{mInner};
    const JexJPEGMetaDataHandler* mMetaDataHandler = nullptr;
    uint32_t mColorType = eJexJPEGColorFromImage;
    std::unique_ptr<ImageResampler> mResampler; // made for the first stripe
    uint32_t mNextRow = 0;
};

} // namespace JexJPEG::Impl
