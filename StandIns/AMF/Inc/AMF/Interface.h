// Objects of the runtime live as long as somebody holds a reference.
#pragma once

#include "AMF/Export.h"
#include "AMF/Result.h"

#include <array>
#include <cstdint>
#include <utility>

namespace amf {

struct AMFGuid {
    uint32_t first;
    uint16_t second;
    uint16_t third;
    std::array<uint8_t, 8> last;

    friend constexpr bool operator==(const AMFGuid&, const AMFGuid&) = default;
};

// Any thread may call these.
class AMF_API AMFInterface {
public:
    static constexpr AMFGuid kId{0x3a5c1e90, 0x7b42, 0x4d1f, {0x91, 0x0e, 0x5c, 0x2a, 0x44, 1}};

    virtual void Acquire() = 0;
    virtual void Release() = 0;
    // One more reference to the same object under another of its types; null with a failure.
    virtual AMFResult QueryInterface(const AMFGuid& id, void** object) = 0;

protected:
    ~AMFInterface() = default;
};

// Holds one reference.
template<typename T>
class AMFRef {
public:
    AMFRef() = default;
    AMFRef(std::nullptr_t) {}
    explicit AMFRef(T* object) : mObject(object) {
        if (mObject)
            mObject->Acquire();
    }
    AMFRef(const AMFRef& other) : AMFRef(other.mObject) {}
    AMFRef(AMFRef&& other) noexcept : mObject(std::exchange(other.mObject, nullptr)) {}
    template<typename Derived>
    requires std::is_convertible_v<Derived*, T*> AMFRef(const AMFRef<Derived>& other)
        : AMFRef(static_cast<T*>(other.Get())) {}
    AMFRef& operator=(AMFRef other) noexcept {
        std::swap(mObject, other.mObject);
        return *this;
    }
    ~AMFRef() {
        if (mObject)
            mObject->Release();
    }

    T* Get() const { return mObject; }
    T* operator->() const { return mObject; }
    explicit operator bool() const { return mObject != nullptr; }

    // For calls that hand out a reference. What was held is let go.
    T** Receive() {
        *this = nullptr;
        return &mObject;
    }
    // The reference is the receiver's now.
    T* Detach() { return std::exchange(mObject, nullptr); }

    // Empty when the object hasn't that type.
    template<typename Other>
    AMFRef<Other> As() const {
        void* object = nullptr;
        AMFRef<Other> result;
        if (mObject && mObject->QueryInterface(Other::kId, &object) == AMF_OK)
            *result.Receive() = static_cast<Other*>(object);
        return result;
    }

    friend bool operator==(const AMFRef&, const AMFRef&) = default;

private:
    T* mObject = nullptr;
};

} // namespace amf
