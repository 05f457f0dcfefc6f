// The boxes of a movie: a size, a type of four characters, then data or other boxes.
#pragma once

#include <cstdint>
#include <filesystem>
#include <optional>
#include <vector>

namespace QT {

using BoxType = uint32_t; // the first character is the most significant byte

inline constexpr BoxType kBox_Free = 0x66726565;

struct Box {
    BoxType type;
    uint64_t begin;
    uint64_t content;
    uint64_t end;
};

class BoxFile {
public:
    explicit BoxFile(const std::filesystem::path& path);
    ~BoxFile();
    BoxFile(const BoxFile&) = delete;
    BoxFile& operator=(const BoxFile&) = delete;

    uint64_t Size() const { return mSize; } // 0 when the file isn't open
    // The box at this place; empty when none fits in before `end`.
    std::optional<Box> Read(uint64_t begin, uint64_t end) const;
    bool SetType(uint64_t begin, BoxType type);
    bool Close();

private:
    int mDescriptor;
    uint64_t mSize = 0;
};

// Where the tables of dependencies between samples begin. False when the file isn't a whole movie.
bool FindDependencyTables(const BoxFile& file, std::vector<uint64_t>& tables);

} // namespace QT
