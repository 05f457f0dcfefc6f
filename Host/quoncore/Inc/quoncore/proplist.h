#pragma once

#include "quoncore/Export.h"

#include <cstdint>
#include <map>
#include <string>
#include <string_view>
#include <variant>

namespace quoncore::proplist {

// Named values. A number is readable under another width when it fits; a value of another type, or
// one that doesn't fit, counts as absent. Never truncated.
class QUON_API PropList {
public:
    using Value = std::variant<bool, int64_t, float, std::string>;

    bool IsEmpty() const { return mValues.empty(); }

    void SetValue(std::string_view key, bool value);
    void SetValue(std::string_view key, int16_t value);
    void SetValue(std::string_view key, uint16_t value);
    void SetValue(std::string_view key, int32_t value);
    void SetValue(std::string_view key, uint32_t value);
    void SetValue(std::string_view key, float value);
    void SetValue(std::string_view key, std::string value);
    void SetValue(std::string_view key, const char* value) { SetValue(key, std::string(value)); }

    // Whether the key is present; an absent one leaves the value as it is.
    bool GetValue(std::string_view key, bool& value) const;
    bool GetValue(std::string_view key, int16_t& value) const;
    bool GetValue(std::string_view key, uint16_t& value) const;
    bool GetValue(std::string_view key, int32_t& value) const;
    bool GetValue(std::string_view key, uint32_t& value) const;
    bool GetValue(std::string_view key, float& value) const;
    bool GetValue(std::string_view key, std::string& value) const;

private:
    std::map<std::string, Value, std::less<>> mValues;
};

} // namespace quoncore::proplist
