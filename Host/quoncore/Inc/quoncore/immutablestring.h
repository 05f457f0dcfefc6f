#pragma once

#include <compare>
#include <functional>
#include <memory>
#include <string>
#include <string_view>

namespace quoncore::utility {

// A text that never changes. Copies share it, so that they cost no memory.
class ImmutableString {
public:
    ImmutableString() = default;
    ImmutableString(std::string_view text)
        : mText(text.empty() ? nullptr : std::make_shared<const std::string>(text)) {}
    ImmutableString(const char* text) : ImmutableString(std::string_view(text)) {}
    ImmutableString(const std::string& text) : ImmutableString(std::string_view(text)) {}

    const char* CStr() const { return mText ? mText->c_str() : ""; }
    operator std::string_view() const { return mText ? *mText : std::string_view(); }

    friend bool operator==(const ImmutableString& a, const ImmutableString& b) {
        return a.mText == b.mText || std::string_view(a) == std::string_view(b);
    }
    friend auto operator<=>(const ImmutableString& a, const ImmutableString& b) {
        return std::string_view(a) <=> std::string_view(b);
    }

private:
    std::shared_ptr<const std::string> mText; // null: empty
};

} // namespace quoncore::utility

template<>
struct std::hash<quoncore::utility::ImmutableString> {
    size_t operator()(const quoncore::utility::ImmutableString& text) const noexcept {
        return std::hash<std::string_view>()(text);
    }
};
