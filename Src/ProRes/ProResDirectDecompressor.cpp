#include "ProRes/ProResDirectDecompressor.h"

#include "Framework/DebugSwitches.h"
#include "Framework/Failure.h"
#include "Framework/ParallelFor.h"
#include "Framework/PixelRows.h"
#include "ProRes/ProResFrame.h"
#include "ProRes/ProResOutput.h"
#include "Wendrix/CodecFactory.h"

#include <quoncore/logging.h>
#include <quoncore/tracerecorder.h>

#include <algorithm>
#include <atomic>
#include <new>
#include <optional>

namespace Wendrix {

using Framework::Fail;
using Framework::PixelRows;
using quoncore::allocator::RecycledMemory;
using quoncore::debug::tracerecorder::ScopedBlock;
using quonmediatypes::PixelFormat;
using namespace ProRes;

namespace {

constexpr char kTraceCategory[] = "ProResDirectDecompressor";

quoncore::debug::tracerecorder::BlockSink* const gBlockSink =
    quoncore::debug::tracerecorder::RegisterBlockProvider("wendrix.prores.convert", {}, 60);

// Both sides are divided by two to its power. Empty for sizes that frames aren't decoded at.
std::optional<uint32_t> FindDownsamplingFactor(int width, int height, int fullWidth,
                                               int fullHeight) {
    for (const uint32_t factor : {1, 2, 3, 0})
        if (width == fullWidth >> factor && height == fullHeight >> factor)
            return factor;
    return std::nullopt;
}

PixelRows TurnRound(const PixelRows& rows, int height) {
    return {rows.Row(height - 1), -rows.step};
}

ProResDecoderInterface::OptimizationTarget FindOptimizationTarget() {
    const bool isAVX2Disabled = IsDebugSwitchEnabled(quoncore::debug::DebugDatabase::Instance(),
                                                     "ProResDirectDecompressor.disableAVX2", false);
    return isAVX2Disabled ? ProResDecoderInterface::OptimizationTarget::SSE2
                          : ProResDecoderInterface::OptimizationTarget::AVX2;
}

bool Decode(std::span<const uint8_t> frame, uint32_t factor, const OutputRoad& road,
            const PixelRows& rows) {
    const ScopedBlock block(gBlockSink, "DecompressFrameFromBits", 0);
    return ProResDecoderInterface::DecompressFrameFromBits(
        frame.data(), frame.size(), factor, road.coding, road.bitDepth, rows.top,
        int32_t(rows.step), FindOptimizationTarget());
}

bool ConvertRows(const OutputRoad& road, const PixelRows& from, const PixelRows& to,
                 const PixelFormat& format, int width, int height) {
    const ScopedBlock block(gBlockSink, road.blockName, 0);
    constexpr int kRows = 16; // of a piece that stays in a processor's cache
    std::atomic<bool> works = true;
    Framework::ParallelFor(size_t(height + kRows - 1) / kRows, [&](size_t piece) {
        const int y = int(piece) * kRows;
        try {
            if (!road.convert({from.Row(y), int32_t(from.step)}, {to.Row(y), to.step}, format,
                              width, std::min(kRows, height - y)))
                works = false;
        } catch (const std::bad_alloc&) {
            works = false;
        }
    });
    return works;
}

// What went wrong; null when the picture is there.
const char* DecodeInto(const PixelRows& rows, std::span<const uint8_t> frame, uint32_t factor,
                       const OutputRoad& road, const PixelFormat& format, int width, int height) {
    PixelRows decoded = rows;
    std::shared_ptr<RecycledMemory> buffer;
    if (road.bytesPerPixel != 0) {
        const size_t rowBytes = size_t(width + 1) / 2 * 2 * road.bytesPerPixel; // whole pairs
        buffer = RecycledMemory::Create(rowBytes * size_t(height));
        if (!buffer || !buffer->Data())
            return "no memory for the decoded frame";
        decoded = {reinterpret_cast<uint8_t*>(buffer->Data()), ptrdiff_t(rowBytes)};
    }
    if (!Decode(frame, factor, road, decoded))
        return "the decoder library finds no picture";
    if (road.convert && !ConvertRows(road, decoded, rows, format, width, height))
        return "the decoded rows can't be converted";
    return nullptr;
}

} // namespace

CodecErrorType
ProResDirectDecompressor::BeginDecompression(int width, int height, PixelFormat format,
                                             const CodecParameters&,
                                             const quoncore::proplist::PropList& properties) {
    mWidth = width;
    mHeight = height;
    mIsRotated = false;
    properties.GetValue("kDecoderParameter_RotateFrame180Degrees", mIsRotated);
    WENDRIX_TRACE(6, kTraceCategory,
                  "Initializing Session:\n         Compressed Res: " << width << "x" << height
                                                                     << ", Format: " << format);
    return CodecErrorType::None;
}

CodecErrorType ProResDirectDecompressor::GetSupportedPixelFormats(PixelFormats& formats) {
    formats.push_back(quonmediatypes::kPixelFormat_v210);
    return CodecErrorType::None;
}

CodecErrorType ProResDirectDecompressor::DecompressPixels(const void* data, size_t size, int width,
                                                          int height, PixelFormat format,
                                                          KPixHand& output, PerFrameSettings) {
    using enum CodecErrorType;
    if (!data || !output)
        return Fail(kTraceCategory, InvalidArgument, "Null work in ProResDirectDecompressor.");
    const auto factor = FindDownsamplingFactor(width, height, mWidth, mHeight);
    if (!factor)
        return Fail(kTraceCategory, InvalidArgument,
                    "Scaled decompression not supported for ProResDirectDecompressor trying ",
                    width, "x", height, " from ", mWidth, "x", mHeight);
    WENDRIX_TRACE(7, kTraceCategory, "Decoding with downsampling factor " << *factor);

    const auto [frame, answer, fault] = FindFrame({static_cast<const uint8_t*>(data), size});
    if (fault)
        return Fail(kTraceCategory, answer, fault);
    const FrameShape shape = ReadShape(frame);
    const OutputRoad road = FindOutputRoad(format, shape.is422);
    if (road.bitDepth == 0)
        return Fail(kTraceCategory, InvalidArgument,
                    "Unsupported pixel format for direct ProRes export.");
    if (!Framework::FindPixelRows(output, format, width, height))
        return Fail(kTraceCategory, InvalidArgument, "No result buffer available.");

    const int pictureWidth = shape.width >> *factor, pictureHeight = shape.height >> *factor;
    if (pictureWidth > width || pictureHeight > height)
        return Fail(kTraceCategory, Failed, "a frame of ", shape.width, "x", shape.height,
                    " in a stream of ", mWidth, "x", mHeight);
    const auto rows = Framework::FindPixelRows(output, format, pictureWidth, pictureHeight);
    if (!rows ||
        !CodecFactory::IsDecompressorAvailable(CodecType::ProRes4444XQ, CodecVendor::Software))
        return Fail(kTraceCategory, Failed, rows ? "ProRes isn't registered" : "an empty picture");
    const bool turnsRound = mIsRotated && !format.IsFloat(); // as hosts know it
    try {
        const char* const wrong =
            DecodeInto(turnsRound ? TurnRound(*rows, pictureHeight) : *rows, frame, *factor, road,
                       format, pictureWidth, pictureHeight);
        return wrong ? Fail(kTraceCategory, Failed, wrong) : None;
    } catch (const std::exception& exception) {
        quoncore::logging::LogException("Wendrix::ProResDirectDecompressor::DecompressPixels",
                                        exception);
    } catch (...) { // a vendor's library may throw anything
    }
    return Fail(kTraceCategory, Failed, "the decoder has thrown an exception");
}

} // namespace Wendrix
