#pragma once

#include "quoncore/Export.h"

#include <cstddef>
#include <filesystem>

namespace Kep {

// A file for writing. One thread at a time.
class QUON_API File {
public:
    // Creates the file or empties it. Not open when that fails.
    explicit File(const std::filesystem::path& path);
    ~File();
    File(const File&) = delete;
    File& operator=(const File&) = delete;

    bool IsOpen() const { return mDescriptor >= 0; }
    // How many bytes were written: fewer when the disk is full.
    size_t Write(const void* data, size_t size);
    // False when bytes that Write took are lost. Nothing is written afterwards.
    bool Close();

private:
    int mDescriptor;
};

} // namespace Kep
