/*
 * Puts a 40-byte header before each JPEG 2000 codestream and takes it off again, leaving the
 * coding to the codec that the factory gives for CodecType::Kakadu. BeginCompression makes the
 * header of a stream; CompressPixels has each codestream written straight behind the room left for
 * it and adds its size last. On the way back the first frame that passes the checks starts the
 * stream, and its header, kept under the mutex, decides how later frames are read.
 * DecompressPixels fills the caller's buffer, converting if it must; DecompressToVideoFrame makes
 * a buffer to suit the header, then goes the same way.
 */
#include "J2K/J2KCodec.h"

#include "Framework/Failure.h"
#include "Framework/PixelRows.h"
#include "Wendrix/CodecFactory.h"
#include "Wendrix/Kakadu.h"

#include <Pelmora/Pelmora.h>
#include <Plexar/Convert.h>
#include <quoncore/config.h>
#include <Tarvel/KPix.h>

#include <cstring>

namespace Wendrix {

using namespace J2K;
using Framework::Fail;
using quoncore::allocator::RecycledMemory;
using quonmediatypes::PixelFormat;

namespace {

constexpr int kLossless = 100; // quality

// Where the components of an RGB codestream lie in a pixel of B G R A.
uint32_t ComponentOrder(const J2KFrameHeader& header) {
    // Bits 2 and 3 of the code, as the shift binds tighter than the mask. A bgra frame has the
    // code 4, and 4 >> 2 & 3 = 1, so it has alpha.
    const uint32_t fourthSample = header.pixelFormat >> 2 & 3;
    const bool hasAlpha = fourthSample == 1 || fourthSample == 2; // straight or premultiplied
    // One byte for each component, the first in the lowest: R at 2, G at 1, B at 0 and, with
    // alpha, A at 3.
    return hasAlpha ? 0x03000102 : 0x00000102;
}

// Whether the codestream claims to hold a picture of this size, or the first field of one.
bool HoldsPicture(std::span<const uint8_t> codestream, uint32_t width, uint32_t height) {
    // Positions in the codestream's SIZ segment: the far edges of the image at 8 and 12, its
    // origin 8 bytes behind each. The values are big-endian, hence the swap below.
    constexpr size_t kWidth = 8, kHeight = 12, kToOrigin = 8, kHeaderEnd = 42;
    if (codestream.size() < kHeaderEnd)
        return false;
    const auto read = [&](size_t position) {
        uint32_t value;
        std::memcpy(&value, codestream.data() + position, sizeof(value));
        return __builtin_bswap32(value);
    };
    // The width must match exactly, but half the height will do, since an interlaced codestream
    // may begin with one field: for 43 rows 21 are enough. A header that claims 60000 rows over a
    // codestream of 42 fails, as 42 is less than 30000.
    return read(kWidth) - read(kWidth + kToOrigin) == width &&
           read(kHeight) - read(kHeight + kToOrigin) >= height / 2;
}

} // namespace

J2KCompressor::J2KCompressor() {
    CodecFactory::MakeCompressor(CodecType::Kakadu, mCodestreams);
}

CodecErrorType J2KCompressor::GetSupportedPixelFormats(PixelFormats& formats) {
    return mCodestreams ? mCodestreams->GetSupportedPixelFormats(formats)
                        : Fail(kTraceCategory, CodecErrorType::Failed, "no codestream compressor");
}

// Must come before CompressPixels, which writes the header made here. Parameters count only as far
// as they hold a whole value: 4 bytes set just the field type, 12 the pixel aspect as well.
CodecErrorType J2KCompressor::BeginCompression(int width, int height, bool, int quality,
                                               PixelFormat format,
                                               const CodecParameters& parameters) {
    if (!mCodestreams)
        return Fail(kTraceCategory, CodecErrorType::Failed, "no codestream compressor");
    auto fieldType = quonmediatypes::FieldType::Progressive;
    quonmediatypes::PixelAspectRatio pixelAspect;
    if (parameters.size() >= sizeof(fieldType))
        std::memcpy(&fieldType, parameters.data(), sizeof(fieldType));
    if (parameters.size() >= sizeof(fieldType) + sizeof(pixelAspect))
        std::memcpy(&pixelAspect, parameters.data() + sizeof(fieldType), sizeof(pixelAspect));

    // A whole new header, so what isn't named is reset too: marker and version get their defaults,
    // and the codestream's size is 0 until CompressPixels knows it.
    mHeader = {.width = uint32_t(width),
               .height = uint32_t(height),
               .quality = uint8_t(quality),
               .fieldType = int8_t(fieldType),
               .pixelFormat = Plexar_QUONPixelFormatToPlexarPixelFormat(format),
               .pixelAspectNumerator = pixelAspect.GetNumerator(),
               .pixelAspectDenominator = pixelAspect.GetDenominator()};
    const bool isLossless = quality == kLossless;
    const CodecParameters inner =
        MakeKakaduCompressorParams({.broadcastLevel = isLossless ? 7u : 5u,
                                    .isReversible = isLossless,
                                    .secondBroadcastFlag = true,
                                    .precision = 8,
                                    .fieldType = Pelmora::MorlundToSDKFieldType(fieldType)});
    return mCodestreams->BeginCompression(width, height, true, quality, format, inner);
}

// The caller gets a frame only on success: the size is 0 from the start, and output is assigned
// last. mHeader is changed without a lock, so calls on one compressor mustn't overlap.
CodecErrorType J2KCompressor::CompressPixels(const void* pixels, size_t pixelBytes, int rowBytes,
                                             std::shared_ptr<RecycledMemory>& output,
                                             size_t& outputSize) {
    outputSize = 0;
    if (!mCodestreams)
        return Fail(kTraceCategory, CodecErrorType::Failed, "no codestream compressor");
    // A lossless picture of noise takes more than the raw frame.
    const size_t room = pixelBytes + pixelBytes / 4 + 4096;
    // For 10080 bytes of pixels the room is 10080 + 2520 + 4096 = 16696, and the header takes 40
    // more.
    const auto frame = RecycledMemory::Create(sizeof(mHeader) + room);
    const auto window = MakeRecycledMemoryWindow(frame, sizeof(mHeader), room);
    if (!window)
        return Fail(kTraceCategory, CodecErrorType::LimitReached, "no memory for a frame of ",
                    pixelBytes, " bytes");

    auto codestream = window;
    size_t codestreamSize = 0;
    const CodecErrorType answer =
        mCodestreams->CompressPixels(pixels, pixelBytes, rowBytes, codestream, codestreamSize);
    if (answer != CodecErrorType::None)
        return answer;
    // The call may have put another buffer in place of the window. Then the codestream doesn't lie
    // behind our header, and there is no frame to give.
    if (codestream != window)
        return Fail(kTraceCategory, CodecErrorType::Exception, "a codestream of ", codestreamSize,
                    " bytes for a frame of ", pixelBytes);

    // The size must be in the header before Write copies it. The buffer is larger than the frame,
    // so the caller has to go by outputSize.
    mHeader.codestreamSize = codestreamSize;
    mHeader.Write(frame->Data());
    output = frame;
    outputSize = sizeof(mHeader) + codestreamSize;
    return CodecErrorType::None;
}

J2KDecompressor::J2KDecompressor() {
    CodecFactory::MakeDecompressor(CodecType::Kakadu, mCodestreams, CodecVendor::Software);
}

CodecErrorType J2KDecompressor::BeginDecompression(int, int, PixelFormat, const CodecParameters&,
                                                   const quoncore::proplist::PropList&) {
    return CodecErrorType::None;
}

CodecErrorType J2KDecompressor::GetSupportedPixelFormats(PixelFormats& formats) {
    return mCodestreams
               ? mCodestreams->GetSupportedPixelFormats(formats)
               : Fail(kTraceCategory, CodecErrorType::Failed, "no codestream decompressor");
}

CodecErrorType J2KDecompressor::DecompressPixels(const void* data, size_t size, int width,
                                                 int height, PixelFormat format, KPixHand& output,
                                                 PerFrameSettings settings) {
    // A null pointer becomes an empty span whatever the size says, and fails like a frame that is
    // too short.
    const CodecErrorType answer = DecodeFrame({static_cast<const uint8_t*>(data), data ? size : 0},
                                              width, height, format, output, settings);
    return answer == CodecErrorType::Exception ? CodecErrorType::Failed : answer; // damage, too
}

// Looks without starting the stream; 0 x 0 lets any size pass. The first return serves two cases:
// a header that is known, and none at all because the frame's was refused.
std::optional<J2KFrameHeader> J2KDecompressor::FindHeader(std::span<const uint8_t> frame) const {
    const std::scoped_lock lock(mMutex);
    J2KFrameHeader header;
    if (mHeader || ReadHeader(frame, 0, 0, header) != CodecErrorType::None)
        return mHeader;
    return header;
}

// Holds the lock until the codestream decompressor has begun, so when several threads bring first
// frames, one begins the stream and the others wait for its header. The size asked for is compared
// only until then: a 320 x 180 stream may later be asked for 160 x 90.
std::optional<J2KFrameHeader> J2KDecompressor::BeginStream(std::span<const uint8_t> frame,
                                                           int width, int height) {
    const std::scoped_lock lock(mMutex);
    if (mHeader)
        return mHeader;
    J2KFrameHeader header;
    // A frame that is cut off mustn't settle the stream's header, so its codestream is looked for
    // before anything begins.
    if (ReadHeader(frame, width, height, header) != CodecErrorType::None ||
        FindCodestream(frame).empty())
        return std::nullopt;
    if (!mCodestreams) {
        Fail(kTraceCategory, CodecErrorType::Failed, "no codestream decompressor");
        return std::nullopt;
    }
    quoncore::proplist::PropList properties;
    properties.SetValue("KakaduBitDepth", uint32_t(8));
    properties.SetValue("KakaduComponentOrder", ComponentOrder(header));
    properties.SetValue("KakaduColorspace", uint32_t(0));
    properties.SetValue("KakaduFieldType", uint32_t(header.fieldType));
    if (mCodestreams->BeginDecompression(int(header.width), int(header.height), {}, {},
                                         properties) != CodecErrorType::None)
        return std::nullopt;
    // Set last, so after a failure above mHeader is still empty and the next frame gets a new try.
    return mHeader = header;
}

CodecErrorType J2KDecompressor::DecodeFrame(std::span<const uint8_t> frame, int width, int height,
                                            const PixelFormat& format, KPixHand& output,
                                            const PerFrameSettings& settings) {
    // A copy, so decoding needs no lock. Having it also means that mCodestreams isn't null, as
    // BeginStream gives no header otherwise.
    const std::optional<J2KFrameHeader> header = BeginStream(frame, width, height);
    if (!header)
        return CodecErrorType::Failed;
    // Of a later frame's own header just the codestream's size is read; the rest is taken from the
    // stream's.
    const std::span<const uint8_t> codestream = FindCodestream(frame);
    if (codestream.empty())
        return CodecErrorType::Failed;

    // The components of one can't become the samples of the other by themselves.
    const PixelFormat stored = Plexar_PlexarPixelFormatToQUONPixelFormat(header->pixelFormat);
    // A v211 stream asked for as bgra is converted. Asked for as v211, it goes straight to the
    // codestream decompressor, as does a bgra stream wanted in another RGB format.
    if (stored.IsDescribed() && stored != format && (stored.IsYCbCr() || format.IsYCbCr()))
        return DecodeAndConvert(codestream, width, height, stored, format, output, settings);
    return mCodestreams->DecompressPixels(codestream.data(), codestream.size(), width, height,
                                          format, output, settings);
}

CodecErrorType J2KDecompressor::DecodeAndConvert(std::span<const uint8_t> codestream, int width,
                                                 int height, const PixelFormat& stored,
                                                 const PixelFormat& format, KPixHand& output,
                                                 const PerFrameSettings& settings) {
    // Found before the decoding, so that an output that doesn't fit is refused before any work is
    // done.
    const auto target = Framework::FindPixelRows(output, format, width, height);
    if (!target)
        return Fail(kTraceCategory, CodecErrorType::InvalidArgument,
                    "no room in the pixel buffer for ", width, " x ", height, " pixels of ",
                    format);
    // Takes the picture in its stored format and is freed on return. The output isn't written
    // before Plexar_Convert, so a failed decode leaves it as it was.
    const Tarvel::KPixOwner picture = Tarvel::CreateKPix(stored, width, height);
    KPixHand pixels = picture.get();
    const CodecErrorType answer = mCodestreams->DecompressPixels(
        codestream.data(), codestream.size(), width, height, stored, pixels, settings);
    if (answer != CodecErrorType::None)
        return answer;
    const auto source = Framework::FindPixelRows(pixels, stored, width, height);
    if (Plexar_Convert(source->top, int32_t(source->step),
                       Plexar_QUONPixelFormatToPlexarPixelFormat(stored), target->top,
                       int32_t(target->step), Plexar_QUONPixelFormatToPlexarPixelFormat(format),
                       width, height, 4) != kPlexar_Success)
        return Fail(kTraceCategory, CodecErrorType::InvalidArgument, "no way from ", stored, " to ",
                    format);
    return CodecErrorType::None;
}

// Goes from cheap checks to costly steps: header, codestream, claimed size, buffer, decoding. The
// buffer has the stored format, so DecompressPixels finds nothing to convert.
quoncore::classref::InterfaceRef<Pelmora::IVideoFrame>
J2KDecompressor::DecompressToVideoFrame(const KrSDKKPixCreatorSuite* creator, const void* data,
                                        size_t size, PerFrameSettings settings) {
    const auto fail = [](const auto&... reason) {
        Fail(kTraceCategory, CodecErrorType::Failed, reason...);
        return quoncore::classref::InterfaceRef<Pelmora::IVideoFrame>();
    };
    if (!creator || !data)
        return fail("no frame, or nobody who makes pixel buffers");
    const std::span frame(static_cast<const uint8_t*>(data), size);
    const std::optional<J2KFrameHeader> header = FindHeader(frame);
    const auto codestream = header ? FindCodestream(frame) : std::span<const uint8_t>();
    // FindHeader or FindCodestream has reported this already; fail would report it twice.
    if (codestream.empty())
        return {};
    // Before memory is taken for a picture that the frame doesn't have.
    if (!HoldsPicture(codestream, header->width, header->height))
        return fail("the codestream holds no ", header->width, " x ", header->height, " pixels");

    const PixelFormat format = Plexar_PlexarPixelFormatToQUONPixelFormat(header->pixelFormat);
    KPixHand pixels = nullptr;
    creator->CreateKPix(&pixels, kKPixAccess_ReadWrite, Pelmora::MorlundToSDKPixelFormat(format),
                        int32_t(header->width), int32_t(header->height), header->fieldType != 0,
                        header->fieldType, header->pixelAspectNumerator,
                        header->pixelAspectDenominator);
    const Tarvel::KPixOwner owner(pixels);
    if (!owner)
        return fail("no pixel buffer for ", header->width, " x ", header->height, " pixels of ",
                    format);
    if (DecompressPixels(data, size, int(header->width), int(header->height), format, pixels,
                         settings) != CodecErrorType::None)
        return {};
    auto picture = Tarvel::GetVideoFrameFromKPix(pixels);
    if (picture && header->fieldType != 0)
        picture->SetFieldType(header->fieldType == 1 ? quonmediatypes::FieldType::UpperFirst
                                                     : quonmediatypes::FieldType::LowerFirst);
    return picture;
}

namespace {

// Each codec made has a stream of its own. Its constructor asks for the codestream codec, so that
// one needn't be registered before these.
void RegisterJ2KCodecs() {
    CodecFactory::RegisterCompressor(
        CodecType::JPEG2000, [] { return quoncore::allocator::MakeShared<J2KCompressor>(); });
    CodecFactory::RegisterDecompressor(
        CodecType::JPEG2000, [] { return quoncore::allocator::MakeShared<J2KDecompressor>(); },
        CodecVendor::Software);
}

const quoncore::config::InitializerRegistrar gRegistrar("Wendrix::J2KCodec", 4, RegisterJ2KCodecs);

} // namespace

} // namespace Wendrix
