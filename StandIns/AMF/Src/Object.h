// What all objects of the runtime have in common.
#pragma once

#include "AMF/Interface.h"

#include <atomic>

namespace AMFRuntime {

using namespace amf;

// Counts references, and knows itself as `Interface` and the types that this one derives from:
// class Surface : public Object<AMFSurface, AMFData>. It begins without a reference.
template<typename Interface, typename... Bases>
class Object : public Interface {
public:
    Object() = default;
    Object(const Object&) = delete;
    Object& operator=(const Object&) = delete;

    void Acquire() final { ++mReferences; }
    void Release() final {
        if (--mReferences == 0)
            delete this;
    }
    AMFResult QueryInterface(const AMFGuid& id, void** object) override {
        *object = nullptr;
        (Offer<Bases>(id, object), ..., Offer<Interface>(id, object));
        Offer<AMFInterface>(id, object);
        if (!*object)
            return AMF_NO_INTERFACE;
        Acquire();
        return AMF_OK;
    }

protected:
    virtual ~Object() = default;

private:
    template<typename Type>
    void Offer(const AMFGuid& id, void** object) {
        if (id == Type::kId && !*object)
            *object = static_cast<Type*>(this);
    }

    std::atomic<int32_t> mReferences = 0;
};

template<typename Type, typename... Arguments>
AMFRef<Type> Make(Arguments&&... arguments) {
    return AMFRef<Type>(new Type(std::forward<Arguments>(arguments)...));
}

// Into a caller's pointer, with a reference.
template<typename Interface, typename Type>
AMFResult HandOut(AMFRef<Type> object, Interface** out) {
    *out = object.Detach();
    return AMF_OK;
}

} // namespace AMFRuntime
