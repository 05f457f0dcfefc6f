/*
 * Checks the bit writer, the bit reader and the insertion of emulation prevention bytes against
 * bytes worked out by hand and against each other. The writer is tried at different start bits and
 * in buffers that are too small, and random elements that it wrote must come back from the reader.
 * The reader is also given units with emulation prevention bytes, codes that are too long and
 * buffers that end early. The copying functions are tested at the limits of their destination.
 */
#include "HEVCHeaders/BitstreamReader.h"
#include "HEVCHeaders/BitstreamWriter.h"
#include "HEVCHeaders/EmulationPrevention.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <memory>
#include <random>
#include <vector>

using namespace Wendrix::MfxHwH265Encode;

namespace {

using Bytes = std::vector<uint8_t>;

} // namespace

TEST(BitstreamWriter, CodesAndPlaces) {
    Bytes bytes(8, 0xFF);
    BitstreamWriter writer(bytes.data(), 8, 3);
    EXPECT_EQ(bytes[0], 0xE0); // what stood before stays
    for (const uint32_t value : {0, 1, 2, 3})
        writer.PutUE(value); // 1 010 011 00100
    // 3 bits before the start, 12 of codes and the stop bit fill two bytes exactly.
    writer.PutStopBitAndAlign(false);
    // The writer stands at a byte's start, and with `true` it adds nothing there. The call after
    // it, with `false`, writes a whole byte 0x80.
    writer.PutStopBitAndAlign(true);
    writer.PutStopBitAndAlign(false);
    // Bits above the 25 asked for must be ignored: what remains of the value is 24 zeros and a
    // one.
    writer.PutBits(25, 0xFE000001);
    EXPECT_EQ(Bytes(bytes.begin(), bytes.begin() + 7),
              (Bytes{0b111'1'010'0, 0b11'00100'1, 0x80, 0, 0, 0, 0x80}));
    EXPECT_EQ(writer.bitOffset, 1);
    EXPECT_EQ(bytes[7], 0xFF); // nobody needed it
}

// Each way of writing runs twice, into a buffer of 0 to 8 bytes and into one with room to spare.
// The second run tells how many bytes are needed, and so whether the first had to overflow.
TEST(BitstreamWriter, StopsAtTheEndAndTells) {
    const auto putUE = [](BitstreamWriter& writer) { writer.PutUE(0x123456); };
    const auto putBits = [](BitstreamWriter& writer) { writer.PutBits(32, ~0u); };
    const auto copy = [](BitstreamWriter& writer) {
        static const uint8_t source[5] = {1, 2, 3, 4, 5};
        writer.PutBitsFromBuffer(40, source, 0);
    };
    const auto flush = [](BitstreamWriter& writer) {
        for (int i = 0; i < 40; ++i)
            writer.EncodeBypass(i % 3 == 0);
        writer.EncodeTerminateAndFlush();
    };
    for (const auto& put :
         std::initializer_list<void (*)(BitstreamWriter&)>{putUE, putBits, copy, flush})
        for (uint32_t size = 0; size < 9; ++size)
            for (const uint8_t startBit : {0, 5}) {
                const auto exact = std::make_unique<uint8_t[]>(size); // for the sanitizer
                Bytes large(16);
                BitstreamWriter small(exact.get(), size, startBit),
                    free(large.data(), 16, startBit);
                put(small);
                put(free);
                // A byte that was begun counts as a whole one. 32 bits take 4 bytes from bit 0 on,
                // but 5 from bit 5 on.
                const auto needed = free.current - free.start + (free.bitOffset > 0);
                ASSERT_FALSE(free.overflow);
                ASSERT_EQ(small.overflow, needed > size);
                if (!small.overflow) {
                    EXPECT_TRUE(std::equal(exact.get(), exact.get() + needed, large.begin()));
                    continue;
                }
                // After an overflow the writer must stand still whatever comes next, until Reset
                // makes it usable again.
                const auto place = std::pair(small.current, small.bitOffset);
                small.PutBit(1);
                EXPECT_EQ(std::pair(small.current, small.bitOffset), place);
                small.Reset();
                EXPECT_FALSE(small.overflow);
            }
}

TEST(Bitstream, RandomElementsComeBack) {
    std::mt19937 random(3);
    Bytes source(64);
    std::ranges::generate(source, random);
    for (int round = 0; round < 300; ++round) {
        struct Element {
            int kind;
            uint32_t count, value;
        };
        std::vector<Element> elements(30);
        Bytes bytes(2048);
        const uint8_t startBit = random() % 8;
        BitstreamWriter writer(bytes.data(), uint32_t(bytes.size()), startBit);
        for (auto& [kind, count, value] : elements) {
            kind = int(random() % 4);
            count = 1 + random() % 32;
            // Leaves at most `count` bits, so that short and long values are about equally
            // frequent.
            value = uint32_t(random()) >> (32 - count);
            if (kind == 0)
                writer.PutBits(count, value);
            else if (kind == 1)
                writer.PutUE(value = std::min(value, 0xFFFFFFFEu));
            else if (kind == 2)
                writer.PutSE(int32_t(value = std::max(value, 0x80000001u)));
            else
                writer.PutBitsFromBuffer(count * 8 + value % 9, source.data(), value % 100);
        }
        writer.PutStopBitAndAlign(false);
        ASSERT_FALSE(writer.overflow);

        BitstreamReader reader(bytes.data(), uint32_t(writer.current - writer.start), startBit);
        // The writer put in no extra bytes, so a random 0, 0, 3 has to be read as it is.
        reader.emulationPrevention = false;
        for (const auto& [kind, count, value] : elements)
            if (kind == 0) {
                ASSERT_EQ(reader.GetBits(count), value);
            } else if (kind == 1) {
                ASSERT_EQ(reader.GetUE(), value);
            } else if (kind == 2) {
                ASSERT_EQ(reader.GetSE(), int32_t(value));
            } else {
                BitstreamReader copied(source.data() + value % 100 / 8, 64, value % 100 % 8);
                copied.emulationPrevention = false;
                for (uint32_t bit = 0; bit < count * 8 + value % 9; ++bit)
                    ASSERT_EQ(reader.GetBit(), copied.GetBit());
            }
    }
}

TEST(BitstreamReader, LeavesOutEmulationPrevention) {
    // A 3 behind two zeros is left out when a byte up to 3 or the end follows. Before a 4 it
    // stays, as nobody would have had to insert it.
    const struct {
        Bytes stored, read;
    } cases[] = {
        {{0, 0, 3, 1, 9}, {0, 0, 1, 9}},
        {{0, 0, 3, 4, 9}, {0, 0, 3, 4, 9}},
        {{0, 0, 3, 0, 3, 1}, {0, 0, 0, 3, 1}}, // one zero behind the byte that was left out
        {{0, 0, 3, 0, 0, 3, 3}, {0, 0, 0, 0, 3}},
        {{0, 0, 3}, {0, 0}}, // keeps a unit from ending in a zero
    };
    for (const auto& [stored, read] : cases) {
        BitstreamReader reader(stored.data(), uint32_t(stored.size()));
        for (const uint8_t byte : read) {
            // Reading 5 and 3 bits checks that a byte is also left out when reads don't match
            // whole bytes.
            EXPECT_EQ(reader.GetBits(5), byte >> 3);
            EXPECT_EQ(reader.GetBits(3), byte & 7);
        }
        // Asking for no bits is fine at the end, while one more bit throws.
        EXPECT_EQ(reader.GetBits(0), 0);
        EXPECT_THROW(reader.GetBit(), EndOfBuffer);
        reader.Reset();
        EXPECT_EQ(reader.GetBits(8), read[0]);
    }
}

TEST(BitstreamReader, RefusesCodesOfMoreThan32Bits) {
    Bytes bytes(16);
    bytes[4] = 0x80; // 32 zeros
    EXPECT_THROW(BitstreamReader(bytes.data(), 16).GetUE(), InvalidSyntax);
    bytes[3] = 1; // 31, and 31 more
    // The 31 zeros and the one stand for 0x7FFFFFFF, and the 31 bits behind them add 0x40000000.
    // With 4 bytes, below, the buffer ends before those bits.
    EXPECT_EQ(BitstreamReader(bytes.data(), 16).GetUE(), 0xBFFFFFFF);
    EXPECT_THROW(BitstreamReader(bytes.data(), 4).GetUE(), EndOfBuffer);
}

TEST(EmulationPrevention, KeepsTheStartCode) {
    // The start code at the front stays as it is, the later 0, 0, 2 gets a 3, and the zeros at the
    // end get none.
    const Bytes source{0, 0, 1, 0x40, 1, 0, 0, 2, 5, 0, 0};
    const Bytes expected{0, 0, 1, 0x40, 1, 0, 0, 3, 2, 5, 0, 0};
    for (uint32_t room = 0; room < 16; ++room) {
        Bytes copy(room);
        // 12 bytes come out, yet a room of 12 is refused and 13 is the least that passes. When it
        // doesn't fit, both functions give the whole room as the size.
        const bool fits = room > expected.size(); // a byte stays free
        uint8_t* const end = copy.data() + room;
        EXPECT_EQ(CopyWithEmulationPrevention(source.data(), 11, copy.data(), end, true),
                  fits ? expected.size() : room);
        uint32_t size = room;
        EXPECT_EQ(InsertEmulationPrevention(copy.data(), source.data(), &size, 11),
                  fits ? Status::Success : Status::NotEnoughBuffer);
        EXPECT_EQ(size, fits ? expected.size() : room);
        if (fits) {
            copy.resize(size);
            EXPECT_EQ(copy, expected);
        }
    }
}

TEST(EmulationPrevention, FillsTheDestinationWhenNothingIsInserted) {
    // 0, 0, 4 needs no extra byte, and then a destination of exactly the source's size is enough,
    // unlike in the test before.
    const Bytes source{0, 0, 1, 0x40, 1, 0, 0, 4};
    Bytes copy(8);
    uint32_t size = 8;
    EXPECT_EQ(InsertEmulationPrevention(copy.data(), source.data(), &size, 8), Status::Success);
    EXPECT_EQ(size, 8);
    EXPECT_EQ(copy, source);
}

TEST(EmulationPrevention, CopiesAsItIsWhenAsked) {
    const Bytes source{0, 0, 1, 0x40, 1, 0, 0, 2};
    Bytes copy(8);
    EXPECT_EQ(CopyWithEmulationPrevention(source.data(), 8, copy.data(), copy.data() + 8, false),
              8);
    EXPECT_EQ(copy, source);
    // A room that is too small is again returned as the size.
    EXPECT_EQ(CopyWithEmulationPrevention(source.data(), 8, copy.data(), copy.data() + 7, false),
              7);
}
