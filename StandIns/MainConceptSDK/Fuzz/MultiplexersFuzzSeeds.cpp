// A short stream of each kind.
#include "SeedFiles.h"
#include "ToolOutput.h"

#include <TestFilms/VideoSamples.h>

using namespace FFmpegBridge;
using namespace TestFilms;

// Makes six seeds: four of video, one for each pair of codec and field order, and two of sound.
// The first byte of each tells its kind, the codec's number before pictures and 2 before sound,
// and the bare stream begins at the second byte.
int main(int count, char** arguments) {
    if (count != 2)
        return 1;
    SeedFiles seeds(arguments[1]);
    for (const VideoCodec codec : {VideoCodec::H264, VideoCodec::HEVC})
        for (const FieldOrder fields : {FieldOrder::Progressive, FieldOrder::TopFirst}) {
            VideoSettings settings{.codec = codec, .width = 64, .height = 64};
            settings.fieldOrder = fields;
            settings.bPictures = 2;
            settings.keyDistance = 4;
            std::string stream(1, char(codec));
            for (const VideoSample& sample : MakeVideoSamples(settings, 8).samples)
                stream.append(sample.data.begin(), sample.data.end());
            seeds.Add(stream);
        }
    for (const char* const coding : {"-c:a aac -f adts", "-c:a mp2 -f mp2"}) {
        // 0.2 seconds at 48 kHz are 9600 samples, so several frames of either coding, which hold
        // 1024 samples in AAC and 1152 in MP2.
        const std::vector<uint8_t> sound = ReadToolOutput(
            std::string("ffmpeg -v error -f lavfi -i sine=r=48000:d=0.2 ") + coding + " -");
        seeds.Add('\2' + std::string(sound.begin(), sound.end()));
    }
}
