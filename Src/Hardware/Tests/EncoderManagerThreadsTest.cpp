#include "Wendrix/EncoderManager.h"
#include "Wendrix/Wendrix.h"

#include <Pelmora/Pelmora.h>

#include <gtest/gtest.h>

#include <thread>

using namespace Wendrix;

namespace {

struct ScriptedEncoder final : EncoderH264 {
    explicit ScriptedEncoder(CodecVendor from, int32_t status = 0)
        : vendor(from), initializeStatus(status) {}

    CodecVendor GetVendor() override { return vendor; }
    bool IsAvailable() override { return available; }
    int32_t Reserved3() override { return 0; }
    int32_t PutSettings(std::shared_ptr<EncodeSettings>) override { return 0; }
    int32_t PushSingleFrame(const void*, int32_t, int32_t, int32_t) override { return 0; }
    int32_t StartEncode() override { return 0; }
    int32_t FinishEncode() override { return 0; }
    int32_t Initialize() override { return initializeStatus; }
    int32_t Terminate() override { return ++terminated, -1; }

    CodecVendor vendor;
    int32_t initializeStatus;
    bool available = true;
    int terminated = 0;
};

std::shared_ptr<ScriptedEncoder> Register(CodecVendor vendor, int32_t initializeStatus = 0) {
    auto encoder = std::make_shared<ScriptedEncoder>(vendor, initializeStatus);
    EncoderManager::RegisterEncoder(encoder);
    return encoder;
}

std::shared_ptr<Encoder> Get(CodecVendor vendor) {
    return EncoderManager::GetEncoder(vendor, HwAccCodecType::H264);
}

class EncoderManagerTest : public testing::Test {
protected:
    void TearDown() override {
        EncoderManager::Terminate();
        Pelmora::ForceGPUAcceleration({});
    }
};

} // namespace

TEST_F(EncoderManagerTest, GivesTheFirstFreeEncoderOfAVendor) {
    const auto other = Register(CodecVendor::NVIDIA);
    const auto first = Register(CodecVendor::AMD);
    const auto second = Register(CodecVendor::AMD);
    const auto broken = Register(CodecVendor::Intel, -1);
    EncoderManager::RegisterEncoder(nullptr);

    EXPECT_EQ(Get(CodecVendor::AMD), first);
    first->available = false;
    EXPECT_EQ(Get(CodecVendor::AMD), second);
    second->available = false;
    EXPECT_EQ(Get(CodecVendor::AMD), nullptr);
    EXPECT_EQ(Get(CodecVendor::Intel), nullptr);
    EXPECT_EQ(broken.use_count(), 1);
    EXPECT_EQ(EncoderManager::GetEncoder(CodecVendor::NVIDIA, HwAccCodecType::HEVC), nullptr);
}

TEST_F(EncoderManagerTest, TerminateForgetsEncodersAndKeepsTheManager) {
    const auto encoder = Register(CodecVendor::AMD);
    const auto manager = EncoderManager::Instance();
    EXPECT_EQ(quoncore::classref::Query<EncoderManager>(manager), manager);
    EXPECT_EQ(manager->QueryInterface("Wendrix::Encoder"), nullptr);

    EncoderManager::DeleteInstance();
    EncoderManager::Terminate();
    EXPECT_EQ(encoder->terminated, 1);
    EXPECT_EQ(encoder.use_count(), 1);
    EXPECT_EQ(Get(CodecVendor::AMD), nullptr);
    EXPECT_EQ(EncoderManager::Instance(), manager);
}

TEST_F(EncoderManagerTest, EncodersEndWithTheLibraryAlsoWhenTheCardsHaveLeft) {
    for (const bool hasCards : {true, false}) {
        Pelmora::ForceGPUAcceleration(true);
        Wendrix::Initialize();
        const auto encoder = Register(CodecVendor::AMD);
        Pelmora::ForceGPUAcceleration(hasCards);
        Wendrix::Terminate();
        EXPECT_EQ(encoder->terminated, 1);
        EXPECT_EQ(Get(CodecVendor::AMD), nullptr);
    }
}

TEST_F(EncoderManagerTest, RegistersAndAnswersOnManyThreads) {
    std::vector<std::jthread> threads;
    for (int i = 0; i < 8; ++i)
        threads.emplace_back([i] {
            for (int round = 0; round < 100; ++round) {
                Register(CodecVendor::AMD);
                Get(CodecVendor::AMD);
                EncoderManager::Instance();
                if (i == 0 && round % 10 == 0)
                    EncoderManager::Terminate();
            }
        });
}
