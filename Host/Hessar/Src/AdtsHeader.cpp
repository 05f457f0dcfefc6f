#include "AdtsHeader.h"

#include <algorithm>

namespace Hessar {

AdtsHeader MakeAdtsHeader(int sampleRate, int channelCount, size_t frameSize) {
    constexpr std::array kRates{96000, 88200, 64000, 48000, 44100, 32000, 24000,
                                22050, 16000, 12000, 11025, 8000,  7350};
    constexpr unsigned kLowComplexity = 1;
    const auto rate =
        unsigned(std::find(kRates.begin(), kRates.end(), sampleRate) - kRates.begin());
    const auto channels = unsigned(channelCount); // 1 to 6 are numbers of their configurations
    const auto size = unsigned(frameSize + std::tuple_size_v<AdtsHeader>);
    return {0xFF,
            0xF1, // MPEG-4
            uint8_t(kLowComplexity << 6 | rate << 2 | channels >> 2),
            uint8_t((channels & 3) << 6 | size >> 11),
            uint8_t(size >> 3),
            uint8_t((size & 7) << 5 | 0x1F), // variable rate
            0xFC};
}

} // namespace Hessar
