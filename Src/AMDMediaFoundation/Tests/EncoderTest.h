// The encoders as a host gets them: from the manager, in a session on a machine with AMD's
// hardware.
#pragma once

#include "AMFMachine.h"
#include "EncodeTools.h"
#include "FailureTraces.h"
#include "Wendrix/EncoderManager.h"

#include <quoncore/config.h>
#include <quoncore/modules.h>
#include <quoncore/oscomponents.h>

#include <gmock/gmock.h>

#include <array>

inline constexpr std::array kEveryCodec{Wendrix::HwAccCodecType::H264,
                                        Wendrix::HwAccCodecType::HEVC};

// 10 bits need a newer one than other streams.
class InstalledDriver : quoncore::utility::InstalledOSComponent {
public:
    explicit InstalledDriver(uint32_t build = 13025)
        : InstalledOSComponent(quoncore::utility::OSComponentType::DisplayDriver,
                               {"AMD Radeon", {30, 0, build, 1000}}) {}
};

// What the encoders report, in their codecs' categories and their own.
class Reports {
public:
    std::string Take() {
        std::string text;
        for (const std::string& line : mTraces.Take())
            text += line;
        return text;
    }

private:
    FailureTraces mTraces{"AMFEncoderImpl", "AMFEncoderImplH264", "AMFEncoderImplHEVC"};
};

class EncoderTest : protected AMFMachine, public CodecTest {
protected:
    EncoderTest() { quoncore::config::WaitForHeavyInitTasks(); }
    ~EncoderTest() override {
        Calls::Reset();
        Wendrix::EncoderManager::Terminate();
        EXPECT_THAT(Calls::AliveCounts(), testing::IsEmpty());
        EXPECT_EQ(quoncore::utility::ModuleLoadCount(AMFRuntime::kLibraryName), 0u);
    }

    static std::shared_ptr<Wendrix::Encoder> GetEncoder(Wendrix::HwAccCodecType codec) {
        return Wendrix::EncoderManager::GetEncoder(Wendrix::CodecVendor::AMD, codec);
    }

private:
    TemporaryFile mFile{".bin", {}};

protected:
    const std::string path = mFile.Path();
};
