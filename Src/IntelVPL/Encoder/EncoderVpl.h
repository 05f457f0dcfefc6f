#pragma once

#include "IntelVPL/Encoder/IntelEncoder.h"
#include "Wendrix/Encoder.h"
#include "Wendrix/EncodeSettings.h"

#include <atomic>
#include <memory>
#include <mutex>
#include <string_view>

namespace Wendrix {

// What Intel's H.264 and HEVC encoders share. Any thread may call, and calls wait for each other;
// only IsAvailable doesn't wait. Inc/Wendrix/Encoder.h has the contract. Settings and a start are
// refused while an encode runs. Every failure is 0x80000000.
class EncoderVpl : public Encoder {
public:
    virtual ~EncoderVpl() = default;
    EncoderVpl(const EncoderVpl&) = delete;
    EncoderVpl& operator=(const EncoderVpl&) = delete;

    CodecVendor GetVendor() override { return CodecVendor::Intel; }
    bool IsAvailable() override;
    int32_t Reserved3() override { return 0; }

    int32_t PutSettings(std::shared_ptr<EncodeSettings> settings) override;
    int32_t PushSingleFrame(const void* frameReference, int32_t rowBytes, int32_t width,
                            int32_t height) override;
    int32_t StartEncode() override;
    int32_t FinishEncode() override; // fails without an encode

    int32_t Initialize() override;
    int32_t Terminate() override; // finishes an encode that runs

protected:
    // Under which names support looks for what an encoder reports.
    struct Reports {
        const char* file;
        const char* function;
        int rateControlLine;
        std::string_view category;
        int level;
        std::string_view started;
    };

    explicit EncoderVpl(const Reports& reports) : mReports(reports) {}

    // Whether the record is the codec's own, and names nothing that the hardware hasn't got.
    virtual bool IsOwnRecord(const EncodeSettings& settings) const = 0;
    // Adds what the codecs have each for themselves.
    virtual void CompleteRequest(ISW::EncodeRequest& request,
                                 const EncodeSettings& settings) const = 0;

    void Assert(int line, std::string_view message) const; // for developers; goes on

private:
    enum class State { NotInitialized, Ready, Encoding };

    void Start();
    int32_t Finish();
    int32_t Refuse(std::string_view reason) const;

    const Reports mReports;
    std::atomic<State> mState = State::NotInitialized; // changes under the mutex
    std::mutex mMutex;                                 // over what follows
    std::shared_ptr<EncodeSettings> mSettings;
    std::unique_ptr<ISW::IntelEncoder> mIntelEncoder; // while an encode runs
};

} // namespace Wendrix
