// Temporary files, and files that replace another only when they are complete.
#pragma once

#include "quoncore/Export.h"

#include <filesystem>
#include <memory>

namespace quoncore::filesupport {

class Dir {
public:
    explicit Dir(std::filesystem::path path) : mPath(std::move(path)) {}

    // A folder that only this process's user can read, removed when the session ends.
    QUON_API static Dir TempDir();
    QUON_API static void RemoveTempDir();

    const std::filesystem::path& FullPath() const { return mPath; }

private:
    std::filesystem::path mPath;
};

class File {
public:
    explicit File(std::filesystem::path path) : mPath(std::move(path)) {}
    File(const Dir& folder, const std::filesystem::path& name) : mPath(folder.FullPath() / name) {}

    const std::filesystem::path& FullPath() const { return mPath; }

private:
    std::filesystem::path mPath;
};

// Writes go to a temporary file in the destination's folder; the destination stays untouched until
// Commit. What was not committed is removed.
class QUON_API SafeSave {
public:
    explicit SafeSave(std::filesystem::path destination);
    ~SafeSave();
    SafeSave(const SafeSave&) = delete;
    SafeSave& operator=(const SafeSave&) = delete;

    // Creates the file, empty, on the first call; the same one on every call.
    File GetTempFile();
    // Moves the file over the destination in one step. Throws std::filesystem::filesystem_error,
    // also when there is no file to move.
    void Commit();

private:
    std::filesystem::path mDestination;
    std::filesystem::path mTempFile; // empty: none to remove
};

} // namespace quoncore::filesupport

namespace quoncore::utility::FileUtils {

// The path itself, or with a number behind its stem, so that no file has that name. With `create`
// the file is made, empty, in the same step: nobody else can have it, and no link is followed.
QUON_API std::filesystem::path UniqueFileName(const std::filesystem::path& path, bool create);

// The folder, without the separator behind it; empty for a name alone.
QUON_API std::filesystem::path GetPathDirectory(const std::filesystem::path& path);

// Whether there was such a file and it is gone. Folders stay.
QUON_API bool RemoveFile(const std::filesystem::path& path);

} // namespace quoncore::utility::FileUtils
