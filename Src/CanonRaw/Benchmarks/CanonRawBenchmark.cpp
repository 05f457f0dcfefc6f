// The decompressor beside the SDK's two stages called directly.
#include "CanonRaw/CanonSDKRuntime.h"
#include "CanonRaw/HeaderPack.h"
#include "CanonRaw/StageSettings.h"
#include "Wendrix/CanonRaw.h"

#include <quonmediatypes/PixelFormat.h>
#include <Samples/Coding.h>
#include <Samples/MovingPicture.h>
#include <Session/HostSession.h>
#include <SpeedRatio.h>

#include <cstring>
#include <stdexcept>

using namespace Wendrix;
using namespace Wendrix::CanonRaw;
using namespace quonmediatypes;

namespace {

void Check(bool works) {
    if (!works)
        throw std::runtime_error("a codec refuses its work");
}

class DirectDecoder {
public:
    DirectDecoder(const Samples::Stream& stream, const SDKPixels& pixels, uint32_t scale)
        : mStream(stream),
          mPixels(pixels), mImage{uint32_t(stream.width), uint32_t(stream.height), scale},
          mPack(MakePack(stream)), mSamples(size_t(stream.width) * size_t(stream.height)),
          mOutput(size_t(stream.width / int(scale)) * size_t(stream.height / int(scale)) *
                  pixels.BytesPerPixel()) {
        Check(CrmCreateProcessRef(&mDecoder, CRM_FORMAT_CINEMA_RAW_LIGHT, CRM_DEVICE_CPU, 0, 2,
                                  3) == CRM_OK &&
              CrmCreateProcessRef(&mDeveloper, CRM_FORMAT_CINEMA_RAW_LIGHT, CRM_DEVICE_CPU, 0, 1,
                                  3) == CRM_OK);
    }
    ~DirectDecoder() {
        CrmReleaseProcessRef(mDecoder);
        CrmReleaseProcessRef(mDeveloper);
    }

    void Decode() {
        const Samples::Frame& frame = mStream.frames.front();
        const uint32_t width = mImage.width / mImage.scale;
        uint32_t written = 0;
        const CrmDevelopSettings noColors{};
        const CrmImageSettings first = SampleStageImage(mImage);
        Check(CrmGetImage(mDecoder, mSamples.data(), uint32_t(mSamples.size() * 2), &written, 0, 0,
                          width * 2, CRM_OUTPUT_SAMPLES, frame.data(), uint32_t(frame.size()),
                          &noColors, &first, mPack.Data(), mPack.Size()) == CRM_OK);
        const CrmImageSettings second = DebayerStageImage(mImage, mPixels, CRM_DEVICE_CPU);
        const ColorChoice colors = ChooseColors({.data = mStream.perFrameSettings.data(),
                                                 .size = uint32_t(mStream.perFrameSettings.size())},
                                                false);
        Check(CrmGetImage(mDeveloper, mOutput.data(), uint32_t(mOutput.size()), &written,
                          mPixels.bits, mPixels.channels, width * mPixels.BytesPerPixel(),
                          mPixels.layout, mSamples.data(), uint32_t(mSamples.size() * 2),
                          &colors.settings, &second, mPack.Data(), mPack.Size()) == CRM_OK);
    }

private:
    static HeaderPack MakePack(const Samples::Stream& stream) {
        const auto context =
            std::dynamic_pointer_cast<quoncore::allocator::RecycledMemory>(stream.sharedContext);
        CanonRawClipMetadata metadata;
        std::memcpy(&metadata, context->Data(), sizeof(metadata));
        return HeaderPack::Make(MetadataPart(*metadata.first), MetadataPart(*metadata.second),
                                MetadataPart(stream.frameMetadata))
            .value();
    }

    const Samples::Stream& mStream;
    const SDKPixels mPixels;
    const ImageScale mImage;
    const HeaderPack mPack;
    std::vector<uint16_t> mSamples;
    std::vector<uint8_t> mOutput;
    CrmProcessRef mDecoder = nullptr, mDeveloper = nullptr;
};

void Measure(const Samples::Stream& stream, const char* name, const PixelFormat& format,
             const SDKPixels& pixels, int scale) {
    const Samples::Kind kind{.type = CodecType::CanonRaw, .format = format};
    Samples::BegunDecompressor decompressor(kind, stream);
    const Samples::Picture picture(format, stream.width / scale, stream.height / scale);
    DirectDecoder direct(stream, pixels, uint32_t(scale));
    PrintSpeedRatio(
        name,
        [&] { Check(decompressor.Decode(stream.frames.front(), picture) == CodecErrorType::None); },
        [&] { direct.Decode(); });
}

} // namespace

int main() {
    const Session::HostSession session;
    const Samples::Kind recorder = Samples::KindsOf(CodecType::CanonRaw).front();
    for (const auto& [width, height] : {std::pair{1920, 1080}, {4096, 2160}}) {
        std::printf("%d x %d\n", width, height);
        PrintSpeedHeader("ours", "the SDK");
        const Samples::Stream stream = recorder.make(Samples::DrawFilm(1, width, height));
        Measure(stream, "Xrgb", kPixelFormat_Xrgb, kARGB, 1);
        Measure(stream, "bgrx", kPixelFormat_bgrx, kRGB, 1);
        Measure(stream, "BGrx", kPixelFormat_BGrx, kARGB, 1);
        Measure(stream, "Xrgb, a quarter of the size", kPixelFormat_Xrgb, kARGB, 4);
    }
}
