// What the host finds on different machines.
#include "Wendrix/EncoderManager.h"

#include <CodecTest.h>
#include <CUDA/Driver.h>
#include <NvidiaVideoSDK/DecodeLibrary.h>
#include <NvidiaVideoSDK/Machine.h>

#include <gmock/gmock.h>

using namespace Wendrix;
using namespace quoncore::utility;
using quoncore::config::InitializerOutcome;

namespace {

struct MachineCase {
    const char* name;
    std::optional<OSComponentVersion> driver; // none: no card
    std::string registered;                   // the end of the generation's decoder registrar
    // Of one of the driver's libraries.
    std::string missingEntry = {};
};

void PrintTo(const MachineCase& machine, std::ostream* output) {
    *output << machine.name;
}

const MachineCase kMachines[] = {
    {"NoCard", std::nullopt, "V12"},
    {"LastDriverOfV12", OSComponentVersion{32, 0, 15, 6999}, "V12"},
    {"FirstDriverOfV13", OSComponentVersion{32, 0, 15, 7000}, "V13"},
    {"NoDecodeStatus", OSComponentVersion{32, 0, 15, 7000}, "V13", "cuvidGetDecodeStatus"},
    {"NoCopies", OSComponentVersion{32, 0, 15, 7000}, "V13", "cuMemcpy2D_v2"},
};

class NvidiaMachines : public testing::TestWithParam<MachineCase> {
protected:
    void SetUp() override {
        static bool isFirst = true;
        if (!std::exchange(isFirst, false))
            GTEST_SKIP() << "the generation is chosen once: run this test in a process of its own";
        const auto& [name, driver, registered, missingEntry] = GetParam();
        if (driver)
            mMachine.emplace(NvidiaVideoSDK::MachineSettings{.driver = *driver});
        ModuleEntries decoder =
            NvidiaVideoSDK::DecodeLibraryEntries(NvidiaVideoSDK::DriverGeneration::V13);
        ModuleEntries cuda = CUDA::DriverEntries();
        if (decoder.erase(missingEntry))
            InstallModule(NvidiaVideoSDK::kDecodeLibraryName, decoder);
        if (cuda.erase(missingEntry))
            InstallModule("nvcuda.dll", cuda);
        mSession.emplace();
    }

private:
    std::optional<NvidiaVideoSDK::Machine> mMachine;
    std::optional<Session::HostSession> mSession;
};

} // namespace

INSTANTIATE_TEST_SUITE_P(Of, NvidiaMachines, testing::ValuesIn(kMachines),
                         [](const auto& machine) { return std::string(machine.param.name); });

TEST_P(NvidiaMachines, OneGenerationRegistersAndWorksWhereItCan) {
    std::vector<std::string> completed, skipped;
    for (const auto& info : quoncore::config::ListInitializers())
        if (info.name.starts_with("Wendrix::Nvidia")) {
            EXPECT_EQ(info.flags, 4u);
            (info.outcome == InitializerOutcome::Completed ? completed : skipped)
                .push_back(info.name);
            EXPECT_NE(info.outcome, InitializerOutcome::Failed);
        }
    std::vector<std::string> v12{"Wendrix::NvidiaDecoderV12", "Wendrix::NvidiaHWEncoder"};
    std::vector<std::string> v13{"Wendrix::NvidiaDecoderV13", "Wendrix::NvidiaHWEncoderV13"};
    const bool isV13 = GetParam().registered == "V13";
    EXPECT_THAT(completed, testing::UnorderedElementsAreArray(isV13 ? v13 : v12));
    EXPECT_THAT(skipped, testing::UnorderedElementsAreArray(isV13 ? v12 : v13));

    const bool isWhole = GetParam().driver && GetParam().missingEntry.empty();
    for (const CodecType type : {CodecType::H264, CodecType::AVC, CodecType::M4V,
                                 CodecType::AVCIntra, CodecType::HEVC, CodecType::HEVCIntra}) {
        std::shared_ptr<DecompressorBase> decoder;
        EXPECT_TRUE(CodecFactory::IsDecompressorAvailable(type, CodecVendor::NVIDIA));
        EXPECT_EQ(CodecFactory::MakeDecompressor(type, decoder, CodecVendor::NVIDIA),
                  isWhole ? CodecErrorType::None : CodecErrorType::Failed);
        EXPECT_EQ(decoder != nullptr, isWhole);
    }
    // Nothing stays loaded of a library that lacks something.
    if (!isWhole) {
        EXPECT_EQ(ModuleLoadCount("nvcuda.dll"), 0u);
    }
    if (GetParam().missingEntry.starts_with("cuvid")) {
        EXPECT_EQ(ModuleLoadCount(NvidiaVideoSDK::kDecodeLibraryName), 0u);
    }
    for (const HwAccCodecType codec : {HwAccCodecType::H264, HwAccCodecType::HEVC})
        EXPECT_EQ(EncoderManager::GetEncoder(CodecVendor::NVIDIA, codec) != nullptr,
                  GetParam().driver.has_value());
}
