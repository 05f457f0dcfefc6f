// Three pictures by each decoder.
#include <Samples/FuzzInput.h>
#include <SeedFiles.h>

int main(int argc, char** argv) {
    if (argc != 2)
        return 1;
    SeedFiles seeds(argv[1]);
    using enum Wendrix::CodecType;
    // The index becomes the input's stream number, by which the fuzzer picks from kCodecs, so both
    // tables must keep the same order.
    constexpr Wendrix::CodecType kTypes[] = {H264, HEVC, HEVC, HEVC}; // then 10 bits, then 4:2:2
    for (size_t stream = 0; stream < std::size(kTypes); ++stream)
        for (const Samples::Kind& kind : Samples::KindsOf(kTypes[stream]))
            seeds.Add(Samples::MakeFuzzInput(stream, kind));
    return 0;
}
