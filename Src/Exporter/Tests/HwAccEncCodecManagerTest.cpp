#include "Wendrix/HwAccEncCodecManager.h"

#include "HardwareExport.h"

#include <Morlund/Backend.h>
#include <Morlund/Messages.h>
#include <Pelmora/Pelmora.h>
#include <quoncore/debug.h>

using namespace exporter;
using Wendrix::CodecVendor;
using Wendrix::HwAccCodecType;

namespace {

std::u16string NamesOf(HwAccCodecType codec) {
    HwCodecHelperList helpers{nullptr}; // what was there goes
    HwAccEncCodecManager().GetAvailableEncoders(codec, helpers);
    std::u16string names;
    for (const auto& helper : helpers)
        names += helper->GetName() + u';';
    return names;
}

} // namespace

TEST_F(HardwareExport, FreeEncodersOfAllowedVendorsAreTriedInOrder) {
    EXPECT_EQ(NamesOf(HwAccCodecType::HEVC), u"NVidia H.EVC Codec;AMD HEVC Codec;VPL HEVC Codec;");
    EncoderOf(CodecVendor::AMD, HwAccCodecType::H264).faults.isBusy = true;
    EXPECT_EQ(NamesOf(HwAccCodecType::H264), u"nVidia H.264 Codec;VPL H.264 Codec;");

    auto& switches = quoncore::debug::DebugDatabase::Instance();
    switches.SetEntry("Pellock.Feature.Allow_Intel_HW_Export", "false");
    EXPECT_EQ(NamesOf(HwAccCodecType::H264), u"nVidia H.264 Codec;");
    switches.SetEntry("Pellock.Feature.Allow_Nvidia_HW_Export", "false");
    EXPECT_EQ(NamesOf(HwAccCodecType::HEVC), u"AMD HEVC Codec;");
    switches.ClearEntry("Pellock.Feature.Allow_Intel_HW_Export");
    switches.ClearEntry("Pellock.Feature.Allow_Nvidia_HW_Export");

    Pelmora::ForceGPUAcceleration(false);
    EXPECT_EQ(NamesOf(HwAccCodecType::HEVC), u"");
    Pelmora::ForceGPUAcceleration(true);
    const auto preferences = quoncore::classref::Query<Morlund::IProperties>(Morlund::GetBackend());
    preferences->WriteValue(Morlund::kPrefsEnableHWAcceleratedEncode,
                            Morlund::SerializeableValue<bool>(false), true);
    EXPECT_EQ(NamesOf(HwAccCodecType::HEVC), u"");
}
