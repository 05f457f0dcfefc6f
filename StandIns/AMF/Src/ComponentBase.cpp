/*
 * Answers the calls that components have in common, from the property table and the size range.
 * Each call asks Enter first and stops at an answer, so a test's answer comes before that of a
 * missing device, and both before any work.
 */
#include "ComponentBase.h"

namespace AMFRuntime {

// For the kind "Decoder" and the call "Init" the name is "Decoder.Init".
std::optional<AMFResult> ComponentBase::Enter(std::string_view call) const {
    if (const auto answer = Calls::Enter(mKind + "." + std::string(call), AMF_FAILED))
        return AMFResult(*answer);
    return mDevice.IsGone() ? std::optional(AMF_NO_DEVICE) : std::nullopt;
}

AMFResult ComponentBase::SetProperty(std::u16string_view name, const AMFVariant& value) {
    if (const auto answer = Enter("SetProperty"))
        return *answer;
    return mProperties.Set(name, value);
}

AMFResult ComponentBase::GetProperty(std::u16string_view name, AMFVariant& value) {
    if (const auto answer = Enter("GetProperty"))
        return *answer;
    return mProperties.Get(name, value);
}

AMFResult ComponentBase::GetPropertyInfo(std::u16string_view name, const AMFPropertyInfo*& info) {
    if (const auto answer = Enter("GetPropertyInfo"))
        return *answer;
    return mProperties.GetInfo(name, info);
}

AMFResult ComponentBase::GetCaps(AMFCaps** caps) {
    *caps = nullptr;
    if (const auto answer = Enter("GetCaps"))
        return *answer;
    return HandOut(MakeCaps(mSizes), caps);
}

} // namespace AMFRuntime
