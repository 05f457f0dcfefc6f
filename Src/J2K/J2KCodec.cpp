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
    const uint32_t fourthSample = header.pixelFormat >> 2 & 3;
    const bool hasAlpha = fourthSample == 1 || fourthSample == 2; // straight or premultiplied
    return hasAlpha ? 0x03000102 : 0x00000102;
}

// Whether the codestream claims to hold a picture of this size, or the first field of one.
bool HoldsPicture(std::span<const uint8_t> codestream, uint32_t width, uint32_t height) {
    constexpr size_t kWidth = 8, kHeight = 12, kToOrigin = 8, kHeaderEnd = 42;
    if (codestream.size() < kHeaderEnd)
        return false;
    const auto read = [&](size_t position) {
        uint32_t value;
        std::memcpy(&value, codestream.data() + position, sizeof(value));
        return __builtin_bswap32(value);
    };
    return read(kWidth) - read(kWidth + kToOrigin) == width &&
           read(kHeight) - read(kHeight + kToOrigin) >= height / 2;
}

} // namespace

J2KCompressor::J2KCompressor() {
    CodecFactory::MakeCompressor(CodecType::Kakadu, mCodestreams);
}

CodecErrorType J2KCompressor::GetSupportedPixelFormats(PixelFormats& formats) {
    return mCodestreams ? mCodestreams->GetSupportedPixelFormats(formats) : CodecErrorType::Failed;
}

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

CodecErrorType J2KCompressor::CompressPixels(const void* pixels, size_t pixelBytes, int rowBytes,
                                             std::shared_ptr<RecycledMemory>& output,
                                             size_t& outputSize) {
    outputSize = 0;
    if (!mCodestreams)
        return Fail(kTraceCategory, CodecErrorType::Failed, "no codestream compressor");
    // A lossless picture of noise takes more than the raw frame.
    const size_t room = pixelBytes + pixelBytes / 4 + 4096;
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
    if (codestream != window)
        return Fail(kTraceCategory, CodecErrorType::Exception, "a codestream of ", codestreamSize,
                    " bytes for a frame of ", pixelBytes);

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
    return mCodestreams ? mCodestreams->GetSupportedPixelFormats(formats) : CodecErrorType::Failed;
}

CodecErrorType J2KDecompressor::DecompressPixels(const void* data, size_t size, int width,
                                                 int height, PixelFormat format, KPixHand& output,
                                                 PerFrameSettings settings) {
    const CodecErrorType answer = DecodeFrame({static_cast<const uint8_t*>(data), data ? size : 0},
                                              width, height, format, output, settings);
    return answer == CodecErrorType::Exception ? CodecErrorType::Failed : answer; // damage, too
}

CodecErrorType J2KDecompressor::DecodeFrame(std::span<const uint8_t> frame, int width, int height,
                                            const PixelFormat& format, KPixHand& output,
                                            const PerFrameSettings& settings) {
    J2KFrameHeader header;
    if (!mHeader && ReadHeader(frame, width, height, header) != CodecErrorType::None)
        return CodecErrorType::Failed;
    const std::span<const uint8_t> codestream = FindCodestream(frame);
    if (codestream.empty())
        return CodecErrorType::Failed;
    if (!mHeader)
        mHeader = header;
    if (!mCodestreams)
        return Fail(kTraceCategory, CodecErrorType::Failed, "no codestream decompressor");

    // The components of one can't become the samples of the other by themselves.
    const PixelFormat stored = Plexar_PlexarPixelFormatToQUONPixelFormat(mHeader->pixelFormat);
    const bool isConverted =
        stored.IsDescribed() && stored != format && (stored.IsYCbCr() || format.IsYCbCr());
    return isConverted ? DecodeAndConvert(codestream, width, height, format, output, settings)
                       : DecodeCodestream(codestream, width, height, format, output, settings);
}

CodecErrorType J2KDecompressor::DecodeCodestream(std::span<const uint8_t> codestream, int width,
                                                 int height, const PixelFormat& format,
                                                 KPixHand& output,
                                                 const PerFrameSettings& settings) {
    quoncore::proplist::PropList properties;
    properties.SetValue("KakaduBitDepth", uint32_t(8));
    properties.SetValue("KakaduComponentOrder", ComponentOrder(*mHeader));
    properties.SetValue("KakaduColorspace", uint32_t(0));
    properties.SetValue("KakaduFieldType", uint32_t(mHeader->fieldType));
    const CodecErrorType answer = mCodestreams->BeginDecompression(
        int(mHeader->width), int(mHeader->height), format, {}, properties);
    if (answer != CodecErrorType::None)
        return answer;
    return mCodestreams->DecompressPixels(codestream.data(), codestream.size(), width, height,
                                          format, output, settings);
}

CodecErrorType J2KDecompressor::DecodeAndConvert(std::span<const uint8_t> codestream, int width,
                                                 int height, const PixelFormat& format,
                                                 KPixHand& output,
                                                 const PerFrameSettings& settings) {
    const PixelFormat stored = Plexar_PlexarPixelFormatToQUONPixelFormat(mHeader->pixelFormat);
    const auto target = Framework::FindPixelRows(output, format, width, height);
    if (!target)
        return Fail(kTraceCategory, CodecErrorType::InvalidArgument,
                    "no room in the pixel buffer for ", width, " x ", height, " pixels of ",
                    format);
    const Tarvel::KPixOwner picture = Tarvel::CreateKPix(stored, width, height);
    KPixHand pixels = picture.get();
    const CodecErrorType answer =
        DecodeCodestream(codestream, width, height, stored, pixels, settings);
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

quoncore::classref::InterfaceRef<Pelmora::IVideoFrame>
J2KDecompressor::DecompressToVideoFrame(const KrSDKKPixCreatorSuite* creator, const void* data,
                                        size_t size, PerFrameSettings settings) {
    if (!creator || !data)
        return {};
    const std::span frame(static_cast<const uint8_t*>(data), size);
    J2KFrameHeader header;
    if (mHeader)
        header = *mHeader;
    else if (ReadHeader(frame, 0, 0, header) != CodecErrorType::None)
        return {};
    // Before memory is taken for a picture that the frame doesn't have.
    if (!HoldsPicture(FindCodestream(frame), header.width, header.height))
        return {};

    const PixelFormat format = Plexar_PlexarPixelFormatToQUONPixelFormat(header.pixelFormat);
    KPixHand pixels = nullptr;
    creator->CreateKPix(&pixels, kKPixAccess_ReadWrite, Pelmora::MorlundToSDKPixelFormat(format),
                        int32_t(header.width), int32_t(header.height), header.fieldType != 0,
                        header.fieldType, header.pixelAspectNumerator,
                        header.pixelAspectDenominator);
    const Tarvel::KPixOwner owner(pixels);
    if (!owner || DecompressPixels(data, size, int(header.width), int(header.height), format,
                                   pixels, settings) != CodecErrorType::None)
        return {};
    auto picture = Tarvel::GetVideoFrameFromKPix(pixels);
    if (picture && header.fieldType != 0)
        picture->SetFieldType(header.fieldType == 1 ? quonmediatypes::FieldType::UpperFirst
                                                    : quonmediatypes::FieldType::LowerFirst);
    return picture;
}

namespace {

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
