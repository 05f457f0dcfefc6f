#pragma once

#include "COM/Ref.h"

#include <atomic>
#include <utility>

namespace COM {

// The base of a class that implements these interfaces: counts its references, and answers for the
// interfaces and everything that they extend. Made with Make.
template<class... Interfaces>
class Object : public Interfaces... {
public:
    Object() = default;
    Object(const Object&) = delete;
    Object& operator=(const Object&) = delete;

    HRESULT QueryInterface(const GUID& id, void** object) override {
        if (!object)
            return E_POINTER;
        *object = nullptr;
        (void)((*object = Find<Interfaces>(this, id)) || ...);
        if (!*object)
            return E_NOINTERFACE;
        AddRef();
        return S_OK;
    }
    uint32_t AddRef() override { return ++mReferences; }
    uint32_t Release() override {
        const uint32_t left = --mReferences;
        if (left == 0)
            delete this;
        return left;
    }

protected:
    virtual ~Object() = default;

private:
    template<class Interface>
    static void* Find(Interface* object, const GUID& id) {
        if (id == Interface::kId)
            return object;
        if constexpr (requires { typename Interface::Parent; })
            return Find<typename Interface::Parent>(object, id);
        return nullptr;
    }

    std::atomic<uint32_t> mReferences{1};
};

template<class Class, class... Arguments>
Ref<Class> Make(Arguments&&... arguments) {
    return Ref<Class>::Adopt(new Class(std::forward<Arguments>(arguments)...));
}

} // namespace COM
