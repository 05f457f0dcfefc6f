// What the SDK's descriptors must know. They throw ArriImageSdk::Result when they don't.
#pragma once

#include <ArriImageSDK/Metadata.h>

#include <optional>
#include <string>
#include <string_view>

namespace Wendrix::ArriRaw {

using ElementDescriptor = ArriImageSdk::Metadata::Reflect::IMetaDescriptor;

// Asks the SDK's registry by the element's name. The result describes what such an element may
// hold, not what a particular one does hold.
inline const ElementDescriptor& GetDescriptor(std::string_view element) {
    const auto* const descriptor = ArriImageSdk::Metadata::Reflect::metaDescriptor(element);
    if (!descriptor)
        throw ArriImageSdk::Result("Failed to find a constraint for element '" +
                                   std::string(element) + "'.");
    return *descriptor;
}

// As this never returns, callers can use their pointer after the check without another branch.
[[noreturn]] inline void ThrowMissingConstraint(std::string_view name) {
    throw ArriImageSdk::Result("Could not find constraint for sub element '" + std::string(name) +
                               "'.");
}

// Looks in the description, where GetElement looks in the data. Some callers drop the result and
// want only the exception for an unknown name.
inline const ElementDescriptor& GetElementDescriptor(const ElementDescriptor& parent,
                                                     std::string_view name) {
    const auto* const descriptor = parent.element(name);
    if (!descriptor)
        ThrowMissingConstraint(name);
    return *descriptor;
}

// Asks whether the property is allowed; it may still be absent from an element.
inline void CheckProperty(const ElementDescriptor& parent, std::string_view name) {
    if (!parent.hasProperty(name))
        ThrowMissingConstraint(name);
}

// A property that the element may have.
template<typename T>
std::optional<T> ReadConstrained(const ArriImageSdk::Metadata::IMetaElement& element,
                                 std::string_view name) {
    // Two kinds of absence are kept apart: a property that the descriptor doesn't know throws, and
    // one that it knows but can't be read from this element gives an empty optional, for which
    // callers choose a default.
    CheckProperty(GetDescriptor(element.name()), name);
    return ArriImageSdk::Metadata::readProperty<T>(element, name);
}

// An element that must be there.
inline const ArriImageSdk::Metadata::IMetaElement&
GetElement(const ArriImageSdk::Metadata::IMetaElement& parent, std::string_view name) {
    // The message names both parent and child, since the same child name can occur under several
    // parents.
    const auto* const element = parent.element(name);
    if (!element)
        throw ArriImageSdk::Result("Element '" + parent.name() +
                                   "' does not contain sub element '" + std::string(name) + "'.");
    return *element;
}

} // namespace Wendrix::ArriRaw
