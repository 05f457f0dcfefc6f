// A machine with the encoders that each vendor's codec registers. FileEncoder stands in where there
// is none.
#pragma once

#include "CodecTest.h"
#include "FileEncoder.h"
#include "Wendrix/EncoderManager.h"
#include "Wendrix/Wendrix.h"

#include <Pelmora/Pelmora.h>
#include <quoncore/debug.h>
#include <Samples/Machine.h>

#include <optional>

constexpr Wendrix::CodecVendor kVendors[] = {
    Wendrix::CodecVendor::NVIDIA, Wendrix::CodecVendor::AMD, Wendrix::CodecVendor::Intel};
constexpr Wendrix::HwAccCodecType kCodecs[] = {Wendrix::HwAccCodecType::H264,
                                               Wendrix::HwAccCodecType::HEVC};

class HardwareEncoders : public testing::Test {
protected:
    void SetUp() override {
        quoncore::config::WaitForHeavyInitTasks(); // some encoders are made there
        Pelmora::ForceGPUAcceleration(true);
        for (const Wendrix::CodecVendor vendor : kVendors)
            for (const Wendrix::HwAccCodecType codec : kCodecs)
                if (!Wendrix::EncoderManager::GetEncoder(vendor, codec))
                    Wendrix::EncoderManager::RegisterEncoder(
                        std::make_shared<FileEncoder>(vendor, codec));
    }
    void TearDown() override {
        Pelmora::ForceGPUAcceleration({});
        for (const char* const vendorSwitch : kVendorSwitches)
            quoncore::debug::DebugDatabase::Instance().ClearEntry(vendorSwitch);
    }

    // Until the test ends exports find nobody else's encoders, or none at all.
    static void AllowExportsBy(std::optional<Wendrix::CodecVendor> vendor) {
        for (size_t i = 0; i < std::size(kVendors); ++i)
            quoncore::debug::DebugDatabase::Instance().SetEntry(
                kVendorSwitches[i], vendor == kVendors[i] ? "true" : "false");
    }

private:
    static constexpr const char* kVendorSwitches[] = {"Pellock.Feature.Allow_Nvidia_HW_Export",
                                                      "Pellock.Feature.Allow_AMD_HW_Export",
                                                      "Pellock.Feature.Allow_Intel_HW_Export"};

    const std::vector<Samples::InstalledHardware> mHardware = Samples::InstallHardware();
    const Session::HostSession mSession{{.terminateLibrary = Wendrix::Terminate}};
};
