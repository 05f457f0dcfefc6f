#include "ImmediateContext.h"

#include "Dravik/ScopedD3D11DeviceContextAccess.h"
#include "quoncore/neverdestroyed.h"

#include <map>
#include <mutex>

namespace Dravik {

namespace {

struct Contexts {
    std::mutex mutex;
    std::map<ID3D11Device*, std::weak_ptr<ImmediateContext>> byDevice;
};

Contexts& GetContexts() {
    static quoncore::NeverDestroyed<Contexts> contexts;
    return *contexts;
}

std::shared_ptr<ImmediateContext> FindImmediateContext(ID3D11Device* device) {
    Contexts& contexts = GetContexts();
    const std::scoped_lock lock(contexts.mutex);
    const auto found = contexts.byDevice.find(device);
    return found != contexts.byDevice.end() ? found->second.lock() : nullptr;
}

} // namespace

std::shared_ptr<ImmediateContext> ShareImmediateContext(const DeviceHandles& handles) {
    if (!handles.d3d11Device)
        return nullptr;
    Contexts& contexts = GetContexts();
    const std::scoped_lock lock(contexts.mutex);
    std::erase_if(contexts.byDevice, [](const auto& entry) { return entry.second.expired(); });
    std::weak_ptr<ImmediateContext>& entry = contexts.byDevice[handles.d3d11Device.get()];
    std::shared_ptr<ImmediateContext> context = entry.lock();
    if (!context) {
        context = std::make_shared<ImmediateContext>();
        context->context = handles.d3d11ImmediateContext;
        entry = context;
    }
    return context;
}

ScopedD3D11DeviceContextAccess::ScopedD3D11DeviceContextAccess(ID3D11Device* device)
    : mContext(FindImmediateContext(device)) {
    if (mContext)
        mContext->mutex.lock();
}

ScopedD3D11DeviceContextAccess::~ScopedD3D11DeviceContextAccess() {
    if (mContext)
        mContext->mutex.unlock();
}

ID3D11DeviceContext* ScopedD3D11DeviceContextAccess::GetContext() const {
    return mContext ? mContext->context.get() : nullptr;
}

} // namespace Dravik
