// The plain records and result codes that the library's functions, classes and callbacks exchange.
#pragma once

#include <cstddef>
#include <cstdint>

// Result codes: 0 is success, every failure is negative.
enum JexJPEGError : int32_t {
    eJexJPEGErrorNone = 0,

    // The stream is malformed.
    eJexJPEGErrorQuantTable = -1,
    eJexJPEGErrorQuantTableNumber = -2, // number above 3, or a scan uses an undefined table
    eJexJPEGErrorHuffmanTable = -3,
    eJexJPEGErrorStartOfScan = -4,
    eJexJPEGErrorStartOfFrame = -6,
    eJexJPEGErrorNoScanData = -7, // also: a second start of image
    eJexJPEGErrorQuantPrecision = -8,
    eJexJPEGErrorComponentCount = -9,
    eJexJPEGErrorEmptyImage = -11,

    eJexJPEGErrorInvalidArgument = -102,
    eJexJPEGErrorInsufficientMemory = -103,
    eJexJPEGErrorImageEnded = -104, // bytes written after the end of the image
    eJexJPEGErrorWriteFailed = -105,
    eJexJPEGErrorReadFailed = -106,
    eJexJPEGErrorSkipFailed = -107,
    eJexJPEGErrorForeignException = -108,
    eJexJPEGErrorScanBeforeFrame = -109,
    eJexJPEGErrorScanBeforeQuantTable = -110,
    eJexJPEGErrorScanBeforeHuffmanTable = -111,
    eJexJPEGErrorSamplingFactor = -112,
    eJexJPEGErrorNoPreview = -120, // the encoder's mode has none

    eJexJPEGErrorHuffmanSymbol = -300,
    eJexJPEGErrorDataEndsEarly = -301,
    eJexJPEGErrorContentWriter =
        -350, // a tiled content writer's or reader's function answered false
    eJexJPEGErrorInvalidTaskScheduler = -353,
    eJexJPEGErrorNotImplemented = -500,
    eJexJPEGErrorTooManyScans = -601,
    eJexJPEGErrorImageTooLarge = -602,
    eJexJPEGErrorNoReducedPath = -603,
};

// What a caller's planes hold. Decoding delivers all of these but the inverted CMYK; encoding takes
// RGB, grey, four components (CMYK: amounts of ink), native and inverted CMYK. Any other value is
// refused with eJexJPEGErrorInvalidArgument.
enum JexJPEGColorType : uint32_t {
    eJexJPEGColorFromImage = 0, // by component count: 1 gives grey, 3 RGB, 4 four components
    eJexJPEGColorRGB = 1,
    eJexJPEGColorGrey = 2,
    eJexJPEGColorFourComponents = 4,
    eJexJPEGColorThreeComponents = 5, // without colour conversion
    eJexJPEGColorARGB = 6,            // 255 in plane 0, then red, green, blue
    eJexJPEGColorNative = 7,          // every component as coded
    eJexJPEGColorInvertedCMYK = 8,    // 255 minus the amount of ink
    eJexJPEGColorYCbCr = 9,           // luma, then Cb and Cr, in full range, whatever is coded
};

namespace JexThreading {

// The unit of work of a task scheduler.
struct Task {
    void* context;
    uint32_t (*function)(void* context); // 0 is success
    const char* name;                    // static text, for traces
};

} // namespace JexThreading

// Where the library's parallel work runs. A worker is opaque to the library; it calls createWorker
// once for each scheduler object, wait before it reads results, releaseWorker at the end.
struct JexJPEGTaskScheduler {
    void* (*createWorker)(void* reserved1, void* reserved2);
    // Copies the task. Non-zero when one has failed: this one and later ones aren't run then.
    uint32_t (*schedule)(void* worker, const JexThreading::Task* task);
    uint64_t (*wait)(void* worker); // high half: non-zero when a task of this worker ever failed
    void (*reserved4)();
    void (*reserved5)();
    void (*releaseWorker)(void* worker);
};

// Kind 0 is an object of the library, kind 1 a data buffer. Both functions are called from several
// threads at once. A block goes back with the kind it was allocated with.
struct JexJPEGAllocatorHooks {
    void* context;
    void* (*allocate)(void* context, uint64_t size, uint32_t kind);
    void (*free)(void* context, void* block, uint32_t kind);
};

struct JexJPEGMemorySource {
    const void* data;
    uint32_t size;
};

// Callback records. Every function receives the record's context first.

struct JexJPEGReader {
    void* context;
    bool (*skip)(void* context, uint32_t count);
    bool (*read)(void* context, void* buffer, uint32_t count, uint32_t* bytesRead);
    void (*release)(void* context); // never called by the library
};

// Asked about recoverable problems (-301, -300) of a tolerant decoder: true goes on with what was
// read, false makes the code final. Calls come one at a time, though not always from one thread.
struct JexJPEGWarningHandler {
    void* context;
    bool (*notify)(void* context, int32_t code);
};

// Where a metadata handler wants a segment's payload.
struct JexJPEGSegmentRequest {
    void* buffer;    // null on entry
    uint16_t length; // the payload's length on entry
    uint8_t appNumber;
};

struct JexJPEGMetaDataHandler {
    void* context;
    void (*begin)(void* context, uint32_t appNumber, uint32_t length,
                  JexJPEGSegmentRequest* request);
    void (*data)(void* context, uint32_t appNumber, uint32_t length, void* buffer,
                 uint8_t readSucceeded);
};

// Caller memory that receives or holds samples, one byte each. A plane of the first "planeCount"
// that a decode doesn't deliver keeps its samples, but nobody else may write there meanwhile.
struct JexJPEGPlaneLayout {
    uint8_t* planes[4];  // the sample at the first column of the first row
    uint32_t columnStep; // bytes from a sample to its right neighbour
    int64_t rowStep;     // bytes from a row to the next one below; may be negative
    uint8_t planeCount;  // how many of the pointers go on from stripe to stripe
};

// A rectangle of samples.
struct JexJPEGStripe {
    uint16_t firstRow;
    uint16_t firstColumn;
    uint16_t rowCount;
    uint16_t columnCount;
};

// The caller says for each stripe where its samples go. The layout comes as the last stripe left
// it; when there is no tileDone, its pointers have moved on to the rows below. A false answer ends
// decoding with -350. Finish comes last, also after a failure, unless an image in several scans was
// refused at its start; at a resampled size it only comes after the last row.
struct JexJPEGTiledContentWriter {
    void* context;
    bool (*start)(void* context, uint32_t rows, uint32_t width, uint8_t dcOnly);
    bool (*tile)(void* context, JexJPEGStripe stripe, JexJPEGPlaneLayout* layout);
    bool (*tileDone)(void* context, JexJPEGStripe stripe, const JexJPEGPlaneLayout* layout);
    void (*finish)(void* context);
};

// The encoder's output. Write takes all bytes or answers false, which ends the encode; its flag is
// 0. Finish may be null; it comes after the last byte of an image that was written whole.
struct JexJPEGWriter {
    void* context;
    bool (*write)(void* context, const void* data, uint32_t size, uint8_t flag);
    void (*finish)(void* context);
};

// The encoder's input: the caller says for each band of rows where its samples are, which must stay
// until the next call. Planes point to the band's first row. Begin and end may be null; end follows
// every begin that answered true. With sampled statistics the image is read twice, from the top.
struct JexJPEGTiledContentReader {
    void* context;
    bool (*begin)(void* context, uint32_t bandRows, uint32_t width);
    bool (*read)(void* context, JexJPEGStripe band, JexJPEGPlaneLayout* layout);
    void (*end)(void* context);
};

struct JexJPEGDecoderOptions {
    uint16_t horizontalDivisor; // output width = image width / divisor; 0 takes the target width
    uint16_t verticalDivisor;
    uint16_t targetWidth;
    uint16_t targetHeight;
    const JexJPEGReader* tablesReader; // an abbreviated stream of tables, read during creation
};

struct JexJPEGDecodeOptions {
    uint32_t threadCount;               // the most parts into which one piece of work is split
    uint8_t vectorKernels;              // 0 selects the scalar kernels
    JexJPEGTaskScheduler taskScheduler; // must be set before the first decode
    uint8_t fastTransform;              // the vector transform with its own rounding
    uint8_t reserved;                   // must not be 1
    uint8_t parallelRestartIntervals;   // decode restart intervals in parallel bands
    uint8_t shortStripes;               // else a progressive image is a single stripe

    // JexJPEGDecoderDecodeToWriter then delivers a progressive image's quantised coefficients in
    // place of samples, unless it has two components. The writer gives one buffer for the image as
    // plane 0, on an even address and of this many bytes:
    //     16 * width * n + 128 * n * h * v * MCUs
    // with n components and the largest sampling factors h and v. Behind its first 16 * width * n
    // bytes, which stay free, value b * 64 * n + k * n + c is coefficient k (in natural order) of
    // component c's block b (MCU after MCU). When h and v are both above 1, a component with only m
    // blocks in an MCU lies another height * width / (h * v - m) * n values further on.
    uint8_t progressiveOption;
};

struct JexJPEGImageInfo {
    uint16_t outputWidth;
    uint16_t outputHeight;
    uint8_t componentCount; // an encoder reads it for native images only
    uint32_t colorType;
};

struct JexJPEGTables {
    uint16_t quantization[4][64]; // in zigzag order
    uint8_t horizontalSampling[4];
    uint8_t verticalSampling[4];
    uint8_t quantizationSelector[4];
    uint8_t componentCount;

    // Of the last scan, by scan component. "sharing" names the first component with the same table.
    uint8_t dcCodeCounts[4][16];
    uint8_t dcSymbols[4][256];
    uint8_t dcSharing[4];
    uint8_t dcComponentCount;
    uint8_t acCodeCounts[4][16];
    uint8_t acSymbols[4][256];
    uint8_t acSharing[4];
    uint8_t acComponentCount;

    uint32_t frameKind; // 1 baseline, 2 extended sequential, 3 progressive
};

// --- Encoding ---------------------------------------------------------------------------------

namespace JexJPEG {

// How an encode chooses its quantisation tables. Other values are refused.
enum QuantMethod : uint32_t {
    kCoarsestQuality = 0, // built-in tables by quality, with chroma sampled 2 x 2 up to 6
    kFinestQuality = 12,
    kCustomTables = 101,
    kOptimizedTables401 = 401, // from the image: small, with optimised Huffman tables only
    kOptimizedTables402 = 402,
    kOptimizedTables403 = 403, // the finest
    kScaledTables = 501,
};

// Values that aren't listed count as baseline.
enum CodingMode : uint32_t {
    kBaseline = 1,
    kExtendedSequential = 2,
    kProgressive = 3,             // two bands of frequencies
    kProgressiveAlso = 4,         // the same
    kProgressiveRefined = 5,      // two bands, the last bit apart
    kProgressiveFourBands = 6,    // four bands of frequencies
    kProgressiveRefinedTwice = 7, // two bands, the last two bits apart
};

// Values that aren't listed count as sampled. Progressive images always have optimised tables.
enum HuffmanMode : uint32_t {
    kSampledHuffman = 0,   // made for every tenth column of MCUs
    kOptimizedHuffman = 2, // made for the whole image, which stays in memory until its end
    kPresetHuffman = 3,    // by quality
    kCustomHuffman = 4,    // for baseline images
};

// Tables that are a built-in one times a factor.
struct ScaledTables {
    float scale;
    float compress;        // how much of what is above a value's visible limit stays
    uint32_t flags;        // bits 1 to 3 choose the luminance table, 4 and 5 that of chrominance
    uint16_t maxValue;     // at most 255 counts
    uint8_t horizontal[4]; // sampling factors by component
    uint8_t vertical[4];
};

// Sampling factors are 1 to 4 and divide the largest one; an MCU holds at most 10 blocks.
struct EncoderOptions {
    uint32_t method; // QuantMethod

    // For kCustomTables: values from 1 to 255 in zigzag order.
    uint16_t customTables[4][64];
    uint8_t customHorizontal[4]; // sampling factors by component
    uint8_t customVertical[4];
    uint8_t customTableOfComponent[4];
    uint8_t reserved[4];

    ScaledTables scaledTables;

    // For kCustomHuffman: lists as a DHT segment has them, without a code of ones alone, and which
    // one each component uses, 0 or 1. A list goes into the stream under its own number.
    uint8_t dcCounts[4][16];
    uint8_t dcSymbols[4][256];
    uint8_t dcSelector[4];
    uint8_t dcTableCount;
    uint8_t acCounts[4][16];
    uint8_t acSymbols[4][256];
    uint8_t acSelector[4];
    uint8_t acTableCount;

    uint32_t codingMode;  // CodingMode
    uint32_t huffmanMode; // HuffmanMode
};

static_assert(sizeof(ScaledTables) == 24 && offsetof(EncoderOptions, scaledTables) == 532);
static_assert(offsetof(EncoderOptions, customHorizontal) == 516);
static_assert(offsetof(EncoderOptions, customTableOfComponent) == 524);
static_assert(offsetof(EncoderOptions, dcCounts) == 556);
static_assert(offsetof(EncoderOptions, dcSymbols) == 620);
static_assert(offsetof(EncoderOptions, dcSelector) == 1644);
static_assert(offsetof(EncoderOptions, acCounts) == 1649);
static_assert(offsetof(EncoderOptions, acSymbols) == 1713);
static_assert(offsetof(EncoderOptions, acSelector) == 2737);
static_assert(offsetof(EncoderOptions, codingMode) == 2744 && sizeof(EncoderOptions) == 2752);

struct EncoderParameters {
    uint32_t threadCount;               // the most MCU rows that are encoded at once; 0 counts as 1
    uint8_t useSimd;                    // 0 selects the scalar kernels, and clears simdLevel
    JexJPEGTaskScheduler taskScheduler; // all null: the calling thread does everything
    uint8_t simdLevel;                  // 0: exact arithmetic; else 16 bits, faster
    uint8_t reserved;                   // must not be 1
    uint8_t deadZone;                   // 1: built-in tables drop more small coefficients
    uint32_t reserved2;
};

static_assert(offsetof(EncoderParameters, taskScheduler) == 8);
static_assert(offsetof(EncoderParameters, simdLevel) == 56);
static_assert(offsetof(EncoderParameters, reserved2) == 60 && sizeof(EncoderParameters) == 64);

// Where an encode's results go, as a set of bits; counting and writing exclude each other.
enum EncoderMode : uint32_t {
    kCountBytes = 1, // JexJPEGEncoderGetEncodedSize tells how many; the writer gets nothing
    kWriteBytes = 2,
    kShowPreview = 4, // in the planes of JexJPEGEncoderSetPreviewPlanes
};

// What an encoder's planes hold.
enum EncoderVariant : uint32_t {
    kEncodeSamples = 0,
    // Quantised coefficients, for custom tables of both kinds and baseline images. Plane c is
    // component c's: in each MCU H x V places (the largest sampling factors) for blocks of 64
    // 16-bit values in natural order, of which the component's own h x v blocks take the first. MCU
    // follows MCU, so a row of MCUs is as long as 8 * V rows of 16 * H * MCUs bytes.
    kEncodeBlocksWithoutTables = 1, // for streams whose tables stand elsewhere
    kEncodeBlocks = 2,
};

} // namespace JexJPEG

// An application segment of the caller's, or with index 30 a comment.
struct JexJPEGMarkerSegment {
    const void* data;
    uint16_t size; // at most 65533
    uint8_t index; // 0 to 15, or 30
};
