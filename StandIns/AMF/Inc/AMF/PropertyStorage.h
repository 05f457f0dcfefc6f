// Named values, by which components are told what to do.
#pragma once

#include "AMF/Interface.h"

#include <string_view>
#include <variant>

namespace amf {

struct AMFSize {
    int32_t width = 0;
    int32_t height = 0;

    friend constexpr bool operator==(const AMFSize&, const AMFSize&) = default;
};

struct AMFRate { // a second
    uint32_t numerator = 0;
    uint32_t denominator = 1;

    friend constexpr bool operator==(const AMFRate&, const AMFRate&) = default;
};

struct AMFRatio {
    uint32_t numerator = 0;
    uint32_t denominator = 1;

    friend constexpr bool operator==(const AMFRatio&, const AMFRatio&) = default;
};

// The first one is no value.
using AMFVariant =
    std::variant<std::monostate, bool, int64_t, AMFSize, AMFRate, AMFRatio, AMFRef<AMFInterface>>;

// What a component takes: values of the default's type. Minimum and maximum are empty where every
// value will do; those of sizes hold for each side.
struct AMFPropertyInfo {
    AMFVariant defaultValue;
    AMFVariant minimum;
    AMFVariant maximum;
};

// Any thread may call these.
class AMF_API AMFPropertyStorage : public AMFInterface {
public:
    // Unknown names, wrong types and values out of range fail and change nothing.
    virtual AMFResult SetProperty(std::u16string_view name, const AMFVariant& value) = 0;
    virtual AMFResult GetProperty(std::u16string_view name, AMFVariant& value) = 0;

protected:
    ~AMFPropertyStorage() = default;
};

class AMF_API AMFPropertyStorageEx : public AMFPropertyStorage {
public:
    // The description lives as long as the component.
    virtual AMFResult GetPropertyInfo(std::u16string_view name, const AMFPropertyInfo*& info) = 0;

protected:
    ~AMFPropertyStorageEx() = default;
};

} // namespace amf
