// Streams of x265 up to their first picture
#include <SeedFiles.h>
#include <ToolOutput.h>

int main(int argc, char** argv) {
    if (argc != 2)
        return 1;
    SeedFiles seeds(argv[1]);
    for (const std::string options :
         {"", ":temporal-layers=1:ctu=16:aud=1",
          ":bitrate=300:vbv-maxrate=300:vbv-bufsize=400:hrd=1:interlace=tff:overscan=crop:"
          "videoformat=pal:colorprim=bt709:chromaloc=2:display-window=2,4,6,8"}) {
        const std::vector<uint8_t> stream =
            ReadToolOutput("ffmpeg -v error -f lavfi -i testsrc=s=200x120 -frames:v 1 -c:v libx265 "
                           "-pix_fmt yuv420p -x265-params log-level=none:info=0" +
                           options + " -f hevc -");
        seeds.Add(std::string(stream.begin(),
                              stream.begin() + ptrdiff_t(std::min<size_t>(stream.size(), 200))));
    }
    return 0;
}
