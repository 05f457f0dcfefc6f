#pragma once

#include "CanonRawSDK/Camera.h"

#include <Calls/Calls.h>
#include <RawCamera/WorkerTeam.h>

#include <atomic>
#include <memory>

struct CrmProcess {
    explicit CrmProcess(const CanonRawSDK::ReferenceSettings& reference);

    const CanonRawSDK::ReferenceSettings settings;
    std::atomic<bool> isBusy{false};
    // Of references for the second stage. The first runs on the caller's thread, several at a time.
    const std::unique_ptr<RawCamera::WorkerTeam> team;
    const Calls::Alive alive{"Canon RAW process reference"};
};
