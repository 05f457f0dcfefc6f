#pragma once

#include "COM/Unknown.h"

#include <utility>

namespace COM {

// Owns one reference to a platform object, or nothing.
template<class Interface>
class Ref {
public:
    Ref() = default;
    Ref(std::nullptr_t) {}
    Ref(const Ref& other) : Ref(Share(other.mObject)) {}
    Ref(Ref&& other) noexcept : mObject(std::exchange(other.mObject, nullptr)) {}
    template<class Derived>
    requires std::is_convertible_v<Derived*, Interface*> Ref(Ref<Derived> other)
        : mObject(other.Detach()) {}
    Ref& operator=(Ref other) noexcept {
        std::swap(mObject, other.mObject);
        return *this;
    }
    ~Ref() {
        if (mObject)
            mObject->Release();
    }

    // Takes over the caller's reference.
    static Ref Adopt(Interface* object) {
        Ref ref;
        ref.mObject = object;
        return ref;
    }
    // Takes a reference of its own.
    static Ref Share(Interface* object) {
        if (object)
            object->AddRef();
        return Adopt(object);
    }

    Interface* Get() const { return mObject; }
    Interface* operator->() const { return mObject; }
    Interface& operator*() const { return *mObject; }
    explicit operator bool() const { return mObject; }
    friend bool operator==(const Ref&, const Ref&) = default;

    // For functions that hand out a reference: what was held is released first.
    Interface** Receive() {
        *this = {};
        return &mObject;
    }
    // The reference is the caller's from now on.
    Interface* Detach() { return std::exchange(mObject, nullptr); }

    // The same object under another interface; empty when it has none of that kind.
    template<class Other>
    Ref<Other> Query() const {
        void* object = nullptr;
        if (!mObject || FAILED(mObject->QueryInterface(Other::kId, &object)))
            return {};
        return Ref<Other>::Adopt(static_cast<Other*>(object));
    }

private:
    Interface* mObject = nullptr;
};

} // namespace COM
