/*
 * Converts between UTF-8 and UTF-16 and fills numbered places in UTF-16 templates. The converters
 * take one code point at a time off the front of a shrinking view and encode it anew. Broken input
 * becomes U+FFFD and doesn't stop the conversion, and empty input gives an empty result.
 */
#include "quoncore/string.h"

namespace quoncore::string {

namespace {

constexpr char32_t kReplacement = 0xFFFD;

bool IsSurrogate(char32_t character) {
    return character >= 0xD800 && character <= 0xDFFF;
}

// Takes one character off the front. What can't be one is U+FFFD, and the next try starts at the
// byte that broke it.
char32_t TakeUTF8(std::string_view& text) {
    // The text must not be empty. Without the cast, bytes from 0x80 up would be negative where
    // char is signed.
    const auto first = uint8_t(text.front());
    text.remove_prefix(1);
    if (first < 0x80)
        return first;
    // C0 and C1 could only start overlong forms, and F5 and above would exceed U+10FFFF, so they
    // count as broken, like a stray continuation byte.
    const int following = first >= 0xC2 && first <= 0xDF   ? 1
                          : first >= 0xE0 && first <= 0xEF ? 2
                          : first >= 0xF0 && first <= 0xF4 ? 3
                                                           : 0;
    if (following == 0)
        return kReplacement;
    // Keeps the payload bits of the lead byte: for 0xE2 two bytes follow, the mask is 0x0F and 2
    // is left.
    char32_t character = first & (0x3F >> following);
    for (int i = 0; i < following; ++i) {
        if (text.empty() || (uint8_t(text.front()) & 0xC0) != 0x80)
            return kReplacement;
        character = character << 6 | (uint8_t(text.front()) & 0x3F);
        text.remove_prefix(1);
    }
    // Rejects overlong forms: E0 80 80 decodes to 0, below the 0x800 that three bytes must reach.
    constexpr char32_t kSmallest[] = {0, 0x80, 0x800, 0x10000};
    const bool isValid =
        character >= kSmallest[following] && character <= 0x10FFFF && !IsSurrogate(character);
    return isValid ? character : kReplacement;
}

char32_t TakeUTF16(std::u16string_view& text) {
    const char32_t first = text.front();
    text.remove_prefix(1);
    if (!IsSurrogate(first))
        return first;
    // A low surrogate in front, or a high one with no low one behind it, is replaced alone; the
    // next unit stays for the next call.
    if (first >= 0xDC00 || text.empty() || text.front() < 0xDC00 || text.front() > 0xDFFF)
        return kReplacement;
    const char32_t second = text.front();
    text.remove_prefix(1);
    return 0x10000 + ((first - 0xD800) << 10) + (second - 0xDC00);
}

} // namespace

// Each byte from 0x80 up becomes a U+FFFD of its own, so the length stays the same.
std::u16string AsciiToUTF16(std::string_view text) {
    std::u16string result;
    for (const char character : text)
        result += uint8_t(character) < 0x80 ? char16_t(character) : char16_t(kReplacement);
    return result;
}

std::u16string UTF8ToUTF16(std::string_view text) {
    std::u16string result;
    while (!text.empty()) {
        const char32_t character = TakeUTF8(text);
        if (character >= 0x10000) {
            // 0xD7C0 is 0xD800 with 0x10000 >> 10 already taken off: U+1F600 gives D83D DE00.
            result += char16_t(0xD7C0 + (character >> 10));
            result += char16_t(0xDC00 + (character & 0x3FF));
        } else {
            result += char16_t(character);
        }
    }
    return result;
}

std::string UTF16ToUTF8(std::u16string_view text) {
    std::string result;
    while (!text.empty()) {
        const char32_t character = TakeUTF16(text);
        if (character < 0x80) {
            result += char(character);
            continue;
        }
        const int following = character < 0x800 ? 1 : character < 0x10000 ? 2 : 3;
        constexpr uint8_t kLead[] = {0, 0xC0, 0xE0, 0xF0};
        // U+20AC has two following bytes: E0 | 2, then 80 | 02 and 80 | 2C, make E2 82 AC.
        result += char(kLead[following] | character >> (6 * following));
        for (int i = following - 1; i >= 0; --i)
            result += char(0x80 | (character >> (6 * i) & 0x3F));
    }
    return result;
}

std::u16string ReplaceInString(std::u16string_view text,
                               const std::array<std::u16string_view, 10>& arguments) {
    std::u16string result;
    for (size_t i = 0; i < text.size(); ++i) {
        // A place is @ and a single digit, so "@12" is argument 1 followed by a 2. Any other @ is
        // copied, and inserted text isn't searched again.
        const bool isPlace =
            text[i] == u'@' && i + 1 < text.size() && text[i + 1] >= u'0' && text[i + 1] <= u'9';
        if (isPlace)
            result += arguments[text[++i] - u'0'];
        else
            result += text[i];
    }
    return result;
}

} // namespace quoncore::string
