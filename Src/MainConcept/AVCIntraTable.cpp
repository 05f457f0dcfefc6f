/*
 * Builds, at compile time, a table of H.264 parameter sets and hands out pointers into it. Each
 * row of kKinds goes through MakeEntry, which lets WriteSequenceSet write the sequence set bit by
 * bit through UnitBits and copies the picture parameter set from the row's Coding as finished
 * bytes. The calls that put bits follow the field order of the H.264 syntax, so moving one changes
 * the meaning of all that follow. The position of a row in kKinds is the index that callers pass
 * to GetSPSTableEntry.
 */
#include "MainConcept/AVCIntraTable.h"

#include <algorithm>
#include <array>
#include <cstddef>
#include <iterator>

namespace Wendrix::MainConcept {

namespace {

// Scaling lists, in the order of the stream, and the bytes of the picture parameter set.
struct Coding {
    uint8_t profile;
    bool isIntraProfile;
    // Written to the stream as it is, and also used by PutSize to choose the unit of cropping.
    int chromaFormat; // 1 is 4:2:0, 2 is 4:2:2
    std::array<uint8_t, 16> chromaList{};
    std::array<uint8_t, 64> lumaList{};
    // A complete unit that MakeEntry copies without UnitBits, so any escape bytes it needs must
    // already be in it.
    std::array<uint8_t, 5> pictureSet;
};

constexpr uint8_t kHigh10 = 110, kHigh422 = 122;

constexpr std::array<uint8_t, 16> kList50{16, 22, 22, 28, 28, 28, 40, 40,
                                          40, 40, 44, 44, 44, 48, 48, 60};
constexpr std::array<uint8_t, 5> kPictureSet50{0x68, 0xEE, 0x31, 0x12, 0x11};
constexpr Coding k50{kHigh10,
                     true,
                     1,
                     kList50,
                     {16, 18, 18, 19, 19, 19, 21, 21, 21, 21, 24, 24, 24, 24, 24, 27,
                      27, 27, 27, 27, 27, 30, 30, 30, 30, 30, 30, 30, 33, 33, 33, 33,
                      33, 33, 33, 33, 78, 78, 78, 78, 78, 78, 78, 81, 81, 81, 81, 81,
                      81, 84, 84, 84, 84, 84, 87, 87, 87, 87, 90, 90, 90, 93, 93, 96},
                     kPictureSet50};
// Differs from k50 in the luma list alone; k100Fields relates to k100 in the same way.
constexpr Coding k50Fields{kHigh10,
                           true,
                           1,
                           kList50,
                           {16, 18, 18, 19, 19, 19, 21, 21, 21, 21, 24, 24, 24, 24, 27, 33,
                            30, 27, 27, 27, 24, 27, 27, 30, 30, 30, 33, 81, 87, 81, 78, 33,
                            33, 30, 30, 30, 33, 33, 33, 78, 78, 84, 87, 90, 84, 81, 78, 78,
                            33, 78, 78, 81, 84, 90, 90, 84, 81, 81, 84, 87, 93, 93, 87, 96},
                           kPictureSet50};
constexpr Coding k100At720{kHigh422,
                           true,
                           2,
                           {16, 21, 21, 27, 27, 27, 34, 34, 34, 34, 41, 41, 41, 46, 46, 54},
                           {16, 18, 18, 19, 19, 19, 21, 19, 19, 21, 22, 21, 21, 21, 22, 24,
                            22, 22, 22, 22, 24, 26, 24, 22, 22, 22, 24, 26, 32, 26, 24, 23,
                            23, 24, 26, 32, 32, 26, 24, 24, 24, 26, 32, 32, 26, 25, 25, 26,
                            32, 34, 26, 26, 26, 34, 34, 34, 34, 34, 36, 36, 36, 38, 38, 42},
                           {0x68, 0xCE, 0x31, 0x12, 0x11}};
constexpr std::array<uint8_t, 16> kList100{16, 20, 20, 26, 26, 26, 32, 32,
                                           32, 32, 38, 38, 38, 44, 44, 50};
constexpr std::array<uint8_t, 5> kPictureSet100{0x68, 0xCE, 0x33, 0x48, 0xD0};
constexpr Coding k100{kHigh422,
                      true,
                      2,
                      kList100,
                      {16, 18, 18, 19, 19, 19, 20, 20, 20, 20, 22, 22, 22, 22, 22, 23,
                       23, 23, 23, 23, 23, 24, 24, 24, 24, 24, 24, 24, 26, 26, 26, 26,
                       26, 26, 26, 26, 32, 32, 32, 32, 32, 32, 32, 36, 36, 36, 36, 36,
                       36, 42, 42, 42, 42, 42, 59, 59, 59, 59, 63, 63, 63, 68, 68, 72},
                      kPictureSet100};
constexpr Coding k100Fields{kHigh422,
                            true,
                            2,
                            kList100,
                            {16, 19, 18, 18, 19, 20, 23, 22, 20, 19, 20, 20, 23, 24, 24, 26,
                             26, 24, 23, 22, 22, 22, 23, 24, 26, 26, 32, 32, 42, 36, 32, 32,
                             26, 24, 23, 22, 23, 24, 26, 32, 36, 36, 42, 63, 42, 36, 32, 26,
                             24, 26, 32, 36, 59, 63, 63, 59, 42, 36, 42, 59, 68, 68, 59, 72},
                            kPictureSet100};
// Without the intra profile PutScalingLists writes a single 0 bit, so the empty lists are never
// read. Four bytes are given for the picture set; the fifth becomes zero, like the padding after
// it in the entry.
constexpr Coding kPlain422{kHigh422, false, 2, {}, {}, {0x68, 0xCE, 0x35, 0x25}};

struct FrameRate {
    uint32_t ticks;
    // For example, 48000 / (2 * 1001) is about 23.98 frames a second, and 50 / (2 * 1) is 25.
    uint32_t ticksPerSecond; // two of them are a frame
};
constexpr FrameRate k23_98{1001, 48000}, k25{1, 50}, k29_97{1001, 60000}, k50Hz{1, 100},
    k59_94{1001, 120000};

struct StreamKind {
    // A reference, so a row must name a Coding that lives as long as the table, as the constants
    // above do.
    const Coding& coding;
    uint8_t level; // times ten
    int width;
    int height;
    bool hasFields;
    FrameRate frameRate;
};
// Rows are found by position: inserting or moving one changes what existing indices mean.
constexpr StreamKind kKinds[] = {
    {k50, 32, 960, 720, false, k23_98},         {k50, 32, 960, 720, false, k25},
    {k50, 32, 960, 720, false, k29_97},         {k50, 32, 960, 720, false, k50Hz},
    {k50, 32, 960, 720, false, k59_94},         {k50, 40, 1440, 1080, false, k23_98},
    {k50Fields, 40, 1440, 1080, true, k29_97},  {k50, 40, 1440, 1080, false, k29_97},
    {k50Fields, 40, 1440, 1080, true, k25},     {k50, 40, 1440, 1080, false, k25},
    {k100At720, 41, 1280, 720, false, k23_98},  {k100At720, 41, 1280, 720, false, k25},
    {k100At720, 41, 1280, 720, false, k29_97},  {k100At720, 41, 1280, 720, false, k50Hz},
    {k100At720, 41, 1280, 720, false, k59_94},  {k100, 41, 1920, 1080, false, k23_98},
    {k100, 41, 1920, 1080, false, k25},         {k100Fields, 41, 1920, 1080, true, k25},
    {k100, 41, 1920, 1080, false, k29_97},      {k100Fields, 41, 1920, 1080, true, k29_97},
    {kPlain422, 42, 1920, 1080, false, k50Hz},  {kPlain422, 42, 1920, 1080, false, k59_94},
    {kPlain422, 41, 1280, 720, false, k23_98},  {kPlain422, 41, 1280, 720, false, k25},
    {kPlain422, 41, 1280, 720, false, k29_97},  {kPlain422, 41, 1280, 720, false, k50Hz},
    {kPlain422, 41, 1280, 720, false, k59_94},  {k100, 41, 1920, 1080, false, k23_98},
    {kPlain422, 41, 1920, 1080, false, k25},    {kPlain422, 41, 1920, 1080, true, k25},
    {kPlain422, 41, 1920, 1080, false, k29_97}, {kPlain422, 41, 1920, 1080, true, k29_97},
    {kPlain422, 50, 1920, 1080, false, k50Hz},  {kPlain422, 50, 1920, 1080, false, k59_94},
};
// The value for "none" has to be the first index past the table, so a new row needs a new constant
// too.
static_assert(std::size(kKinds) == kNoSPSTableEntry);

// The sequence set starts at byte 10 and has to end before byte 256, where the start code of the
// picture set begins.
constexpr size_t kEntryBytes = 512, kPictureSetAt = 256;
using Entry = std::array<uint8_t, kEntryBytes>;

// Bits of a unit, with the byte 3 wherever they would look like a start code.
class UnitBits {
public:
    // Writes forward from this pointer with no bound of its own. As the entries are computed at
    // compile time, running past the end of an array would not compile.
    constexpr explicit UnitBits(uint8_t* bytes) : mBytes(bytes) {}

    // Highest bit first, for counts up to 32: Put(0b100011, 6) sends 1, 0, 0, 0, 1, 1. Bits wait
    // in mByte until eight are there.
    constexpr void Put(uint32_t value, int count) {
        while (count-- > 0) {
            mByte = uint8_t(mByte << 1 | (value >> count & 1));
            if (++mBits == 8)
                PutByte();
        }
    }

    // Exp-Golomb code: value + 1 in binary, behind one zero fewer than it has digits. For 2, value
    // + 1 is 3, length is 2, and three bits give 011. The zeros are simply the empty high bits of
    // the number, so value may be at most 65534 to keep the count within 32.
    constexpr void PutUnsigned(uint32_t value) {
        int length = 1;
        while ((value + 1) >> length)
            ++length;
        Put(value + 1, 2 * length - 1);
    }

    // Positive values take the odd codes, and zero and negative ones the even: 8 becomes 15, 0
    // stays 0 and -2 becomes 4.
    constexpr void PutSigned(int value) {
        PutUnsigned(value > 0 ? uint32_t(2 * value - 1) : uint32_t(-2 * value));
    }

    // The stop bit, then zeros up to a whole byte. Without this call the bits still waiting in
    // mByte would never reach the buffer.
    constexpr void End() {
        Put(1, 1);
        while (mBits != 0)
            Put(0, 1);
    }

private:
    constexpr void PutByte() {
        // After two zero bytes, a byte from 0 to 3 gets a 3 in front: 0, 0, 1 becomes 0, 0, 3, 1.
        // A decoder drops the 3 again.
        if (mZeros == 2 && mByte <= 3) {
            *mBytes++ = 3;
            mZeros = 0;
        }
        *mBytes++ = mByte;
        // Counts the byte just written, even after an escape, so the count never exceeds 2.
        mZeros = mByte == 0 ? mZeros + 1 : 0;
        mByte = 0;
        mBits = 0;
    }

    uint8_t* mBytes;
    uint8_t mByte = 0;
    int mBits = 0;
    int mZeros = 0;
};

template<size_t size>
constexpr void PutScalingList(UnitBits& bits, const std::array<uint8_t, size>& list) {
    // Says that the list is present. What follows are differences from the previous scale,
    // starting from 8: 16, 22, 22 is sent as 8, 6, 0. Scales must not be 0, which would end the
    // list early for a decoder.
    bits.Put(1, 1);
    int last = 8;
    for (const uint8_t scale : list) {
        bits.PutSigned(scale - last);
        last = scale;
    }
}

constexpr void PutScalingLists(UnitBits& bits, const Coding& coding) {
    // With this bit at 1, eight flags follow, one for each list: six of 4 x 4 and two of 8 x 8. A
    // flag of 0 sends no list and leaves the decoder to the standard's fallback.
    bits.Put(coding.isIntraProfile, 1);
    if (!coding.isIntraProfile)
        return;
    bits.Put(0, 1); // intra Y
    PutScalingList(bits, coding.chromaList);
    PutScalingList(bits, coding.chromaList);
    bits.Put(0, 3); // inter
    PutScalingList(bits, coding.lumaList);
    bits.Put(0, 1);
}

constexpr void PutSize(UnitBits& bits, const StreamKind& kind) {
    // Where fields are allowed, the height is counted in pairs of macroblock rows. 1080 lines give
    // 68 units of 16 or 34 units of 32, both 1088 lines; 720 gives 45 units of 16 with nothing
    // left over.
    const int rowUnits = kind.hasFields ? 32 : 16;
    const int rows = (kind.height + rowUnits - 1) / rowUnits;
    // Widths must be multiples of 16, because only the bottom edge is cropped below.
    bits.PutUnsigned(uint32_t(kind.width / 16 - 1));
    bits.PutUnsigned(uint32_t(rows - 1));
    bits.Put(!kind.hasFields, 1);
    if (kind.hasFields)
        bits.Put(1, 1); // macroblocks of frames may be coded as fields
    bits.Put(1, 1);     // direct prediction of 8 x 8 blocks
    const int padding = rows * rowUnits - kind.height;
    bits.Put(padding > 0, 1);
    if (padding == 0)
        return;
    for (int side = 0; side < 3; ++side)
        bits.PutUnsigned(0);
    // Cropping counts in lines of chroma, doubled when fields are allowed. The 8 surplus lines of
    // 1080 become 4 for 4:2:0 frames, 2 for 4:2:0 with fields, 8 for 4:2:2 frames and 4 for 4:2:2
    // with fields.
    const int cropUnit = (kind.coding.chromaFormat == 1 ? 2 : 1) * (kind.hasFields ? 2 : 1);
    bits.PutUnsigned(uint32_t(padding / cropUnit));
}

constexpr void PutDisplay(UnitBits& bits, const StreamKind& kind) {
    bits.Put(0b11, 2); // display information, pixel aspect
    if (kind.width * 9 == kind.height * 16) {
        bits.Put(1, 8); // square
    } else {
        // 255 announces an explicit ratio, here 4:3, which widens 960 to 1280 and 1440 to 1920.
        bits.Put(255, 8);
        bits.Put(4, 16);
        bits.Put(3, 16);
    }
    bits.Put(0b11, 2);     // overscan is fine
    bits.Put(0b100011, 6); // component video, full range, colours:
    for (int code = 0; code < 3; ++code)
        bits.Put(1, 8); // BT.709
    bits.Put(0b01, 2);  // no places of chroma samples, but times
    bits.Put(kind.frameRate.ticks, 32);
    bits.Put(kind.frameRate.ticksPerSecond, 32);
    bits.Put(1, 1); // at a fixed rate
    bits.Put(0, 4); // no buffer model, no picture structure, no limits
}

constexpr void WriteSequenceSet(uint8_t* bytes, const StreamKind& kind) {
    UnitBits bits(bytes);
    bits.Put(0x67, 8);
    bits.Put(kind.coding.profile, 8);
    // The bit of constraint set 3, which marks the intra variant of these High profiles.
    bits.Put(kind.coding.isIntraProfile ? 0x10 : 0, 8);
    bits.Put(kind.level, 8);
    bits.PutUnsigned(0); // number of the set
    bits.PutUnsigned(uint32_t(kind.coding.chromaFormat));
    bits.PutUnsigned(2); // 10 bits of luma
    bits.PutUnsigned(2); // and of chroma
    bits.Put(0, 1);
    PutScalingLists(bits, kind.coding);
    for (int field = 0; field < 4; ++field)
        bits.PutUnsigned(0); // the shortest picture numbers, no references
    bits.Put(0, 1);
    PutSize(bits, kind);
    PutDisplay(bits, kind);
    bits.End();
}

constexpr Entry MakeEntry(const StreamKind& kind) {
    // The start codes are placed here directly, since UnitBits would escape them. Four bytes of
    // start code, two of delimiter and four more of start code put the set at byte 10.
    Entry entry{0, 0, 0, 1, 0x09, 0x10, 0, 0, 0, 1}; // a delimiter, then the first set
    WriteSequenceSet(&entry[10], kind);
    // Only the 1 is written; the three zeros before it come from the zero-filled entry.
    entry[kPictureSetAt + 3] = 1;
    std::ranges::copy(kind.coding.pictureSet, &entry[kPictureSetAt + 4]);
    return entry;
}

constexpr auto kEntries = [] {
    std::array<Entry, std::size(kKinds)> entries{};
    std::ranges::transform(kKinds, entries.begin(), MakeEntry);
    return entries;
}();

} // namespace

bool GetSPSTableEntry(int index, const uint8_t*& entry, int& size) {
    // The value for "none", 34, fails the upper bound like any other index outside the table.
    const bool isThere = index >= 0 && size_t(index) < kEntries.size();
    size = isThere ? int(kEntryBytes) : 0;
    if (isThere)
        entry = kEntries[size_t(index)].data();
    return isThere;
}

} // namespace Wendrix::MainConcept
