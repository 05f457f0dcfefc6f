/*
 * Finds the 'sdtp' boxes of a movie and overwrites types in place. FindDependencyTables walks the
 * nested boxes through BoxFile::Read and only collects positions; nothing is written until a
 * caller passes one to SetType. Each box is checked against the end of the one around it, which
 * keeps the recursion within the file.
 */
#include "BoxFile.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <utility>

namespace QT {

namespace {

// Type("moov") is 0x6D6F6F76. The array has five places for the closing zero, and the casts keep a
// negative char from filling the higher bits.
constexpr BoxType Type(const char (&name)[5]) {
    return uint32_t(uint8_t(name[0])) << 24 | uint32_t(uint8_t(name[1])) << 16 |
           uint32_t(uint8_t(name[2])) << 8 | uint8_t(name[3]);
}

constexpr BoxType kMovie = Type("moov");
constexpr BoxType kDependencies = Type("sdtp");

// What leads to the tables, in movies and in fragments of movies.
constexpr std::array kContainers{kMovie,       Type("trak"), Type("mdia"), Type("minf"),
                                 Type("stbl"), Type("moof"), Type("traf")};
// As many levels as these have. Data may look like boxes in boxes without an end.
constexpr int kDeepest = 5;

constexpr uint64_t kShortHeader = 8, kLongHeader = 16;

// Highest byte first: 00 00 01 2C gives 300.
template<typename Number>
Number ReadNumber(const uint8_t* bytes) {
    Number number = 0;
    for (size_t i = 0; i < sizeof(Number); ++i)
        number = Number(number << 8 | bytes[i]);
    return number;
}

// Needs begin <= end, or the difference wraps around. One broken box at any level makes the whole
// search fail, and `tables` may then hold some places already.
bool FindTables(const BoxFile& file, uint64_t begin, uint64_t end, int depth, bool& hasMovie,
                std::vector<uint64_t>& tables) {
    // Fewer bytes than a header has end some containers.
    while (end - begin >= kShortHeader) {
        const std::optional<Box> box = file.Read(begin, end);
        if (!box)
            return false;
        hasMovie |= box->type == kMovie;
        if (box->type == kDependencies)
            tables.push_back(box->begin);
        const bool isContainer =
            std::find(kContainers.begin(), kContainers.end(), box->type) != kContainers.end();
        // 'moov' is at depth 0 and 'stbl' at 4, so a table inside it is read at depth 5, where no
        // container is entered any more.
        if (isContainer && depth < kDeepest &&
            !FindTables(file, box->content, box->end, depth + 1, hasMovie, tables))
            return false;
        // Read gives no box smaller than its header, so each pass moves on by at least 8 bytes.
        begin = box->end;
    }
    return true;
}

} // namespace

BoxFile::BoxFile(const std::filesystem::path& path)
    : mDescriptor(open(path.c_str(), O_RDWR | O_CLOEXEC)) {
    // A file that can't be opened for writing, or is no regular file, keeps the size 0 and so
    // holds no boxes.
    struct stat status;
    if (mDescriptor >= 0 && fstat(mDescriptor, &status) == 0 && S_ISREG(status.st_mode))
        mSize = uint64_t(status.st_size);
}

BoxFile::~BoxFile() {
    Close();
}

std::optional<Box> BoxFile::Read(uint64_t begin, uint64_t end) const {
    std::array<uint8_t, kLongHeader> header{};
    const size_t available = size_t(std::min(kLongHeader, end - begin));
    if (pread(mDescriptor, header.data(), available, off_t(begin)) != ssize_t(available))
        return {};
    uint64_t size = ReadNumber<uint32_t>(&header[0]);
    uint64_t headerSize = kShortHeader;
    if (size == 0) { // up to the end
        size = end - begin;
    } else if (size == 1) {
        // With fewer than 16 bytes left, this may be read in part or stay 0. The check below
        // refuses either, as a long box needs 16.
        size = ReadNumber<uint64_t>(&header[8]);
        headerSize = kLongHeader;
    }
    // Compared with the room left, because begin + size could overflow with a size of 64 bits.
    if (size < headerSize || size > end - begin)
        return {};
    return Box{ReadNumber<uint32_t>(&header[4]), begin, begin + headerSize, begin + size};
}

// The type follows the four bytes of the size, which stay, so the boxes behind remain where a
// reader looks for them.
bool BoxFile::SetType(uint64_t begin, BoxType type) {
    const std::array<uint8_t, 4> bytes{uint8_t(type >> 24), uint8_t(type >> 16), uint8_t(type >> 8),
                                       uint8_t(type)};
    return pwrite(mDescriptor, bytes.data(), bytes.size(), off_t(begin + 4)) ==
           ssize_t(bytes.size());
}

bool BoxFile::Close() {
    // The exchange leaves -1 behind, so the destructor doesn't close a second time after an
    // explicit call.
    return mDescriptor < 0 || close(std::exchange(mDescriptor, -1)) == 0;
}

bool FindDependencyTables(const BoxFile& file, std::vector<uint64_t>& tables) {
    bool hasMovie = false;
    return FindTables(file, 0, file.Size(), 0, hasMovie, tables) && hasMovie;
}

} // namespace QT
