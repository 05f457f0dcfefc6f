#include "ProcessReference.h"

#include "Devices.h"
#include "Entry.h"

#include <quoncore/neverdestroyed.h>
#include <quoncore/utility.h>

#include <mutex>
#include <utility>

namespace CanonRawSDK {
namespace {

constexpr uint32_t kDebayerRole = 1, kSamplesRole = 2;

std::mutex gMutex;
std::vector<ReferenceSettings>& Created() {
    static quoncore::NeverDestroyed<std::vector<ReferenceSettings>> created;
    return *created;
}

} // namespace

std::vector<ReferenceSettings> TakeCreatedReferences() {
    const std::scoped_lock lock(gMutex);
    return std::exchange(Created(), {});
}

} // namespace CanonRawSDK

using namespace CanonRawSDK;

CrmProcess::CrmProcess(const ReferenceSettings& reference)
    : settings(reference),
      team(reference.role == kDebayerRole
               ? std::make_unique<RawCamera::WorkerTeam>(int32_t(quoncore::utility::CPUCount()))
               : nullptr) {}

CrmStatus CrmCreateProcessRef(CrmProcessRef* reference, uint32_t formatId, uint32_t deviceKind,
                              uint32_t gpuMask, uint32_t role, uint32_t version) {
    return Answer("CrmCreateProcessRef", [&]() -> CrmStatus {
        const uint32_t initialized = CurrentDevice().kind;
        if (initialized == 0)
            return CRM_ERROR_NOT_INITIALIZED;
        if (formatId != CRM_FORMAT_CINEMA_RAW_LIGHT ||
            (role != kDebayerRole && role != kSamplesRole) || version != 3)
            return CRM_ERROR_INVALID_ARGUMENT;
        const bool isGPU = deviceKind != CRM_DEVICE_CPU;
        if (isGPU && (deviceKind != initialized || gpuMask == 0))
            return CRM_ERROR_NO_DEVICE;
        const ReferenceSettings settings{deviceKind, gpuMask, role};
        {
            const std::scoped_lock lock(gMutex);
            Created().push_back(settings);
        }
        *reference = new CrmProcess(settings);
        return CRM_OK;
    });
}

CrmStatus CrmReleaseProcessRef(CrmProcessRef reference) {
    return Answer("CrmReleaseProcessRef", [&] {
        delete reference;
        return CRM_OK;
    });
}
