// One short film of each codec and form.

#include "ToolOutput.h"

#include <TestFilms/VideoSamples.h>

#include <fstream>

using namespace FFmpegBridge;
using namespace TestFilms;

namespace {

void Append(std::vector<uint8_t>& input, const std::vector<uint8_t>& sample) {
    input.push_back(uint8_t(sample.size() >> 8));
    input.push_back(uint8_t(sample.size()));
    input.insert(input.end(), sample.begin(), sample.end());
}

void Write(const std::string& path, const std::vector<uint8_t>& input) {
    std::ofstream(path, std::ios::binary)
        .write(reinterpret_cast<const char*>(input.data()), std::streamsize(input.size()));
}

} // namespace

int main(int count, char** arguments) {
    if (count != 2)
        return 1;
    const std::string folder = std::string(arguments[1]) + "/";
    for (const VideoCodec codec : {VideoCodec::H264, VideoCodec::HEVC})
        for (const FieldOrder fields : {FieldOrder::Progressive, FieldOrder::TopFirst}) {
            VideoSettings settings{.codec = codec, .width = 64, .height = 64};
            settings.fieldOrder = fields;
            settings.bPictures = 2;
            settings.openGroups = true;
            settings.keyDistance = 4;
            const VideoSamples film = MakeVideoSamples(settings, 8);
            if (film.samples.empty())
                continue; // HEVC has frames only
            std::vector<uint8_t> input{uint8_t(codec)};
            for (const VideoSample& sample : film.samples)
                Append(input, sample.data);
            Write(folder + CodecName(codec) + std::to_string(int(fields)), input);
            input = {uint8_t(0x80 | int(codec))}; // with extradata
            Append(input, film.parameterSets);
            for (const VideoSample& sample : film.samples)
                Append(input, sample.data);
            Write(folder + CodecName(codec) + "Sets" + std::to_string(int(fields)), input);
        }
    std::vector<uint8_t> input{2};
    Append(input, ReadToolOutput(
                      "ffmpeg -v error -f lavfi -i testsrc2=s=64x64:d=0.2 -c:v mpeg4 -f m4v -"));
    Write(folder + "mpeg4", input);
}
