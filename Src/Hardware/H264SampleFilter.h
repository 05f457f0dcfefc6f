// Which H.264 samples a decoder may leave out when nobody wants their pictures.
#pragma once

#include "Hardware/H264SequenceSet.h"

#include <array>
#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>

namespace Wendrix::Hardware {

// Of one stream, whose samples have start codes. One thread at a time.
class H264SampleFilter {
public:
    // For those that come apart from the samples.
    void ReadSets(const void* data, size_t size) { mContent = Read(data, size); }

    // Whether no other sample needs this one. Wants every sample in decoding order, since only
    // parameter sets tell which ones hold a single field: those are always needed, for the picture
    // comes with the second one.
    bool IsDroppable(const void* data, size_t size);

    // Whether the last sample has one field alone.
    bool IsSingleField() const { return mContent == Content::SingleField; }

private:
    enum class Content : uint8_t {
        Unknown, // no picture, or its parameter sets are missing
        Frame,   // also both fields of one
        SingleField,
    };
    using Unit = std::span<const uint8_t>; // from its header to the sample's end

    Content Read(const void* data, size_t size);
    void ReadSequenceSet(Unit unit);
    void ReadPictureSet(Unit unit);
    Content ReadSlice(Unit unit) const; // SingleField for either of two

    std::array<std::optional<H264SequenceSet>, 32> mSequences{};
    std::array<uint8_t, 256> mSequenceOfPictureSet{};
    Content mContent = Content::Unknown;
};

} // namespace Wendrix::Hardware
