// Files of a test, and what FFmpeg's own programs say about them.
#pragma once

#include <MainConceptSDK/Bufstreams.h>

#include <cstdint>
#include <filesystem>
#include <map>
#include <memory>
#include <string>
#include <vector>

using Bytes = std::vector<uint8_t>;

// A folder that goes with the object.
class TestFolder {
public:
    TestFolder();
    ~TestFolder();
    std::filesystem::path operator/(const std::string& name) const { return mPath / name; }

private:
    std::filesystem::path mPath;
};

struct CloseStream {
    void operator()(bufstream* stream) const {
        stream->done(false);
        stream->free();
    }
};
using StreamOwner = std::unique_ptr<bufstream, CloseStream>;

StreamOwner Reader(const std::filesystem::path& path);
StreamOwner Writer(const std::filesystem::path& path);

Bytes ReadFile(const std::filesystem::path& path);
void WriteFile(const std::filesystem::path& path, const Bytes& bytes);

// The values that ffprobe gives for these entries, in the order of the file.
std::multimap<std::string, std::string> Probe(const std::filesystem::path& path,
                                              const std::string& arguments);

// A checksum of each decoded picture.
std::string DecodedPictures(const std::filesystem::path& path);
std::vector<int16_t> DecodedSound(const std::filesystem::path& path);

// `source` is one of ffmpeg's, `coding` what it takes before the output.
void MakeSound(const std::filesystem::path& path, const std::string& source,
               const std::string& coding);
