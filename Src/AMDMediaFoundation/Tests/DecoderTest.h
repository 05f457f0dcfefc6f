// Films whose pictures tell their number, as importers hand them to the AMD decoder.
#pragma once

#include "AMFMachine.h"
#include "CodecTest.h"

#include <FFmpegBridge/Planes.h>
#include <FFmpegBridge/VideoSamples.h>
#include <Plexar/Format.h>
#include <quoncore/debug.h>

#include <chrono>
#include <condition_variable>
#include <map>
#include <mutex>

// What a decoder reports of its frames, each by its handle. Outlives the decoder's last word.
class Answers {
public:
    Wendrix::DecompressorBase::Completion Completion() const {
        return [state = mState](Wendrix::CodecErrorType answer, KPixHand pixels) {
            const std::scoped_lock lock(state->mutex);
            state->answers[pixels].push_back(answer);
            ++state->count;
            state->changed.notify_all();
        };
    }

    // Whether so many came within 30 seconds.
    bool Wait(size_t count) const {
        std::unique_lock lock(mState->mutex);
        return mState->changed.wait_for(lock, std::chrono::seconds(30),
                                        [&] { return mState->count >= count; });
    }

    size_t Count() const {
        const std::scoped_lock lock(mState->mutex);
        return mState->count;
    }

    std::vector<Wendrix::CodecErrorType> Of(const Samples::Picture& picture) const {
        const std::scoped_lock lock(mState->mutex);
        return mState->answers[picture.Handle()];
    }

private:
    struct State {
        std::mutex mutex;
        std::condition_variable changed;
        std::map<KPixHand, std::vector<Wendrix::CodecErrorType>> answers;
        size_t count = 0;
    };
    std::shared_ptr<State> mState = std::make_shared<State>();
};

// Without the vendor's encoders, which would hold runtime and contexts, too.
struct AMFMachineForDecoding : AMFMachine {
    AMFMachineForDecoding() {
        quoncore::debug::DebugDatabase::Instance().SetEntry(kSwitch, "false");
    }
    ~AMFMachineForDecoding() { quoncore::debug::DebugDatabase::Instance().ClearEntry(kSwitch); }

    static constexpr char kSwitch[] = "Pellock.Feature.Allow_AMD_HW_Export";
};

class DecoderTest : protected AMFMachineForDecoding, public CodecTest {
protected:
    using Picture = Samples::Picture; // not the bridge's

    static std::shared_ptr<Wendrix::DecompressorBase> MakeDecoder(Wendrix::CodecType type) {
        std::shared_ptr<Wendrix::DecompressorBase> decoder;
        Wendrix::CodecFactory::MakeDecompressor(type, decoder, Wendrix::CodecVendor::AMD);
        return decoder;
    }

    static Wendrix::CompressedSamples
    ToSamples(std::span<const FFmpegBridge::VideoSample> samples) {
        Wendrix::CompressedSamples result;
        for (const FFmpegBridge::VideoSample& sample : samples)
            result.push_back(ToMemory(sample.data));
        return result;
    }

    static std::shared_ptr<quoncore::allocator::RecycledMemory> ToMemory(const Bytes& bytes) {
        auto memory = quoncore::allocator::RecycledMemory::Create(bytes.size());
        std::copy(bytes.begin(), bytes.end(), reinterpret_cast<uint8_t*>(memory->Data()));
        return memory;
    }

    static Wendrix::CodecType TypeOf(FFmpegBridge::VideoCodec codec) {
        return codec == FFmpegBridge::VideoCodec::H264 ? Wendrix::CodecType::H264
                                                       : Wendrix::CodecType::HEVC;
    }

    void Begin(const FFmpegBridge::VideoSettings& settings, int pictures,
               const quonmediatypes::PixelFormat& format = quonmediatypes::kPixelFormat_nv12) {
        mSettings = settings;
        mFormat = format;
        mStream = FFmpegBridge::MakeVideoSamples(settings, pictures);
        ASSERT_EQ(mStream.fault, "");
        BeginDecoder(TypeOf(settings.codec));
    }

    void BeginDecoder(Wendrix::CodecType type) {
        mDecoder = MakeDecoder(type);
        ASSERT_TRUE(mDecoder);
        const auto& sets = mStream.parameterSets;
        ASSERT_EQ(mDecoder->BeginDecompression(mSettings.width, mSettings.height, mFormat,
                                               {sets.begin(), sets.end()}, {}),
                  Wendrix::CodecErrorType::None);
    }

    Wendrix::CodecErrorType Decode(size_t first, std::span<const KPixHand> outputs, int width,
                                   int height) {
        return mDecoder->DecompressPixelsMultipleSamplesAsync(
            mAnswers.Completion(),
            ToSamples(std::span(mStream.samples).subspan(first, outputs.size())), width, height,
            mFormat, {outputs.begin(), outputs.end()}, {});
    }

    Picture MakePicture() const { return {mFormat, mSettings.width, mSettings.height}; }

    FFmpegBridge::VideoSettings mSettings;
    FFmpegBridge::VideoSamples mStream;
    quonmediatypes::PixelFormat mFormat = quonmediatypes::kPixelFormat_nv12;
    std::shared_ptr<Wendrix::DecompressorBase> mDecoder;
    Answers mAnswers;
};

// Lossless.
inline FFmpegBridge::VideoSettings SmallFilm(FFmpegBridge::VideoCodec codec) {
    return {.codec = codec,
            .width = 162, // with odd halves
            .height = 90,
            .speed = FFmpegBridge::EncoderSpeed::Veryfast,
            .rateControl = FFmpegBridge::RateControl::Lossless,
            .keyDistance = 12};
}

// A host's 4:2:0 frame as the bridge sees it.
inline FFmpegBridge::PictureTarget ViewOf(const Samples::Picture& picture) {
    using enum quonmediatypes::SampleLayout;
    const auto layout = quonmediatypes::GetSampleLayout(picture.Format());
    FFmpegBridge::PictureTarget view;
    view.format = layout == P010   ? FFmpegBridge::kP010
                  : layout == NV12 ? FFmpegBridge::kNV12
                                   : FFmpegBridge::kI420;
    view.width = picture.Width();
    view.height = picture.Height();
    int32_t rowBytes[3];
    Plexar_GetPlanarBuffers(kpixGetPixels(picture.Handle()),
                            Plexar_QUONPixelFormatToPlexarPixelFormat(picture.Format()), view.width,
                            view.height, view.planes.data(), rowBytes);
    std::copy(rowBytes, rowBytes + 3, view.rowSteps.begin());
    return view;
}

// The samples in planes without padding, so that formats of one depth compare.
inline Bytes SamplesOf(const FFmpegBridge::PictureView& picture) {
    const auto planar = FFmpegBridge::PlanarYCbCr(picture.format.chroma, picture.format.bits);
    Bytes planes(FFmpegBridge::PictureBytes(planar, picture.width, picture.height));
    EXPECT_TRUE(FFmpegBridge::CopyPlanes(
        picture,
        FFmpegBridge::LayOutPicture(planar, picture.width, picture.height, planes.data())));
    return planes;
}
