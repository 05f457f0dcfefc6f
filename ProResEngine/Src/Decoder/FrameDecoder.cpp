/*
 * Turns a coded frame into pixels in the caller's picture. Decode parses the frame, checks the
 * target against its header, builds one PictureContext that all jobs read, and hands the pool one
 * job for each macroblock row. A job keeps its slices, context, result and opacity in the Worker
 * it runs on, so jobs share no state that they change. Decode joins the workers' results once the
 * jobs are done.
 */
#include "Decoder/FrameDecoder.h"

#include "Common/RoundingMode.h"
#include "Syntax/ColorMatrix.h"
#include "Syntax/Macroblock.h"
#include "Syntax/PictureLayout.h"
#include "Syntax/PixelFormats.h"
#include "Syntax/Quantisation.h"
#include "Syntax/ScanTables.h"

#include <algorithm>
#include <cstddef>
#include <cstdlib>
#include <functional>
#include <limits>

using namespace ProResCodec;

namespace ProResDecoder {
namespace {

// An interlaced frame is reduced to its first field, which already has half the rows.
bool DecodesBothFields(const FrameHeaderInfo& header, const TargetPicture& target) {
    return header.interlaceMode != 0 && target.reduction == 0;
}

bool IsWritable(const TargetPicture& target, const FrameHeaderInfo& header) {
    // A negative rowBytes is allowed for most formats, so its size is compared. It is widened
    // first because the lowest int32_t has no positive counterpart.
    const int64_t rowBytes = std::abs(int64_t{target.rowBytes});
    return target.pixels && target.reduction <= 3 && target.width > 0 && target.height > 0 &&
           target.width == header.width >> target.reduction &&
           target.height == header.height >> target.reduction &&
           rowBytes >= ProResPixelFormat::MinRowBytes(target.output.pixelFormat, target.width) &&
           rowBytes <= std::numeric_limits<int32_t>::max() / 2 && // a field doubles it
           (target.output.pixelFormat != ProResPixelFormat::kV210 || target.rowBytes > 0);
}

} // namespace

// The lesser of the wanted and the available instruction set is used. The pool must be started
// before the workers are made, as it tells how many there are; the order of the members in the
// class ensures this.
FrameDecoder::FrameDecoder(int32_t threadCount, WorkerPool::StartHook threadStartHook,
                           Processor::InstructionSet widest)
    : mInstructionSet(std::min(widest, Processor::AvailableInstructionSet())),
      mPool(WorkerPool::Start(threadCount, threadStartHook)), mWorkers(mPool->Size()) {}

Result FrameDecoder::Decode(const BufferChunk* frame, const TargetPicture& target,
                            bool& alphaOpaque) {
    if (!mFrame.Parse(frame))
        return kDamagedData;
    const FrameHeaderInfo& header = mFrame.Header();
    if (!IsWritable(target, header))
        return kBadArgument;
    const PictureContext picture = MakePictureContext(target);
    if (!picture.pixelStore.store)
        return kBadArgument;

    const std::span<const CodedRow> rows =
        DecodesBothFields(header, target) ? mFrame.Rows() : mFrame.FirstPictureRows();
    // A row has no more slices than macroblocks, so with this space reserved DecodeRow can fill
    // the list without allocating. Result and opacity are set anew because the workers live on
    // from frame to frame.
    for (Worker& worker : mWorkers) {
        worker.slices.reserve(mFrame.MacroblocksPerRow());
        worker.result = kSuccess;
        worker.isOpaque = true;
    }
    const auto job = [&](uint32_t worker, uint32_t row) {
        DecodeRow(mWorkers[worker], picture, target, rows[row]);
    };
    mPool->RunJobs(uint32_t(rows.size()), std::ref(job)); // a copy of the job would take memory

    Result result = kSuccess;
    alphaOpaque = true;
    // The lowest result of all workers wins, and one row that isn't opaque makes the whole picture
    // not opaque.
    for (const Worker& worker : mWorkers) {
        result = std::min(result, worker.result);
        alphaOpaque = alphaOpaque && worker.isOpaque;
    }
    return result;
}

PictureContext FrameDecoder::MakePictureContext(const TargetPicture& target) const {
    const FrameHeaderInfo& header = mFrame.Header();
    const uint32_t h = target.reduction;
    // The two reductions can differ: half of 1080 lines is 540, which one field already has, while
    // its width still has to be halved.
    const uint32_t v = VerticalReduction(header.interlaceMode, target.reduction);
    const ScanTable scan = SelectBlockShapeScan(header.interlaceMode, h, v);

    PictureContext picture = {};
    // With both fields in one picture, each writes every second line.
    picture.dstStride = DecodesBothFields(header, target) ? 2 * target.rowBytes : target.rowBytes;
    picture.width = int32_t(header.width);
    picture.hReduction = h;
    picture.vReduction = v;
    picture.blocksPerMacroblock = int32_t(BlocksPerMacroblock(header.chromaFormat));
    picture.scan = scan.positions;
    picture.scanLength = scan.length;
    // The order matters from here: the pixel store depends on whether alpha is decoded, and the
    // output bits depend on the format of the chosen store.
    SelectAlphaDecoder(&picture.alphaEntry, header.alphaType, target.output.pixelFormat,
                       target.skipAlpha);
    SelectPixelStore(&picture.pixelStore, &target.output, header.chromaFormat, h, v,
                     picture.alphaEntry.decode != nullptr, mInstructionSet);
    picture.inverseTransform = SelectInverseTransform(h, v, mInstructionSet);
    picture.outputBits = SelectOutputBits(picture.pixelStore.storeFormat);
    picture.matrix = CodedMatrix(header.matrixCoefficients, header.height);
    picture.lumaMatrix = header.loadLumaMatrix ? header.lumaMatrix : kDefaultMatrix;
    // Without a matrix of its own chroma takes the one luma uses, be it coded or the default.
    picture.chromaMatrix = header.loadChromaMatrix ? header.chromaMatrix : picture.lumaMatrix;
    picture.table = target.table;
    picture.instructionSet = mInstructionSet;
    return picture;
}

void FrameDecoder::DecodeRow(Worker& worker, const PictureContext& picture,
                             const TargetPicture& target, const CodedRow& coded) {
    const ScopedRoundToNearest rounding; // threads may differ in it, rows must not
    const bool hasFields = DecodesBothFields(mFrame.Header(), target);
    const uint32_t top = coded.top >> picture.vReduction;
    uint32_t rows = coded.height >> picture.vReduction;
    // A frame of 1081 lines has a first field of 541, but its half-size target has 540: the last
    // row starts at 528 and is cut from 13 lines to 12. The inner min keeps the unsigned
    // difference from wrapping when the row starts below the target.
    if (!hasFields) // a single field may have a line more than half of the frame
        rows = std::min(rows, target.height - std::min(top, target.height));
    if (rows == 0)
        return;

    worker.slices.clear();
    ChunkCursor data = coded.slices;
    uint32_t macroblocksLeft = mFrame.MacroblocksPerRow();
    // Slices lie back to back, so the sizes alone give their places. The macroblocks left decide
    // the width of each slice, which lets the last ones be narrower.
    for (const uint16_t size : coded.sliceSizes) {
        const uint32_t width = SliceWidth(macroblocksLeft, coded.log2SliceWidth);
        worker.slices.push_back({.data = data.Data(),
                                 .available = data.Available(),
                                 .next = data.Next(),
                                 .sliceSize = size,
                                 .macroblockCount = int32_t(width),
                                 .rows = int32_t(rows),
                                 .picture = &picture});
        data.Skip(size);
        macroblocksLeft -= width;
    }
    // The cast makes the offset signed, as the stride may be negative.
    MacroblockRow row = {worker.slices.data(), int32_t(worker.slices.size()),
                         int32_t(mFrame.MacroblocksPerRow()),
                         target.pixels + ptrdiff_t(top) * picture.dstStride, true};
    if (hasFields && coded.isBottomField)
        row.dst += target.rowBytes;
    // One worker decodes many rows, so a failure or a row that isn't opaque must outlast the rows
    // after it.
    worker.result = std::min(worker.result, DecodeMacroblockRow(&worker.context, &row));
    worker.isOpaque = worker.isOpaque && row.allOpaque;
}

} // namespace ProResDecoder
