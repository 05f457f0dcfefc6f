// A frame is a header of our own, then a JPEG 2000 codestream.
#pragma once

#include "Wendrix/CodecTypes.h"

#include <quoncore/allocator.h>

#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>

namespace Wendrix {

// As it is stored, little-endian.
struct J2KFrameHeader {
    static constexpr uint32_t kMarker = 0x6B4B324A; // "J2Kk"
    static constexpr uint32_t kVersion = 0x00010000;

    uint32_t marker = kMarker;
    uint32_t version = kVersion;
    uint64_t codestreamSize = 0;
    uint32_t width = 0;
    uint32_t height = 0;
    uint8_t quality = 0;
    int8_t fieldType = 0; // 0: progressive; else the host's SDK value
    uint16_t reserved = 0;
    uint32_t pixelFormat = 0; // the image renderer's code
    int32_t pixelAspectNumerator = 1;
    int32_t pixelAspectDenominator = 1;

    void Write(std::byte* frame) const;
};
static_assert(sizeof(J2KFrameHeader) == 40);

namespace J2K {

inline constexpr char kTraceCategory[] = "J2KCodec";

// LimitReached for less than a header, InvalidArgument for one that isn't ours, or has another size
// than is expected; 0 expects any. Every failure is reported.
CodecErrorType ReadHeader(std::span<const uint8_t> frame, int expectedWidth, int expectedHeight,
                          J2KFrameHeader& header);

// Of any frame of a stream whose header is known. Empty, and reported, when the frame is shorter
// than it says.
std::span<const uint8_t> FindCodestream(std::span<const uint8_t> frame);

} // namespace J2K

// A part of the buffer as one of its own, which keeps the whole alive. It ends with the buffer at
// the latest; null when it would be empty.
std::shared_ptr<quoncore::allocator::RecycledMemory>
MakeRecycledMemoryWindow(const std::shared_ptr<quoncore::allocator::RecycledMemory>& buffer,
                         size_t offset, size_t size);

} // namespace Wendrix
