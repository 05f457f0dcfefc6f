#include "ProRes/ProResDirectDecompressor.h"

#include "Framework/DebugSwitches.h"
#include "Framework/Failure.h"
#include "Framework/ParallelFor.h"
#include "Framework/PixelRows.h"
#include "ProRes/FrameBands.h"
#include "ProRes/ProResFrame.h"
#include "ProRes/ProResOutput.h"
#include "Wendrix/CodecFactory.h"

#include <quoncore/logging.h>
#include <quoncore/tracerecorder.h>
#include <quoncore/utility.h>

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

// What becomes of a frame.
struct Output {
    ProResDecoderInterface::OptimizationTarget instructions;
    uint32_t factor;
    OutputRoad road;
    PixelFormat format;
    PixelRows rows;
    int width;
    int height;

    size_t DecodedRowBytes() const {
        return size_t(width + 1) / 2 * 2 * road.bytesPerPixel; // whole pairs
    }
    Output Cut(const FrameBand& band) const {
        Output part = *this;
        part.rows.top = rows.Row(band.top >> factor);
        part.height = band.height >> factor;
        return part;
    }
};

// What went wrong; null when the picture is there. The memory is for the decoded rows.
const char* Decode(std::span<const uint8_t> frame, const Output& output, uint8_t* memory) {
    const OutputRoad& road = output.road;
    const PixelRows& rows = output.rows;
    PixelRows decoded = rows;
    if (road.bytesPerPixel != 0)
        decoded = {memory, ptrdiff_t(output.DecodedRowBytes())};
    {
        const ScopedBlock block(gBlockSink, "DecompressFrameFromBits", 0);
        if (!ProResDecoderInterface::DecompressFrameFromBits(
                frame.data(), frame.size(), output.factor, road.coding, road.bitDepth, decoded.top,
                int32_t(decoded.step), output.instructions))
            return "the decoder library finds no picture";
    }
    if (!road.convert)
        return nullptr;
    const ScopedBlock block(gBlockSink, road.blockName, 0);
    return road.convert({decoded.top, int32_t(decoded.step)}, rows, output.format, output.width,
                        output.height)
               ? nullptr
               : "the decoded rows can't be converted";
}

const char* DecodeWhole(std::span<const uint8_t> frame, const Output& output) {
    const auto memory = RecycledMemory::Create(output.DecodedRowBytes() * size_t(output.height));
    if (output.road.bytesPerPixel != 0 && !memory->Data())
        return "no memory for the decoded frame";
    return Decode(frame, output, reinterpret_cast<uint8_t*>(memory->Data()));
}

// Every thread has memory for one band at a time, which stays in its processor's cache.
bool DecodeBands(std::span<const FrameBand> bands, const Output& output) {
    size_t frameBytes = 0, rows = 0;
    for (const FrameBand& band : bands) {
        frameBytes = std::max(frameBytes, band.FrameBytes());
        rows = std::max(rows, size_t(band.height >> output.factor));
    }
    const size_t rowsBytes = output.DecodedRowBytes() * rows;
    std::atomic<size_t> next = 0;
    std::atomic<bool> works = true;
    const auto decodeSome = [&](size_t) {
        size_t i = next++;
        if (i >= bands.size())
            return;
        try {
            const auto memory = RecycledMemory::Create(rowsBytes + frameBytes);
            auto* const decoded = reinterpret_cast<uint8_t*>(memory->Data());
            if (!decoded)
                works = false;
            for (; works && i < bands.size(); i = next++) {
                const std::span frame(decoded + rowsBytes, bands[i].FrameBytes());
                bands[i].WriteFrame(frame.data());
                if (Decode(frame, output.Cut(bands[i]), decoded))
                    works = false;
            }
        } catch (...) { // no memory, or whatever a vendor's library throws
            works = false;
        }
    };
    Framework::ParallelFor(std::min<size_t>(bands.size(), quoncore::utility::CPUCount()),
                           decodeSome);
    return works;
}

const char* DecodeFrame(std::span<const uint8_t> frame, const Output& output) {
    if (output.road.convert)
        if (const auto bands = CutFrame(frame); !bands.empty() && DecodeBands(bands, output))
            return nullptr;
    return DecodeWhole(frame, output);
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
    const auto shape = ReadShape(frame);
    if (!shape)
        return Fail(kTraceCategory, Failed, "Bitstream corrupt.");
    const OutputRoad road = FindOutputRoad(format, shape->is422);
    if (road.bitDepth == 0)
        return Fail(kTraceCategory, InvalidArgument,
                    "Unsupported pixel format for direct ProRes export.");
    if (!Framework::FindPixelRows(output, format, width, height))
        return Fail(kTraceCategory, InvalidArgument, "No result buffer available.");

    const int pictureWidth = shape->width >> *factor, pictureHeight = shape->height >> *factor;
    if (pictureWidth > width || pictureHeight > height)
        return Fail(kTraceCategory, Failed, "a frame of ", shape->width, "x", shape->height,
                    " in a stream of ", mWidth, "x", mHeight);
    const auto rows = Framework::FindPixelRows(output, format, pictureWidth, pictureHeight);
    if (!rows ||
        !CodecFactory::IsDecompressorAvailable(CodecType::ProRes4444XQ, CodecVendor::Software))
        return Fail(kTraceCategory, Failed, rows ? "ProRes isn't registered" : "an empty picture");
    const bool turnsRound = mIsRotated && !format.IsFloat(); // as hosts know it
    try {
        const char* const wrong =
            DecodeFrame(frame, {FindOptimizationTarget(), *factor, road, format,
                                turnsRound ? TurnRound(*rows, pictureHeight) : *rows, pictureWidth,
                                pictureHeight});
        return wrong ? Fail(kTraceCategory, Failed, wrong) : None;
    } catch (const std::exception& exception) {
        quoncore::logging::LogException("Wendrix::ProResDirectDecompressor::DecompressPixels",
                                        exception);
    } catch (...) { // a vendor's library may throw anything
    }
    return Fail(kTraceCategory, Failed, "the decoder has thrown an exception");
}

} // namespace Wendrix
