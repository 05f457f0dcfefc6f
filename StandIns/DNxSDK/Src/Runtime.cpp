/*
 * Counts the library's users, so that it stays initialized until each successful DNX_Initialize is
 * matched by a DNX_Finalize.
 */
#include "Runtime.h"

#include "DNxSDK/DNxSDK.h"

#include <Calls/Calls.h>

#include <atomic>

namespace {

std::atomic<int> gUsers = 0;

} // namespace

bool DNxSDK::IsInitialized() {
    return gUsers > 0;
}

int32_t DNX_Initialize() {
    if (const auto failure = Calls::Enter("DNX_Initialize", DNX_CODEC_FAILED))
        return int32_t(*failure);
    ++gUsers;
    return DNX_NO_ERROR;
}

int32_t DNX_Finalize() {
    if (const auto failure = Calls::Enter("DNX_Finalize", DNX_CODEC_FAILED))
        return int32_t(*failure);
    // Never goes below zero: a failed exchange reloads users, and the loop ends at 0.
    for (int users = gUsers; users > 0;)
        if (gUsers.compare_exchange_weak(users, users - 1))
            return DNX_NO_ERROR;
    return DNX_INVALID_ARGUMENT;
}
