// The named values of a component.
#pragma once

#include <AMF/PropertyStorage.h>

#include <mutex>
#include <string_view>
#include <vector>

namespace AMFRuntime {

struct PropertyDescription {
    std::u16string_view name; // lives as long as the table
    amf::AMFVariant defaultValue;
    amf::AMFVariant minimum = {}; // both are given, or neither
    amf::AMFVariant maximum = {};
};

// Any thread may call everything here.
class PropertyTable {
public:
    explicit PropertyTable(const std::vector<PropertyDescription>& descriptions);

    // As AMFPropertyStorageEx has them.
    amf::AMFResult Set(std::u16string_view name, const amf::AMFVariant& value);
    amf::AMFResult Get(std::u16string_view name, amf::AMFVariant& value) const;
    amf::AMFResult GetInfo(std::u16string_view name, const amf::AMFPropertyInfo*& info) const;

    // For the component itself: the property is there, and holds values of this type.
    template<typename T>
    T Read(std::u16string_view name) const {
        amf::AMFVariant value;
        Get(name, value);
        return std::get<T>(value);
    }

private:
    struct Property {
        std::u16string_view name;
        amf::AMFPropertyInfo info;
        amf::AMFVariant value;
    };

    Property* Find(std::u16string_view name) const;

    mutable std::mutex mMutex; // guards the values; everything else stays as it was made
    mutable std::vector<Property> mProperties;
};

} // namespace AMFRuntime
