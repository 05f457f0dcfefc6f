// The decompressor beside the same transforms called directly, alone and with the least that fills
// a host's frame (the SDK's pictures have three floats a pixel, the host's four); its pixel copies
// beside memcpy; and the HDE decoder beside one half of the frame after the other.
#include "ArriRaw/ArriRawUtils.h"
#include "ArriRaw/HdeDecoder.h"
#include "ArriRaw/HdeDecoderFactory.h"
#include "ArriRaw/ProcessingChain.h"

#include <ArriImageSDK/Camera.h>
#include <FrameFilling.h>
#include <HDEDecoder/Encoder.h>
#include <Samples/Coding.h>
#include <Samples/MovingPicture.h>
#include <Session/HostSession.h>
#include <SpeedRatio.h>

#include <cstring>
#include <random>
#include <stdexcept>
#include <string>

using namespace Samples;
using namespace Wendrix;
using namespace ArriImageSdk;

namespace {

// A refused frame would be quick and would spoil the ratio, so the first failure throws. Nothing
// in main catches it, and the run ends.
void Check(bool works) {
    if (!works)
        throw std::runtime_error("a codec refuses its work");
}

// The first CPU device's allocator and command queue, for calling transforms without the host. The
// device handle is local to the constructor; the two members are what stays.
struct CpuDevice {
    CpuDevice() {
        SharedPtr<Platform::IComputeDevice> device;
        Check(bool(Platform::deviceManager().device(Platform::Cpu::platformId(), 0, device)) &&
              bool(device->allocator(0, allocator)) && bool(device->commandQueueProvider(queue)));
    }

    // Allocates and copies on each call. DirectChain::Decode therefore has this cost within its
    // measured time, while MeasureParts makes its sample once, before it measures.
    SharedPtr<Transform::IAsyncSample>
    MakeSample(const Frame& frame, const SharedPtr<const Metadata::IMetaElement>& metadata) const {
        SharedPtr<Platform::IMemoryBlock> block;
        Check(bool(allocator->allocate(frame.size(), block)));
        std::memcpy(block->data(), frame.data(), frame.size());
        SharedPtr<Transform::IAsyncSample> sample;
        Check(bool(Transform::makeSample(0, {}, metadata, block, sample)));
        return sample;
    }

    SharedPtr<Platform::IMemoryAllocator> allocator;
    SharedPtr<Platform::ICommandQueueProvider> queue;
};

// The SDK as a program calls it that keeps the chain.
class DirectChain {
public:
    // The description is read in place from the bytes of the stream's settings, so the stream has
    // to outlive this object. An empty chain counts as a failure, as Decode would then hand back
    // its input as if it were a picture.
    explicit DirectChain(const Stream& stream)
        : mDescription(
              *reinterpret_cast<const ArriRawFrameDescription*>(stream.perFrameSettings.data())),
          mChain(ArriRaw::ArriRawInitialize().SetupProcessingChain(
              mDescription.metadata, mDescription.settings, uint32_t(stream.width),
              uint32_t(stream.height), Platform::Cpu::platformId())) {
        Check(!mChain.empty());
    }

    SharedPtr<Transform::IAsyncSample> Decode(const Frame& frame) const {
        auto sample = mDevice.MakeSample(frame, mDescription.metadata);
        // Every transform's output is the next one's input, and the last output is the picture.
        // The CPU allocator serves for both allocator arguments.
        for (const auto& instance : mChain) {
            SharedPtr<Transform::IAsyncSample> output;
            Check(bool(instance->push(sample, mDevice.queue, mDevice.allocator, mDevice.allocator,
                                      output)));
            sample = output;
        }
        return sample;
    }

private:
    // Must stay declared before mChain: members are initialised in this order, and the chain is
    // built from the description.
    const ArriRawFrameDescription& mDescription;
    const ArriRaw::Chain mChain;
    const CpuDevice mDevice;
};

// Compares the decompressor with the direct chain twice on the same single frame. The second
// comparison adds the filling of a host's frame to the direct side, which is the work that the
// decompressor has to do as well.
void MeasureKind(const Kind& kind, int width, int height) {
    const Stream stream = kind.make(DrawFilm(1, width, height));
    const Frame& frame = stream.frames.front();
    BegunDecompressor decompressor(kind, stream);
    const Picture picture(decompressor.Format(), width, height);
    const DirectChain direct(stream);
    const std::string name = kind.name + ", " + std::to_string(width);
    const auto decode = [&] { Check(decompressor.Decode(frame, picture) == CodecErrorType::None); };
    PrintSpeedRatio((name + ", SDK alone").c_str(), decode, [&] { direct.Decode(frame); });
    PrintSpeedRatio((name + ", and a frame").c_str(), decode, [&] {
        const auto sample = direct.Decode(frame);
        // The SDK's rows have no gaps, so the size divides evenly: 1920 pixels of three floats
        // make rows of 23040 bytes.
        const size_t rowBytes = sample->memory()->size() / size_t(height);
        FillFrame(sample->memory()->data(), rowBytes, rowBytes, picture);
    });
}

void MeasureCopies(int width, int height) {
    // Four floats a pixel, though the copies read three or one: memcpy takes as many bytes as the
    // whole picture has, and the source must be long enough for that.
    const std::vector<float> source(size_t(width) * size_t(height) * 4, 0.5f);
    const Picture picture(quonmediatypes::kPixelFormat_BGrx, width, height);
    const Framework::PixelRows rows{picture.Row(0), picture.RowStep()};
    const auto copyMemory = [&] {
        // With rows stored from the bottom up, the last row has the lowest address, so the copy
        // has to start there to cover the picture.
        std::memcpy(picture.Row(height - 1), source.data(), picture.Size());
    };
    const std::string size = ", " + std::to_string(width) + " x " + std::to_string(height);
    PrintSpeedRatio(
        ("three channels, memcpy" + size).c_str(),
        [&] { ArriRawUtils::CopyRgbFloatToBgraFlipped(source.data(), width, height, rows); },
        copyMemory);
    PrintSpeedRatio(
        ("one channel, memcpy" + size).c_str(),
        [&] { ArriRawUtils::CopyGrayFloatToRgbaFlipped(source.data(), width, height, rows); },
        copyMemory);
}

// With a sensor's noise, which is what takes the decoder's time.
void MeasureParts(int width, int height) {
    // The generator's seed is fixed, so each run codes the same samples. They lie between 1500 and
    // 1563, well within 12 bits.
    RawCamera::Mosaic mosaic{width, height, RawCamera::ColorFilter::RGGB, {}};
    std::mt19937 random(1);
    for (int i = 0; i < width * height; ++i)
        mosaic.samples.push_back(uint16_t(1500 + random() % 64));
    const Frame frame = HDEDecoder::EncodeFrame(mosaic, codex_hde_native_12bit);
    // The coding named here has to agree with the encoder's format above, since the decoder takes
    // its image type from the metadata.
    const SharedPtr<const Metadata::IMetaElement> metadata =
        DescribeFrame(width, height, {.coding = ArriRaw::HdeDecoder::kCoding12Bit});
    ArriRaw::HdeDecoder::HdeDecoder decoder(*metadata);
    const CpuDevice device;
    const auto sample = device.MakeSample(frame, metadata);

    // Does what a push does, with a new context and a new block each time, but decodes both parts
    // on the calling thread. The ratio then shows what starting them side by side gains.
    const auto decodeInTurn = [&] {
        codex_hde_decode_ctx* context = nullptr;
        Check(codex_hde_decode_ctx_new(&context, frame.data(), frame.size(),
                                       codex_hde_native_image_type_to_16bit(codex_hde_native_12bit),
                                       2) == codex_hde_ok);
        SharedPtr<Platform::IMemoryBlock> block;
        // Two bytes a sample, because the 12-bit data are decoded to 16 bits.
        Check(bool(device.allocator->allocate(mosaic.samples.size() * 2, block)));
        for (const uint32_t part : {0, 1})
            Check(codex_hde_decode_do(context, block->data(), block->size(), part) == codex_hde_ok);
        codex_hde_decode_destroy(context);
    };
    PrintSpeedRatio(("HDE, one part after the other, " + std::to_string(width)).c_str(),
                    [&] {
                        SharedPtr<Transform::IAsyncSample> output;
                        Check(bool(decoder.push(sample, device.queue, device.allocator,
                                                device.allocator, output)));
                    },
                    decodeInTurn);
}

} // namespace

int main() {
    // Kept until main returns, so that it outlasts every codec and picture made below.
    const Session::HostSession session;
    PrintSpeedHeader("ours", "the other");
    // The first pair spells out the type, and the second is converted to it.
    for (const auto& [width, height] : {std::pair{1920, 1080}, {4096, 2160}}) {
        for (const Kind& kind : KindsOf(CodecType::ArriRaw))
            MeasureKind(kind, width, height);
        MeasureParts(width, height);
        MeasureCopies(width, height);
    }
}
