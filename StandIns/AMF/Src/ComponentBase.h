#pragma once

#include "Caps.h"
#include "Device.h"
#include "PropertyTable.h"

#include "AMF/Context.h"

#include <Calls/Calls.h>

#include <optional>
#include <string>

namespace AMFRuntime {

// A component's properties and sizes. Tests find its calls under "<kind>.<call>".
class ComponentBase : public Object<AMFComponent> {
public:
    AMFResult SetProperty(std::u16string_view name, const AMFVariant& value) override;
    AMFResult GetProperty(std::u16string_view name, AMFVariant& value) override;
    AMFResult GetPropertyInfo(std::u16string_view name, const AMFPropertyInfo*& info) override;
    AMFResult GetCaps(AMFCaps** caps) override;

protected:
    ComponentBase(std::string_view kind, const SizeRange& sizes,
                  const std::vector<PropertyDescription>& properties)
        : mSizes(sizes), mProperties(properties), mKind(kind) {}

    // As Calls::Enter: an answer is a test's, and the call does nothing else.
    std::optional<AMFResult> Enter(std::string_view call) const;

    const SizeRange mSizes;
    PropertyTable mProperties;

private:
    const std::string mKind;
    const DeviceLink mDevice;
};

} // namespace AMFRuntime
