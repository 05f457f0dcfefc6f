#include "Selkor/Selkor.h"

#include <atomic>

namespace Selkor {

namespace {
std::atomic<int32_t> applicationType{0};
}

int32_t GetApplicationType() {
    return applicationType;
}

void SetApplicationType(int32_t type) {
    applicationType = type;
}

} // namespace Selkor
