/*
 * Decodes ProRes RAW frames through Media Foundation, either into finished pictures or into sensor
 * data for later development on the GPU. BeginDecompression builds a Session, which owns the
 * platform's use, the decoder and, for developed formats, a debayer; DecompressPixels checks each
 * call, packs it into a Request and picks the path by pixel format. The developed path writes into
 * the caller's frame, while the sensor path creates one and returns it through the output handle.
 * A session must have begun successfully before frames are decoded.
 */
#include "MicrosoftMF/MFDecoder.h"

#include "Framework/Failure.h"
#include "MicrosoftMF/MediaFoundationUse.h"
#include "MicrosoftMF/MFCPUDebayer.h"
#include "MicrosoftMF/MFTDecoder.h"
#include "MicrosoftMF/ProResRawFrames.h"
#include "Wendrix/CodecFactory.h"

#include <Pelmora/Pelmora.h>
#include <quoncore/config.h>

#include <cstring>
#include <limits>
#include <optional>

namespace Wendrix {

using enum CodecErrorType;
using Framework::Fail;
using ProResRawShared::ProResRawSourceSettingsData;
using quonmediatypes::kPixelFormat_BGrx;
using quonmediatypes::kPixelFormat_BGxL;
using quonmediatypes::PixelFormat;

namespace {

bool IsDevelopedFormat(const PixelFormat& format) {
    return format == kPixelFormat_BGrx || format == kPixelFormat_BGxL;
}

// As shot, in Rec. 709, where there are none of this version.
ProResRawSourceSettingsData ReadSettings(const PerFrameSettings& settings) {
    // Four bytes of version and eight of settings make the 12 that the caller has to pass. The
    // size is compared exactly, so longer data fall back to the defaults as well.
    struct Data {
        uint32_t version;
        ProResRawSourceSettingsData settings;
    } data;
    static_assert(sizeof(data) == 12);
    if (!settings.data || settings.size != sizeof(data))
        return {};
    // Copied, because the caller's pointer needn't be aligned for the struct.
    std::memcpy(&data, settings.data, sizeof(data));
    return data.version == 1 ? data.settings : ProResRawSourceSettingsData();
}

// The default argument is evaluated where the function is called, so the assertion reports the
// caller's line.
CodecErrorType RefuseFrame(const char* expression, const char* message,
                           int line = __builtin_LINE()) {
    quoncore::debug::DoSimpleAssert("Src/MicrosoftMF/MFDecoder", line,
                                    "Wendrix::MFTDecoder::PopulateKPix", expression, message);
    return Fail(kProResRawTrace, InvalidArgument, message);
}

void RegisterMFDecompressor() {
    // The creating function captures the type by value, because it may be called after the loop
    // variable is gone.
    for (const CodecType type : {CodecType::ProResRAWHQ, CodecType::ProResRAW})
        CodecFactory::RegisterDecompressor(
            type, [type] { return quoncore::allocator::MakeShared<MFDecompressor>(type); },
            CodecVendor::Software);
}

// Its construction at load time is what hands the registration over, without a call from elsewhere
// in the file.
const quoncore::config::InitializerRegistrar gRegistrar("Wendrix::MFDecoder", 4,
                                                        RegisterMFDecompressor);

} // namespace

// The transforms hear of the end, and go, before the platform does.
struct MFDecompressor::Session {
    // Runs before the members are destroyed, so both transforms still exist when they are told;
    // the debayer, last in the chain, hears first.
    ~Session() {
        if (debayer)
            debayer->EndSession();
        decoder.EndSession();
    }

    // Members are destroyed in reverse order, so this one has to stay first to outlast the
    // transforms.
    const MFT::MediaFoundationUse use;
    MFTDecoder decoder;
    std::optional<MFCPUDebayer> debayer; // for developed pictures
};

// One call's arguments after checking: data points to the caller's memory and isn't owned, size
// isn't 0, and width and height are at least 1.
struct MFDecompressor::Request {
    const void* data;
    uint32_t size;
    int32_t width;
    int32_t height;
    PixelFormat format;
    ProResRawSourceSettingsData settings;
};

MFDecompressor::MFDecompressor(CodecType type) : mCodecType(type) {}

MFDecompressor::~MFDecompressor() = default;

CodecErrorType MFDecompressor::BeginDecompression(int width, int height, PixelFormat format,
                                                  const CodecParameters&,
                                                  const quoncore::proplist::PropList&) {
    // The old session goes first, so a failed begin leaves none, and DecompressPixels then returns
    // BackEndFailed.
    EndDecompression();
    if (width < 1 || height < 1)
        return Fail(kProResRawTrace, InvalidArgument, "Error: BeginDecompression mWidth: ", width,
                    " mHeight: ", height);
    // Kept local until everything has started; an early return destroys it.
    auto session = std::make_unique<Session>();
    if (FAILED(session->use.Result()))
        return Fail(kProResRawTrace, InvalidArgument, "MFStartup failed");
    if (!session->decoder.Init(uint32_t(width), uint32_t(height), mCodecType))
        return InvalidArgument;
    if (IsDevelopedFormat(format) &&
        !session->debayer.emplace().Init(uint32_t(width), uint32_t(height)))
        return InvalidArgument;
    mSession = std::move(session);
    return None;
}

CodecErrorType MFDecompressor::GetSupportedPixelFormats(PixelFormats&) {
    return None;
}

void MFDecompressor::EndDecompression() {
    mSession.reset();
}

CodecErrorType MFDecompressor::DecompressPixels(const void* data, size_t size, int width,
                                                int height, PixelFormat format, KPixHand& output,
                                                PerFrameSettings settings) {
    if (!data || size == 0)
        return Fail(kProResRawTrace, Failed, "no data");
    // The decoder takes a 32-bit size, so 4294967295 bytes are the most that pass; the cast below
    // then loses nothing.
    if (width < 1 || height < 1 || size > std::numeric_limits<uint32_t>::max())
        return Fail(kProResRawTrace, InvalidArgument, "a picture of ", width, " x ", height,
                    " from ", size, " bytes");
    if (!mSession)
        return Fail(kProResRawTrace, BackEndFailed, "no session");
    const Request request{data, uint32_t(size), width, height, format, ReadSettings(settings)};
    if (IsDevelopedFormat(format))
        return DecompressDeveloped(request, output);
    if (format.IsCustom())
        return DecompressSensorData(request, output);
    return RefuseFrame("false", "KPix is NULL and the Pixel format is non Custom Pixel format and "
                                "non 32f, No handling");
}

CodecErrorType MFDecompressor::DecompressDeveloped(const Request& request, KPixHand output) {
    if (!output)
        return RefuseFrame("ioKPix != NULL", "KPix is NULL, for non custom pixel format, this "
                                             "shouldn't be NULL, please report");
    // The frame is checked before decoding, so that an unsuitable one costs no work.
    const auto rows =
        Framework::FindPixelRows(output, request.format, request.width, request.height);
    if (!rows)
        return Fail(kProResRawTrace, InvalidArgument, "a frame that can't take the picture");
    // Only a session begun with BGrx or BGxL has a debayer. It serves both, since it isn't told
    // the format.
    if (!mSession->debayer)
        return Fail(kProResRawTrace, BackEndFailed, "the session has begun with another format");

    const auto width = uint32_t(request.width), height = uint32_t(request.height);
    MFTDecoder& decoder = mSession->decoder;
    COM::Ref<IMFSample> sensorData, developed;
    // The order counts: the subtype is asked for after the decode, when the decoder has settled it
    // for this sample.
    if (!decoder.DecodeSample(request.data, request.size, width, height, sensorData) ||
        !mSession->debayer->Debayer(*sensorData, decoder.GetOutputSubtype(), width, height,
                                    developed, request.settings))
        return BackEndFailed;
    // All other colour spaces bring their own curve.
    const bool needsCurve =
        request.format == kPixelFormat_BGrx && request.settings.colorPrimaries == 1;
    // BGrx with primaries 1 gets the curve; BGrx with 5, or BGxL with 1, is written without.
    return ProResRaw::WriteDeveloped(*developed, needsCurve, request.width, request.height, *rows)
               ? None
               : Fail(kProResRawTrace, BackEndFailed, "a developed picture can't be read");
}

CodecErrorType MFDecompressor::DecompressSensorData(const Request& request, KPixHand& output) {
    // The handle must come in empty, because the frame is made here from the decoded sample.
    if (output || !Pelmora::IsGPUAccelerationAvailable())
        return Fail(kProResRawTrace, InvalidArgument,
                    output ? "a frame for sensor data, which bring their own"
                           : "sensor data, and no GPU to develop them");
    ProResRaw::SensorPicture picture{.format = request.format,
                                     .width = uint32_t(request.width),
                                     .height = uint32_t(request.height),
                                     .settings = request.settings};
    if (!mSession->decoder.DecodeSample(request.data, request.size, picture.width, picture.height,
                                        picture.sample))
        return BackEndFailed;
    // Asked after the decode, so that it belongs to this sample.
    picture.isReducedSize = mSession->decoder.IsReducedSize();
    output = ProResRaw::NewBayeredFrame(picture);
    return output ? None : Fail(kProResRawTrace, BackEndFailed, "no frame for sensor data");
}

} // namespace Wendrix
