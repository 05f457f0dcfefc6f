// Intel's encoders as a host gets them: from the manager, in a session on a machine with the
// hardware.
#pragma once

#include "IVFAMachine.h"

#include "Wendrix/ConsoleOutput.h"
#include "Wendrix/EncoderManager.h"

#include <Calls/Calls.h>
#include <EncodeTools.h>

#include <array>

inline constexpr std::array kEveryCodec{Wendrix::HwAccCodecType::H264,
                                        Wendrix::HwAccCodecType::HEVC};

class EncoderVplTest : protected IVFAMachine, public CodecTest {
protected:
    // With one thread, so that a film gives the same stream each time.
    explicit EncoderVplTest(const VPLRuntime::IntelMachineSettings& machine = {.mostThreads = 1})
        : IVFAMachine(machine) {
        Wendrix::SetConsoleOutput([](std::string_view) {});
    }
    ~EncoderVplTest() override {
        Calls::Reset();
        Wendrix::EncoderManager::Terminate();
        Wendrix::SetConsoleOutput({});
    }

    // Empty while it encodes.
    static std::shared_ptr<Wendrix::Encoder> GetEncoder(Wendrix::HwAccCodecType codec) {
        return Wendrix::EncoderManager::GetEncoder(Wendrix::CodecVendor::Intel, codec);
    }

    Bytes ReadStream() const {
        std::ifstream file(path, std::ios::binary);
        return {std::istreambuf_iterator<char>(file), {}};
    }
    // An encode that begins with an empty file; its first answer that isn't 0.
    int32_t Encode(const std::shared_ptr<Wendrix::EncodeSettings>& settings, int pictures,
                   int noise = 0) const {
        std::filesystem::resize_file(path, 0);
        const bool isHEVC = dynamic_cast<const Wendrix::HEVCEncodeSettings*>(settings.get());
        const auto encoder =
            GetEncoder(isHEVC ? Wendrix::HwAccCodecType::HEVC : Wendrix::HwAccCodecType::H264);
        return encoder ? EncodeTools::Encode(*encoder, settings, pictures, noise) : -1;
    }

private:
    TemporaryFile mFile{".bin", {}};

protected:
    const std::string path = mFile.Path();
};
