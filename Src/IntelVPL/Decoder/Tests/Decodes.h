// Films as importers hand them to the decoder, on machines of several kinds.
#pragma once

#include "IVFAMachine.h"

#include <Calls/Calls.h>
#include <DecodeTools.h>
#include <FailureTraces.h>

#include <condition_variable>
#include <map>
#include <mutex>
#include <string>
#include <utility>

// How pictures get from the GPU to the host.
struct Road {
    const char* name;
    VPLRuntime::IntelMachineSettings machine{};
    bool usesSystemMemory = false;
};
inline const Road kRoads[]{
    {"Card"},
    {"Integrated", {.isIntegrated = true}},
    {"Processor", {.hasOpenCL = false}},
    {"SystemMemory", {}, true},
};

struct Film {
    FFmpegBridge::VideoSettings settings;
    TestFilms::VideoSamples stream;
    std::vector<FFmpegBridge::Picture> pictures; // as they were, in display order
};
// Lossless unless the settings say otherwise.
Film MakeFilm(const FFmpegBridge::VideoSettings& settings, int pictures);

// What the host's frame has to hold afterwards, byte for byte, what it had before included.
Bytes ExpectFrame(const FFmpegBridge::PictureView& picture, const Samples::Picture& frame,
                  bool isHalfSize = false);

// What a decoder reports of its frames. Outlives the decoder's last word.
class Reports {
public:
    Wendrix::DecompressorBase::Completion Completion() const {
        return [state = mState](Wendrix::CodecErrorType answer, KPixHand pixels) {
            const std::scoped_lock lock(state->mutex);
            state->answers.emplace(pixels, answer);
            state->changed.notify_all();
        };
    }
    // Whether so many came within half a minute.
    bool Wait(size_t count) const {
        std::unique_lock lock(mState->mutex);
        return mState->changed.wait_for(lock, std::chrono::seconds(30),
                                        [&] { return mState->answers.size() >= count; });
    }
    size_t Count() const {
        const std::scoped_lock lock(mState->mutex);
        return mState->answers.size();
    }
    // Whether the frame was reported once, with this answer.
    bool Has(const Samples::Picture& frame, Wendrix::CodecErrorType answer) const {
        const std::scoped_lock lock(mState->mutex);
        const auto found = mState->answers.find(frame.Handle());
        return mState->answers.count(frame.Handle()) == 1 && found->second == answer;
    }

private:
    struct State {
        std::mutex mutex;
        std::condition_variable changed;
        std::multimap<KPixHand, Wendrix::CodecErrorType> answers;
    };
    std::shared_ptr<State> mState = std::make_shared<State>();
};

class IntelDecoderTest : protected IVFAMachine, public CodecTest {
protected:
    using Frame = Samples::Picture; // not the bridge's

    explicit IntelDecoderTest(const Road& road = kRoads[0]);
    ~IntelDecoderTest() override; // no place among the decoders is left

    static std::shared_ptr<Wendrix::DecompressorBase>
    Make(Wendrix::CodecType type = Wendrix::CodecType::HEVC);

    // 0 × 0: the film's size.
    Wendrix::CodecErrorType Begin(const Film& film, const quonmediatypes::PixelFormat& format,
                                  int width = 0, int height = 0);
    // Each sample into the frame at its place.
    Wendrix::CodecErrorType Decode(const Film& film, size_t first,
                                   std::span<const KPixHand> frames);
    Wendrix::CodecErrorType Decode(const Film& film, size_t sample, const Frame& frame);

    const bool mUsesSystemMemory;
    std::shared_ptr<Wendrix::DecompressorBase> mDecoder;
    Reports mReports;
};
