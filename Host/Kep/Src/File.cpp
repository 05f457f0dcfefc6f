#include "Kep/File.h"

#include <fcntl.h>
#include <unistd.h>

#include <cerrno>
#include <cstddef>
#include <utility>

namespace Kep {

File::File(const std::filesystem::path& path)
    : mDescriptor(open(path.c_str(), O_WRONLY | O_CREAT | O_TRUNC | O_CLOEXEC, 0666)) {}

File::~File() {
    Close();
}

size_t File::Write(const void* data, size_t size) {
    size_t written = 0;
    while (written < size) {
        const ssize_t count =
            write(mDescriptor, static_cast<const std::byte*>(data) + written, size - written);
        if (count > 0)
            written += size_t(count);
        else if (count == 0 || errno != EINTR)
            break;
    }
    return written;
}

bool File::Close() {
    if (mDescriptor < 0)
        return true;
    return close(std::exchange(mDescriptor, -1)) == 0;
}

} // namespace Kep
