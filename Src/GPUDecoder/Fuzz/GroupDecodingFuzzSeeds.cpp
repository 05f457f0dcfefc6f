// Small groups: progressive, interlaced, with parameters that frames don't fit.
#include <SeedFiles.h>
#include <TestFilms/VideoSamples.h>
#include <Wendrix/Decoder.h>

using namespace FFmpegBridge;
using namespace TestFilms;

// Needs exactly one argument, the target for SeedFiles.
int main(int argc, char** argv) {
    if (argc != 2)
        return 1;
    SeedFiles seeds(argv[1]);
    VideoSettings settings{.width = 48,
                           .height = 32,
                           .speed = EncoderSpeed::Veryfast,
                           .keyDistance = 4,
                           .bPictures = 2};
    // The first film keeps the common settings; each of the others changes one of them.
    std::vector<VideoSettings> films(4, settings);
    films[1].fieldOrder = FieldOrder::TopFirst;
    films[2].bits = 10;
    films[3].openGroups = true;
    for (const VideoSettings& film : films) {
        // All samples are joined without separators, as the payload of a single group.
        std::string stream;
        for (const VideoSample& sample : MakeVideoSamples(film, 6).samples)
            stream.append(sample.data.begin(), sample.data.end());
        // The layout that the fuzz target reads: the header's bytes, then the stream. Apart from
        // the size, the header keeps its defaults.
        const Wendrix::DecodeSourceHeader header{.payloadSize = stream.size()};
        seeds.Add(std::string(reinterpret_cast<const char*>(&header), sizeof(header)) + stream);
    }
    return 0;
}
