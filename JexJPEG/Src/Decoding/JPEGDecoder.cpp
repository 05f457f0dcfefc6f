#include "Decoding/JPEGDecoder.h"

#include "Core/Guard.h"
#include "Parsing/TablesRecord.h"
#include "Stream/StreamReaderCache.h"
#include "Threading/ThreadPool.h"

#include <algorithm>
#include <new>

namespace JexJPEG::Impl {

namespace {

// Samples in a row of a transformed block.
uint8_t BlockSize(const JexJPEGDecoderOptions& options, CreationMode mode) {
    if (HasDivisors(options, 8))
        return 1;
    switch (mode) {
    case CreationMode::Half:
        return 4;
    case CreationMode::Quarter:
        return 2;
    case CreationMode::ThreeQuarters:
        return 6;
    default:
        return 8;
    }
}

std::unique_ptr<JPEGStreamReader> MakeReader(const JexJPEGReader& source, bool buffered) {
    if (buffered)
        return std::make_unique<JPEGStreamReaderCache>(source);
    return std::make_unique<JPEGStreamReader>(source);
}

uint32_t ColorTypeOf(const FrameHeader& frame) {
    constexpr uint32_t kTypes[] = {eJexJPEGColorFromImage, eJexJPEGColorGrey,
                                   eJexJPEGColorFromImage, eJexJPEGColorRGB,
                                   eJexJPEGColorFourComponents};
    return kTypes[frame.componentCount];
}

uint16_t OutputSize(uint16_t imageSize, uint16_t divisor, uint16_t target) {
    return divisor == 0 ? target : std::max<uint16_t>(imageSize / divisor, 1);
}

} // namespace

JPEGDecoder::JPEGDecoder(const JexJPEGReader& source, const JexJPEGDecoderOptions& options,
                         bool strict, const JexJPEGWarningHandler* warningHandler, bool buffered,
                         CreationMode mode)
    : mSource(source), mCreationOptions(options), mMode(mode), mRecovery(strict, warningHandler),
      mReader(MakeReader(mSource, buffered)), mParser(*mReader, mRecovery, mStream) {
    if (mode > CreationMode::ThreeQuarters || (IsReduced(mode) && !HasDivisors(options, 1)))
        ThrowInvalidArgument();
    ResetDecodeOptions();
    mDelivery.output.frame = &mStream.frame;
    mDelivery.output.quantTables = mStream.componentTables;
    mDelivery.output.blockSize = BlockSize(options, mode);
    if (mode == CreationMode::Coefficients)
        mDelivery.output.delivery = Delivery::Coefficients;
    if (options.tablesReader) {
        JPEGStreamReader tables(*options.tablesReader);
        MarkerParser(tables, mRecovery, mStream).ReadTables();
    }
}

template<typename Step>
void JPEGDecoder::Run(Step step) {
    if (const int32_t error = Guard(step)) {
        mError = error;
        ThrowError(error);
    }
}

void JPEGDecoder::ReadFirstScanHeader() {
    if (mError != eJexJPEGErrorNone)
        ThrowError(mError);
    if (mHeaderRead)
        return;
    Run([this] {
        const bool hasScan = mParser.ReadMarkers();
        if (mStream.frame.width == 0 || mStream.frame.height == 0)
            ThrowError(eJexJPEGErrorEmptyImage);
        if (!hasScan)
            ThrowError(eJexJPEGErrorNoScanData);
        if (IsReduced(mMode) && !HasReducedTransforms())
            ThrowError(eJexJPEGErrorNoReducedPath);
    });
    mSinglePass = !mStream.frame.IsProgressive() &&
                  mStream.scan.componentCount == mStream.frame.componentCount;
    mHeaderRead = true;
}

void JPEGDecoder::ReadHeader(const JexJPEGMetaDataHandler* handler, JexJPEGImageInfo& info,
                             JexJPEGTables* tables) {
    mParser.SetMetaDataHandler(handler);
    ReadFirstScanHeader();
    const FrameHeader& frame = mStream.frame;
    const JexJPEGDecoderOptions& options = mCreationOptions;
    const bool dcOnly = HasDivisors(options, 8);
    info.outputWidth =
        dcOnly ? uint16_t(frame.PaddedBlocksPerRow())
               : OutputSize(frame.width, options.horizontalDivisor, options.targetWidth);
    info.outputHeight =
        dcOnly ? uint16_t(frame.PaddedBlockRows())
               : OutputSize(frame.height, options.verticalDivisor, options.targetHeight);
    info.componentCount = frame.componentCount;
    info.colorType = mColorType != eJexJPEGColorFromImage ? mColorType : ColorTypeOf(frame);
    if (tables)
        FillTablesRecord(mStream, *tables);
    const auto isPossible = [](uint16_t size, uint16_t imageSize) {
        return size >= 1 && size <= imageSize;
    };
    if (!dcOnly && (!isPossible(info.outputWidth, frame.width) ||
                    !isPossible(info.outputHeight, frame.height)))
        ThrowInvalidArgument();
    CheckMaxDimensions();
}

const FrameHeader& JPEGDecoder::GetFrameHeader() {
    ReadFirstScanHeader();
    return mStream.frame;
}

void JPEGDecoder::SetMaxDimensions(uint32_t width, uint32_t height) {
    mMaxWidth = width;
    mMaxHeight = height;
}

bool JPEGDecoder::FitsMaxDimensions() {
    const FrameHeader& frame = GetFrameHeader();
    return frame.width <= mMaxWidth && frame.height <= mMaxHeight;
}

void JPEGDecoder::CheckMaxDimensions() {
    if (!FitsMaxDimensions())
        ThrowError(eJexJPEGErrorImageTooLarge);
}

void JPEGDecoder::SetColorType(uint32_t colorType) {
    if (colorType > eJexJPEGColorYCbCr || colorType == 3 || colorType == eJexJPEGColorInvertedCMYK)
        ThrowInvalidArgument();
    mColorType = colorType;
}

uint32_t JPEGDecoder::OutputColorType() const {
    if (mColorType != eJexJPEGColorFromImage)
        return mColorType;
    const uint32_t type = ColorTypeOf(mStream.frame);
    return type != eJexJPEGColorFromImage ? type : uint32_t{eJexJPEGColorRGB};
}

void JPEGDecoder::SetUpsampling(uint32_t mode) {
    const auto upsampling = static_cast<UpsamplingMode>(mode);
    if (upsampling != UpsamplingMode::Repeat && upsampling != UpsamplingMode::Average &&
        upsampling != UpsamplingMode::Slope)
        ThrowInvalidArgument();
    mDelivery.output.upsampling = upsampling;
}

void JPEGDecoder::SetOptions(const JexJPEGDecodeOptions& options) {
    if (options.reserved == 1)
        ThrowInvalidArgument();
    mOptions = options;
}

void JPEGDecoder::ResetDecodeOptions() {
    mOptions = {};
    mOptions.threadCount = JexThreading::GetProcessorCount();
    mOptions.vectorKernels = 1;
    mOptions.parallelRestartIntervals = 1;
}

bool JPEGDecoder::HasReducedTransforms() const {
    const FrameHeader& frame = mStream.frame;
    const auto hasFactors = [&](uint32_t c, uint8_t factor) {
        return frame.components[c].horizontal == factor && frame.components[c].vertical == factor;
    };
    return !frame.IsProgressive() && (hasFactors(0, 1) || hasFactors(0, 2)) && hasFactors(1, 1) &&
           hasFactors(2, 1);
}

bool JPEGDecoder::HasFastPath() {
    try {
        ReadFirstScanHeader();
    } catch (...) { // every other call reports it
        return false;
    }
    const uint32_t colorType = OutputColorType();
    return HasReducedTransforms() &&
           (colorType == eJexJPEGColorRGB || colorType == eJexJPEGColorGrey ||
            colorType == eJexJPEGColorFourComponents);
}

bool JPEGDecoder::HasMoreRows() {
    CheckMaxDimensions();
    return mDelivery.HasMoreRows();
}

JexJPEGStripe JPEGDecoder::GetStripeInfo() {
    CheckMaxDimensions();
    PrepareDecoding();
    return mDelivery.NextStripe(McuRowsPerStripe());
}

// From the options and the colour type as they are now.
void JPEGDecoder::ChooseOutput() {
    const uint32_t colorType = OutputColorType();
    ImageOutput& output = mDelivery.output;
    output.transforms = &ChooseInverseDCT(mOptions.vectorKernels, mOptions.fastTransform);
    output.transformPair = output.transforms == &kInverseDCTAVX2 && Processor::HasFastAVX512()
                               ? IDCTPairAVX512
                               : nullptr;
    output.fillFirstPlane = colorType == eJexJPEGColorARGB;
    ConverterRequest& request = mDelivery.request;
    request.componentCount = mStream.frame.componentCount;
    request.colorType = colorType;
    request.transform = mStream.GetColorTransform();
    request.vectorKernels = mOptions.vectorKernels;
}

// Everything that a caller can still put right is refused here, before the stream moves on.
void JPEGDecoder::PrepareDecoding() {
    if (IsReduced(mMode) && !HasFastPath())
        ThrowError(eJexJPEGErrorNoReducedPath);
    ChooseOutput();
    if (mDelivery.output.delivery == Delivery::Samples && !ChooseRowConverter(mDelivery.request))
        ThrowInvalidArgument();
    if (!mScheduler)
        mScheduler = std::make_unique<TaskScheduler>(mOptions.taskScheduler);
    if (mSinglePass && !mBands) {
        Run([this] {
            PreparePairs();
            mBands = std::make_unique<BandDecoding>(mStream, *mReader, mRecovery, mBlockHandler,
                                                    mOptions, mDelivery, *mScheduler);
        });
    }
}

// Smaller images are done before the tables would be.
void JPEGDecoder::PreparePairs() {
    constexpr uint32_t kFewestPixels = 1 << 16;
    const FrameHeader& frame = mStream.frame;
    const ScanHeader& scan = mStream.scan;
    if (frame.IsProgressive() || uint32_t{frame.width} * frame.height < kFewestPixels)
        return;
    for (uint32_t i = 0; i < scan.componentCount; ++i)
        mStream.huffmanTables.ac[scan.components[i].acTable].PreparePairs();
}

uint32_t JPEGDecoder::McuRowsPerStripe() const {
    if (mBands)
        return mBands->RowsPerStripe();
    const uint32_t mcuRows = mStream.frame.McuRows();
    return mShortStripes || mOptions.shortStripes ? std::clamp(mOptions.threadCount, 1u, mcuRows)
                                                  : mcuRows;
}

void JPEGDecoder::Decode(uint32_t colorType, const JexJPEGTiledContentWriter& writer) {
    CheckMaxDimensions();
    DecodeWithMode(colorType, writer, kDecodeImage);
}

void JPEGDecoder::DecodeWithoutOutput() {
    CheckMaxDimensions();
    DecodeWithMode(eJexJPEGColorFromImage, {}, kDecodeImage | kWithoutOutput);
}

void JPEGDecoder::DecodeWithMode(uint32_t colorType, const JexJPEGTiledContentWriter& writer,
                                 uint32_t mode) {
    ReadFirstScanHeader();
    if ((mode & (kDecodeImage | kDecodeDCOnly)) == 0)
        return;
    ImageOutput& output = mDelivery.output;
    if (mode & kDecodeDCOnly)
        output.blockSize = 1;
    if (mode & kWithoutOutput && output.delivery == Delivery::Samples)
        output.delivery = Delivery::Nothing;
    PrepareImage(colorType);
    mDecodingBegun = true;
    mDelivery.writer = ContentWriter(writer);
    Run([this] {
        if (mSinglePass)
            DecodeSinglePass();
        else if (DeliversProgressiveCoefficients())
            DecodeProgressiveCoefficients();
        else
            DecodeScans(mStream.frame.IsProgressive() ? McuRowsPerStripe() : 1);
    });
}

// Nobody waits for a stripe here, so the whole image is one.
void JPEGDecoder::DecodeInto(uint32_t colorType, const JexJPEGPlaneLayout& image) {
    CheckMaxDimensions();
    PrepareImage(colorType);
    DecodeStripe(image, mStream.frame.McuRows());
}

void JPEGDecoder::DecodeNextStripe(const JexJPEGPlaneLayout& layout) {
    CheckMaxDimensions();
    PrepareDecoding();
    if (mDelivery.HasMoreRows())
        DecodeStripe(layout, McuRowsPerStripe());
}

uint32_t JPEGDecoder::DecodeRows(uint8_t* const (&planes)[4], uint32_t rowCount, int64_t rowStep,
                                 bool interleaved) {
    JexJPEGStripe stripe = GetStripeInfo();
    if (rowCount < stripe.rowCount)
        ThrowError(eJexJPEGErrorStartOfFrame);
    const uint32_t planeCount = PlaneCount(OutputColorType(), mStream.frame.componentCount);
    JexJPEGPlaneLayout layout = {{}, interleaved ? planeCount : 1, rowStep, 4};
    for (uint32_t c = 0; c < planeCount; ++c)
        layout.planes[c] = interleaved ? planes[0] + c : planes[c];
    uint32_t filled = 0;
    while (stripe.rowCount > 0 && stripe.rowCount <= rowCount - filled) {
        DecodeNextStripe(layout);
        for (uint32_t c = 0; c < planeCount; ++c)
            layout.planes[c] += stripe.rowCount * rowStep;
        filled += stripe.rowCount;
        stripe = GetStripeInfo();
    }
    return filled;
}

uint32_t JPEGDecoder::GetRemainingByteCount() {
    if (mDecodingBegun && !mDelivery.HasMoreRows())
        mParser.PassEndOfImage();
    return mReader->BytesAvailable();
}

void JPEGDecoder::PrepareImage(uint32_t colorType) {
    SetColorType(colorType);
    PrepareDecoding();
    if (mDecodingBegun)
        ThrowError(eJexJPEGErrorNoScanData);
}

void JPEGDecoder::DecodeStripe(const JexJPEGPlaneLayout& layout, uint32_t mcuRows) {
    mDelivery.UsePlanes(layout);
    mDecodingBegun = true;
    Run([&] {
        if (mSinglePass) {
            const TaskScheduler::WaitOnExit wait(*mScheduler);
            mBands->DecodeStripe(mcuRows);
            mBands->FinishStripe();
        } else {
            ReadWholeImage();
            mWholeImage->OutputStripe(mDelivery, mcuRows, *mScheduler);
        }
    });
}

void JPEGDecoder::DecodeSinglePass() {
    const uint32_t rowsPerStripe = mBands->RowsPerStripe();
    const FinishOnExit finish(mDelivery.writer);
    const TaskScheduler::WaitOnExit wait(*mScheduler);
    mDelivery.writer.Start(mDelivery.NextStripe(rowsPerStripe).rowCount, mDelivery.output.Width(),
                           mDelivery.output.blockSize == 1);
    for (uint32_t row = 0; row < mStream.frame.McuRows(); row += rowsPerStripe)
        mBands->DecodeStripe(rowsPerStripe);
    mBands->FinishStripe();
}

void JPEGDecoder::DecodeScans(uint32_t mcuRowsPerStripe) {
    ReadWholeImage();
    if (mDelivery.output.delivery == Delivery::Nothing && mBlockHandler)
        mWholeImage->ReportBlocks(*mBlockHandler);
    mDelivery.writer.Start(mDelivery.NextStripe(mcuRowsPerStripe).rowCount,
                           mDelivery.output.Width(), false);
    const FinishOnExit finish(mDelivery.writer);
    while (mDelivery.HasMoreRows())
        mWholeImage->OutputStripe(mDelivery, mcuRowsPerStripe, *mScheduler);
}

void JPEGDecoder::ReadWholeImage() {
    if (mWholeImage)
        return;
    auto image = std::make_unique<WholeImage>(mStream.frame);
    ReadScans(*image);
    mWholeImage = std::move(image);
}

bool JPEGDecoder::DeliversProgressiveCoefficients() const {
    return mOptions.progressiveOption && mStream.frame.IsProgressive() &&
           mStream.frame.componentCount != 2 && mDelivery.output.delivery != Delivery::Nothing;
}

void JPEGDecoder::DecodeProgressiveCoefficients() {
    const ContentWriter& writer = mDelivery.writer;
    const uint32_t mcuRows = mStream.frame.McuRows();
    const JexJPEGStripe stripe = mDelivery.NextStripe(mcuRows);
    writer.Start(stripe.rowCount, stripe.columnCount, false);
    const FinishOnExit finish(writer);
    uint8_t*& buffer = mDelivery.output.planes.planes[0];
    writer.Tile(stripe, mDelivery.output.planes);
    if (!buffer || reinterpret_cast<uintptr_t>(buffer) % alignof(int16_t) != 0)
        ThrowInvalidArgument();
    WholeImage image(mStream.frame, buffer);
    ReadScans(image);
    mDelivery.End(stripe, mcuRows);
}

void JPEGDecoder::ReadScans(WholeImage& image) {
    do {
        PreparePairs();
        const ScanContext scan = {mStream.frame,           mStream.scan, mStream.huffmanTables,
                                  mStream.restartInterval, mRecovery,    mBlockHandler};
        if (mStream.frame.IsProgressive())
            image.DecodeProgressiveScan(scan, *mReader);
        else
            image.DecodeSequentialScan(scan, *mReader, mDelivery);
    } while (mParser.ReadMarkers());

    // Without chroma an image would pass for a grey one.
    const bool lacksComponent =
        std::any_of(mStream.componentTables, mStream.componentTables + mStream.frame.componentCount,
                    [](const QuantTableRecord& bound) { return !bound.defined; });
    if (lacksComponent && !mRecovery.Accepts(eJexJPEGErrorDataEndsEarly))
        ThrowError(eJexJPEGErrorDataEndsEarly);
}

void JPEGDecoder::SetContentHandler(DecodeContentHandler* handler) {
    mBlockHandler = handler;
    mParser.SetContentHandler(handler ? *handler : DefaultDecodeContentHandler::Instance());
}

} // namespace JexJPEG::Impl
