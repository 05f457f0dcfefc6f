/*
 * Keeps attribute values in a map behind a mutex. Every operation first asks Calls::Enter, under
 * its own name, whether it has to fail, and only then touches the map. Copying to another object
 * goes through that object's public setters, so the target can be any implementation of
 * IMFAttributes.
 */
#include "AttributeStore.h"

namespace MediaFoundation {

namespace {

// For std::visit: the type that a value holds picks the setter. A new alternative in
// AttributeValue needs an overload here.
struct Setter {
    IMFAttributes& target;
    const GUID& key;

    HRESULT operator()(uint32_t value) const { return target.SetUINT32(key, value); }
    HRESULT operator()(uint64_t value) const { return target.SetUINT64(key, value); }
    HRESULT operator()(const GUID& value) const { return target.SetGUID(key, value); }
    HRESULT operator()(const std::vector<uint8_t>& value) const {
        return target.SetBlob(key, value.data(), uint32_t(value.size()));
    }
    HRESULT operator()(const COM::Ref<IUnknown>& value) const {
        return target.SetUnknown(key, value.Get());
    }
};

} // namespace

HRESULT AttributeStore::Find(std::string_view operation, const GUID& key,
                             AttributeValue& value) const {
    if (const auto failure = Calls::Enter(operation, E_FAIL))
        return HRESULT(*failure);
    const std::scoped_lock lock(mMutex);
    const auto found = mValues.find(key);
    if (found == mValues.end())
        return kNoSuchValue;
    value = found->second;
    return S_OK;
}

HRESULT AttributeStore::Set(std::string_view operation, const GUID& key, AttributeValue value) {
    if (const auto failure = Calls::Enter(operation, E_FAIL))
        return HRESULT(*failure);
    const std::scoped_lock lock(mMutex);
    // Releasing a former object may run foreign code, which would deadlock if it came back to this
    // store under the lock.
    std::swap(mValues[key], value); // the former value goes after the lock
    return S_OK;
}

HRESULT AttributeStore::Delete(const GUID& key) {
    if (const auto failure = Calls::Enter("IMFAttributes.DeleteItem", E_FAIL))
        return HRESULT(*failure);
    const std::scoped_lock lock(mMutex);
    mValues.erase(key);
    return S_OK;
}

HRESULT AttributeStore::CopyTo(IMFAttributes* target) const {
    if (const auto failure = Calls::Enter("IMFAttributes.CopyAllItems", E_FAIL))
        return HRESULT(*failure);
    if (!target)
        return E_POINTER;
    // The setters run on a copy, without the lock: if the target is this very object, they take
    // the same mutex, which isn't recursive.
    std::map<GUID, AttributeValue> values;
    {
        const std::scoped_lock lock(mMutex);
        values = mValues;
    }
    // The first failure ends the copying; values set before it stay in the target.
    for (const auto& [key, value] : values)
        if (const HRESULT result = std::visit(Setter{*target, key}, value); FAILED(result))
            return result;
    return S_OK;
}

} // namespace MediaFoundation
