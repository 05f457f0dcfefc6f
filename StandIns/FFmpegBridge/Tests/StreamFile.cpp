#include "StreamFile.h"

#include "ToolOutput.h"

#include <filesystem>
#include <fstream>
#include <sstream>

namespace fs = std::filesystem;

namespace {

// Lines such as "name=value", or "[...] 24  name   0101 = value".
std::map<std::string, std::string> ReadFields(const std::vector<uint8_t>& text, bool isTrace) {
    std::map<std::string, std::string> fields;
    std::istringstream lines(std::string(text.begin(), text.end()));
    for (std::string line; std::getline(lines, line);) {
        const size_t sign = line.rfind('=');
        if (sign == std::string::npos)
            continue;
        std::string name = line.substr(0, sign), value = line.substr(sign + 1);
        if (isTrace) {
            std::istringstream words(line.substr(line.find(']') + 1));
            std::string position;
            words >> position >> name;
            value.erase(0, 1);
        }
        fields[name] = value;
    }
    return fields;
}

} // namespace

TemporaryFolder::TemporaryFolder() {
    std::string name = fs::temp_directory_path() / "bridge-XXXXXX";
    mPath = mkdtemp(name.data());
}

TemporaryFolder::~TemporaryFolder() {
    std::error_code error;
    fs::remove_all(mPath, error);
}

StreamFile::StreamFile(FFmpegBridge::VideoCodec codec, const std::vector<uint8_t>& stream)
    : mPath(mFolder / (std::string("stream.") + CodecName(codec))) {
    std::ofstream(mPath, std::ios::binary)
        .write(reinterpret_cast<const char*>(stream.data()), std::streamsize(stream.size()));
}

std::map<std::string, std::string> StreamFile::Probe(const std::string& entries) const {
    return ReadFields(ReadToolOutput("ffprobe -v error -read_intervals '%+#1' -of default=nw=1 "
                                     "-show_entries " +
                                     entries + " " + mPath),
                      false);
}

std::map<std::string, std::string> StreamFile::TraceHeaders() const {
    return ReadFields(ReadToolOutput("ffmpeg -hide_banner -i " + mPath +
                                     " -frames:v 2 -c copy -bsf:v trace_headers -f null - 2>&1"),
                      true);
}

std::vector<uint8_t> StreamFile::Decode(const std::string& pixelFormat) const {
    return ReadToolOutput("ffmpeg -v error -i " + mPath +
                          " -fps_mode passthrough -f rawvideo -pix_fmt " + pixelFormat + " -");
}
