// Text between UTF-8, in which the library works, and UTF-16, which the host's interfaces take.
#pragma once

#include "quoncore/Export.h"

#include <array>
#include <string>
#include <string_view>

namespace quoncore::string {

// Ill-formed input becomes U+FFFD.
QUON_API std::u16string AsciiToUTF16(std::string_view text);
QUON_API std::u16string UTF8ToUTF16(std::string_view text);
QUON_API std::string UTF16ToUTF8(std::u16string_view text);

// Replaces "@0" to "@9" in one pass: an argument's own text is never replaced.
QUON_API std::u16string ReplaceInString(std::u16string_view text,
                                        const std::array<std::u16string_view, 10>& arguments);

} // namespace quoncore::string
