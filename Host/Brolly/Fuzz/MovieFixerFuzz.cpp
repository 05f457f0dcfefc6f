/*
 * Puts the input into a file in memory, has the fixer work on it through its path under /proc, and
 * aborts if any byte changed that shouldn't have.
 */
#include "Brolly/Brolly.h"

#include <sys/mman.h>
#include <unistd.h>

#include <cstdlib>
#include <cstring>
#include <string>
#include <vector>

// Only types of boxes may change, and nothing at all when the answer is a failure.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    const int file = memfd_create("movie", 0);
    if (file < 0 || write(file, data, size) != ssize_t(size))
        std::abort();
    const std::string path = "/proc/self/fd/" + std::to_string(file);
    const int32_t result =
        QT::MakeFixer()->RedactSdtpTable(std::u16string(path.begin(), path.end()));

    // One byte more than was written, so that a file that grew shows as well as one that shrank.
    std::vector<uint8_t> movie(size + 1);
    if (pread(file, movie.data(), movie.size(), 0) != ssize_t(size))
        std::abort();
    for (size_t i = 0; i < size; ++i) {
        if (movie[i] == data[i])
            continue;
        if (result != 0 || size - i < 4 || std::memcmp(&data[i], "sdtp", 4) != 0 ||
            std::memcmp(&movie[i], "free", 4) != 0)
            std::abort();
        // "sdtp" and "free" differ in all four letters, so a change is met at its first byte and
        // skipped whole.
        i += 3;
    }
    close(file);
    return 0;
}
