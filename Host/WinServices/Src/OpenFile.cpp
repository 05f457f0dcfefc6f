#include "WinServices/OpenFile.h"

#include "quoncore/string.h"

#include <cerrno>
#include <string>

namespace WinServices {

FileOwner OpenFile(std::u16string_view path, std::string_view mode) {
    const std::string name = quoncore::string::UTF16ToUTF8(path);
    // Half a character, or a zero inside, would open a file of another name.
    const bool isExact = quoncore::string::UTF8ToUTF16(name) == path;
    if (!isExact || name.find('\0') != std::string::npos) {
        errno = EINVAL;
        return nullptr;
    }
    // 'e': programs that the host starts don't keep the file open. The promise has no effect here.
    return FileOwner(std::fopen(name.c_str(), (std::string(mode) + 'e').c_str()));
}

} // namespace WinServices
