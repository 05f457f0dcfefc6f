#include "ExportTest.h"

#include "Exporter/HwCodecHelpers.h"
#include "Wendrix/EncoderManager.h"
#include "Wendrix/HwAccEncCodecManager.h"

#include <FileEncoder.h>
#include <Pelmora/Pelmora.h>

#include <thread>

using namespace Wendrix;

class ExportsThreadsTest : public ExportTest {
protected:
    ExportsThreadsTest() { Pelmora::ForceGPUAcceleration(true); }
    ~ExportsThreadsTest() override {
        EncoderManager::Terminate();
        Pelmora::ForceGPUAcceleration(std::nullopt);
    }
};

// One of them gets the encoder, the other one goes on in software; the probe waits for neither.
TEST_F(ExportsThreadsTest, TwoExportsAndAProbeGiveTwoWholeFiles) {
    const auto encoder = std::make_shared<FileEncoder>(CodecVendor::NVIDIA, HwAccCodecType::H264);
    EncoderManager::RegisterEncoder(encoder);
    constexpr int kFrames = 20;
    const auto write = [this](const std::string& name) {
        H26xSettings settings = Settings(Codec::H264);
        settings.mWidth = 320;
        settings.mHeight = 240;
        settings.mOutputPath = File(name).u16string();
        AddSound(settings, kAudioCodec_AAC);
        EXPECT_EQ(Export(Codec::H264, settings, NoisyFilm(kFrames, 320, 240)), 0);
    };
    std::thread first(write, "first.mp4"), second(write, "second.mp4");
    for (int i = 0; i < 10; ++i) {
        exporter::HwCodecHelperList helpers;
        exporter::HwAccEncCodecManager().GetAvailableEncoders(HwAccCodecType::H264, helpers);
        for (const auto& helper : helpers)
            helper->IsEncodeSettingsSupported(nullptr, FramesPerSecond(25), 320, 240 + 16 * i, {},
                                              0, 0, 1, 41, 0, 2, 2, 4, true, 15, 0, nullptr);
    }
    first.join();
    second.join();
    for (const char* const name : {"first.mp4", "second.mp4"})
        EXPECT_EQ(Probe(File(name), "v:0")["nb_read_packets"], std::to_string(kFrames));
    EXPECT_TRUE(encoder->IsAvailable());
}
