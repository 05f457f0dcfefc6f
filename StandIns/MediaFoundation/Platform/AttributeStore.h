/*
 * Gives media types, samples and other objects their attributes. WithAttributes implements the
 * interface's getters and setters and passes each call, with the operation's name, to one
 * AttributeStore, which does the locking and holds the values as a variant. The type given to a
 * setter decides which alternative is stored, and a getter succeeds only for that same
 * alternative. Results are copied out, so callers never hold a pointer into the map.
 */
#pragma once

#include "MediaFoundation/Attributes.h"

#include <Calls/Calls.h>
#include <COM/Object.h>

#include <algorithm>
#include <map>
#include <mutex>
#include <optional>
#include <span>
#include <string_view>
#include <variant>
#include <vector>

namespace MediaFoundation {

using AttributeValue =
    std::variant<uint32_t, uint64_t, GUID, std::vector<uint8_t>, COM::Ref<IUnknown>>;

class AttributeStore {
public:
    HRESULT Find(std::string_view operation, const GUID& key, AttributeValue& value) const;
    HRESULT Set(std::string_view operation, const GUID& key, AttributeValue value);
    HRESULT Delete(const GUID& key);
    HRESULT CopyTo(IMFAttributes* target) const;

    // Value has to be one of the variant's alternatives, or std::get_if doesn't compile. Nothing
    // is converted: a 5 stored by SetUINT32 answers kOtherKind to GetUINT64. The target is written
    // only on success.
    template<class Value>
    HRESULT Get(std::string_view operation, const GUID& key, Value* value) const {
        AttributeValue found;
        if (const HRESULT result = Find(operation, key, found); FAILED(result))
            return result;
        const Value* const number = std::get_if<Value>(&found);
        if (!number)
            return kOtherKind;
        *value = *number;
        return S_OK;
    }

private:
    // Mutable, because the const getters lock it too.
    mutable std::mutex mMutex;
    std::map<GUID, AttributeValue> mValues;
};

// The operations of IMFAttributes for an interface that extends it.
template<class Interface>
class WithAttributes : public COM::Object<Interface> {
public:
    HRESULT GetUINT32(const GUID& key, uint32_t* value) override {
        return mAttributes.Get("IMFAttributes.GetUINT32", key, value);
    }
    HRESULT GetUINT64(const GUID& key, uint64_t* value) override {
        return mAttributes.Get("IMFAttributes.GetUINT64", key, value);
    }
    HRESULT GetGUID(const GUID& key, GUID* value) override {
        return mAttributes.Get("IMFAttributes.GetGUID", key, value);
    }
    // Goes through a vector of its own, so that the size is compared before the caller's memory is
    // written. A blob of 60 bytes that is asked for as 48 fails and leaves the target alone.
    HRESULT GetBlob(const GUID& key, uint8_t* value, uint32_t size) override {
        std::vector<uint8_t> blob;
        const HRESULT result = mAttributes.Get("IMFAttributes.GetBlob", key, &blob);
        if (FAILED(result))
            return result;
        if (blob.size() != size)
            return kOtherKind;
        std::ranges::copy(blob, value);
        return S_OK;
    }
    HRESULT GetUnknown(const GUID& key, const GUID& interfaceId, void** value) override {
        COM::Ref<IUnknown> object;
        const HRESULT result = mAttributes.Get("IMFAttributes.GetUnknown", key, &object);
        // The local reference keeps the object alive during the query, even if another thread
        // replaces the value meanwhile.
        return FAILED(result) ? result : object->QueryInterface(interfaceId, value);
    }
    HRESULT SetUINT32(const GUID& key, uint32_t value) override {
        return mAttributes.Set("IMFAttributes.SetUINT32", key, value);
    }
    HRESULT SetUINT64(const GUID& key, uint64_t value) override {
        return mAttributes.Set("IMFAttributes.SetUINT64", key, value);
    }
    HRESULT SetGUID(const GUID& key, const GUID& value) override {
        return mAttributes.Set("IMFAttributes.SetGUID", key, value);
    }
    // Stores a copy, so the caller's memory may go right after the call.
    HRESULT SetBlob(const GUID& key, const uint8_t* value, uint32_t size) override {
        return mAttributes.Set("IMFAttributes.SetBlob", key,
                               std::vector<uint8_t>(value, value + size));
    }
    // Null is refused here, which is why GetUnknown can call the object it finds without a check.
    HRESULT SetUnknown(const GUID& key, IUnknown* value) override {
        return value ? mAttributes.Set("IMFAttributes.SetUnknown", key,
                                       COM::Ref<IUnknown>::Share(value))
                     : E_POINTER;
    }
    HRESULT DeleteItem(const GUID& key) override { return mAttributes.Delete(key); }
    HRESULT CopyAllItems(IMFAttributes* target) override { return mAttributes.CopyTo(target); }

private:
    AttributeStore mAttributes;
};

} // namespace MediaFoundation
