/*
 * Encodes one JPEG image per encoder and, depending on the mode, writes it to the caller, counts
 * its bytes or shows a preview. Each way of encoding checks the encoder's state, sets the image up
 * with Prepare, then goes through Begin, BeginRows, the driver's rows, FinishStream and
 * FinishImage. Whole images do so in one call; pushed rows spread it over BeginEncode and repeated
 * calls of EncodeFromContentReader, with mImage holding the state in between. Steps that write go
 * through Run, which keeps their failure in mError for later calls.
 */
#include "Encoding/JPEGEncoder.h"

#include "Core/Guard.h"
#include "Encoding/SegmentWriter.h"
#include "Encoding/StoredImage.h"
#include "Threading/ThreadPool.h"

#include <algorithm>

namespace JexJPEG::Impl {

namespace {

constexpr uint8_t kColorSegment = 14;

// Tells the reader that no more rows are wanted, however the scope ends.
class EndOnExit {
public:
    explicit EndOnExit(const JexJPEGTiledContentReader& reader) : mReader(reader) {}
    // An exception that left a destructor would end the program, and this one also runs while
    // another exception is on its way.
    ~EndOnExit() {
        try {
            if (mReader.end)
                mReader.end(mReader.context);
        } catch (...) { // nothing is left that it could end
        }
    }
    EndOnExit(const EndOnExit&) = delete;
    EndOnExit& operator=(const EndOnExit&) = delete;

private:
    const JexJPEGTiledContentReader& mReader;
};

void ThrowIfRefused(bool accepted) {
    if (!accepted)
        ThrowError(eJexJPEGErrorContentWriter);
}

// A plain cast would turn 70000 into 4464; here it becomes 65535.
uint16_t Saturate(uint32_t value) {
    return uint16_t(std::min<uint32_t>(value, UINT16_MAX));
}

} // namespace

EncoderParameters InitEncoderParameters() {
    return {.threadCount = JexThreading::GetProcessorCount(), .useSimd = 1, .reserved2 = 12};
}

// Only mSink is given the caller's writer. mCounter has a stream without one, whose byte count is
// what GetBytesWritten returns.
JPEGEncoder::JPEGEncoder(const JexJPEGWriter& writer, const EncoderOptions& options,
                         uint32_t variant)
    : mWriter(writer), mOptions(options), mVariant(variant),
      mCoding(ChooseCoding(options, variant)),
      mParameters(InitEncoderParameters()), mSink{JPEGOutputStream(writer)} {}

void JPEGEncoder::SetParameters(const EncoderParameters& parameters) {
    if (parameters.reserved == 1)
        ThrowInvalidArgument();
    mParameters = parameters;
    mParameters.simdLevel = parameters.useSimd && parameters.simdLevel ? 1 : 0;
    if (TakesBlocks() && parameters.deadZone == 1)
        ThrowInvalidArgument();
}

void JPEGEncoder::SetMode(uint32_t mode) {
    if ((mode & kCountBytes) && (mode & kWriteBytes))
        ThrowError(eJexJPEGErrorForeignException);
    mMode = mode;
    // An image under way holds a reference to its output stream, so the output isn't switched
    // below it. Without kWriteBytes, as for a preview alone, headers go to the counter and the
    // caller's writer gets nothing.
    if (!mImage)
        mOutput = mode & kWriteBytes ? &mSink : &mCounter;
}

template<typename Step>
void JPEGEncoder::Run(Step step, int32_t foreignCode) {
    // The error is stored before it is thrown. A failed step can leave mImage in place, which is
    // why the checks of later calls look at mError first.
    if (const int32_t error = Guard(step, foreignCode)) {
        mError = error;
        ThrowError(error);
    }
}

void JPEGEncoder::CheckCanBegin() const {
    if (mError)
        ThrowError(mError);
    if (mEnded)
        ThrowError(eJexJPEGErrorWriteFailed);
    if (mImage)
        ThrowInvalidArgument();
}

// After BeginEncode segments are still accepted, until the first rows bring the frame header.
void JPEGEncoder::CheckCanWriteSegments() const {
    if (mError)
        ThrowError(mError);
    if (mEnded)
        ThrowError(eJexJPEGErrorImageEnded);
    if (mImage && mImage->hasFrameHeader)
        ThrowInvalidArgument();
}

void JPEGEncoder::BeginStream() {
    // A count of zero means that nothing was written yet, so whichever call comes first writes
    // SOI. Each output has its own count.
    if (mOutput->stream.GetByteCount() == 0)
        WriteMarker(mOutput->stream, kSOI);
}

void JPEGEncoder::WriteBytes(const void* data, uint32_t size) {
    CheckCanWriteSegments();
    Run([&] { BeginStream(); });
    // Thrown outside Run, so a null pointer is refused without becoming the encoder's final error.
    if (!data)
        ThrowInvalidArgument();
    Run([&] { mOutput->stream.Write(data, size); });
}

void JPEGEncoder::WriteMarkerSegment(const JexJPEGMarkerSegment& segment) {
    // The 16-bit length field of a segment counts its own two bytes, which leaves 65535 - 2 =
    // 65533 for data.
    constexpr uint32_t kMaxSize = UINT16_MAX - 2;
    constexpr uint8_t kLastApplication = 15, kComment = 30;
    CheckCanWriteSegments();
    Run([&] { BeginStream(); });
    if (!segment.data || segment.size > kMaxSize ||
        (segment.index > kLastApplication && segment.index != kComment))
        ThrowInvalidArgument();
    // Indices 0 to 15 give APP0 to APP15, and 30 gives the comment marker: 0xE0 + 30 = 0xFE.
    Run([&] { WriteSegment(mOutput->stream, kAPP0 + segment.index, segment.data, segment.size); });
    mOutput->hasColorSegment |= segment.index == kColorSegment;
}

void JPEGEncoder::SetPreviewTaskScheduler(const JexJPEGTaskScheduler& scheduler) {
    if (!(mMode & kShowPreview))
        ThrowError(eJexJPEGErrorNoPreview);
    // The scheduler isn't kept for later. An image that is set up afterwards starts its preview
    // with the scheduler from its parameters.
    if (mImage && mImage->encode->preview)
        mImage->encode->preview->SetTaskScheduler(scheduler);
}

void JPEGEncoder::SetPreviewPlanes(const JexJPEGPlaneLayout& planes) {
    if (!(mMode & kShowPreview))
        ThrowError(eJexJPEGErrorNoPreview);
    mPreviewPlanes = planes;
}

// All that can be refused is refused here, before the first byte.
JPEGEncoder::Image JPEGEncoder::Prepare(const EncodeSetup& setup) const {
    // Tables that are chosen from the whole image can't be shown or counted before.
    if (setup.choosesQuantization && (mMode & (kCountBytes | kShowPreview)))
        ThrowError(eJexJPEGErrorForeignException);
    const EncodeResults results = {
        .takesBlocks = TakesBlocks(),
        .writesTables = mVariant != kEncodeBlocksWithoutTables,
        .writesScans = (mMode & (kCountBytes | kWriteBytes)) != 0,
        .showsPreview = (mMode & kShowPreview) != 0,
    };
    Image image;
    image.encode =
        std::make_unique<ImageEncode>(mOptions, mParameters, setup, results, mOutput->stream);
    image.isWritten = (mMode & kWriteBytes) != 0;
    return image;
}

void JPEGEncoder::Begin(Image image) {
    // The ImageEncode stays where it is on the heap when the image is moved, so this reference and
    // the one that the driver holds remain valid.
    const ImageEncode& encode = *image.encode;
    mImage = std::move(image);
    BeginStream();
    if (!encode.setup.choosesQuantization)
        encode.WriteQuantTables();
    // In a sequential image each MCU row is a restart interval, so that rows can be coded
    // independently: a width of 640 with MCUs of 16 pixels gives 40. For progressive images 0
    // turns restarts off.
    WriteDRI(encode.output, encode.Frame().IsProgressive() ? 0 : encode.Frame().McusPerRow());
}

void JPEGEncoder::BeginRows() {
    const ImageEncode& encode = *mImage->encode;
    // Comes before the early return because pushed bands get here repeatedly, and new planes count
    // from the first row that the current call encodes.
    if (encode.preview)
        encode.preview->SetPlanes(mPreviewPlanes, mImage->nextRow);
    if (mImage->hasFrameHeader)
        return;
    mImage->hasFrameHeader = true;
    if (encode.results.writesTables && !mOutput->hasColorSegment)
        WriteAPP14(encode.output,
                   encode.Frame().componentCount == 4 ? CodedColors::YCCK : CodedColors::YCbCr);
    WriteSOF(encode.output, encode.Frame());
}

void JPEGEncoder::FinishStream() {
    // The driver is destroyed when this function ends, while the ImageEncode that it refers to
    // still exists. RowsAtOnce asks the driver, so it can't be called on the image after this.
    const std::unique_ptr<BandDriver> driver = std::move(mImage->driver);
    driver->Finish();
    JPEGOutputStream& output = mImage->encode->output;
    WriteMarker(output, kEOI);
    output.Flush();
}

void JPEGEncoder::FinishImage() {
    // Read before the reset, which drops it. The image is gone and mEnded is set before the
    // caller's callback runs, so a callback that throws leaves no half-finished image behind.
    const bool isWritten = mImage->isWritten;
    mImage.reset();
    mEnded = true;
    if (isWritten && mWriter.finish)
        mWriter.finish(mWriter.context);
}

void JPEGEncoder::Encode(const JexJPEGImageInfo& info, const JexJPEGPlaneLayout& planes) {
    CheckCanBegin();
    Image image = Prepare(SetUpEncode(mOptions, mParameters, mCoding, info));
    // Still outside Run: a missing plane is refused before the first byte and doesn't end up in
    // mError.
    const SourceRows rows = image.encode->Locate(planes, 0, image.encode->SourceHeight());
    image.driver = MakeDriver(*image.encode);
    const auto encodeRows = [&] {
        Begin(std::move(image));
        BeginRows();
        if (mImage->driver->NeedsSample())
            mImage->driver->SampleRows(rows);
        mImage->driver->EncodeRows(rows);
        FinishStream();
        FinishImage();
    };
    Run(encodeRows, eJexJPEGErrorInsufficientMemory);
}

void JPEGEncoder::Encode(const JexJPEGImageInfo& info, const JexJPEGTiledContentReader& reader) {
    CheckCanBegin();
    if (!reader.read)
        ThrowInvalidArgument();
    Image image = Prepare(SetUpEncode(mOptions, mParameters, mCoding, info));
    image.driver = MakeDriver(*image.encode);
    Run([&] {
        Begin(std::move(image));
        ReadImage(reader);
        FinishImage();
    });
}

void JPEGEncoder::ReadImage(const JexJPEGTiledContentReader& reader) {
    const ImageEncode& encode = *mImage->encode;
    const uint32_t height = encode.SourceHeight();
    const uint32_t rowsAtOnce = mImage->RowsAtOnce();
    if (reader.begin)
        ThrowIfRefused(reader.begin(reader.context, rowsAtOnce, encode.Frame().width));
    // Made only after begin was accepted, so a reader that refuses there gets no call of end.
    const EndOnExit endOnExit(reader);
    BeginRows();
    const auto forEachBand = [&](auto use) {
        // With a height of 100 and 32 rows at once, the reader is asked for 32 rows at 0, 32 and
        // 64, then for the last 4 at 96.
        for (uint32_t row = 0; row < height; row += rowsAtOnce) {
            const uint32_t rowCount = std::min(rowsAtOnce, height - row);
            JexJPEGPlaneLayout layout = {};
            ThrowIfRefused(reader.read(
                reader.context,
                {uint16_t(row), 0, Saturate(rowCount), Saturate(encode.SourceBytesPerRow())},
                &layout));
            use(encode.Locate(layout, row, rowCount));
        }
    };
    // A driver that needs a sample sees the whole image first, so the reader has to deliver all
    // rows a second time, from row 0 again.
    if (mImage->driver->NeedsSample())
        forEachBand([&](const SourceRows& rows) { mImage->driver->SampleRows(rows); });
    forEachBand([&](const SourceRows& rows) { mImage->driver->EncodeRows(rows); });
    FinishStream();
}

void JPEGEncoder::EncodeCoefficients(const JexJPEGImageInfo& info, CoefficientSource& source,
                                     const QuantSettings& quantization) {
    CheckCanBegin();
    Image image = Prepare(SetUpEncode(mOptions, quantization, mCoding, info));
    std::unique_ptr<StoredImage> driver = MakeStoredImage(*image.encode);
    Run([&] {
        // Keeps the StoredImage reachable after the image has taken it over as a plain BandDriver.
        // It is valid until FinishStream, which destroys the driver.
        StoredImage& stored = *driver;
        image.driver = std::move(driver);
        Begin(std::move(image));
        BeginRows();
        stored.TakeCoefficients(source);
        FinishStream();
        FinishImage();
    });
}

void JPEGEncoder::BeginEncode(const JexJPEGImageInfo& info) {
    CheckCanBegin();
    CodingChoice coding = mCoding;
    if (coding.tables == TableOrigin::Sampled) // which would need all rows twice
        coding.tables = TableOrigin::Preset;
    Image image = Prepare(SetUpEncode(mOptions, mParameters, coding, info));
    image.driver = MakeDriver(*image.encode);
    // The buffer has room for as many rows as the driver takes at once, so the driver has to exist
    // by now.
    image.pushedRows = std::make_unique<JPEGBufferedContentReader>(
        image.encode->SourceBytesPerRow(), image.RowsAtOnce(),
        image.encode->Frame().componentCount);
    Run([&] { Begin(std::move(image)); });
}

// Such a band must continue where the last one ended: with nextRow at 32 and 5 rows held, its
// first row is 37.
const JPEGEncoder::Image& JPEGEncoder::FindPushedImage(const JexJPEGStripe& band) const {
    // A band with a first column says that its first row counts.
    if (!mImage || !mImage->pushedRows ||
        (band.firstColumn != 0 &&
         band.firstRow != mImage->nextRow + mImage->pushedRows->HeldRows()))
        ThrowInvalidArgument();
    return *mImage;
}

void JPEGEncoder::EncodeFromContentReader(const JexJPEGStripe& band,
                                          const JexJPEGPlaneLayout& planes) {
    if (mError)
        ThrowError(mError);
    if (mEnded)
        ThrowError(eJexJPEGErrorWriteFailed);
    FindPushedImage(band);
    Image& image = *mImage;
    const ImageEncode& encode = *image.encode;
    const uint32_t bandRows = encode.SourceRowCount(band.rowCount);
    const SourceRows pushed = encode.Locate(planes, image.nextRow, bandRows);
    Run([&] {
        BeginRows();
        image.pushedRows->AcceptBand(pushed.layout, bandRows);
        // With 16 rows at once, a height of 40 and bands of 10 rows, the first push encodes
        // nothing, the second rows 0 to 15, the third nothing, and the fourth rows 16 to 31 and
        // then the last 8, which finishes the image.
        while (image.nextRow < encode.SourceHeight()) {
            SourceRows rows = {{},
                               image.nextRow,
                               std::min(image.RowsAtOnce(), encode.SourceHeight() - image.nextRow)};
            // Too few rows are no failure: they have been copied, and the step ends until the next
            // push.
            if (!image.pushedRows->ReadRows(rows.rowCount, rows.layout))
                return;
            image.driver->EncodeRows(rows);
            image.nextRow += rows.rowCount;
            mPreviewPlanes = {}; // they are good for one call, but not used up by one that waits
        }
        FinishStream();
        FinishImage();
    });
}

JexJPEGStripe JPEGEncoder::GetBandInfo(const JexJPEGStripe& band) const {
    if (mError) // the image may be half taken down
        ThrowError(mError);
    const Image& image = FindPushedImage(band);
    const uint32_t ready =
        image.pushedRows->HeldRows() + image.encode->SourceRowCount(band.rowCount);
    const uint32_t left = image.encode->Frame().height - image.nextRow;
    // Rounded down to what the driver takes at once: 4 rows held and 30 pushed make 34, of which
    // 32 are encoded if it takes 16. When the rows reach the end of the image, all that is left
    // counts.
    const uint32_t rows = ready < left ? ready / image.RowsAtOnce() * image.RowsAtOnce() : left;
    return {uint16_t(image.nextRow), 0, uint16_t(rows), image.encode->Frame().width};
}

} // namespace JexJPEG::Impl
