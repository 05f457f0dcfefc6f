#pragma once

#include "Dravik/Device.h"

#include <memory>

namespace Dravik {

// The immediate context of a device's Direct3D side, for one thread alone while this lives. A
// thread may hold several.
class QUON_API ScopedD3D11DeviceContextAccess {
public:
    // Of a device that this library doesn't know there is no context.
    explicit ScopedD3D11DeviceContextAccess(ID3D11Device* device);
    ~ScopedD3D11DeviceContextAccess();
    ScopedD3D11DeviceContextAccess(const ScopedD3D11DeviceContextAccess&) = delete;
    ScopedD3D11DeviceContextAccess& operator=(const ScopedD3D11DeviceContextAccess&) = delete;

    ID3D11DeviceContext* GetContext() const;

private:
    const std::shared_ptr<struct ImmediateContext> mContext;
};

} // namespace Dravik
