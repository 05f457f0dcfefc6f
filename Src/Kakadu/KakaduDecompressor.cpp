#include "Kakadu/KakaduDecompressor.h"

#include "Framework/Failure.h"
#include "Kakadu/KakaduCodec.h"

namespace Wendrix {

using quoncore::proplist::PropList;

namespace {

// All six, or none.
std::optional<Plexar::ColorPrimaries> ReadPrimaries(const PropList& properties) {
    constexpr std::string_view kKeys[] = {
        "KakaduColorPrimaries_RedX",   "KakaduColorPrimaries_RedY",  "KakaduColorPrimaries_GreenX",
        "KakaduColorPrimaries_GreenY", "KakaduColorPrimaries_BlueX", "KakaduColorPrimaries_BlueY"};
    Plexar::ColorPrimaries primaries{};
    for (size_t i = 0; i < primaries.size(); ++i)
        if (!properties.GetValue(kKeys[i], primaries[i]))
            return std::nullopt;
    return primaries;
}

} // namespace

KakaduDecompressor::KakaduDecompressor()
    : FixedFormatDecompressor(quonmediatypes::kPixelFormat_bgra) {
    Kakadu::InstallMessageHandlers();
}

CodecErrorType KakaduDecompressor::BeginDecompression(int width, int height,
                                                      quonmediatypes::PixelFormat format,
                                                      const CodecParameters& parameters,
                                                      const PropList& decoderParameters) {
    KakaduRegionDecompressor::Settings settings{.width = width, .height = height};
    if (!decoderParameters.GetValue("KakaduComponentOrder", settings.componentOrder))
        return Framework::Fail(Kakadu::kDecoding, CodecErrorType::InvalidArgument,
                               "no component order");
    uint32_t colorSpace = 0;
    decoderParameters.GetValue("KakaduColorspace", colorSpace);
    settings.colors.isXYZ = colorSpace == 1;
    decoderParameters.GetValue("KakaduFieldType", settings.fieldType);
    decoderParameters.GetValue("KakaduConvertFromPQ", settings.colors.convertsFromPQ);
    settings.colors.primaries = ReadPrimaries(decoderParameters);
    FixedFormatDecompressor::BeginDecompression(width, height, format, parameters,
                                                decoderParameters);
    return Framework::AnswerExceptions(Kakadu::kDecoding, [&] {
        mDecoder.Configure(settings);
        return CodecErrorType::None;
    });
}

CodecErrorType KakaduDecompressor::DecompressPixels(const void* data, size_t size, int width,
                                                    int height, quonmediatypes::PixelFormat format,
                                                    KPixHand& output, PerFrameSettings) {
    return Framework::AnswerExceptions(Kakadu::kDecoding, [&] {
        return mDecoder.Decode(data, size, width, height, format, output);
    });
}

void KakaduDecompressor::EndDecompression() {
    mDecoder.Finish();
}

} // namespace Wendrix
