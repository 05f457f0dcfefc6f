/*
 * Decodes single ProRes frames into the caller's pixels, at full size or with both sides halved up
 * to three times. DecompressPixels checks the request, finds the frame in the data, reads its
 * shape and picks a road for the pixel format; Decode then runs the library, either straight into
 * the output or into temporary memory that Convert turns into the wanted format.
 * BeginDecompression has to come first, as its size is what requests are measured against. No
 * state passes from one frame to the next.
 */
#include "ProRes/ProResDirectDecompressor.h"

#include "Framework/ConvertInPieces.h"
#include "Framework/DebugSwitches.h"
#include "Framework/Failure.h"
#include "Framework/PixelRows.h"
#include "ProRes/ProResFrame.h"
#include "ProRes/ProResOutput.h"
#include "Wendrix/CodecFactory.h"

#include <quoncore/allocator.h>
#include <quoncore/logging.h>
#include <quoncore/tracerecorder.h>

#include <algorithm>
#include <cstdlib>
#include <memory>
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
    // For a stream of 1920 x 1080, 960 x 540 gives 1 and 240 x 135 gives 3, while 960 x 1080 gives
    // nothing, since both sides must fit one factor. Odd sides round down.
    for (const uint32_t factor : {1, 2, 3, 0})
        if (width == fullWidth >> factor && height == fullHeight >> factor)
            return factor;
    return std::nullopt;
}

// Starts at the last row and steps backwards, so whoever writes row 0 of 1080 writes row 1079 of
// the picture. Samples keep their order within a row.
PixelRows TurnRound(const PixelRows& rows, int height) {
    return {rows.Row(height - 1), -rows.step};
}

ProResDecoderInterface::OptimizationTarget FindOptimizationTarget() {
    // Asked anew for every frame, as DecompressPixels calls this each time.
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
    // The step is negative when the picture is turned round.
    PixelRows rows;
    // The size of the frame after reduction, which may be smaller than the size asked for.
    int width;
    int height;
};

bool Convert(const PixelRows& decoded, const Output& output) {
    const ScopedBlock block(gBlockSink, output.road.blockName, 0);
    // The wider of the two rows measures the work. Steps may be negative, hence the absolute
    // values.
    const size_t rowBytes =
        std::max(size_t(std::abs(decoded.step)), size_t(std::abs(output.rows.step)));
    // Each piece begins at its own first row on both sides, so pieces don't depend on each other.
    return Framework::ConvertInPieces(rowBytes, output.height, [&](int first, int rows) {
        return output.road.convert({decoded.Row(first), int32_t(decoded.step)},
                                   {output.rows.Row(first), output.rows.step}, output.format,
                                   output.width, rows);
    });
}

// What went wrong; null when the picture is there.
const char* Decode(std::span<const uint8_t> frame, const Output& output) {
    const OutputRoad& road = output.road;
    // Unless the road needs memory of its own, the library writes straight to the caller's rows,
    // and a conversion then works in place.
    PixelRows decoded = output.rows;
    std::shared_ptr<RecycledMemory> memory;
    if (road.bytesPerPixel != 0) {
        // An odd width is rounded up to whole pairs: 1919 pixels at 4 bytes make rows of 7680
        // bytes.
        decoded.step = ptrdiff_t(size_t(output.width + 1) / 2 * 2 * road.bytesPerPixel); // pairs
        // Held by a local that lives until Convert is done, as decoded only points into it.
        memory = RecycledMemory::Create(size_t(decoded.step) * size_t(output.height));
        decoded.top = reinterpret_cast<uint8_t*>(memory->Data());
        if (!decoded.top)
            return "no memory for the decoded frame";
    }
    {
        // The scope ends the measured block before the conversion, which has its own.
        const ScopedBlock block(gBlockSink, "DecompressFrameFromBits", 0);
        if (!ProResDecoderInterface::DecompressFrameFromBits(
                frame.data(), frame.size(), output.factor, road.coding, road.bitDepth, decoded.top,
                int32_t(decoded.step), output.instructions))
            return "the decoder library finds no picture";
    }
    // Without a conversion the picture is there as soon as the library is done.
    return !road.convert || Convert(decoded, output) ? nullptr
                                                     : "the decoded rows can't be converted";
}

} // namespace

// Only notes size and rotation and creates nothing, so the format isn't checked until a frame
// comes.
CodecErrorType
ProResDirectDecompressor::BeginDecompression(int width, int height, PixelFormat format,
                                             const CodecParameters&,
                                             const quoncore::proplist::PropList& properties) {
    mWidth = width;
    mHeight = height;
    // Reset first, so that a rotation doesn't carry over from an earlier session.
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

// Everything that can be refused is checked before Decode, so these errors leave the output
// untouched.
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
    // The same pixel format may take different roads for 4:2:2 and 4:4:4 frames, so the shape must
    // be known first. A bitDepth of 0 means that there is none.
    const OutputRoad road = FindOutputRoad(format, shape->is422);
    if (road.bitDepth == 0)
        return Fail(kTraceCategory, InvalidArgument,
                    "Unsupported pixel format for direct ProRes export.");
    // Tests the output against the size asked for, so that a wrong buffer is the caller's error.
    // The rows that are written are found below, for the frame's own size.
    if (!Framework::FindPixelRows(output, format, width, height))
        return Fail(kTraceCategory, InvalidArgument, "No result buffer available.");

    // The frame's own size decides, not the stream's: at half size a frame of 1280 x 720 in a
    // stream of 1920 x 1080 fills 640 x 360 of 960 x 540. A larger frame would write past the
    // output and is refused.
    const int pictureWidth = shape->width >> *factor, pictureHeight = shape->height >> *factor;
    if (pictureWidth > width || pictureHeight > height)
        return Fail(kTraceCategory, Failed, "a frame of ", shape->width, "x", shape->height,
                    " in a stream of ", mWidth, "x", mHeight);
    // Finds no rows when the reduction leaves nothing, as with a frame 4 pixels wide at factor 3:
    // 4 >> 3 is 0.
    const auto rows = Framework::FindPixelRows(output, format, pictureWidth, pictureHeight);
    if (!rows ||
        !CodecFactory::IsDecompressorAvailable(CodecType::ProRes4444XQ, CodecVendor::Software))
        return Fail(kTraceCategory, Failed, rows ? "ProRes isn't registered" : "an empty picture");
    // Float formats keep their row order even when the session asks for rotation.
    const bool turnsRound = mIsRotated && !format.IsFloat(); // as hosts know it
    try {
        const char* const wrong =
            Decode(frame, {FindOptimizationTarget(), *factor, road, format,
                           turnsRound ? TurnRound(*rows, pictureHeight) : *rows, pictureWidth,
                           pictureHeight});
        return wrong ? Fail(kTraceCategory, Failed, wrong) : None;
    } catch (const std::exception& exception) {
        // Both handlers fall through to the return below, so no exception reaches the caller from
        // the decoding.
        quoncore::logging::LogException("Wendrix::ProResDirectDecompressor::DecompressPixels",
                                        exception);
    } catch (...) { // a vendor's library may throw anything
    }
    return Fail(kTraceCategory, Failed, "the decoder has thrown an exception");
}

} // namespace Wendrix
