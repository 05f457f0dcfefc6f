#include "Hessar/AudioEncoder.h"

#include "SoundCodec.h"

#include <Kep/File.h>
#include <Kep/PathUtils.h>
#include <quoncore/allocator.h>
#include <quoncore/string.h>

#include <algorithm>
#include <filesystem>
#include <optional>

AudioEncoder::~AudioEncoder() = default;

namespace Hessar {

namespace {

constexpr int32_t kSucceeded = 0, kFailed = 1;

class StreamEncoder final : public AudioEncoder {
public:
    explicit StreamEncoder(const AudioSettings& settings) : mSettings(settings) {}

    int32_t Start(const std::u16string& path, bool) override {
        mCodec = SoundCodec::Open(mSettings);
        mFile.reset();
        mIsWhole = mCodec != nullptr;
        if (!path.empty()) {
            mFile.emplace(std::filesystem::path(path));
            mIsWhole &= mFile->IsOpen();
        }
        return mIsWhole ? kSucceeded : kFailed;
    }

    int32_t Encode(const char* samples, uint32_t byteCount, Bytes& encoded) override {
        if (!mCodec || byteCount % (sizeof(float) * mSettings.channelCount) != 0)
            return kFailed;
        mSamples.resize(byteCount / sizeof(float));
        std::copy_n(samples, byteCount, reinterpret_cast<char*>(mSamples.data()));
        encoded.clear();
        return Deliver(mCodec->Encode(mSamples, encoded), encoded);
    }

    int32_t Finish(bool abort, Bytes& encoded) override {
        encoded.clear();
        if (!mCodec) // never started, or at its end
            return kSucceeded;
        const int32_t result = abort ? kSucceeded : Deliver(mCodec->Finish(encoded), encoded);
        const bool isClosed = !mFile || mFile->Close();
        mCodec.reset();
        mFile.reset();
        return isClosed || abort ? result : kFailed;
    }

    std::u16string GetAudioPath(const std::u16string& outputPath) override {
        return Kep::PathUtils::GetDrivePart(outputPath) +
               Kep::PathUtils::GetDirectoryPart(outputPath) +
               Kep::PathUtils::GetFilePart(outputPath) + (IsAAC() ? u".aac" : u".mp2");
    }

    void GetDescription(std::u16string& text) override {
        text = (IsAAC() ? u"AAC, " : u"MPEG layer 2, ") +
               quoncore::string::UTF8ToUTF16(std::to_string(mSettings.bitRate / 1000) + " kbit/s");
    }
    uint32_t GetCodec() override { return mSettings.codec; }
    uint32_t GetMPEGLayer() override { return IsAAC() ? 0 : 2; }
    uint32_t GetSampleRate() override { return mSettings.sampleRate; }
    uint32_t GetChannelCount() override { return mSettings.channelCount; }
    bool CanBeMuxedMeanwhile() override { return true; }
    uint32_t GetChannelCountFor(uint32_t) override { return mSettings.channelCount; }

    bool WantsCustomChannelLayout(
        std::vector<quonmediatypes::AudioChannelDescription>& layout) override {
        using enum quonmediatypes::AudioChannelLabel;
        if (mSettings.channelCount <= 2)
            return false;
        layout = {{Left}, {Right}, {Center}, {LowFrequency}, {LeftSurround}, {RightSurround}};
        return true;
    }

private:
    bool IsAAC() const { return mSettings.codec == kAudioCodec_AAC; }

    // Into the file, where there is one. Once bytes are missing every later answer is a failure.
    int32_t Deliver(bool isEncoded, Bytes& encoded) {
        mIsWhole &= isEncoded;
        if (mFile) {
            mIsWhole = mIsWhole && mFile->Write(encoded.data(), encoded.size()) == encoded.size();
            encoded.clear();
        }
        return mIsWhole ? kSucceeded : kFailed;
    }

    const AudioSettings mSettings;
    std::unique_ptr<SoundCodec> mCodec;
    std::optional<Kep::File> mFile;
    std::vector<float> mSamples; // the caller's needn't be aligned
    bool mIsWhole = false;
};

} // namespace

std::shared_ptr<AudioEncoder> CreateAudioEncoder(const AudioSettings& settings) {
    const bool hasChannels = settings.channelCount == 1 || settings.channelCount == 2 ||
                             (settings.channelCount == 6 && settings.codec == kAudioCodec_AAC);
    if (!hasChannels || !SoundCodec::Open(settings))
        return nullptr;
    return quoncore::allocator::MakeShared<StreamEncoder>(settings);
}

} // namespace Hessar
