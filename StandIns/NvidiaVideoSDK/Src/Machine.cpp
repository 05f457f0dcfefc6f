#include "NvidiaVideoSDK/Machine.h"

#include "NvidiaVideoSDK/DecodeLibrary.h"
#include "NvidiaVideoSDK/EncodeLibrary.h"

#include <CUDA/Driver.h>
#include <Dravik/SoftwareDevice.h>

namespace NvidiaVideoSDK {

using namespace quoncore::utility;

namespace {

constexpr const char* kDriverLibraryName = "nvcuda.dll";
constexpr const char* kCardName = "NVIDIA RTX";

// The last digit of the build and the revision together are the vendor's own number.
DriverGeneration GenerationOf(const OSComponentVersion& driver) {
    constexpr uint32_t kFirstOfV13 = 57000;
    return driver.build % 10 * 10000 + driver.revision >= kFirstOfV13 ? DriverGeneration::V13
                                                                      : DriverGeneration::V12;
}

} // namespace

Machine::Machine(const MachineSettings& settings)
    : mCard(
          Dravik::SoftwareDevice::Register({.framework = Dravik::DeviceFramework::CUDA,
                                            .vendor = Dravik::DeviceVendor::NVIDIA,
                                            .memorySize = uint64_t(16) << 30,
                                            .name = kCardName,
                                            .computeCapability = settings.computeCapability,
                                            .handles = {.cudaContext = CUDA::MakeCardContext()}})),
      mDriver(OSComponentType::DisplayDriver, {kCardName, settings.driver}) {
    const DriverGeneration generation = GenerationOf(settings.driver);
    InstallModule(kDriverLibraryName, CUDA::DriverEntries());
    InstallModule(kDecodeLibraryName, DecodeLibraryEntries(generation));
    InstallModule(kEncodeLibraryName, EncodeLibraryEntries(generation));
}

Machine::~Machine() {
    for (const char* name : {kEncodeLibraryName, kDecodeLibraryName, kDriverLibraryName})
        RestoreModule(name);
    mCard->Unregister();
}

} // namespace NvidiaVideoSDK
