#pragma once

#include "Core/Recovery.h"
#include "Decoding/BandDecoding.h"
#include "Decoding/JPEGDecoderBase.h"
#include "Decoding/StripeDelivery.h"
#include "Decoding/WholeImage.h"
#include "Parsing/MarkerParser.h"
#include "Parsing/Segments.h"
#include "Stream/StreamReader.h"
#include "Threading/WorkItems.h"

#include <atomic>
#include <memory>
#include <span>

namespace JexJPEG::Impl {

// How the function interface asks for a decoder.
enum class CreationMode : uint32_t {
    Normal = 0,
    Coefficients = 1, // delivers quantised coefficients in place of samples
    Half = 2,
    Quarter = 3,
    Eighth = 4, // as Normal: the creation options' divisors ask for this size
    ThreeQuarters = 5,
};

// By the reduced transforms, which deliver samples.
inline bool IsReduced(CreationMode mode) {
    return mode == CreationMode::Half || mode == CreationMode::Quarter ||
           mode == CreationMode::ThreeQuarters;
}

inline bool HasDivisors(const JexJPEGDecoderOptions& options, uint16_t divisor) {
    return options.horizontalDivisor == divisor && options.verticalDivisor == divisor;
}

// What DecodeWithMode does, as a set of bits. Without a size it reads the header only.
enum DecodeMode : uint32_t {
    kDecodeImage = 4,   // at the size that the decoder was made for
    kDecodeDCOnly = 8,  // at an eighth of the size, a sample for each block
    kWithoutOutput = 64 // for the content handler's sake; coefficients are still delivered
};

// Decodes one image from one stream, at full size or at what the transforms can reduce it to.
class JPEGDecoder final : public JPEGDecoderBase {
public:
    // Copies the records. Reads the options' tables stream.
    JPEGDecoder(const JexJPEGReader& source, const JexJPEGDecoderOptions& options, bool strict,
                const JexJPEGWarningHandler* warningHandler, bool buffered,
                CreationMode mode = CreationMode::Normal);

    void ReadHeader(const JexJPEGMetaDataHandler* handler, JexJPEGImageInfo& info,
                    JexJPEGTables* tables) override;
    void Decode(uint32_t colorType, const JexJPEGTiledContentWriter& writer) override;
    void DecodeInto(uint32_t colorType, const JexJPEGPlaneLayout& image) override;
    JexJPEGStripe GetStripeInfo() override;
    void DecodeNextStripe(const JexJPEGPlaneLayout& layout) override;
    bool HasMoreRows() override;
    void SetColorType(uint32_t colorType) override;
    void SetUpsampling(uint32_t mode) override;
    const JexJPEGDecodeOptions& GetOptions() const override { return mOptions; }
    void SetOptions(const JexJPEGDecodeOptions& options) override;
    void SetMaxDimensions(uint32_t width, uint32_t height) override;
    bool FitsMaxDimensions() override;
    bool HasFastPath() override;

    // To callers, an image in several scans is one stripe. The resampler takes it in short ones,
    // and so needs no memory for all of its samples.
    void UseShortStripes() { mShortStripes = true; }
    // The image's size and components, from its header.
    const FrameHeader& GetFrameHeader();

    // As Decode, without a look at the maximum dimensions.
    void DecodeWithMode(uint32_t colorType, const JexJPEGTiledContentWriter& writer, uint32_t mode);
    void DecodeWithoutOutput();
    // Decodes as many whole stripes as so many rows have room for, and returns how many rows they
    // filled. Throws -6 when there is none for the next stripe. The samples of a plane stand side
    // by side; interleaved, those of all planes alternate in the first one.
    uint32_t DecodeRows(uint8_t* const (&planes)[4], uint32_t rowCount, int64_t rowStep,
                        bool interleaved);

    // Bytes that the decoder has taken from its source and that don't belong to the image. Before
    // all rows are delivered, those that it hasn't used yet.
    uint32_t GetRemainingByteCount();
    void ResetDecodeOptions();
    // Null brings the default handler back. To be set before the header is read.
    void SetContentHandler(DecodeContentHandler* handler);

    // The encoder shows its own blocks as a decoder will see them. It describes the image in place
    // of a stream: component c uses table c, 64 values in natural order.
    void ConfigureFromEncoder(const FrameHeader& frame, uint32_t colorType,
                              std::span<const uint32_t* const> quantTables, bool sixteenBitTables,
                              uint8_t fillByte);
    void SetTaskScheduler(const JexJPEGTaskScheduler& scheduler);
    void SetPlaneLayout(const JexJPEGPlaneLayout& layout);
    // These two may be called from several threads at once, for different regions of one image.
    // Without a plane for each channel nothing is output.
    void SetRegionOptions(ColorTransform transform);
    void OutputRegion(const ChunkRecord& region) const;

private:
    // Runs a step of the decode. What it throws is final: every later call reports it again.
    template<typename Step>
    void Run(Step step);

    void ReadFirstScanHeader();
    void CheckMaxDimensions();
    bool HasReducedTransforms() const; // for the frame's sampling
    uint32_t OutputColorType() const;
    void ChooseOutput();
    void PrepareDecoding();
    void PreparePairs();
    uint32_t McuRowsPerStripe() const;
    void PrepareImage(uint32_t colorType);
    void DecodeStripe(const JexJPEGPlaneLayout& layout, uint32_t mcuRows); // without a writer
    void DecodeSinglePass();
    void DecodeScans(uint32_t mcuRowsPerStripe);
    void ReadWholeImage();
    bool DeliversProgressiveCoefficients() const;
    void DecodeProgressiveCoefficients();
    void ReadScans(WholeImage& image);

    JexJPEGReader mSource;
    JexJPEGDecoderOptions mCreationOptions;
    CreationMode mMode;
    Recovery mRecovery;
    std::unique_ptr<JPEGStreamReader> mReader;
    ParsedStream mStream;
    MarkerParser mParser;
    DecodeContentHandler* mBlockHandler = nullptr; // only one that somebody has set

    JexJPEGDecodeOptions mOptions = {};
    uint32_t mColorType = eJexJPEGColorFromImage; // as the caller asked
    uint32_t mMaxWidth = UINT16_MAX;
    uint32_t mMaxHeight = UINT16_MAX;

    std::atomic<ColorTransform> mRegionTransform{ColorTransform::Unknown};

    bool mHeaderRead = false;
    bool mSinglePass = false; // the first scan holds the whole image
    bool mShortStripes = false;
    bool mDecodingBegun = false;
    int32_t mError = eJexJPEGErrorNone;

    // What decoding needs is made when it begins. Work items refer to the members above the
    // scheduler, so it goes first and waits for them.
    StripeDelivery mDelivery;
    std::unique_ptr<BandDecoding> mBands;    // of an image in one scan
    std::unique_ptr<WholeImage> mWholeImage; // of any other, once its scans are read
    std::unique_ptr<TaskScheduler> mScheduler;
};

// A decoder without a stream, for the encoder's preview. Null when there is no memory for it.
JPEGDecoder* CreateJPEGDecoder() noexcept;
void DestroyJPEGDecoder(JPEGDecoder* decoder) noexcept;

} // namespace JexJPEG::Impl
