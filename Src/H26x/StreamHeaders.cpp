#include "H26x/StreamHeaders.h"

#include "Hardware/H264SequenceSet.h"
#include "HEVCHeaders/BitstreamReader.h"
#include "HEVCHeaders/BitstreamWriter.h"
#include "HEVCHeaders/EmulationPrevention.h"

#include <algorithm>
#include <array>
#include <bit>

namespace Wendrix::H26x {

using MfxHwH265Encode::BitstreamReader;
using MfxHwH265Encode::BitstreamWriter;

namespace {

constexpr uint32_t kStartCode = 1, kStartCodeBits = 24;

std::vector<uint8_t> WithoutEmulationPrevention(std::span<const uint8_t> unit) {
    std::vector<uint8_t> bytes;
    int zeros = 0;
    for (const uint8_t byte : unit) {
        const bool isInserted = zeros >= 2 && byte == 3;
        if (!isInserted)
            bytes.push_back(byte);
        zeros = byte == 0 ? zeros + 1 : 0;
    }
    return bytes;
}

std::vector<uint8_t> WithEmulationPrevention(const BitstreamWriter& unit) {
    const auto size = uint32_t(unit.current - unit.start);
    auto room = size * 3 / 2 + 2;
    std::vector<uint8_t> bytes(room);
    MfxHwH265Encode::InsertEmulationPrevention(bytes.data(), unit.start, &room, size);
    bytes.resize(room);
    return bytes;
}

uint32_t Position(const BitstreamReader& bits) {
    return uint32_t(bits.current - bits.start) * 8 + bits.bitOffset;
}

// Names as in clause E.1.1 of ITU-T H.264.

void SkipAspectAndOverscan(BitstreamReader& bits) {
    constexpr uint32_t kOwnAspect = 255;
    if (bits.GetBit() && bits.GetBits(8) == kOwnAspect)
        bits.GetBits(32);
    if (bits.GetBit())
        bits.GetBit();
}

constexpr uint32_t kUnspecifiedColors = 0x020202;

struct VideoSignal {
    uint32_t formatAndRange = 5 << 1; // unspecified, limited
    uint32_t colors = kUnspecifiedColors;
};

VideoSignal ReadVideoSignal(BitstreamReader& bits) {
    VideoSignal signal;
    if (!bits.GetBit())
        return signal;
    signal.formatAndRange = bits.GetBits(4);
    if (bits.GetBit())
        signal.colors = bits.GetBits(24);
    return signal;
}

std::vector<uint8_t> WriteNamedSet(std::span<const uint8_t> set, uint32_t colors) {
    BitstreamReader bits(set.data(), uint32_t(set.size()));
    bits.emulationPrevention = false;
    bits.GetBits(kStartCodeBits + 8);
    Hardware::ReadH264SequenceSet(bits);
    constexpr size_t kLongestAddition = 8;
    std::vector<uint8_t> memory(set.size() + kLongestAddition);
    BitstreamWriter writer(memory.data(), uint32_t(memory.size()));
    const uint32_t usability = Position(bits);
    const bool hasUsability = bits.GetBit();
    VideoSignal signal;
    if (hasUsability) {
        SkipAspectAndOverscan(bits);
        writer.PutBitsFromBuffer(Position(bits), set.data(), 0);
        signal = ReadVideoSignal(bits);
        if (signal.colors != kUnspecifiedColors)
            return {};
    } else {
        writer.PutBitsFromBuffer(usability, set.data(), 0);
        writer.PutBits(3, 0b100); // it is there, without aspect and overscan
    }
    writer.PutBit(1);
    writer.PutBits(4, signal.formatAndRange);
    writer.PutBit(1);
    writer.PutBits(24, colors);
    if (!hasUsability)
        writer.PutBits(6, 0); // nothing else of it
    const uint32_t end = uint32_t(set.size()) * 8 - uint32_t(std::countr_zero(set.back()));
    writer.PutBitsFromBuffer(end - Position(bits), set.data(), Position(bits));
    if (writer.bitOffset > 0)
        writer.PutBits(8 - writer.bitOffset, 0);
    if (writer.overflow) // the set ends too early
        return {};
    return WithEmulationPrevention(writer);
}

} // namespace

std::vector<uint8_t> NameColors(std::span<const uint8_t> sequenceSet,
                                const mc_color_description& colors) {
    const uint32_t codes = uint32_t(colors.primaries & 0xFF) << 16 |
                           uint32_t(colors.transfer & 0xFF) << 8 | uint32_t(colors.matrix & 0xFF);
    try {
        return WriteNamedSet(WithoutEmulationPrevention(sequenceSet), codes);
    } catch (const MfxHwH265Encode::EndOfBuffer&) {
    } catch (const MfxHwH265Encode::InvalidSyntax&) {
    }
    return {};
}

std::vector<uint8_t> DisplayMessages(const mc_mastering_display& display) {
    constexpr uint32_t kMessageUnit = 39 << 9 | 1; // type and temporal layer
    constexpr uint32_t kMasteringDisplay = 137, kContentLight = 144;
    std::array<uint8_t, 48> memory;
    BitstreamWriter writer(memory.data(), memory.size());
    const auto putShort = [&](uint32_t value) {
        writer.PutBits(16, std::min<uint32_t>(value, UINT16_MAX));
    };
    writer.PutBits(kStartCodeBits, kStartCode);
    writer.PutBits(16, kMessageUnit);
    const bool hasDisplay = display.minimumLuminance < display.maximumLuminance;
    if (hasDisplay) {
        writer.PutBits(8, kMasteringDisplay);
        writer.PutBits(8, 24); // bytes
        for (const auto& [x, y] : {display.green, display.blue, display.red, display.white}) {
            putShort(x);
            putShort(y);
        }
        writer.PutBits(32, display.maximumLuminance);
        writer.PutBits(32, display.minimumLuminance);
    }
    if (display.maximumContentLight > 0) {
        writer.PutBits(8, kContentLight);
        writer.PutBits(8, 4);
        putShort(display.maximumContentLight);
        putShort(display.maximumPictureAverage);
    } else if (!hasDisplay) {
        return {};
    }
    writer.PutStopBitAndAlign(false);
    return WithEmulationPrevention(writer);
}

} // namespace Wendrix::H26x
