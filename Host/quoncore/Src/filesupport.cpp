#include "quoncore/filesupport.h"
#include "quoncore/neverdestroyed.h"

#include <fcntl.h>
#include <stdlib.h>
#include <unistd.h>

#include <algorithm>
#include <mutex>
#include <string>
#include <system_error>

namespace fs = std::filesystem;

namespace {

[[noreturn]] void ThrowSystemError(const char* what, const fs::path& path) {
    throw fs::filesystem_error(what, path, std::error_code(errno, std::system_category()));
}

} // namespace

namespace quoncore::filesupport {

namespace {

struct TempFolder {
    std::mutex mutex;
    fs::path path; // empty: not made yet

    static TempFolder& Instance() {
        static NeverDestroyed<TempFolder> folder;
        return *folder;
    }
};

} // namespace

Dir Dir::TempDir() {
    TempFolder& folder = TempFolder::Instance();
    const std::scoped_lock lock(folder.mutex);
    if (folder.path.empty()) {
        std::string name = fs::temp_directory_path() / "quoncore-XXXXXX";
        if (!mkdtemp(name.data()))
            ThrowSystemError("Can't make a temporary folder", name);
        folder.path = name;
    }
    return Dir(folder.path);
}

void Dir::RemoveTempDir() {
    TempFolder& folder = TempFolder::Instance();
    const std::scoped_lock lock(folder.mutex);
    if (folder.path.empty())
        return;
    std::error_code ignored;
    fs::remove_all(folder.path, ignored);
    folder.path.clear();
}

namespace {

// Of a long name the beginning.
std::string ShortenName(const std::string& name, size_t longest) {
    size_t length = std::min(name.size(), longest);
    while (length > 0 && length < name.size() && (name[length] & 0xC0) == 0x80)
        --length; // no half characters
    return name.substr(0, length);
}

} // namespace

SafeSave::SafeSave(fs::path destination) : mDestination(std::move(destination)) {}

SafeSave::~SafeSave() {
    std::error_code ignored;
    if (!mTempFile.empty())
        fs::remove(mTempFile, ignored);
}

File SafeSave::GetTempFile() {
    if (mTempFile.empty()) {
        constexpr size_t kLongestStem = 200, kLongestExtension = 30; // leave room, of 255 bytes
        fs::path name = ShortenName(mDestination.stem(), kLongestStem);
        name += ".partial";
        name += ShortenName(mDestination.extension(), kLongestExtension); // encoders go by it
        mTempFile = utility::FileUtils::UniqueFileName(mDestination.parent_path() / name, true);
    }
    return File(mTempFile);
}

void SafeSave::Commit() {
    fs::rename(mTempFile, mDestination);
    mTempFile.clear();
}

} // namespace quoncore::filesupport

namespace quoncore::utility::FileUtils {

namespace {

bool CreateExclusively(const fs::path& path) {
    const int file = open(path.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0666);
    if (file >= 0)
        return close(file) == 0;
    if (errno != EEXIST)
        ThrowSystemError("Can't create a file", path);
    return false;
}

} // namespace

fs::path UniqueFileName(const fs::path& path, bool create) {
    const auto isFree = [&](const fs::path& candidate) {
        return create ? CreateExclusively(candidate) : !fs::exists(fs::symlink_status(candidate));
    };
    fs::path candidate = path;
    for (int number = 2; !isFree(candidate); ++number) {
        fs::path name = path.stem();
        name += '-';
        name += std::to_string(number);
        name += path.extension();
        candidate = path.parent_path() / name;
    }
    return candidate;
}

fs::path GetPathDirectory(const fs::path& path) {
    return path.parent_path();
}

bool RemoveFile(const fs::path& path) {
    return unlink(path.c_str()) == 0;
}

} // namespace quoncore::utility::FileUtils
