/*
 * Decodes DNxHD and DNxHR frames into the host's pixel buffers, at full, half or quarter size.
 * BeginDecompression must succeed first; it stores the parameters and makes the decoder. For each
 * frame, DecompressPixels checks the request, lets CheckFrame settle the coded width and the
 * frame's length, builds a Plan, reads alpha that follows the frame, and has Decode fill the
 * pixels before that alpha is put in. One decoder serves picture and alpha and is set anew when
 * the configuration changes, so mDecoder, mConfiguration and mCodedWidth are used under mMutex.
 */
#include "DNxHD/DNxHDDecompressor.h"

#include "Framework/ConvertInPieces.h"
#include "Framework/Failure.h"

#include <Plexar/Convert.h>
#include <Plexar/Copy.h>

#include <algorithm>
#include <cstring>
#include <vector>

namespace Wendrix {

using namespace quonmediatypes;
using Framework::Fail;
using Framework::PixelRows;
using quoncore::allocator::RecycledMemory;
using namespace DNxHD;

namespace {

const char* NameOrder(int32_t compOrder) {
    switch (compOrder) {
    case DNX_YUVA_MIXED_PLANAR:
        return "YUVA (mixed planar)";
    case DNX_YUV:
        return "YUV (NoA)";
    case DNX_YUVA_4224_INTERLEAVED:
        return "YUVA 4224 Interleaved";
    case DNX_YUVA_4444_INTERLEAVED:
        return "YUVA 4444 Interleaved";
    case DNX_BGRA:
        return "BGRA";
    case DNX_ARGB:
        return "ARGB";
    default:
        return "unknown";
    }
}

void TraceDNxParams(const DNX_CompressedFormat& frame, const DNX_RawFormat& picture,
                    const DNX_DecodeOptions& options) {
    WENDRIX_TRACE(7, kTraceCategory,
                  "width: " << frame.width << " x height: " << frame.height << ", depth: "
                            << frame.depth << ", compressionID: " << frame.compressionID
                            << ", alphaPresence: " << frame.alphaPresence);
    WENDRIX_TRACE(7, kTraceCategory,
                  "compType: " << picture.compType << ", colorFormat: " << picture.colorFormat
                               << ", compOrder: " << NameOrder(picture.compOrder) << ", rowBytes: "
                               << picture.rowBytes << ", rowBytes2: " << picture.rowBytes2);
    WENDRIX_TRACE(7, kTraceCategory,
                  "decode resolution: " << options.decodeResolution
                                        << ", decode alpha: " << options.decodeAlpha);
}

int32_t DepthOf(DNX_CompressionID_t id) {
    if (IsDNx4441080P(id))
        return 8; // as the SDK wants it
    return int32_t(GetVideoBitDepth(id));
}

// Halves and quarters share the reduced layouts, so standard 2 gives DNX_PROGRESSIVE at reduction
// 1 and DNX_PROGRESSIVE_REDUCED at 2 or 4. Any standard other than 2 counts as interlaced.
int32_t FieldLayoutOf(DNX_SignalStandard_t standard, int reduction) {
    if (reduction == 1)
        return standard == 2 ? DNX_PROGRESSIVE : DNX_INTERLACED;
    return standard == 2 ? DNX_PROGRESSIVE_REDUCED : DNX_INTERLACED_REDUCED;
}

} // namespace

// Comparing bytes works because the header asserts that the type has no padding. Each field
// counts, also those that FillDecoderParams doesn't set, so a new field is compared without a
// change here.
bool DNxHDDecompressor::Configuration::operator==(const Configuration& other) const {
    return std::memcmp(this, &other, sizeof(*this)) == 0;
}

CodecErrorType DNxHDDecompressor::GetSupportedPixelFormats(PixelFormats& formats) {
    formats.push_back(kPixelFormat_bgra);
    return CodecErrorType::None;
}

CodecErrorType
DNxHDDecompressor::BeginDecompression(int width, int height, PixelFormat format,
                                      const CodecParameters& parameterBytes,
                                      const quoncore::proplist::PropList& decoderParameters) {
    const std::scoped_lock lock(mMutex);
    if (parameterBytes.size() != sizeof(mParameters))
        return Fail(kTraceCategory, CodecErrorType::Failed, "codec parameters of ",
                    parameterBytes.size(), " bytes");
    if (mDecoder)
        return Fail(kTraceCategory, CodecErrorType::Failed, "a decompression has begun before");
    if (!IsFrameSize(width, height))
        return Fail(kTraceCategory, CodecErrorType::Failed, "no frame has ", width, " x ", height,
                    " pixels");
    std::memcpy(&mParameters, parameterBytes.data(), sizeof(mParameters));
    // Cleared first, so that false remains if GetValue stores nothing.
    mHasLegacyAlpha = false;
    decoderParameters.GetValue("DNxSourceContainsLegacyAlpha", mHasLegacyAlpha);
    mWidth = width;
    mHeight = height;
    // Must be set before MakePlan, which reads it. It is a first assumption: CheckFrame changes it
    // when a frame turns out to be coded with the other width.
    mCodedWidth = CodedWidth(mParameters.compressionID, width);

    // Each frame's request counts; this one only saves the first frame some work.
    const HostFormat* delivered = FindDeliveredFormat(format, {.hasAlpha = !mHasLegacyAlpha});
    // A format that can't be delivered isn't refused yet. The decoder is made for BGRA, and
    // DecompressPixels refuses a frame for which it finds no delivered format.
    if (!delivered)
        delivered = FindHostFormat(kPixelFormat_bgra);
    if (const int32_t result = Configure(MakePlan(*delivered, format, 1).configuration);
        result != DNX_NO_ERROR)
        return Fail(kTraceCategory, CodecErrorType::Failed, "no decoder of id ",
                    mParameters.compressionID, " for ", width, " x ", height, " pixels of ", format,
                    ": result ", result);
    return CodecErrorType::None;
}

// 0 when the size is neither that of the frames nor a half or a quarter of it.
int DNxHDDecompressor::FindReduction(int width, int height) const {
    // The division rounds down: frames of 1919 x 1079 match requests for 1919 x 1079, 959 x 539
    // and 479 x 269. A caller must stop at 0, since MakePlan divides by the reduction.
    for (const int reduction : {1, 2, 4})
        if (width == mWidth / reduction && height == mHeight / reduction)
            return reduction;
    return 0;
}

// The columns come from the coded width and the width from the real one, so the SDK's rows may
// hold more pixels than the host asked for; IsInPlace and Convert compare the two. The plan keeps
// the address of delivered, which must therefore outlive it.
DNxHDDecompressor::Plan DNxHDDecompressor::MakePlan(const HostFormat& delivered,
                                                    const PixelFormat& format,
                                                    int reduction) const {
    const int columns = CountColumns(delivered.layout, mCodedWidth / reduction);
    return {.width = mWidth / reduction,
            .height = mHeight / reduction,
            .format = format,
            .reduction = reduction,
            .delivered = &delivered,
            .columns = columns,
            .configuration = FillDecoderParams(delivered, reduction, columns)};
}

// Only fills in a description and leaves the decoder alone, so it also serves ReadLegacyAlpha for
// the alpha frame. The columns are those of the reduced picture, while frame.width and
// frame.height remain the full coded size.
DNxHDDecompressor::Configuration DNxHDDecompressor::FillDecoderParams(const HostFormat& delivered,
                                                                      int reduction,
                                                                      int columns) const {
    const DNX_CompressionID_t id = mParameters.compressionID;
    const auto& [compType, compOrder] = delivered.layout;
    // Legacy alpha lies behind the frame rather than in it, so the SDK is told that there is none.
    const bool hasAlpha = delivered.format.HasAlpha() && !mHasLegacyAlpha;
    const bool isPremultiplied = hasAlpha && delivered.format.Alpha() == AlphaType::Premultiplied;

    Configuration configuration;
    // These are references into configuration; with copies, all that is set below would be lost.
    auto& [frame, picture, options] = configuration;
    frame.width = mCodedWidth;
    frame.height = mHeight;
    frame.compressionID = id;
    frame.alphaKind = isPremultiplied ? DNX_ALPHA_PREMULTIPLIED : DNX_ALPHA_STRAIGHT;
    frame.pictureColorFormat = delivered.format.IsYCbCr() ? DNX_COLOR_YUV : DNX_COLOR_RGB;
    // pictureColorFormat tells what the decoder delivers, colorFormat how the frame itself is
    // coded, which is derived from the id alone.
    frame.colorFormat = IsDNxHR_444(id) ? DNX_COLOR_RGB : DNX_COLOR_YUV;
    frame.depth = DepthOf(id);
    frame.alphaPresence = hasAlpha;
    frame.isPremultiplied = isPremultiplied;

    picture.compType = compType;
    picture.compOrder = compOrder;
    picture.colorFormat = frame.pictureColorFormat;
    picture.alphaKind = frame.alphaKind;
    picture.fieldLayout = FieldLayoutOf(mParameters.signalStandard, reduction);
    picture.rowBytes = GetDNxUncompressedRowBytes(columns, mHeight, compType, compOrder);

    options.threadCount = CountThreads(mParameters.threadCount);
    options.decodeResolution = reduction;
    options.decodeAlpha = hasAlpha && reduction == 1;
    return configuration;
}

// Makes the decoder, or sets it anew where that is needed.
int32_t DNxHDDecompressor::Configure(const Configuration& configuration) {
    // Saves the SDK call while the settings stay the same. A legacy alpha frame needs other
    // settings than its picture, so such a sample can pass through here twice with a change each
    // time.
    if (mDecoder && configuration == mConfiguration)
        return DNX_NO_ERROR;
    const auto& [frame, picture, options] = configuration;
    TraceDNxParams(frame, picture, options);
    int32_t result;
    if (mDecoder)
        result = DNX_ConfigureDecoder(&frame, &picture, &options, mDecoder.get());
    else {
        DNX_Decoder* decoder = nullptr;
        result = DNX_CreateDecoder(&frame, &picture, &options, &decoder);
        mDecoder.reset(decoder);
    }
    // Stored only on success, so a configuration that was refused isn't mistaken for the current
    // one and is tried again next time.
    if (result == DNX_NO_ERROR)
        mConfiguration = configuration;
    return result;
}

// Finds out where the frame ends, and how wide it is coded.
CodecErrorType DNxHDDecompressor::CheckFrame(Sample& sample) {
    constexpr size_t kIDPlace = 40;
    if (sample.size < kIDPlace + 4)
        return Fail(kTraceCategory, CodecErrorType::Failed, "a frame of ", sample.size, " bytes");
    const uint8_t* const stored = sample.data + kIDPlace;
    // Big-endian: the bytes 0, 0, 4 and 211 make 4 * 256 + 211 = 1235. The first byte is widened
    // to unsigned, because 128 or more shifted by 24 doesn't fit a signed int.
    const auto id =
        int32_t(uint32_t(stored[0]) << 24 | stored[1] << 16 | stored[2] << 8 | stored[3]);
    if (id != mParameters.compressionID)
        return Fail(kTraceCategory, CodecErrorType::Failed, "a frame of id ", id, ", not ",
                    mParameters.compressionID);

    DNX_CompressedFormat format;
    format.width = mCodedWidth;
    format.height = mHeight;
    format.compressionID = id;
    sample.frameBytes = DNX_GetCompressedBufferSize(&format);
    // Uses format by reference, so the second call sees the changed width. The length is cut to
    // the frame's own, which leaves out alpha behind it, or to the sample's where that is shorter.
    const auto check = [&] {
        DNX_FrameInfo info;
        return DNX_GetInfoFromCompressedFrame(
            sample.data, uint32_t(std::min(sample.size, sample.frameBytes)), &format, &info);
    };
    int32_t result = check();
    if (const int evenWidth = CodedWidth(id, mWidth);
        result != DNX_NO_ERROR && evenWidth != mWidth) {
        // Some programs leave an odd width as it is.
        format.width = mCodedWidth == mWidth ? evenWidth : mWidth;
        result = check();
        // Kept so that the next frames are tried with this width first, and for MakePlan, which
        // therefore has to be called after this check.
        if (result == DNX_NO_ERROR)
            mCodedWidth = format.width;
    }
    if (result != DNX_NO_ERROR)
        return Fail(kTraceCategory, CodecErrorType::Failed, "the frame isn't one of ", mWidth,
                    " x ", mHeight, " pixels: result ", result);
    return CodecErrorType::None;
}

// Empty when the alpha can't be decoded.
std::optional<Opacity> DNxHDDecompressor::ReadLegacyAlpha(const Sample& sample, LegacyAlpha kind,
                                                          const Plan& plan) {
    const uint8_t* const behind = sample.data + sample.frameBytes;
    // A plane needs no decoder, whose settings stay as they are. ReadAlphaPlane gets the full size
    // together with the reduction.
    if (kind == LegacyAlpha::Plane)
        return ReadAlphaPlane(behind, mWidth, mHeight, plan.reduction);

    const bool isDeep = plan.format.IsFloat() && plan.reduction == 1;
    const HostFormat& bgr = *FindHostFormat(isDeep ? kPixelFormat_Bgrx : kPixelFormat_bgrx);
    // The alpha is a second frame with the same id and coded size, decoded as a picture by the
    // same decoder. Decode has to set that decoder back afterwards.
    const Configuration configuration = FillDecoderParams(bgr, plan.reduction, plan.width);
    const size_t bytes = configuration.PictureBytes(plan.height);
    const auto picture = RecycledMemory::Create(bytes);
    // The order matters: the decoder is set anew only once there is memory. The read covers
    // frameBytes again, so the sample has to hold two frames of that length.
    if (!BytesOf(picture) || Configure(configuration) != DNX_NO_ERROR ||
        DNX_DecodeFrame(mDecoder.get(), behind, picture->Data(), uint32_t(sample.frameBytes),
                        uint32_t(bytes)) != DNX_NO_ERROR)
        return std::nullopt;
    return ReadAlphaFrame(BytesOf(picture), configuration.picture.rowBytes, isDeep ? 16 : 8,
                          plan.width, plan.height);
}

CodecErrorType DNxHDDecompressor::Decode(const Sample& sample, const Plan& plan,
                                         const PixelRows& pixels) {
    // Can't be left to BeginDecompression: ReadLegacyAlpha may just have set the decoder for the
    // alpha, or the last frame may have had another size or format.
    if (const int32_t result = Configure(plan.configuration); result != DNX_NO_ERROR)
        return Fail(kTraceCategory, CodecErrorType::Failed, "the decoder can't be set to ",
                    plan.width, " x ", plan.height, " pixels of ", plan.format, ": result ",
                    result);

    const bool isInPlace = IsInPlace(plan, pixels);
    const size_t pictureBytes = plan.configuration.PictureBytes(plan.height);
    // This address is for decoding in place. With a negative step the last row has the lowest
    // address, so the SDK's picture starts there: for 100 rows of step -400, 39600 bytes before
    // the top row. It stands upside down until TurnInPlace flips it.
    uint8_t* picture = pixels.step < 0 ? pixels.Row(plan.height - 1) : pixels.top;
    std::shared_ptr<RecycledMemory> memory;
    if (!isInPlace) {
        memory = RecycledMemory::Create(pictureBytes);
        picture = BytesOf(memory);
        if (!picture)
            return Fail(kTraceCategory, CodecErrorType::Failed, "no memory for ", pictureBytes,
                        " bytes of samples");
    }
    // The size is capped because a longer sample would wrap around in 32 bits. It may include
    // alpha behind the frame.
    if (const int32_t result = DNX_DecodeFrame(mDecoder.get(), sample.data, picture,
                                               uint32_t(std::min<size_t>(sample.size, UINT32_MAX)),
                                               uint32_t(pictureBytes));
        result != DNX_NO_ERROR)
        return Fail(kTraceCategory, CodecErrorType::Failed, "a damaged frame of ", sample.size,
                    " bytes: result ", result);
    if (!(isInPlace ? TurnInPlace(plan, pixels) : Convert(plan, picture, pixels)))
        return Fail(kTraceCategory, CodecErrorType::Failed, "no conversion to ", plan.format);
    return CodecErrorType::None;
}

// Whether the host's own memory has the SDK's rows, though perhaps the bottom one first.
bool DNxHDDecompressor::IsInPlace(const Plan& plan, const PixelRows& pixels) {
    return !plan.delivered->fromSDK && plan.delivered->format == plan.format &&
           plan.columns == plan.width &&
           std::abs(pixels.step) == plan.configuration.picture.rowBytes;
}

bool DNxHDDecompressor::TurnInPlace(const Plan& plan, const PixelRows& pixels) {
    return pixels.step > 0 ||
           Plexar_FlipInPlace(pixels.top, int32_t(pixels.step), plan.width, plan.height,
                              Plexar_QUONPixelFormatToPlexarPixelFormat(plan.format)) ==
               kPlexar_Success;
}

// By way of the format that the picture was delivered in.
bool DNxHDDecompressor::Convert(const Plan& plan, const uint8_t* picture, const PixelRows& pixels) {
    // There are three ways. Without fromSDK, Plexar converts straight from the picture. With it,
    // fromSDK writes to the host's rows if format and columns agree, and otherwise to temporary
    // rows that Plexar converts in a second step.
    const HostFormat& delivered = *plan.delivered;
    const int32_t pictureStep = plan.configuration.picture.rowBytes;
    const bool isDirect = delivered.format == plan.format && plan.columns == plan.width;
    const int32_t step = UncompressedPixelFormatRowBytes(delivered.format, plan.columns);
    const auto code = Plexar_QUONPixelFormatToPlexarPixelFormat;
    return Framework::ConvertInPieces(size_t(pictureStep), plan.height, [&](int first, int height) {
        const uint8_t* from = picture + ptrdiff_t(pictureStep) * first;
        uint8_t* const to = pixels.Row(first);
        const auto toStep = int32_t(pixels.step);
        if (!delivered.fromSDK)
            return Plexar_Convert(from, pictureStep, code(delivered.format), to, toStep,
                                  code(plan.format), plan.width, height, 4) == kPlexar_Success;
        if (isDirect)
            return delivered.fromSDK(from, pictureStep, to, toStep, plan.width, height) ==
                   kPlexar_Success;
        // Holds just the rows of this piece, but all their columns. Plexar then converts only
        // plan.width pixels of each row, so a row of 1920 columns loses its last one at a width of
        // 1919.
        std::vector<uint8_t> rows(size_t(step) * size_t(height));
        return delivered.fromSDK(from, pictureStep, rows.data(), step, plan.columns, height) ==
                   kPlexar_Success &&
               Plexar_Convert(rows.data(), step, code(delivered.format), to, toStep,
                              code(plan.format), plan.width, height, 4) == kPlexar_Success;
    });
}

CodecErrorType DNxHDDecompressor::DecompressPixels(const void* data, size_t size, int width,
                                                   int height, PixelFormat format, KPixHand& output,
                                                   PerFrameSettings) {
    const std::scoped_lock lock(mMutex);
    if (!mDecoder || !data || size == 0)
        return Fail(kTraceCategory, CodecErrorType::InvalidArgument,
                    mDecoder ? "no frame" : "no decompression has begun");
    const auto pixels = Framework::FindPixelRows(output, format, width, height);
    if (!pixels)
        return Fail(kTraceCategory, CodecErrorType::InvalidArgument,
                    "no room in the pixel buffer for ", width, " x ", height, " pixels of ",
                    format);
    const int reduction = FindReduction(width, height);
    if (reduction == 0)
        return Fail(kTraceCategory, CodecErrorType::InvalidArgument, width, " x ", height,
                    " pixels are neither ", mWidth, " x ", mHeight, " nor a half or a quarter");
    const HostFormat* const delivered =
        FindDeliveredFormat(format, {.isReduced = reduction > 1, .hasAlpha = !mHasLegacyAlpha});
    if (!delivered)
        return Fail(kTraceCategory, CodecErrorType::InvalidArgument, "unsupported pixel format ",
                    format);

    // frameBytes is 0 until CheckFrame fills it in; FindLegacyAlpha and ReadLegacyAlpha depend on
    // it.
    Sample sample{static_cast<const uint8_t*>(data), size, 0};
    if (const CodecErrorType answer = CheckFrame(sample); answer != CodecErrorType::None)
        return answer;
    const Plan plan = MakePlan(*delivered, format, reduction);
    const LegacyAlpha alphaKind = FindLegacyAlpha(format, mParameters.compressionID,
                                                  sample.frameBytes, size, mWidth, mHeight);
    // First, so that a failure leaves the pixels alone.
    std::optional<Opacity> opacity;
    if (alphaKind != LegacyAlpha::None && !(opacity = ReadLegacyAlpha(sample, alphaKind, plan)))
        return Fail(kTraceCategory, CodecErrorType::Failed, "a damaged alpha frame");
    const CodecErrorType answer = Decode(sample, plan, *pixels);
    // Comes last, because Decode writes whole pixels and would overwrite alpha that was put in
    // before.
    if (answer == CodecErrorType::None && opacity)
        GetDNxHDAlpha(*opacity, format, *pixels, width, height);
    return answer;
}

} // namespace Wendrix
