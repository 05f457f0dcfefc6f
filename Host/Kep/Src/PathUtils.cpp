#include "Kep/PathUtils.h"

namespace Kep::PathUtils {

namespace {

// Behind the last separator.
size_t NameStart(std::u16string_view path) {
    return path.rfind(u'/') + 1; // 0 without one: npos is the largest number
}

} // namespace

std::u16string GetDrivePart(std::u16string_view) {
    return {};
}

std::u16string GetDirectoryPart(std::u16string_view path) {
    return std::u16string(path.substr(0, NameStart(path)));
}

std::u16string GetFilePart(std::u16string_view path) {
    const std::u16string_view name = path.substr(NameStart(path));
    const size_t dot = name.rfind(u'.');
    const bool hasExtension = dot != name.npos && dot != 0; // names of hidden files begin with one
    return std::u16string(hasExtension ? name.substr(0, dot) : name);
}

} // namespace Kep::PathUtils
