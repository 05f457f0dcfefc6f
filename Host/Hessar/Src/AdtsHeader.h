// What stands before each AAC frame of a stream without a container (ISO/IEC 14496-3, 1.A.2.2).
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

namespace Hessar {

using AdtsHeader = std::array<uint8_t, 7>;

// Low complexity, no checksum, one block. The rate is one that AAC knows.
AdtsHeader MakeAdtsHeader(int sampleRate, int channelCount, size_t frameSize);

} // namespace Hessar
