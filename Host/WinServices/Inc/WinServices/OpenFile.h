#pragma once

#include "quoncore/Export.h"

#include <cstdio>
#include <memory>
#include <string_view>

namespace WinServices {

struct FileCloser {
    void operator()(std::FILE* file) const { std::fclose(file); }
};
// A full disk may show only when the file is closed: writers release it and look at what fclose
// answers.
using FileOwner = std::unique_ptr<std::FILE, FileCloser>;

// Opens a file as std::fopen does; "abS" appends and promises to go from front to back. Empty when
// it can't be opened, or when the system can't have a file of exactly that name; errno tells why.
QUON_API FileOwner OpenFile(std::u16string_view path, std::string_view mode);

} // namespace WinServices
