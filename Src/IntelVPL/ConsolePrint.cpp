#include "IntelVPL/ConsolePrint.h"

#include <quoncore/neverdestroyed.h>
#include <quoncore/string.h>

#include <cstdarg>
#include <cstdio>
#include <cwchar>
#include <mutex>
#include <string>
#include <utility>

namespace Wendrix {

namespace {

struct Console {
    std::mutex lock;
    std::function<void(std::string_view)> output;
};

Console& GetConsole() {
    static quoncore::NeverDestroyed<Console> console;
    return *console;
}

std::wstring Format(const wchar_t* format, va_list arguments) {
    constexpr size_t kLongest = size_t(1) << 20;
    // A text that doesn't fit gives the same answer as one that can't be made.
    for (size_t size = 256; size <= kLongest; size *= 4) {
        std::wstring text(size, L'\0');
        va_list copy;
        va_copy(copy, arguments);
        const int length = std::vswprintf(text.data(), size, format, copy);
        va_end(copy);
        if (length >= 0) {
            text.resize(size_t(length));
            return text;
        }
    }
    return format;
}

std::u16string ToUTF16(std::wstring_view text) {
    std::u16string units;
    for (const wchar_t character : text) {
        const uint32_t code = uint32_t(character);
        if (code > 0xFFFF) {
            units += char16_t(0xD800 + ((code - 0x10000) >> 10 & 0x3FF));
            units += char16_t(0xDC00 + (code & 0x3FF));
        } else
            units += char16_t(code);
    }
    return units;
}

} // namespace

void SetConsoleOutput(std::function<void(std::string_view)> output) {
    Console& console = GetConsole();
    const std::lock_guard lock(console.lock);
    console.output = std::move(output);
}

void SamplePrintW(const wchar_t* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    const std::wstring wide = Format(format, arguments);
    va_end(arguments);
    const std::string text = quoncore::string::UTF16ToUTF8(ToUTF16(wide));

    Console& console = GetConsole();
    const std::lock_guard lock(console.lock);
    if (console.output)
        return console.output(text);
    // Narrow: the first wide text would silence whatever the host prints later.
    std::fwrite(text.data(), 1, text.size(), stdout);
    std::fflush(stdout);
}

} // namespace Wendrix
