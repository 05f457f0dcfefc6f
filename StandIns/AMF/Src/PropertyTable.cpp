/*
 * Keeps a fixed list of typed properties and checks each new value before storing it. The
 * constructor builds the list, and afterwards only the values change. Lookups, type checks and
 * range checks therefore run without the mutex, which is held just while a value is copied in or
 * out.
 */
#include "PropertyTable.h"

#include <algorithm>

namespace AMFRuntime {

using namespace amf;

namespace {

bool IsInOrder(int64_t low, int64_t high) {
    return low <= high;
}

bool IsInOrder(const AMFSize& low, const AMFSize& high) {
    // Both sides have to fit: 100x50 isn't in order with 200x40, whichever comes first.
    return low.width <= high.width && low.height <= high.height;
}

template<typename Fraction>
requires requires(Fraction fraction) {
    fraction.denominator;
}
bool IsInOrder(const Fraction& low, const Fraction& high) {
    // Compares by cross-multiplying in 64 bits, which avoids rounding: 30000/1001 is below 30/1
    // because 30000 * 1 <= 30 * 1001. Zero denominators are never in order, so no range admits
    // them.
    return low.denominator != 0 && high.denominator != 0 &&
           uint64_t(low.numerator) * high.denominator <= uint64_t(high.numerator) * low.denominator;
}

// Types without an order have no range.
bool IsInRange(const AMFVariant& value, const AMFPropertyInfo& info) {
    return std::visit(
        [&info]<typename T>(const T& held) {
            if constexpr (requires { IsInOrder(held, held); })
                if (const T* const minimum = std::get_if<T>(&info.minimum))
                    return IsInOrder(*minimum, held) && IsInOrder(held, std::get<T>(info.maximum));
            return true;
        },
        value);
}

} // namespace

PropertyTable::PropertyTable(const std::vector<PropertyDescription>& descriptions) {
    mProperties.reserve(descriptions.size());
    for (const auto& [name, defaultValue, minimum, maximum] : descriptions)
        mProperties.push_back({name, {defaultValue, minimum, maximum}, defaultValue});
}

// The pointer stays valid as long as the table, since the vector doesn't grow after construction.
auto PropertyTable::Find(std::u16string_view name) const -> Property* {
    const auto found = std::ranges::find(mProperties, name, &Property::name);
    return found != mProperties.end() ? &*found : nullptr;
}

AMFResult PropertyTable::Set(std::u16string_view name, const AMFVariant& value) {
    Property* const property = Find(name);
    if (!property)
        return AMF_PROPERTY_NOT_FOUND;
    // The default fixes the type: the same variant alternative is required, and numbers aren't
    // converted.
    if (value.index() != property->info.defaultValue.index())
        return AMF_PROPERTY_TYPE;
    if (!IsInRange(value, property->info))
        return AMF_PROPERTY_RANGE;
    const std::lock_guard lock(mMutex);
    property->value = value;
    return AMF_OK;
}

AMFResult PropertyTable::Get(std::u16string_view name, AMFVariant& value) const {
    const Property* const property = Find(name);
    if (!property)
        return AMF_PROPERTY_NOT_FOUND;
    const std::lock_guard lock(mMutex);
    value = property->value;
    return AMF_OK;
}

AMFResult PropertyTable::GetInfo(std::u16string_view name, const AMFPropertyInfo*& info) const {
    const Property* const property = Find(name);
    if (!property)
        return AMF_PROPERTY_NOT_FOUND;
    // Hands out the table's own entry, not a copy; it needs no lock because it never changes.
    info = &property->info;
    return AMF_OK;
}

} // namespace AMFRuntime
