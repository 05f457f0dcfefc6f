// A finished stream into an MP4 file, beside ffmpeg's own program, which copies it.
#include "SpeedRatio.h"

#include <MainConceptSDK/MP4Muxer.h>

#include <cstdlib>
#include <filesystem>
#include <string>

namespace {

struct Film {
    const char* name;
    const char* coding;
    mp4mux_stream_type type;
};

constexpr Film kFilms[] = {
    {"H.264, 1080p, 60 Mbit/s", "libx264 -preset ultrafast -bf 2 -f h264", kStreamH264},
    {"HEVC, 1080p, 60 Mbit/s",
     "libx265 -preset ultrafast -x265-params log-level=none:bframes=2 -f hevc", kStreamHEVC},
};

bool Run(const std::string& command) {
    return std::system(command.c_str()) == 0;
}

void Close(bufstream* stream) {
    stream->done(false);
    stream->free();
}

void Multiplex(const std::filesystem::path& from, const std::filesystem::path& to, int32_t type) {
    mp4mux_settings settings;
    mp4MuxDefaults(&settings, kContainerMP4);
    mp4_muxer* const muxer = mp4MuxNew(nullptr, nullptr, &settings);
    bufstream* const output = MainConceptSDK::OpenMP4Output(to.u16string(), 0x10000);
    bufstream* const input = MainConceptSDK::OpenFileReader(from.u16string(), 0x10000);
    const mc_video_format format{.frameRateNumerator = 25, .frameRateDenominator = 1};
    const mp4mux_stream_settings stream{.type = type, .video = &format};
    if (mp4MuxInitFiles(muxer, 0, output) || mp4MuxAddFile(muxer, &stream, input) ||
        mp4MuxRun(muxer) || mp4MuxDone(muxer, 0))
        std::exit((std::fprintf(stderr, "the film can't be multiplexed\n"), 1));
    mp4MuxFree(muxer);
    Close(input);
    Close(output);
}

} // namespace

int main() {
    std::string folder = (std::filesystem::temp_directory_path() / "MultiplexingXXXXXX").string();
    if (!mkdtemp(folder.data()))
        return 1;
    const std::string stream = folder + "/stream", ours = folder + "/ours.mp4",
                      theirs = folder + "/theirs.mp4";
    PrintSpeedHeader("ours", "ffmpeg -c copy");
    for (const auto& [name, coding, type] : kFilms) {
        if (!Run("ffmpeg -v error -f lavfi -i testsrc2=s=1920x1080:r=25:d=12,noise=alls=20:allf=t "
                 "-b:v 60M -c:v " +
                 std::string(coding) + " -y " + stream))
            continue;
        PrintSpeedRatio(
            name, [&, type = type] { Multiplex(stream, ours, type); },
            [&] { Run("ffmpeg -v error -r 25 -i " + stream + " -c copy -y " + theirs); });
    }
    std::filesystem::remove_all(folder);
}
