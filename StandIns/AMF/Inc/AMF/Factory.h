// What the runtime's library offers.
#pragma once

#include "AMF/Component.h"
#include "AMF/Context.h"

#include <string_view>

namespace amf {

// Diagnostics hold for the process: the last call wins.
class AMF_API AMFDebug {
public:
    virtual void AssertsEnable(bool enable) = 0;

protected:
    ~AMFDebug() = default;
};

class AMF_API AMFTrace {
public:
    virtual void SetGlobalLevel(int32_t level) = 0; // 0: errors only
    virtual void EnableWriter(std::u16string_view writer, bool enable) = 0;

protected:
    ~AMFTrace() = default;
};

// Lives as long as the library is loaded.
class AMF_API AMFFactory {
public:
    virtual AMFResult CreateContext(AMFContext** context) = 0;
    // By one of the names in ComponentNames.h.
    virtual AMFResult CreateComponent(AMFContext* context, std::u16string_view name,
                                      AMFComponent** component) = 0;
    // Both live as long as the factory.
    virtual AMFDebug* GetDebug() = 0;
    virtual AMFTrace* GetTrace() = 0;

protected:
    ~AMFFactory() = default;
};

// The library's one entry.
constexpr char kFactoryEntry[] = "AMFGetFactory";
using AMFGetFactory = AMFResult (*)(AMFFactory** factory);

} // namespace amf
