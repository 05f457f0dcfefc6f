// Objects with several interfaces, found by the interface's name.
#pragma once

#include "quoncore/exceptions.h"
#include "quoncore/Export.h"
#include "quoncore/sharedas.h"

#include <cstddef>
#include <memory>
#include <string_view>
#include <typeinfo>
#include <utility>

namespace quoncore::classref {

// The root of every interface. An interface carries its qualified name:
//     static constexpr std::string_view kInterfaceName = "Tarvel::IVideoFrameMemoryAccess";
class QUON_API UnknownBase {
public:
    virtual ~UnknownBase();
    virtual const std::type_info& GetTypeInfo() const { return typeid(*this); }

    // The address of exactly the subobject that is this interface, or null. An implementation
    // answers static_cast<Interface*>(this): a cast of `this` alone is wrong as soon as there are
    // several bases.
    virtual void* QueryInterface(std::string_view interfaceName) = 0;
};

// For objects that are shared and offer interfaces.
class QUON_API Unknown : public UnknownBase, public utility::EnableSharedAs {
public:
    ~Unknown() override;
};

// An interface pointer with a share in its object's ownership.
template<typename Interface>
class InterfaceRef {
public:
    InterfaceRef() = default;
    InterfaceRef(std::nullptr_t) {}
    template<typename T>
    requires std::is_convertible_v<T*, Interface*> InterfaceRef(std::shared_ptr<T> object)
        : mPointer(std::move(object)) {}
    template<typename T>
    requires std::is_convertible_v<T*, Interface*> InterfaceRef(const InterfaceRef<T>& other)
        : mPointer(other.Shared()) {}
    template<typename Owner>
    InterfaceRef(const std::shared_ptr<Owner>& owner, Interface* interface)
        : mPointer(owner, interface) {}

    explicit operator bool() const { return mPointer != nullptr; }
    Interface* Get() const { return mPointer.get(); }
    const std::shared_ptr<Interface>& Shared() const { return mPointer; }
    void Reset() { mPointer.reset(); }

    Interface* operator->() const {
        if (!mPointer)
            config::DoThrowNullPtrException();
        return mPointer.get();
    }
    Interface& operator*() const { return *operator->(); }

    friend bool operator==(const InterfaceRef&, const InterfaceRef&) = default;

private:
    std::shared_ptr<Interface> mPointer;
};

// Another interface of the same object; empty when it doesn't offer one, or for an empty reference.
template<typename Interface, typename From>
InterfaceRef<Interface> Query(const InterfaceRef<From>& object) {
    if (!object)
        return {};
    auto* interface = static_cast<Interface*>(object->QueryInterface(Interface::kInterfaceName));
    return interface ? InterfaceRef<Interface>(object.Shared(), interface)
                     : InterfaceRef<Interface>();
}

// Counts live objects by type, for leak checks in tests.
class QUON_API ClassWatcher {
public:
    static void AddObject(const std::shared_ptr<Unknown>& object);
    static size_t CountObjects(const std::type_info& type);
};

} // namespace quoncore::classref
