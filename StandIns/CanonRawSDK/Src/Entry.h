#pragma once

#include "CanonRawSDK/CrmSdk.h"

#include <Calls/Calls.h>

#include <new>

namespace CanonRawSDK {

// What every entry does: tests may make it fail, and no exception leaves it.
template<typename Operation>
CrmStatus Answer(const char* entry, const Operation& operation) {
    if (const auto failure = Calls::Enter(entry, CRM_ERROR_NO_DEVICE))
        return CrmStatus(*failure);
    try {
        return operation();
    } catch (const std::bad_alloc&) {
        return CRM_ERROR_NO_MEMORY;
    }
}

} // namespace CanonRawSDK
