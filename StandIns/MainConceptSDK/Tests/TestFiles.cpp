#include "TestFiles.h"

#include <ToolOutput.h>

#include <cstring>
#include <fstream>
#include <iterator>
#include <sstream>
#include <unistd.h>

TestFolder::TestFolder() {
    std::string name = (std::filesystem::temp_directory_path() / "StreamsXXXXXX").string();
    mPath = mkdtemp(name.data()) ? name : std::string();
}

TestFolder::~TestFolder() {
    std::error_code error;
    std::filesystem::remove_all(mPath, error);
}

StreamOwner Reader(const std::filesystem::path& path) {
    return StreamOwner(MainConceptSDK::OpenFileReader(path.u16string(), 0x10000));
}

StreamOwner Writer(const std::filesystem::path& path) {
    return StreamOwner(MainConceptSDK::OpenFileWriter(path.u16string(), 0x10000));
}

Bytes ReadFile(const std::filesystem::path& path) {
    std::ifstream file(path, std::ios::binary);
    return {std::istreambuf_iterator<char>(file), {}};
}

void WriteFile(const std::filesystem::path& path, const Bytes& bytes) {
    std::ofstream(path, std::ios::binary)
        .write(reinterpret_cast<const char*>(bytes.data()), std::streamsize(bytes.size()));
}

static std::string ToolText(const std::string& command) {
    const Bytes output = ReadToolOutput(command);
    return {output.begin(), output.end()};
}

std::multimap<std::string, std::string> Probe(const std::filesystem::path& path,
                                              const std::string& arguments) {
    std::istringstream lines(
        ToolText("ffprobe -v error " + arguments + " -of default=nw=1 '" + path.string() + "'"));
    std::multimap<std::string, std::string> values;
    for (std::string line; std::getline(lines, line);)
        if (const size_t equals = line.find('='); equals != std::string::npos)
            values.emplace(line.substr(0, equals), line.substr(equals + 1));
    return values;
}

std::string DecodedPictures(const std::filesystem::path& path) {
    return ToolText("ffmpeg -v error -i '" + path.string() +
                    "' -map 0:v -vsync passthrough -f framehash -hash crc32 - | "
                    "grep -v '^#' | sed 's/.*,//'");
}

std::vector<int16_t> DecodedSound(const std::filesystem::path& path) {
    const Bytes bytes =
        ReadToolOutput("ffmpeg -v error -i '" + path.string() + "' -map 0:a -f s16le -");
    std::vector<int16_t> samples(bytes.size() / sizeof(int16_t));
    std::memcpy(samples.data(), bytes.data(), samples.size() * sizeof(int16_t));
    return samples;
}

void MakeSound(const std::filesystem::path& path, const std::string& source,
               const std::string& coding) {
    ToolText("ffmpeg -v error -f lavfi -i \"" + source + "\" " + coding + " -y '" + path.string() +
             "'");
}
