// The decompressor beside the SDK's two stages called directly; for floats, which are twice as long
// as the SDK's words, also with the least that fills a host's frame.
#include "CanonRaw/CanonSDKRuntime.h"
#include "CanonRaw/HeaderPack.h"
#include "CanonRaw/StageSettings.h"
#include "Wendrix/CanonRaw.h"

#include <FrameFilling.h>
#include <quonmediatypes/PixelFormat.h>
#include <Samples/Coding.h>
#include <Samples/MovingPicture.h>
#include <Session/HostSession.h>
#include <SpeedRatio.h>

#include <cstring>
#include <span>
#include <stdexcept>
#include <string>

using namespace Wendrix;
using namespace Wendrix::CanonRaw;
using namespace quonmediatypes;

namespace {

// Throws rather than returns, so that a call that fails early isn't timed as a fast one.
void Check(bool works) {
    if (!works)
        throw std::runtime_error("a codec refuses its work");
}

// Calls the SDK's two stages with buffers and process references that are made once, outside the
// measured time. It keeps a reference to the stream, which must outlive it.
class DirectDecoder {
public:
    // The sample buffer has the full recorded size at any scale, so a scaled first stage fills
    // only its beginning. The output buffer has exactly the scaled size: 1920 x 1080 at scale 4
    // gives 480 x 270 pixels.
    DirectDecoder(const Samples::Stream& stream, const PixelFormat& format, const SDKPixels& pixels,
                  uint32_t scale)
        : mStream(stream), mIsFloat(format.IsFloat()),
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

    // Decodes the stream's first frame anew at each call. The span shows the object's own output
    // buffer, which the next call overwrites.
    std::span<const uint8_t> Decode() {
        const Samples::Frame& frame = mStream.frames.front();
        const uint32_t width = mImage.width / mImage.scale;
        uint32_t written = 0;
        // The first stage ends before debayering, so colour settings matter only to the second.
        const CrmDevelopSettings noColors{};
        const CrmImageSettings first = SampleStageImage(mImage);
        // Rows are width * 2 bytes long, one 16-bit sample a pixel, because the colours are still
        // a mosaic.
        Check(CrmGetImage(mDecoder, mSamples.data(), uint32_t(mSamples.size() * 2), &written, 0, 0,
                          width * 2, CRM_OUTPUT_SAMPLES, frame.data(), uint32_t(frame.size()),
                          &noColors, &first, mPack.Data(), mPack.Size()) == CRM_OK);
        const CrmImageSettings second = DebayerStageImage(mImage, mPixels, CRM_DEVICE_CPU);
        // The same choice that the decompressor makes for this format, so both sides ask the SDK
        // for the same curve.
        const ColorChoice colors = ChooseColors({.data = mStream.perFrameSettings.data(),
                                                 .size = uint32_t(mStream.perFrameSettings.size())},
                                                mIsFloat);
        // Takes the samples that the first stage has just written, so the two calls can't change
        // places.
        Check(CrmGetImage(mDeveloper, mOutput.data(), uint32_t(mOutput.size()), &written,
                          mPixels.bits, mPixels.channels, width * mPixels.BytesPerPixel(),
                          mPixels.layout, mSamples.data(), uint32_t(mSamples.size() * 2),
                          &colors.settings, &second, mPack.Data(), mPack.Size()) == CRM_OK);
        return mOutput;
    }

private:
    // Joins both metadata buffers of the clip with the frame's own, as the decompressor does for
    // each frame. Here it happens once, in the constructor, and a failure to make the pack throws
    // from value().
    static HeaderPack MakePack(const Samples::Stream& stream) {
        const auto context =
            std::dynamic_pointer_cast<quoncore::allocator::RecycledMemory>(stream.sharedContext);
        CanonRawClipMetadata metadata;
        // The context is plain bytes, so they are copied into a struct before its pointers are
        // followed.
        std::memcpy(&metadata, context->Data(), sizeof(metadata));
        return HeaderPack::Make(MetadataPart(*metadata.first), MetadataPart(*metadata.second),
                                MetadataPart(stream.frameMetadata))
            .value();
    }

    const Samples::Stream& mStream;
    // Handed to ChooseColors, since the SDK's own pixels are integers either way.
    const bool mIsFloat; // what the SDK is asked for then has another curve
    const SDKPixels mPixels;
    const ImageScale mImage;
    const HeaderPack mPack;
    std::vector<uint16_t> mSamples;
    std::vector<uint8_t> mOutput;
    CrmProcessRef mDecoder = nullptr, mDeveloper = nullptr;
};

// Both sides decode the same frame to the same size. The decompressor has begun and the picture
// exists before timing starts, so neither setup counts.
void Measure(const Samples::Stream& stream, const char* name, const PixelFormat& format,
             const SDKPixels& pixels, int scale) {
    const Samples::Kind kind{.type = CodecType::CanonRaw, .format = format};
    Samples::BegunDecompressor decompressor(kind, stream);
    const Samples::Picture picture(format, stream.width / scale, stream.height / scale);
    DirectDecoder direct(stream, format, pixels, uint32_t(scale));
    const auto decode = [&] {
        Check(decompressor.Decode(stream.frames.front(), picture) == CodecErrorType::None);
    };
    PrintSpeedRatio(name, decode, [&] { direct.Decode(); });
    // For floats the decompressor also fills a frame larger than the SDK's output. The second
    // ratio adds such a filling to the direct side.
    if (format.IsFloat())
        PrintSpeedRatio((std::string(name) + ", and a frame").c_str(), decode, [&] {
            const std::span<const uint8_t> rows = direct.Decode();
            // The direct output has no padding between rows, so its size divided by the height is
            // the length of a row.
            const size_t rowBytes = rows.size() / size_t(picture.Height());
            FillFrame(rows.data(), rowBytes, rowBytes, picture);
        });
}

} // namespace

int main() {
    // Lives until the end of main, around all the work with codecs.
    const Session::HostSession session;
    // Only its recorder is used, to make the stream. Measure names the format to decode to.
    const Samples::Kind recorder = Samples::KindsOf(CodecType::CanonRaw).front();
    // Both sizes divide by 4 without a rest, to 480 x 270 and 1024 x 540, so the scaled picture
    // loses no row or column.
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
