/*
 * Reads, checks and writes the header of a frame, finds the codestream behind it, and makes
 * windows into buffers. ReadHeader judges whether a frame is ours but leaves the codestream's size
 * to FindCodestream, so a first frame needs both. Later frames can do with FindCodestream alone.
 */
#include "J2K/J2KFrame.h"

#include "Framework/FailureReport.h"

#include <algorithm>
#include <cstring>

namespace Wendrix {

using Framework::ReportFailure;
using quoncore::allocator::RecycledMemory;

namespace {

constexpr Framework::ReportChannel kReports{J2K::kTraceCategory, 4};

} // namespace

// The struct's memory is the stored form, so a change to its members changes the format. The frame
// needs room for 40 bytes.
void J2KFrameHeader::Write(std::byte* frame) const {
    std::memcpy(frame, this, sizeof(*this));
}

CodecErrorType J2K::ReadHeader(std::span<const uint8_t> frame, int expectedWidth,
                               int expectedHeight, J2KFrameHeader& header) {
    if (frame.size() < sizeof(header)) {
        ReportFailure(kReports, "Invalid bit stream size", {{"size", uint64_t(frame.size())}});
        return CodecErrorType::LimitReached;
    }
    // Filled in before the checks, so after a failure the caller mustn't use it.
    std::memcpy(&header, frame.data(), sizeof(header));
    if (header.marker != J2KFrameHeader::kMarker) {
        ReportFailure(kReports, "Invalid Marker", {{"marker", uint64_t(header.marker)}});
        return CodecErrorType::InvalidArgument;
    }
    if (header.version != J2KFrameHeader::kVersion) {
        ReportFailure(kReports, "Unsupported version", {{"version", uint64_t(header.version)}});
        return CodecErrorType::InvalidArgument;
    }
    // One 0 is enough to let any size pass: 60 x 0 compares nothing.
    const bool expectsSize = expectedWidth != 0 && expectedHeight != 0;
    if (expectsSize &&
        (header.width != uint32_t(expectedWidth) || header.height != uint32_t(expectedHeight))) {
        ReportFailure(kReports, "Inconsistent image dimensions",
                      {{"inWidth", int64_t(expectedWidth)},
                       {"inHeight", int64_t(expectedHeight)},
                       {"headerWidth", uint64_t(header.width)},
                       {"headerHeight", uint64_t(header.height)}});
        return CodecErrorType::InvalidArgument;
    }
    return CodecErrorType::None;
}

std::span<const uint8_t> J2K::FindCodestream(std::span<const uint8_t> frame) {
    uint64_t size = 0;
    if (frame.size() >= sizeof(J2KFrameHeader))
        std::memcpy(&size, frame.data() + offsetof(J2KFrameHeader, codestreamSize), sizeof(size));
    // Stops at 0 instead of wrapping: a frame of 20 bytes has 20 - 20 = 0 available. The size is
    // compared with this, not added to 40, as a huge one would overflow.
    const size_t available = frame.size() - std::min(frame.size(), sizeof(J2KFrameHeader));
    if (size == 0 || size > available) {
        ReportFailure(kReports, "Invalid bit stream size",
                      {{"size", uint64_t(frame.size())}, {"codestream", size}});
        return {};
    }
    return frame.subspan(sizeof(J2KFrameHeader), size_t(size));
}

std::shared_ptr<RecycledMemory>
MakeRecycledMemoryWindow(const std::shared_ptr<RecycledMemory>& buffer, size_t offset,
                         size_t size) {
    if (!buffer || !buffer->Data() || offset >= buffer->Size())
        return nullptr;
    auto window = RecycledMemory::Create(0);
    // Cut to what is left: 1000 bytes from 40 in a buffer of 100 become 60. The buffer goes along
    // as the owner.
    window->AttachToExternalBuffer(buffer->Data() + offset, std::min(size, buffer->Size() - offset),
                                   buffer);
    return window;
}

} // namespace Wendrix
