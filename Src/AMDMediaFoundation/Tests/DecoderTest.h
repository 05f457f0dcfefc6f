// Films whose pictures tell their number, as importers hand them to the AMD decoder.
#pragma once

#include "AMFMachine.h"
#include "DecodeTools.h"

#include <quoncore/debug.h>

#include <chrono>
#include <condition_variable>
#include <map>
#include <mutex>

using namespace DecodeTools;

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

    void Begin(const FFmpegBridge::VideoSettings& settings, int pictures,
               const quonmediatypes::PixelFormat& format = quonmediatypes::kPixelFormat_nv12) {
        mSettings = settings;
        mFormat = format;
        mStream = TestFilms::MakeVideoSamples(settings, pictures);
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
    TestFilms::VideoSamples mStream;
    quonmediatypes::PixelFormat mFormat = quonmediatypes::kPixelFormat_nv12;
    std::shared_ptr<Wendrix::DecompressorBase> mDecoder;
    Answers mAnswers;
};

// With all that the decoders report.
class TracedDecoderTest : public DecoderTest {
protected:
    TracedDecoderTest() {
        quoncore::debug::SetTraceLevel("AMFDecoder", 9);
        quoncore::debug::SetTraceSink(
            [this](int, std::string_view, std::string_view text) { mTraces += text; });
    }
    ~TracedDecoderTest() override {
        quoncore::debug::SetTraceSink({});
        quoncore::debug::SetTraceLevel("AMFDecoder", 0);
    }

    std::string mTraces;
};
