// Decodes ProRes frames (SMPTE RDD 36). Most callers need the first half of this file: whole
// frames, spread over worker threads. The second half decodes one macroblock row at a time for
// callers that cut frames into rows and bring their own threads.
#pragma once

#include <Processor/InstructionSet.h>

#include <cstdint>

struct ProResDecoderHandle;

namespace ProResDecoder {

enum Result : int32_t {
    kSuccess = 0,
    kDamagedData = -4,   // good slices have been written; nothing when the frame has no order
    kBadArgument = -50,  // nothing has been written
    kOutOfMemory = -108, // the picture may be incomplete
};

// Compressed data may lie in several pieces; `next` is null at the last one.
struct BufferChunk {
    const uint8_t* data;
    uint64_t size;
    const BufferChunk* next;
};

struct FrameHeaderInfo {
    uint32_t headerSize;
    uint32_t width;
    uint32_t height;        // of the frame, also when it holds two fields
    uint32_t chromaFormat;  // 2: 4:2:2, 3: 4:4:4
    uint32_t interlaceMode; // 0 progressive, 1 top field first, 2 bottom field first
    uint32_t colourPrimaries;
    uint32_t transferCharacteristic;
    uint32_t matrixCoefficients;
    uint32_t sourceFormat; // the layout it was encoded from, 0 when unknown
    uint32_t alphaType;    // 0 none, 1 8-bit, 2 16-bit
    uint8_t loadLumaMatrix;
    uint8_t loadChromaMatrix;
    uint8_t lumaMatrix[64]; // raster order; written only when its flag is set
    uint8_t chromaMatrix[64];
};

// `chunk` starts with the header, 8 bytes behind the frame's start. Returns the header's size, 0
// for one that can't be read.
uint32_t ParseFrameHeader(FrameHeaderInfo* header, const BufferChunk* chunk);

// Finished rows, to be changed in place.
struct PostProcessRequest {
    uint8_t* source;
    int32_t width; // pixels
    int32_t sourceStride;
    uint8_t* target; // the same rows
    uint32_t param;
    int32_t targetStride;
    int32_t rows;
};

// The output layout by its code: "2vuy", "v210", "v216", "w216", "w210", "r408", "v408", "y408",
// "y416", "r4fl", 32 (A R G B bytes), "BGRA", "b64a", "R10k", "r210" or "n302". ProResEncoder.h
// describes them; "w216" is "v216" with 10 bits a sample, and "w210" has those at the low end of
// its words.
struct OutputDescription {
    uint32_t pixelFormat;
    uint32_t postProcessParam;
    // May be null. Called once for each macroblock row, for several rows at once on the worker
    // threads, of which the calling one may be the first.
    void (*postProcess)(const PostProcessRequest& request);
};

struct TargetPicture {
    uint8_t* pixels;  // the first byte of the top row
    int32_t rowBytes; // from a row to the next one below; negative for bottom-up pictures
    uint32_t width;   // the frame's size >> reduction
    uint32_t height;
    uint32_t reduction; // 0 to 3: full size to an eighth; "2vuy", "r408" and "y408" only
    uint8_t skipAlpha;  // write opaque alpha, whatever the frame has
    // 4096 bytes that map 12-bit R', G' and B' to the bytes of 32 and "BGRA"; null: plain scaling.
    const uint8_t* table;
    OutputDescription output;
};

// Starts the worker threads; a count below 1 means one a processor, at most 64. The hook, when
// given, runs once on each of them. Null when the threads can't be started. A handle belongs to one
// thread at a time; handles are independent of each other. Kernels use the widest instructions that
// `widest` and this processor allow; the pictures are always the same.
ProResDecoderHandle* Create(int32_t threadCount, void (*threadStartHook)(),
                            Processor::InstructionSet widest = Processor::InstructionSet::AVX2);

// `frame` starts with the frame's size. `alphaOpaque` may be null; it becomes 1 when the frame has
// no alpha, or when all of it was decoded and is opaque.
int32_t DecodeFrame(ProResDecoderHandle* handle, const BufferChunk* frame,
                    const TargetPicture* target, uint8_t* alphaOpaque);

// Calls work(context, 0) to work(context, count - 1) on the handle's worker threads, several at
// once, and returns when all have returned: for what a caller does with a decoded picture. The work
// must not throw.
void RunOnWorkers(ProResDecoderHandle* handle, uint32_t count,
                  void (*work)(void* context, uint32_t index), void* context);

void Destroy(ProResDecoderHandle* handle);

// ---- Macroblock rows ----
// Reduction factors h and v shrink the output 2^h times across and 2^v times down: a macroblock
// becomes (16 >> h) x (16 >> v) pixels, its blocks (8 >> h) x (8 >> v) samples. An instruction set
// names the kernels to run and has to be available.

class BitReader;
struct SliceState;
struct PictureContext;

// Writes the macroblock whose top left pixel is `dst`. `blocks` holds 16-bit samples as the inverse
// transform leaves them, aligned to 16 bytes: the four luma blocks (top left, top right, bottom
// left, bottom right), then Cb and Cr alternating (4:2:2: top, bottom; 4:4:4: top left, bottom
// left, top right, bottom right). `rows` is 0 to 16 >> v; each row is written whole. `alpha` is the
// sample of the top left pixel in the alpha plane, which always has the full size; null without
// alpha.
using PixelStore = void(uint8_t* dst, const int16_t* blocks, int32_t dstStride, int32_t rows,
                        const uint8_t* alpha, uint32_t alphaStride, uint32_t matrix,
                        const uint8_t* table);

// Chosen once a picture, then only read.
struct PixelStoreSelection {
    const OutputDescription* description;
    uint32_t chromaFormat;
    uint8_t alpha;            // the picture's alpha is written
    uint8_t direct;           // 0: the stores write a row buffer, which is converted row by row
    uint32_t storeFormat;     // what the stores write
    int32_t macroblockBytes;  // of one row of a macroblock in that format
    PixelStore* store;        // null: this combination isn't supported
    PixelStore* alignedStore; // when address, stride and macroblockBytes are multiples of 16
    int32_t streaming;        // 1: the stores need a fence
};

PixelStoreSelection*
SelectPixelStore(PixelStoreSelection* selection, const OutputDescription* description,
                 uint32_t chromaFormat, uint32_t hReduction, uint32_t vReduction, uint8_t alpha,
                 Processor::InstructionSet instructionSet = Processor::AvailableInstructionSet());

// Fills width x height samples, rows `stride` bytes apart, and tells whether all are opaque.
using AlphaDecoder = bool(const BitReader& reader, uint8_t* plane, uint32_t stride, uint32_t width,
                          uint32_t height);

struct AlphaDecoderEntry {
    uint32_t alphaType;      // as in the frame header
    uint32_t bytesPerSample; // of the alpha plane
    AlphaDecoder* decode;    // null: the output shows no alpha of this picture
};

AlphaDecoderEntry* SelectAlphaDecoder(AlphaDecoderEntry* entry, uint32_t alphaType,
                                      uint32_t outputFormat, uint8_t skipAlpha);

// Dequantises and transforms `blockCount` blocks that follow each other, a multiple of four, into
// another buffer. All sides are aligned to 16 bytes when a block has 8 samples or more. `matrix`
// has 64 entries, whatever the block's shape. A sample s stands for the code s + 2^(outputBits -
// 1).
using InverseTransform = void(const int16_t* coefficients, int16_t* samples, uint32_t outputBits,
                              const uint16_t* matrix, uint32_t blockCount);

// Null for reductions that no store knows.
InverseTransform* SelectInverseTransform(
    uint32_t hReduction, uint32_t vReduction,
    Processor::InstructionSet instructionSet = Processor::AvailableInstructionSet());

// What the stores of this format expect.
uint32_t SelectOutputBits(uint32_t storeFormat);

struct PictureContext {
    int32_t dstStride;
    int32_t width; // at full size
    uint32_t hReduction;
    uint32_t vReduction;
    int32_t blocksPerMacroblock; // 8 for 4:2:2, 12 for 4:4:4
    const uint8_t* scan;         // scan position -> raster index in the reduced block
    uint32_t scanLength;
    AlphaDecoderEntry alphaEntry;
    InverseTransform* inverseTransform;
    uint32_t outputBits;
    PixelStoreSelection pixelStore;
    uint32_t matrix; // colour-matrix code
    const uint8_t* lumaMatrix;
    const uint8_t* chromaMatrix;
    const uint8_t* table;
    // For the kernels that aren't chosen above.
    Processor::InstructionSet instructionSet = Processor::AvailableInstructionSet();
};

// The first group is the caller's to fill, the second the decoder's.
struct SliceJob {
    const uint8_t* data; // the slice's first byte, `available` bytes before its chunk's end
    uint64_t available;
    const BufferChunk* next;
    int32_t sliceSize;
    int32_t macroblockCount; // 1, 2, 4 or 8
    int32_t rows;            // of the output, 0 to 16 >> v
    const PictureContext* picture;

    PixelStore* store;
    uint8_t* dst;
    int32_t dstStride;
    int32_t visiblePixels; // of an output row, up to the picture's right edge
    uint8_t* alpha;
    uint32_t alphaStride;
    uint8_t isStored; // 0: its header is damaged
};

struct MacroblockRow {
    SliceJob* slices; // from left to right
    int32_t sliceCount;
    int32_t macroblocksPerRow;
    uint8_t* dst;
    uint8_t allOpaque; // an answer; untouched when `rows` is 0
};

// Buffers that live from row to row and grow to the largest. One thread at a time uses a context.
struct DecoderContext {
    uint8_t* rowBuffer;
    int32_t rowBufferCapacity; // bytes a row
    int32_t rowBufferStride;
    uint8_t* alphaBuffer;
    int32_t alphaBufferCapacity;
    int32_t alphaBufferStride;
    SliceState* sliceState; // null when there was no memory for it
};

DecoderContext* InitializeContext(DecoderContext* context);
void ReleaseContext(DecoderContext* context);

// Writes the output rows of one macroblock row. A damaged slice leaves its part of the output as it
// was, or black where rows are converted; the others are decoded all the same.
Result DecodeMacroblockRow(DecoderContext* context, MacroblockRow* row);

} // namespace ProResDecoder
