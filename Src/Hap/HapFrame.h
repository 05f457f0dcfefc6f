// A Hap frame is made of sections: one texture or a container of several, each stored plain,
// compressed as one snappy block, or cut into chunks.
#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>
#include <span>

namespace Wendrix {

enum class HapResult : uint32_t {
    NoError = 0,
    BadArguments = 1, // or no such texture
    BufferTooSmall = 2,
    BadFrame = 3,
    InternalError = 4,
};

// Mostly constants of OpenGL.
enum class HapTextureFormat : uint32_t {
    None = 0,
    YCoCgDXT5 = 1,
    RGBDXT1 = 0x83F0,
    RGBADXT5 = 0x83F3,
    AlphaRGTC1 = 0x8DBB,
};

struct HapSection {
    uint8_t type = 0;
    std::span<const uint8_t> payload;
};

// Calls decodeChunk(0) to decodeChunk(count - 1), each once, in any order and on any threads, and
// returns when all calls have.
using HapDecodeCallback =
    std::function<void(const std::function<void(size_t)>& decodeChunk, size_t count)>;

// The count means nothing after an error.
HapResult HapGetFrameTextureCount(std::span<const uint8_t> frame, size_t& count);

// Decompresses texture 0 or 1 into the output. What it holds after an error is undefined.
HapResult HapDecode(std::span<const uint8_t> frame, uint32_t textureIndex,
                    const HapDecodeCallback& callback, std::span<uint8_t> output, size_t& bytesUsed,
                    HapTextureFormat& format);

// The two steps of HapDecode.
HapResult hap_get_section_at_index(std::span<const uint8_t> frame, uint32_t index,
                                   HapSection& section);
HapResult hap_decode_single_texture(const HapSection& section, const HapDecodeCallback& callback,
                                    std::span<uint8_t> output, size_t& bytesUsed,
                                    HapTextureFormat& format);

} // namespace Wendrix
