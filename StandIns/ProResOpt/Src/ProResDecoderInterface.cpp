/*
 * Decodes one ProRes frame into the caller's memory. The entry point checks the arguments, parses
 * the frame header, picks the output layout and borrows a decoder. The engine then writes straight
 * into the target if it can make that size, else it decodes at full size into the decoder's own
 * buffer, which is averaged in bands on the engine's workers. Damaged frames are decoded a second
 * time over black. The target is written only after the frame has proved to hold a picture.
 */
#include "ProResOpt/ProResDecoderInterface.h"

#include "IdleDecoders.h"
#include "OutputLayouts.h"

#include <Calls/Calls.h>
#include <FFmpegBridge/Planes.h>

#include <algorithm>
#include <atomic>
#include <cstring>
#include <new>

using FFmpegBridge::PictureTarget;
using ProResDecoder::BufferChunk;
using ProResDecoder::TargetPicture;
using namespace ProResOpt;

namespace {

constexpr uint64_t kHeaderStart = 8; // behind the frame's size and identifier

// Copies the layout's pattern along each row, so a row has to be a whole number of patterns: 366
// pixels of "2vuy" are 732 bytes, 183 copies of 4. Rows are reached by their signed step, which
// may also lead upwards.
void PaintBlack(const PictureTarget& picture, const OutputLayout& layout) {
    const size_t rowBytes =
        FFmpegBridge::SizeOfPlane(layout.format, picture.width, picture.height, 0).rowBytes;
    for (int y = 0; y < picture.height; ++y)
        for (size_t i = 0; i < rowBytes; i += layout.blackBytes)
            std::memcpy(picture.planes[0] + picture.rowSteps[0] * y + i, layout.black.data(),
                        layout.blackBytes);
}

// With a target that it refuses, the engine looks at the frame alone.
bool HoldsPicture(ProResDecoderHandle* engine, const BufferChunk& frame) {
    // A target without pixels. If the engine complains about the argument, it has accepted the
    // frame; any other result means that there is no picture to decode.
    const TargetPicture nowhere{};
    return ProResDecoder::DecodeFrame(engine, &frame, &nowhere, nullptr) ==
           ProResDecoder::kBadArgument;
}

bool Decode(ProResDecoderHandle* engine, const BufferChunk& frame, const OutputLayout& layout,
            const PictureTarget& picture, uint32_t reduction) {
    const TargetPicture target{.pixels = picture.planes[0],
                               .rowBytes = int32_t(picture.rowSteps[0]),
                               .width = uint32_t(picture.width),
                               .height = uint32_t(picture.height),
                               .reduction = reduction,
                               .skipAlpha = false,
                               .table = nullptr,
                               .output = {layout.engineLayout, 0, layout.finish}};
    // For an intact frame this is the only pass. Without a picture the function ends false and
    // paints nothing.
    int32_t result = ProResDecoder::DecodeFrame(engine, &frame, &target, nullptr);
    if (result == ProResDecoder::kDamagedData && HoldsPicture(engine, frame)) {
        // What can't be decoded stays as it is: black, then, and no former picture.
        PaintBlack(picture, layout);
        // The second pass covers the black wherever the data can be decoded. Damage counts as
        // success here, as it's known that there is a picture.
        result = ProResDecoder::DecodeFrame(engine, &frame, &target, nullptr);
        return result == ProResDecoder::kSuccess || result == ProResDecoder::kDamagedData;
    }
    return result == ProResDecoder::kSuccess;
}

// Makes a smaller picture, some rows at a time.
struct Averaging {
    static constexpr int kBandRows = 16; // of the smaller one

    // Both pictures are held by reference and have to outlive Run.
    const PictureTarget& from;
    const PictureTarget& to;
    const uint32_t reduction;
    // Shared by all workers. It only ever changes from true to false, so the order in which bands
    // end doesn't matter.
    std::atomic<bool> works = true;

    static PictureTarget Cut(PictureTarget picture, int top, int rows) {
        picture.planes[0] += picture.rowSteps[0] * top;
        // The last band may be shorter. From 198 rows to 99, band 6 starts at row 96 and has 3
        // rows left of 16; its source starts at row 192 and has 6 left of 32.
        picture.height = std::min(rows, picture.height - top);
        return picture;
    }

    void AverageBand(int band) noexcept {
        const int top = band * kBandRows;
        // Bands run in a callback of the engine, and this function is noexcept: an exception that
        // got out would end the process. Lack of memory becomes a failed band instead.
        try {
            if (!FFmpegBridge::CopyPlanes(Cut(from, top << reduction, kBandRows << reduction),
                                          Cut(to, top, kBandRows)))
                works = false;
        } catch (const std::bad_alloc&) {
            works = false;
        }
    }

    bool Run(ProResDecoderHandle* engine) {
        // Rounded up, so that a partial band counts: 99 rows make (99 + 15) / 16 = 7 bands.
        ProResDecoder::RunOnWorkers(
            engine, uint32_t((to.height + kBandRows - 1) / kBandRows),
            [](void* averaging, uint32_t band) {
                static_cast<Averaging*>(averaging)->AverageBand(int(band));
            },
            this);
        return works;
    }
};

// For sizes that the engine doesn't make in this layout.
bool DecodeAndAverage(Decoder& decoder, const BufferChunk& frame, const OutputLayout& layout,
                      int width, int height, const PictureTarget& target, uint32_t reduction) {
    ProResDecoderHandle* const engine = decoder.engine.get();
    if (!HoldsPicture(engine, frame)) // the header alone is no reason to take so much memory
        return false;
    // The buffer stays with the decoder for later frames. It has to be sized before the picture is
    // laid out, since the layout keeps pointers into it.
    decoder.fullPicture.resize(FFmpegBridge::PictureBytes(layout.format, width, height));
    const PictureTarget full =
        FFmpegBridge::LayOutPicture(layout.format, width, height, decoder.fullPicture.data());
    // Averaging starts only after a successful decode, so a failed one leaves the caller's memory
    // alone.
    return Decode(engine, frame, layout, full, 0) && Averaging{full, target, reduction}.Run(engine);
}

} // namespace

bool ProResDecoderInterface::DecompressFrameFromBits(const uint8_t* bytes, uint64_t byteCount,
                                                     uint32_t downsamplingFactor,
                                                     ColorCoding coding, uint32_t bitDepth,
                                                     uint8_t* topRow, int32_t rowStep,
                                                     OptimizationTarget optimization) {
    if (const auto failure = Calls::Enter("DecompressFrameFromBits", false))
        return *failure != 0;
    // More than eight bytes are required because the subtraction below is unsigned and would wrap.
    if (!bytes || byteCount <= kHeaderStart || !topRow || downsamplingFactor > 3)
        return false;
    const BufferChunk frame{bytes, byteCount, nullptr};
    // The header parser starts behind the size and identifier, while the engine takes the frame
    // with them.
    const BufferChunk behindStart{bytes + kHeaderStart, byteCount - kHeaderStart, nullptr};
    ProResDecoder::FrameHeaderInfo header;
    if (ProResDecoder::ParseFrameHeader(&header, &behindStart) == 0)
        return false;
    const OutputLayout* const layout = FindOutputLayout(coding, bitDepth, header.chromaFormat);
    const int width = int(header.width), height = int(header.height);
    // Built even when there is no layout; the check below comes before any use. Sizes round down,
    // so a width of 7 at an eighth becomes 0 and is refused.
    const PictureTarget target{layout ? layout->format : FFmpegBridge::PictureFormat{},
                               width >> downsamplingFactor,
                               height >> downsamplingFactor,
                               false,
                               {topRow},
                               {rowStep}};
    if (!layout || target.width < 1 || target.height < 1)
        return false;
    try {
        // Every value but SSE2 counts as AVX2. The decoder goes back to the idle ones on each way
        // out, exceptions included.
        const BorrowedDecoder decoder(optimization == OptimizationTarget::SSE2
                                          ? Processor::InstructionSet::SSE2
                                          : Processor::InstructionSet::AVX2);
        // "b64a" at half size, for example, takes the second path, and at full size this one.
        if (downsamplingFactor == 0 || layout->isReducedByEngine)
            return Decode(decoder->engine.get(), frame, *layout, target, downsamplingFactor);
        return DecodeAndAverage(*decoder, frame, *layout, width, height, target,
                                downsamplingFactor);
    } catch (const std::bad_alloc&) {
        return false;
    }
}
