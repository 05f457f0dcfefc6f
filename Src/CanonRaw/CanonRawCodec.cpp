/*
 * Decodes a Canon Cinema RAW Light frame into a host's pixel buffer. BeginDecompression starts the
 * SDK's runtime and SetSharedContext keeps the clip's metadata; DecompressPixels needs both. It
 * joins that metadata with the frame's own, has the SDK decode the samples and debayer them, then
 * converts the result row by row into the host's format. Arguments are checked before the SDK's
 * stages run, and failures come back as error codes. An initializer at the end makes the
 * decompressor known to the factory.
 */
#include "CanonRaw/CanonRawCodec.h"

#include "CanonRaw/SDKStages.h"
#include "Framework/ConvertInPieces.h"
#include "Framework/Failure.h"
#include "Framework/PixelRows.h"
#include "Wendrix/CanonRaw.h"
#include "Wendrix/CodecFactory.h"

#include <Plexar/Convert.h>
#include <quoncore/config.h>

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <limits>

namespace Wendrix {

using namespace CanonRaw;
using namespace quonmediatypes;
using Framework::Fail;
using Framework::PixelRows;

namespace {

// A format that a host can ask for, and the SDK's pixels from which WritePicture converts to it.
struct OutputFormat {
    PixelFormat format;
    SDKPixels pixels;
};
// WritePicture names the last two and treats whatever else comes as Xrgb, so a new entry here
// needs a branch there.
constexpr OutputFormat kOutputFormats[] = {
    {kPixelFormat_Xrgb, kARGB}, {kPixelFormat_bgrx, kRGB}, {kPixelFormat_BGrx, kARGB}};

// Empty unless the picture is the recorded image, or a half or quarter of it.
std::optional<ImageScale> FindScale(const HeaderPack& pack, int width, int height) {
    ImageScale image;
    if (!pack.IsCinemaRawLight() || !pack.Read(CRM_INFO_WIDTH, image.width) ||
        !pack.Read(CRM_INFO_HEIGHT, image.height))
        return std::nullopt;
    // Tries 1, 2 and 4. For a recorded image of 4096 x 2160, a picture of 1024 x 540 gives scale
    // 4, while 1024 x 1080 fits none, as both sides must match at the same scale. Odd sizes round
    // down: 2049 halves to 1024.
    for (image.scale = 1; image.scale <= 4; image.scale *= 2)
        if (uint32_t(width) == image.width / image.scale &&
            uint32_t(height) == image.height / image.scale)
            return image;
    return std::nullopt;
}

// Converts the SDK's rows into the host's. The two may differ in row length, and the host's rows
// may run upwards in memory.
bool WritePicture(const uint8_t* pixels, int32_t rowBytes, const PixelFormat& format,
                  bool isLog3ForBT709, const PixelRows& rows, int width, int height) {
    // Wraps a conversion so that it can work on a band of rows. Source and target both start at
    // the band's first row, and the flags go behind the arguments that the conversions share.
    const auto convert = [&](auto* function, auto... flags) {
        // The step is negative for rows that run upwards, so its absolute value serves as the
        // length of a row.
        return Framework::ConvertInPieces(
            size_t(std::abs(rows.step)), height, [&](int first, int count) {
                // Widened before multiplying, so that the offset of a late row in a large picture
                // doesn't overflow 32 bits.
                return function(pixels + ptrdiff_t(first) * rowBytes, rowBytes, rows.Row(first),
                                int32_t(rows.step), width, count, flags...) == kPlexar_Success;
            });
    };
    if (format == kPixelFormat_bgrx)
        return convert(Plexar_ConvertRGB_444_8uToBGRA_4444_8u);
    // For floats ChooseColors can have the SDK deliver Canon Log 3 where BT.709 is wanted. The
    // flag tells this conversion to exchange the curve.
    if (format == kPixelFormat_BGrx)
        return convert(Plexar_Convert_16uARGB_To_32fBGRX_Remove_CanonLog3_Apply_709,
                       isLog3ForBT709);
    return convert(Plexar_Scale16uBufferTo15uSIMD, true);
}

} // namespace

// Size, format and parameters go unused here, because each call of DecompressPixels brings its own
// size and format. Only the host's choice of renderer counts.
CodecErrorType
CanonRawDecompressor::BeginDecompression(int, int, PixelFormat, const CodecParameters&,
                                         const quoncore::proplist::PropList& properties) {
    std::string renderer;
    properties.GetValue("DecoderParameter_SelectedRenderer", renderer);
    if (!mRuntime.Begin(quoncore::utility::Guid(renderer)))
        return Fail(kCanonTraceCategory, CodecErrorType::Failed, "the SDK didn't start");
    return CodecErrorType::None;
}

CodecErrorType CanonRawDecompressor::SetSharedContext(
    std::shared_ptr<quoncore::utility::detail::SharedAsVirtualBase> context) {
    // The cast gives null for another type of context as well as for none, so the check below
    // covers both.
    const auto memory =
        std::dynamic_pointer_cast<quoncore::allocator::RecycledMemory>(std::move(context));
    CanonRawClipMetadata metadata;
    // The size must match exactly, since the bytes are about to be copied over a struct.
    if (!memory || memory->Size() != sizeof(metadata))
        return Fail(kCanonTraceCategory, CodecErrorType::Failed,
                    "a shared context without a clip's metadata");
    std::memcpy(&metadata, memory->Data(), sizeof(metadata));
    if (!metadata.first || !metadata.second)
        return Fail(kCanonTraceCategory, CodecErrorType::Failed,
                    "a shared context without both buffers of metadata");
    // Copies the shared pointers, so the buffers live on when the host lets go of the context.
    // Nothing is assigned before all checks have passed; a refused context leaves the earlier
    // metadata in place.
    mClipMetadata1 = *metadata.first;
    mClipMetadata2 = *metadata.second;
    return CodecErrorType::None;
}

// Names only Xrgb, though DecompressPixels also accepts bgrx and BGrx from a host that asks for
// them.
CodecErrorType CanonRawDecompressor::GetSupportedPixelFormats(PixelFormats& formats) {
    formats.push_back(kPixelFormat_Xrgb);
    return CodecErrorType::None;
}

CodecErrorType CanonRawDecompressor::DecompressPixels(const void* data, size_t size, int width,
                                                      int height, PixelFormat format,
                                                      KPixHand& output, PerFrameSettings settings) {
    using enum CodecErrorType;
    // Sizes go to the SDK as 32-bit numbers, so a longer frame would be cut short.
    if (!data || !output || size > std::numeric_limits<uint32_t>::max())
        return Fail(kCanonTraceCategory, InvalidArgument, "a frame of ", size,
                    " bytes, or no pixel buffer");
    const auto* const target = std::ranges::find(kOutputFormats, format, &OutputFormat::format);
    if (target == std::end(kOutputFormats))
        return Fail(kCanonTraceCategory, InvalidArgument, "unsupported pixel format ", format);
    const auto rows = Framework::FindPixelRows(output, format, width, height);
    if (!rows)
        return Fail(kCanonTraceCategory, InvalidArgument, "no room in the pixel buffer for ", width,
                    " x ", height, " pixels of ", format);

    // A frame may come without metadata of its own; an empty part then takes its place.
    const auto pack =
        HeaderPack::Make(MetadataPart(mClipMetadata1), MetadataPart(mClipMetadata2),
                         settings.metadata ? MetadataPart(*settings.metadata) : MetadataPart());
    if (!pack)
        return InvalidArgument;
    const auto image = FindScale(*pack, width, height);
    if (!image)
        return Fail(kCanonTraceCategory, InvalidArgument, width, " x ", height,
                    " pixels are neither the recorded image nor a half or quarter of it");
    if (!mRuntime.IsReady())
        return Fail(kCanonTraceCategory, Failed, "no decompression has begun");

    const RecordedFrame frame{{static_cast<const uint8_t*>(data), size}, *pack, *image};
    Memory samples;
    // The samples must be there before debayering, which reads them. Each stage's error goes to
    // the caller as it is.
    if (const CodecErrorType answer = DecodeSamples(mRuntime, frame, samples); answer != None)
        return answer;
    const ColorChoice colors = ChooseColors(settings, format.IsFloat());
    // Has the size of the requested picture, as any halving or quartering is done by the SDK's
    // stages and not by WritePicture.
    DebayerBuffer debayered(mRuntime, width, height, target->pixels);
    if (!debayered.HasMemory())
        return Fail(kCanonTraceCategory, Failed, "no memory for ", width, " x ", height, " pixels");
    if (const CodecErrorType answer =
            Debayer(mRuntime, frame, samples, target->pixels, colors.settings, debayered);
        answer != None)
        return answer;
    // Only after Debayer is there something to map. The rows belong to the buffer, which has to
    // stay alive until WritePicture is done.
    const uint8_t* const pixels = debayered.MapRows();
    if (!pixels || !WritePicture(pixels, int32_t(debayered.RowBytes()), format,
                                 colors.isLog3ForBT709, *rows, width, height))
        return Fail(kCanonTraceCategory, Failed, "no way from the device to ", format);
    return None;
}

namespace {

// Each decompressor that the factory makes is a new object with its own clip metadata, but all of
// them share the default runtime.
const quoncore::config::InitializerRegistrar gRegistrar("Wendrix::CanonRawCodec", 10, [] {
    CodecFactory::RegisterDecompressor(
        CodecType::CanonRaw, [] { return quoncore::allocator::MakeShared<CanonRawDecompressor>(); },
        CodecVendor::Software);
});

} // namespace

} // namespace Wendrix
