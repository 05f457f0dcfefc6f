// A machine with AMD's hardware, for as long as the object lives. It has to come before the
// session.
#pragma once

#include <AMFRuntime/Installation.h>
#include <Calls/Calls.h>
#include <Dravik/SoftwareDevice.h>

#include <gtest/gtest.h>

#include <optional>

struct AMFMachine {
    AMFMachine() { Calls::Reset(); }
    ~AMFMachine() {
        device->Unregister();
        Calls::Reset();
    }
    AMFMachine(const AMFMachine&) = delete;
    AMFMachine& operator=(const AMFMachine&) = delete;

    std::optional<AMFRuntime::Installation> runtime{std::in_place};
    std::shared_ptr<Dravik::SoftwareDevice> device = Dravik::SoftwareDevice::Register(
        {.vendor = Dravik::DeviceVendor::AMD, .memorySize = uint64_t(8) << 30});
};
