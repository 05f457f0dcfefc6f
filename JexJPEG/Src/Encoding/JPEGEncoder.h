// What an encoder handle stands for.
#pragma once

#include "Encoding/BandDriver.h"
#include "Encoding/PushedRows.h"
#include "Stream/OutputStream.h"

#include <memory>
#include <optional>

namespace JexJPEG::Impl {

// Every processor that the process may use, vector kernels, exact arithmetic, no task scheduler.
EncoderParameters InitEncoderParameters();

// Writes one image. Once something has failed while the stream was being written, that is the
// answer of all later calls that would go on with it.
class JPEGEncoder final : public JPEGAllocator {
public:
    // Throws -102 for options that no stream can have.
    JPEGEncoder(const JexJPEGWriter& writer, const EncoderOptions& options, uint32_t variant);

    const EncoderParameters& GetParameters() const { return mParameters; }
    // An image that was set up goes on with what it was set up with; so it does for the mode.
    void SetParameters(const EncoderParameters& parameters);
    void SetMode(uint32_t mode);
    uint64_t GetBytesWritten() const { return mCounter.stream.GetByteCount(); }

    void WriteBytes(const void* data, uint32_t size);
    void WriteMarkerSegment(const JexJPEGMarkerSegment& segment);

    void SetPreviewTaskScheduler(const JexJPEGTaskScheduler& scheduler);
    // For the next call that encodes rows, from the first one that it encodes on.
    void SetPreviewPlanes(const JexJPEGPlaneLayout& planes);

    // The whole image.
    void Encode(const JexJPEGImageInfo& info, const JexJPEGTiledContentReader& reader);
    void Encode(const JexJPEGImageInfo& info, const JexJPEGPlaneLayout& planes);
    // Already quantised: the source's blocks are written as they are.
    void EncodeCoefficients(const JexJPEGImageInfo& info, CoefficientSource& source,
                            const QuantSettings& quantization);

    // Or rows as the caller has them.
    void BeginEncode(const JexJPEGImageInfo& info);
    void EncodeFromContentReader(const JexJPEGStripe& band, const JexJPEGPlaneLayout& planes);
    // The rows that pushing such a band would encode.
    JexJPEGStripe GetBandInfo(const JexJPEGStripe& band) const;

private:
    // Where bytes go, and what the caller has written there.
    struct Output {
        JPEGOutputStream stream;
        bool hasColorSegment = false;
    };
    // One image on its way. The driver refers to the encode.
    struct Image {
        std::unique_ptr<ImageEncode> encode;
        std::unique_ptr<BandDriver> driver;
        bool isWritten = false; // to the caller, who wants to hear of its end
        bool hasFrameHeader = false;
        uint32_t nextRow = 0; // the first one that wasn't encoded
        std::unique_ptr<JPEGBufferedContentReader> pushedRows;

        uint32_t RowsAtOnce() const { return driver->McuRowsAtOnce() * encode->McuRowHeight(); }
    };

    // What a step throws is final.
    template<typename Step>
    void Run(Step step, int32_t foreignCode = eJexJPEGErrorForeignException);
    void CheckCanBegin() const;
    void CheckCanWriteSegments() const;
    const Image& FindPushedImage(const JexJPEGStripe& band) const;
    bool TakesBlocks() const {
        return mVariant == kEncodeBlocks || mVariant == kEncodeBlocksWithoutTables;
    }

    Image Prepare(const EncodeSetup& setup) const;
    void BeginStream();
    void Begin(Image image);
    void BeginRows();
    void ReadImage(const JexJPEGTiledContentReader& reader);
    void FinishStream();
    void FinishImage();

    const JexJPEGWriter mWriter;
    const EncoderOptions mOptions;
    const uint32_t mVariant;
    const CodingChoice mCoding;
    EncoderParameters mParameters;
    uint32_t mMode = kWriteBytes;

    Output mSink;
    Output mCounter;
    Output* mOutput = &mSink;

    JexJPEGPlaneLayout mPreviewPlanes = {};
    std::optional<Image> mImage;
    bool mEnded = false;
    int32_t mError = eJexJPEGErrorNone;
};

} // namespace JexJPEG::Impl
