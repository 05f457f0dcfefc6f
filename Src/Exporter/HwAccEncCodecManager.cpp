#include "Wendrix/HwAccEncCodecManager.h"

#include "Exporter/HwCodecHelpers.h"
#include "Framework/DebugSwitches.h"
#include "Framework/Trace.h"
#include "Wendrix/HWVendors.h"

#include <Pelmora/Pelmora.h>
#include <quoncore/debug.h>
#include <quoncore/string.h>

namespace exporter {

HwAccEncCodecManager::HwAccEncCodecManager() {
    if (!Pelmora::IsGPUAccelerationAvailable() || !Wendrix::IsHardwareEncodePrefEnabled())
        return;
    if (Wendrix::IsNvidiaHWEncodeEnabled()) {
        mHelpers.push_back(std::make_shared<nVidiaH264HwCodecHelper>());
        mHelpers.push_back(std::make_shared<nVidiaHEVCHwCodecHelper>());
    }
    if (Wendrix::IsAMDHWEncodeEnabled()) {
        mHelpers.push_back(std::make_shared<AMFH264HwCodecHelper>());
        mHelpers.push_back(std::make_shared<AMFHEVCHwCodecHelper>());
    }
    if (Wendrix::IsDebugSwitchEnabled(quoncore::debug::DebugDatabase::Instance(),
                                      "Pellock.Feature.Allow_Intel_HW_Export", true)) {
        mHelpers.push_back(std::make_shared<VplH264HwCodecHelper>());
        mHelpers.push_back(std::make_shared<VplHEVCHwCodecHelper>());
    }
}

HwAccEncCodecManager::~HwAccEncCodecManager() = default;

void HwAccEncCodecManager::GetAvailableEncoders(Wendrix::HwAccCodecType type,
                                                HwCodecHelperList& helpers) const {
    helpers.clear();
    for (const auto& helper : mHelpers)
        if (helper->IsAvailable() && helper->GetCodecType() == type) {
            WENDRIX_TRACE(
                7, "HwAccEncCodecManager",
                "Available encoder: " << quoncore::string::UTF16ToUTF8(helper->GetName()));
            helpers.push_back(helper);
        }
}

} // namespace exporter
