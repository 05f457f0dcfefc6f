#include "quoncore/proplist.h"

#include <utility>

namespace quoncore::proplist {

namespace {

using Values = std::map<std::string, PropList::Value, std::less<>>;

template<typename T>
const T* Find(const Values& values, std::string_view key) {
    const auto found = values.find(key);
    return found == values.end() ? nullptr : std::get_if<T>(&found->second);
}

template<typename T>
bool Get(const Values& values, std::string_view key, T& value) {
    const T* found = Find<T>(values, key);
    if (found)
        value = *found;
    return found != nullptr;
}

template<typename Integer>
bool GetInteger(const Values& values, std::string_view key, Integer& value) {
    const int64_t* found = Find<int64_t>(values, key);
    if (!found || !std::in_range<Integer>(*found))
        return false;
    value = static_cast<Integer>(*found);
    return true;
}

void Set(Values& values, std::string_view key, PropList::Value value) {
    values.insert_or_assign(std::string(key), std::move(value));
}

} // namespace

// clang-format off
void PropList::SetValue(std::string_view key, bool value) { Set(mValues, key, value); }
void PropList::SetValue(std::string_view key, int16_t value) { Set(mValues, key, int64_t{value}); }
void PropList::SetValue(std::string_view key, uint16_t value) { Set(mValues, key, int64_t{value}); }
void PropList::SetValue(std::string_view key, int32_t value) { Set(mValues, key, int64_t{value}); }
void PropList::SetValue(std::string_view key, uint32_t value) { Set(mValues, key, int64_t{value}); }
void PropList::SetValue(std::string_view key, float value) { Set(mValues, key, value); }
void PropList::SetValue(std::string_view key, std::string value) { Set(mValues, key, std::move(value)); }

bool PropList::GetValue(std::string_view key, bool& value) const { return Get(mValues, key, value); }
bool PropList::GetValue(std::string_view key, int16_t& value) const { return GetInteger(mValues, key, value); }
bool PropList::GetValue(std::string_view key, uint16_t& value) const { return GetInteger(mValues, key, value); }
bool PropList::GetValue(std::string_view key, int32_t& value) const { return GetInteger(mValues, key, value); }
bool PropList::GetValue(std::string_view key, uint32_t& value) const { return GetInteger(mValues, key, value); }
bool PropList::GetValue(std::string_view key, float& value) const { return Get(mValues, key, value); }
bool PropList::GetValue(std::string_view key, std::string& value) const { return Get(mValues, key, value); }
// clang-format on

} // namespace quoncore::proplist
