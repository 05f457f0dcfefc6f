/*
 * Makes the H.264 and HEVC encoders known to EncoderManager and gives Intel its driver evaluator.
 * The static sRegistrar hands over RegisterVplEncoders together with IVFA::Terminate, so nothing
 * in here calls either of them directly.
 */
#include "Framework/DebugSwitches.h"
#include "IntelVPL/Encoder/EncoderVplH264.h"
#include "IntelVPL/Encoder/EncoderVplHEVC.h"
#include "IntelVPL/Encoder/EncodingPipeline.h"
#include "Wendrix/EncoderManager.h"
#include "Wendrix/HWVendors.h"
#include "Wendrix/IVFA.h"

#include <quoncore/config.h>

namespace Wendrix {

namespace {

// The driver counts as usable as soon as IVFA prefers at least one media device.
bool IntelDriverEvaluator() {
    return !IVFA::GetPreferredMediaDevicesForIntel().empty();
}

void RegisterVplEncoders() {
    CEncodingPipeline::ForgetModeAvailability(); // hardware may be new since the last session
    // With the switch off no encoder is registered, but the evaluator below still is.
    if (IsDebugSwitchEnabled(quoncore::debug::DebugDatabase::Instance(),
                             "Pellock.Feature.Allow_Intel_HW_Export", true)) {
        EncoderManager::RegisterEncoder(std::make_shared<EncoderVplH264>());
        EncoderManager::RegisterEncoder(std::make_shared<EncoderVplHEVC>());
    }
    RegisterHWDriverEvaluator(CodecVendor::Intel, IntelDriverEvaluator); // decoders need it, too
}

// The other vendors' encoders are asked first.
const quoncore::config::InitializerRegistrarCanBeSkipped
    sRegistrar("Wendrix::EncoderVplEncode", 4, RegisterVplEncoders, [] { return false; },
               IVFA::Terminate,
               {{"Hessar::RaiiExporterHost"},
                {"Wendrix::NvidiaHWEncoder", true},
                {"Wendrix::NvidiaHWEncoderV13", true},
                {"Wendrix::AMFEncoder", true}});

} // namespace

} // namespace Wendrix
