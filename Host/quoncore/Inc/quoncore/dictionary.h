#pragma once

#include "quoncore/immutablestring.h"

#include <concepts>
#include <cstdint>
#include <map>
#include <utility>
#include <variant>

namespace quoncore::utility {

// Named values for reports.
class Dictionary {
public:
    using Value = std::variant<ImmutableString, int64_t, uint64_t, double, bool>;

    void SetValue(const ImmutableString& key, ImmutableString value) {
        mValues.insert_or_assign(key, std::move(value));
    }
    void SetValue(const ImmutableString& key, double value) {
        mValues.insert_or_assign(key, value);
    }
    template<std::integral Integer>
    void SetValue(const ImmutableString& key, Integer value) {
        if constexpr (std::same_as<Integer, bool>)
            mValues.insert_or_assign(key, value);
        else if constexpr (std::signed_integral<Integer>)
            mValues.insert_or_assign(key, int64_t{value});
        else
            mValues.insert_or_assign(key, uint64_t{value});
    }

    const std::map<ImmutableString, Value>& Values() const { return mValues; }

private:
    std::map<ImmutableString, Value> mValues;
};

} // namespace quoncore::utility
