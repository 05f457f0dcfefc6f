#pragma once

#include "Dravik/Device.h"

#include <memory>

namespace Dravik {

// What the devices that share one Direct3D device have in common.
struct ImmediateContext {
    std::shared_ptr<ID3D11DeviceContext> context;
    quoncore::threads::RecursiveMutex mutex{"D3D11 context"};
};

// Every device with a Direct3D side holds it while it lives; empty without one.
std::shared_ptr<ImmediateContext> ShareImmediateContext(const DeviceHandles& handles);

} // namespace Dravik
