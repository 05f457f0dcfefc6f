#include "HardwareExport.h"

#include <atomic>
#include <thread>

using namespace exporter;

TEST_F(HardwareExport, ExportsAndTrialsAtOnceShareOneEncoder) {
    constexpr int kRounds = 20, kExports = 4;
    for (int round = 0; round < kRounds; ++round) {
        std::atomic<int> encoding = 0;
        const auto probe = Make<nVidiaHEVCHwCodecHelper>();
        std::vector<std::thread> exports;
        for (int i = 0; i < kExports; ++i)
            exports.emplace_back([&, helper = Make<nVidiaHEVCHwCodecHelper>()] {
                if (!Export().Begin(*helper))
                    return;
                // Nobody else gets the encoder, and nobody ends this encode.
                EXPECT_EQ(++encoding, 1);
                const std::vector<uint8_t> pixels(320 * 240 * 3 / 2);
                EXPECT_TRUE(helper->EncodeFrameBuffer(pixels.data(), 320, 320, 240));
                --encoding;
                EXPECT_TRUE(helper->EndEncode());
            });
        Export{.level = 10 + round}.IsSupported(*probe);
        for (std::thread& thread : exports)
            thread.join();
        EXPECT_TRUE(probe->IsAvailable());
    }
}
