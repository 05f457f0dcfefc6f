#include "Hardware/H264SampleFilter.h"

#include "Hardware/H264Frames.h"
#include "HEVCHeaders/BitstreamReader.h"
#include "HEVCHeaders/StartCode.h"

#include <algorithm>

namespace Wendrix::Hardware {

using MfxHwH265Encode::BitstreamReader;

namespace {

// What follows the next start code, to the sample's end; empty behind the last one.
std::span<const uint8_t> FindUnit(std::span<const uint8_t> bytes) {
    const size_t code = MfxHwH265Encode::FindStartCode(bytes);
    return bytes.subspan(std::min(code + MfxHwH265Encode::kStartCodeBytes, bytes.size()));
}

// Damage ends a header early: `read` changes nothing before it has all that it wants.
template<typename Function>
void ReadHeader(std::span<const uint8_t> unit, const Function& read) {
    constexpr size_t kLongestHeader = 4096; // with all that a parameter set may hold
    const auto body = unit.subspan(1, std::min(unit.size() - 1, kLongestHeader));
    try {
        BitstreamReader reader(body.data(), uint32_t(body.size()));
        read(reader);
    } catch (const MfxHwH265Encode::EndOfBuffer&) {
    } catch (const MfxHwH265Encode::InvalidSyntax&) {
    }
}

} // namespace

void H264SampleFilter::ReadSequenceSet(Unit unit) {
    ReadHeader(unit, [this](BitstreamReader& reader) {
        const H264SequenceSet set = ReadH264SequenceSet(reader);
        if (set.number < mSequences.size() && set.frameNumberBits <= 16)
            mSequences[set.number] = set;
    });
}

void H264SampleFilter::ReadPictureSet(Unit unit) {
    ReadHeader(unit, [this](BitstreamReader& reader) {
        const uint32_t number = reader.GetUE();
        const uint32_t sequence = reader.GetUE();
        if (number < mSequenceOfPictureSet.size() && sequence < mSequences.size())
            mSequenceOfPictureSet[number] = uint8_t(sequence);
    });
}

H264SampleFilter::Content H264SampleFilter::ReadSlice(Unit unit) const {
    auto content = Content::Unknown;
    ReadHeader(unit, [&](BitstreamReader& reader) {
        reader.GetUE(); // first macroblock
        reader.GetUE(); // type
        const uint32_t pictureSet = reader.GetUE();
        if (pictureSet >= mSequenceOfPictureSet.size())
            return;
        const auto& sequence = mSequences[mSequenceOfPictureSet[pictureSet]];
        if (!sequence)
            return;
        reader.GetBits((sequence->hasColorPlanes ? 2 : 0) + sequence->frameNumberBits);
        content =
            sequence->mayHaveFields && reader.GetBit() ? Content::SingleField : Content::Frame;
    });
    return content;
}

H264SampleFilter::Content H264SampleFilter::Read(const void* data, size_t size) {
    enum : int {
        kSlice = 1,
        kFirstPartition = 2,
        kIDRSlice = 5,
        kSequenceSet = 7,
        kPictureSet = 8
    };
    constexpr uint8_t kFirstMacroblock = 0x80;
    auto content = Content::Unknown;
    Unit unit(static_cast<const uint8_t*>(data), data ? size : 0);
    while ((unit = FindUnit(unit)).size() > 1) {
        const int type = unit[0] & 0x1F;
        if (type == kSequenceSet)
            ReadSequenceSet(unit);
        else if (type == kPictureSet)
            ReadPictureSet(unit);
        if (type != kSlice && type != kFirstPartition && type != kIDRSlice)
            continue;
        if (content == Content::SingleField && (unit[1] & kFirstMacroblock))
            return Content::Frame; // the second field begins
        content = ReadSlice(unit);
        if (content != Content::SingleField)
            return content;
    }
    return content;
}

bool H264SampleFilter::IsDroppable(const void* data, size_t size) {
    mContent = Read(data, size);
    return mContent == Content::Frame && IsNonReferenceH264Frame(data, int(size));
}

} // namespace Wendrix::Hardware
