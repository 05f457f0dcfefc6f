// The H.264 and HEVC encoders of the graphics card.
#pragma once

#include "NvidiaCodec/EncodeLibrary.h"
#include "NvidiaCodec/NvidiaEncodeSession.h"
#include "Wendrix/Encoder.h"

#include <atomic>
#include <memory>
#include <mutex>
#include <optional>

namespace Wendrix {

// Any thread may call; calls wait for each other. Inc/Wendrix/Encoder.h has the contract,
// NvidiaCodec/EncoderReports.h the statuses. Settings and a start are refused while a session runs.
// After a lost picture or a failed write every push and the finish answer that status.
class EncoderNvidia : public Encoder {
public:
    virtual ~EncoderNvidia();
    EncoderNvidia(const EncoderNvidia&) = delete;
    EncoderNvidia& operator=(const EncoderNvidia&) = delete;

    CodecVendor GetVendor() override { return CodecVendor::NVIDIA; }
    bool IsAvailable() override { return !mIsEncodeInProgress && !mIsTerminated; }
    int32_t Reserved3() override { return 0; }

    // 0 row bytes: rows without padding.
    int32_t PushSingleFrame(const void* pixels, int32_t rowBytes, int32_t width,
                            int32_t height) override;
    int32_t StartEncode() override;
    int32_t FinishEncode() override;

    int32_t Initialize() override;
    int32_t Terminate() override; // finishes a session that runs

    // Between Terminate and another Initialize it has nothing of the card's.
    bool IsTerminated() const { return mIsTerminated; }

protected:
    EncoderNvidia(const NvidiaCodec::NvidiaGeneration& generation,
                  const NvidiaCodec::EncodeRequest& defaults)
        : mGeneration(generation), mRequest(defaults) {}

    // Of the next session; none: the settings were another codec's. Refused while one runs.
    int32_t TakeRequest(const std::optional<NvidiaCodec::EncodeRequest>& request, const char* file);
    // Of the first card, as the last start found it; 0 before.
    int ComputeCapability() const { return mComputeCapabilityMajor; }

private:
    int32_t Start();
    int32_t Finish();

    const NvidiaCodec::NvidiaGeneration& mGeneration;
    std::mutex mMutex;
    std::atomic<bool> mIsEncodeInProgress = false;
    std::atomic<bool> mIsTerminated = false;
    std::atomic<int> mComputeCapabilityMajor = 0;

    std::unique_ptr<NvidiaCodec::EncodeLibrary> mLibrary; // null before Initialize
    NvidiaCodec::EncodeRequest mRequest;
    std::unique_ptr<NvidiaCodec::NvidiaEncodeSession> mSession;
    int32_t mUntoldFailure = 0; // of an encode that Terminate has finished, for its FinishEncode
};

class EncoderNvidiaH264 final : public EncoderNvidia {
public:
    explicit EncoderNvidiaH264(const NvidiaCodec::NvidiaGeneration& generation);

    HwAccCodecType GetCodecType() override { return HwAccCodecType::H264; }
    int32_t PutSettings(std::shared_ptr<EncodeSettings> settings) override;
};

class EncoderNvidiaHEVC final : public EncoderNvidia {
public:
    explicit EncoderNvidiaHEVC(const NvidiaCodec::NvidiaGeneration& generation);

    HwAccCodecType GetCodecType() override { return HwAccCodecType::HEVC; }
    int32_t PutSettings(std::shared_ptr<EncodeSettings> settings) override;
};

// There are two of each generation at a time, not counting terminated ones. 0; 0x80000000 when
// there are, with `encoder` untouched; 0xa00f000c for an unknown codec.
int32_t CreateNvidiaEncoder(const NvidiaCodec::NvidiaGeneration& generation, HwAccCodecType codec,
                            std::shared_ptr<EncoderNvidia>& encoder);

} // namespace Wendrix
