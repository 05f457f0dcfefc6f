#include "AMDMediaFoundation/EncoderAMFImplH264.h"
#include "AMDMediaFoundation/EncoderAMFImplHEVC.h"
#include "Wendrix/EncoderManager.h"
#include "Wendrix/HWVendors.h"

#include <quoncore/config.h>

namespace Wendrix {

namespace {

template<typename ConcreteEncoder>
void RegisterAMFEncoder() {
    auto encoder = std::make_shared<ConcreteEncoder>();
    if (encoder->Initialize() == 0)
        EncoderManager::RegisterEncoder(std::move(encoder));
}

void RegisterAMFEncoders() {
    if (!IsAMDHWEncodeEnabled())
        return;
    RegisterAMFEncoder<EncoderAMFH264>();
    RegisterAMFEncoder<EncoderAMFHEVC>();
}

// Loading a driver takes time, which the start of the host needn't wait for.
void CreateAMFEncoderInitTask() {
    quoncore::config::CreateHeavyInitTask("Wendrix::AMFEncoder", RegisterAMFEncoders);
}

const quoncore::config::InitializerRegistrarCanBeSkipped
    sRegistrar("Wendrix::AMFEncoder", 4, CreateAMFEncoderInitTask, [] { return false; }, {},
               {{"Hessar::RaiiExporterHost"},
                {"Wendrix::NvidiaHWEncoder", true},
                {"Wendrix::NvidiaHWEncoderV13", true}});

} // namespace

} // namespace Wendrix
