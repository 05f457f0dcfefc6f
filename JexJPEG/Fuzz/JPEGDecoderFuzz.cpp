// Whole decodes of damaged streams. An input is a header of choices, then the stream.
#include "DecoderHarness.h"
#include "FuzzChoices.h"
#include <Require.h>

namespace {

DecodeSettings MakeSettings(const FuzzChoices& choices) {
    constexpr uint8_t kColorTypes[] = {0, 1, 2, 4, 5, 6, 7, 9};
    constexpr uint32_t kUpsampling[] = {0, 211, 212, 0};
    constexpr uint16_t kPairs[][2] = {{1, 1}, {2, 2}, {4, 4}, {3, 4}};
    constexpr uint16_t kDivisors[] = {1, 1, 8, 3};
    DecodeSettings settings;
    settings.maxDimension = 2048;
    settings.colorType = kColorTypes[choices.colorType % 8];
    settings.upsampling = kUpsampling[choices.upsampling % 4];
    settings.first = kPairs[choices.size % 4][0];
    settings.second = kPairs[choices.size % 4][1];
    if (settings.first == 1)
        settings.options.horizontalDivisor = settings.options.verticalDivisor =
            kDivisors[choices.size / 4 % 4];
    // Only memory sources can be decoded at a reduced size.
    const bool isReduced = settings.first != 1;
    settings.tolerant = choices.road & 1;
    settings.stripes = choices.road & 2;
    settings.vectorKernels = choices.road & 4;
    settings.fastTransform = choices.road & 8;
    settings.buffered = isReduced || !(choices.road & 16);
    settings.readerStep = !isReduced && choices.road & 32 ? 5 : UINT32_MAX;
    settings.schedulerKind = choices.road & 64 ? 0 : 3;
    settings.threadCount = choices.road & 128 ? 3 : 1;
    return settings;
}

} // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    if (size < sizeof(FuzzChoices))
        return 0;
    const FuzzChoices choices = {data[0], data[1], data[2], data[3], data[4]};
    const Bytes stream(data + sizeof(FuzzChoices), data + size);
    DecodeSettings settings = MakeSettings(choices);

    CountingMemory::FailFrom(choices.failingAllocation);
    const DecodedImage image = Decode(stream, settings);
    CountingMemory::FailFrom(0);
    Require(CountingMemory::BlocksOut() == 0, "memory was kept");
    Require(image.writtenOutside == 0, "bytes around the image changed");
    Require(image.result <= 0, "not a result code");

    // Success means that every pixel was written: what was there before makes no difference.
    if (image.result == 0 && choices.failingAllocation == 0 &&
        settings.colorType == eJexJPEGColorARGB) {
        settings.background = 0xE3;
        Require(Decode(stream, settings) == image, "pixels were left out");
    }
    return 0;
}
