// When Intel's encoders are offered.
#include "IntelVPL/Encoder/IntelEncoder.h"
#include "IVFAMachine.h"
#include "Wendrix/EncoderManager.h"
#include "Wendrix/HWVendors.h"
#include "Wendrix/Wendrix.h"

#include <Dravik/SoftwareDevice.h>
#include <Morlund/Backend.h>
#include <Pelmora/Pelmora.h>
#include <quoncore/config.h>
#include <quoncore/debug.h>
#include <Selkor/Selkor.h>
#include <Session/HostSession.h>

#include <gmock/gmock.h>

#include <algorithm>

using namespace Wendrix;
using ISW::IntelEncoder;
using ISW::IntelEncoderMode;

namespace {

// Holds a debug entry for the length of a scope. Only the pointer to the key is kept, so the key
// must outlive the object, as literals and constants do.
class DebugEntry {
public:
    DebugEntry(const char* key, const char* text) : mKey(key) {
        quoncore::debug::DebugDatabase::Instance().SetEntry(key, text);
    }
    ~DebugEntry() { quoncore::debug::DebugDatabase::Instance().ClearEntry(mKey); }

private:
    const char* const mKey;
};

// Gives 0 to 2, one for each codec for which the manager has an Intel encoder.
int CountEncoders() {
    int count = 0;
    for (const HwAccCodecType codec : {HwAccCodecType::H264, HwAccCodecType::HEVC})
        count += EncoderManager::GetEncoder(CodecVendor::Intel, codec) != nullptr;
    return count;
}

// Writes into the backend that is set at this moment, so SetBackend must come first, and a backend
// set later doesn't know the value.
void SetPreference(bool allowed) {
    using namespace Morlund;
    quoncore::classref::Query<IProperties>(GetBackend())
        ->WriteValue(kPrefsEnableh264Acceleration, SerializeableValue<bool>(allowed), true);
}

} // namespace

TEST(IntelEncoderOffers, TheRegistrarFollowsItsSwitch) {
    // Declared before the session, so that the entry is there when the session starts and goes
    // only after it has ended.
    const DebugEntry off("Pellock.Feature.Allow_Intel_HW_Export", "false");
    const IVFAMachine machine;
    const Session::HostSession session;
    const auto registrars = quoncore::config::ListInitializers();
    const auto ours = std::ranges::find(registrars, "Wendrix::EncoderVplEncode",
                                        &quoncore::config::InitializerInfo::name);
    ASSERT_NE(ours, registrars.end());
    EXPECT_EQ(ours->flags, 4u);
    // A registrar that is switched off still counts as completed; only the missing encoders show
    // the switch.
    EXPECT_EQ(ours->outcome, quoncore::config::InitializerOutcome::Completed);
    EXPECT_EQ(CountEncoders(), 0);

    // The evaluator is there all the same: a later one is too late.
    RegisterHWDriverEvaluator(CodecVendor::Intel, [] { return true; });
    EXPECT_TRUE(IsIntelDriverAvailable());
    // The evaluator registered above would go on answering true. The change to false shows that
    // the first one is still asked, and that it looks at the GPU anew.
    machine.GPU()->SetUsable(false);
    EXPECT_FALSE(IsIntelDriverAvailable());
}

TEST(IntelEncoderOffers, SwitchesAndPreferenceHideThem) {
    constexpr char kSwitch[] = "IntelEncoder.UseHwAccEncoding";
    constexpr int32_t kApplicationWithPreference = 4;
    const IVFAMachine machine;
    const Session::HostSession session;
    Morlund::SetBackend(Morlund::CreateBackend());
    EXPECT_EQ(CountEncoders(), 2);
    // Only the missing entry leaves the encoders on here: "TRUE" and "1" hide them just as "false"
    // does.
    for (const char* const text : {"false", "TRUE", "1"}) {
        const DebugEntry off(kSwitch, text);
        EXPECT_EQ(CountEncoders(), 0) << text;
    }
    SetPreference(false);
    EXPECT_EQ(CountEncoders(), 2); // other applications don't have it
    // The preference is still false from above; the application's type alone makes it count now.
    Selkor::SetApplicationType(kApplicationWithPreference);
    EXPECT_EQ(CountEncoders(), 0);
    SetPreference(true);
    EXPECT_EQ(CountEncoders(), 2);
    // A fresh backend has no value for the preference, and a missing value hides nothing, even in
    // this application.
    Morlund::SetBackend(Morlund::CreateBackend());
    EXPECT_EQ(CountEncoders(), 2); // absent
    // With no backend at all, asking for the mode throws instead of answering None.
    Morlund::SetBackend({});
    EXPECT_ANY_THROW(IntelEncoder::GetPreferredIntelEncoderMode());
    // The type isn't bound to a scope, so it is set back by hand for the tests that follow.
    Selkor::SetApplicationType(0);
    EncoderManager::Terminate();
}

// The host may install or remove it between two sessions.
TEST(IntelEncoderOffers, EachSessionFindsTheHardwareAnew) {
    // The order covers both changes, from no GPU to one and back, and the second round repeats
    // them.
    for (const bool hasGPU : {false, true, false, true}) {
        // Declared outside the session, so the machine is there before the session starts and is
        // removed after it ends.
        std::optional<VPLRuntime::IntelMachine> machine;
        if (hasGPU)
            machine.emplace();
        // Terminate is handed to the session so that what the library learned about one machine
        // doesn't answer for the next.
        const Session::HostSession session({.terminateLibrary = Wendrix::Terminate});
        EXPECT_EQ(IntelEncoder::GetPreferredIntelEncoderMode(),
                  hasGPU ? IntelEncoderMode::Hardware : IntelEncoderMode::None);
        EXPECT_EQ(CountEncoders(), hasGPU ? 2 : 0);
        EXPECT_EQ(IVFA::CheckMinimumDriverVersion(), hasGPU);
        EXPECT_EQ(IVFA::GetInstance(IVFA::None) != nullptr, hasGPU);
    }
}
