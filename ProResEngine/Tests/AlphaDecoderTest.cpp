/*
 * Checks the alpha decoders against planes whose samples are known. Values are turned into bits by
 * the real encoder or spelled out as strings of 0 and 1, decoded into a plane of the layout's
 * sample type, and read back as doubles, so that one comparison serves bytes, words and floats.
 * The table of forms gives the sample each layout should hold for a coded value. The last test
 * checks only which decoder is chosen.
 */
#include "Decoder/BitReader.h"
#include "Encoder/AlphaCoder.h"
#include "ProResEngine/ProResDecoder.h"
#include "Syntax/PixelFormats.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <gtest/gtest.h>
#include <numeric>
#include <random>
#include <string>
#include <vector>

using namespace ProResDecoder;
using namespace ProResPixelFormat;
using ProResCodec::kAlpha16;
using ProResCodec::kAlpha8;
using Bytes = std::vector<uint8_t>;

namespace {

template<typename Sample>
double ReadAs(const uint8_t* bytes) {
    // Copied rather than cast, because the bytes come from a plain byte buffer and a cast would
    // break the aliasing rules.
    Sample sample;
    std::memcpy(&sample, bytes, sizeof(sample));
    return double(sample);
}

// What the layouts that read alpha expect of it.
const struct Form {
    uint32_t pixelFormat;
    uint32_t bytesPerSample;
    double (*read)(const uint8_t* sample);
    // The coded alpha has 8 or 16 bits whatever the layout, so each form needs both conversions.
    // For kV408 the range shrinks to 16 through 235: 255 gives 16 + 219. The product in its 16-bit
    // conversion stays below 2^32 even for 65535, so 32 bits are enough.
    double (*from8)(uint32_t alpha);
    double (*from16)(uint32_t alpha);
} kForms[] = {
    {kArgb8, 1, ReadAs<uint8_t>, [](uint32_t a) { return double(a); },
     [](uint32_t a) { return std::round(a / 257.0); }},
    {kV408, 1, ReadAs<uint8_t>, [](uint32_t a) { return 16 + std::round(219 * a / 255.0); },
     // In 18 places a step away from the nearest.
     [](uint32_t a) { return 16 + double((a * 56065 + 8388608) >> 24); }},
    {kY416, 2, ReadAs<uint16_t>, [](uint32_t a) { return a * 257.0; },
     [](uint32_t a) { return double(a); }},
    {kR4fl, 4, ReadAs<float>, [](uint32_t a) { return double(float(a / 255.0)); },
     [](uint32_t a) { return double(float(a / 65535.0)); }},
};

// Through the encoder, whose pixels have the value in every component.
Bytes Encode(uint32_t alphaType, const std::vector<uint16_t>& plane) {
    // The plane becomes a single row of pixels, which is why the row distance handed to the
    // encoder can be 0. Words are stored low byte first.
    Bytes pixels;
    for (const uint16_t alpha : plane)
        for (int component = 0; component < 4; ++component) {
            pixels.push_back(uint8_t(alpha));
            if (alphaType == kAlpha16)
                pixels.push_back(uint8_t(alpha >> 8));
        }
    // Four bytes a value are more than the codes can fill: a 16-bit value that isn't repeated
    // takes 18 bits, one flag, 16 for the difference and one for no repeat. The encoder therefore
    // doesn't stop early for want of room.
    Bytes coded(plane.size() * 4 + 16);
    bool opaque;
    const ProResAlphaCoder coder =
        ProResEncoder::SelectAlphaEncoder(true, alphaType == kAlpha8 ? kArgb8 : kY416);
    EXPECT_EQ(coder.alphaType, alphaType);
    coded.resize(coder.encode({pixels.data(), 0, uint32_t(plane.size()), 0, 1}, coded.data(),
                              uint32_t(coded.size()), opaque));
    return coded;
}

// Codes written out as bits; spaces don't count.
Bytes Bits(std::string bits) {
    std::erase(bits, ' ');
    Bytes bytes((bits.size() + 7) / 8);
    // The first character becomes the highest bit of the first byte, and unused bits at the end
    // stay 0: "1 00000000 0 1111" gives 0x80, 0x3C.
    for (size_t i = 0; i < bits.size(); ++i)
        bytes[i / 8] |= uint8_t((bits[i] == '1') << (7 - i % 8));
    return bytes;
}

struct DecodedPlane {
    std::vector<double> samples;
    bool isOpaque;
};

DecodedPlane Decode(const Bytes& coded, uint32_t alphaType, const Form& form, uint32_t width,
                    uint32_t height, uint32_t gap = 0) {
    AlphaDecoderEntry entry;
    SelectAlphaDecoder(&entry, alphaType, form.pixelFormat, 0);
    EXPECT_EQ(entry.bytesPerSample, form.bytesPerSample);
    const uint32_t rowBytes = width * form.bytesPerSample, stride = rowBytes + gap;
    // The last row has no gap behind it, so the buffer ends with the last sample. The fill of 0xEE
    // shows whether a decoder wrote into the gaps between the rows.
    Bytes plane(size_t{stride} * (height - 1) + rowBytes, 0xEE);
    DecodedPlane decoded;
    decoded.isOpaque =
        entry.decode(BitReader(coded.data(), coded.size()), plane.data(), stride, width, height);
    // Bytes are sorted by their place in the row: those from rowBytes on belong to the gap, and of
    // the others only the first byte of each sample starts a read.
    for (uint32_t i = 0; i < plane.size(); ++i)
        if (i % stride >= rowBytes)
            EXPECT_EQ(plane[i], 0xEE) << "between the rows";
        else if (i % stride % form.bytesPerSample == 0)
            decoded.samples.push_back(form.read(&plane[i]));
    return decoded;
}

} // namespace

TEST(AlphaDecoder, GivesEveryValueInTheFormOfItsLayout) {
    for (const uint32_t alphaType : {kAlpha8, kAlpha16}) {
        std::vector<uint16_t> values(alphaType == kAlpha8 ? 256 : 65536);
        // The ramp holds each possible value once, 256 or 65536 of them, so all conversions are
        // covered. Its steps are all +1, even the first, which is counted from -1; other codes are
        // left to the next test.
        std::iota(values.begin(), values.end(), uint16_t{0});
        const Bytes coded = Encode(alphaType, values);
        for (const Form& form : kForms) {
            std::vector<double> expected;
            for (const uint16_t value : values)
                expected.push_back((alphaType == kAlpha8 ? form.from8 : form.from16)(value));
            const DecodedPlane plane =
                Decode(coded, alphaType, form, 16, uint32_t(values.size() / 16));
            EXPECT_EQ(plane.samples, expected);
            EXPECT_FALSE(plane.isOpaque);
        }
    }
}

// Runs of all lengths, across the ends of rows, with neighbours near and far.
TEST(AlphaDecoder, ReadsWhatTheEncoderWrites) {
    std::mt19937 random(1);
    for (const uint32_t alphaType : {kAlpha8, kAlpha16})
        for (const uint32_t width : {16u, 48u, 128u})
            for (int turn = 0; turn < 30; ++turn) {
                std::vector<uint16_t> plane;
                while (plane.size() < width * 16) {
                    const uint32_t last = plane.empty() ? 0 : plane.back();
                    // Half of the new values lie from 8 below to 7 above the last one, near enough
                    // for short codes, and the others can be anywhere. The unsigned sum may wrap
                    // below 0, which is harmless because the value is cut to 8 or 16 bits when
                    // stored.
                    const uint32_t value = random() % 2 ? last + random() % 16 - 8 : random();
                    // Lengths go from 1 to 2048: a value and up to 2047 repeats, the largest count
                    // that the 11 bits of a long run can hold.
                    const uint32_t longest = 1 << random() % 12;
                    plane.insert(plane.end(), 1 + random() % longest,
                                 uint16_t(alphaType == kAlpha8 ? value & 255 : value));
                }
                plane.resize(width * 16);
                const Bytes coded = Encode(alphaType, plane);
                for (const uint32_t gap : {0u, 64u})
                    for (const Form& form : kForms) {
                        std::vector<double> expected;
                        for (const uint16_t value : plane)
                            expected.push_back(
                                (alphaType == kAlpha8 ? form.from8 : form.from16)(value));
                        ASSERT_EQ(Decode(coded, alphaType, form, width, 16, gap).samples, expected)
                            << "width " << width << ", gap " << gap;
                    }
            }
}

TEST(AlphaDecoder, KnownCodes) {
    const std::vector<double> ascending = {0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15};
    // Behind the end of the data the reader sees zeros, and 0 0000 is a step of +1, so no data
    // gives an ascending ramp. In "a long run of one" the value 254 is followed by a long run with
    // count 0, so it stands once; a step of +1 gives 255, and 0 1110 repeats it 14 times, which
    // makes 16 samples.
    const struct {
        const char* name;
        uint32_t alphaType;
        std::string bits;
        std::vector<double> samples;
        bool isOpaque;
    } cases[] = {
        {"no data", kAlpha8, "", ascending, false},
        {"opaque in one run", kAlpha8, "1 00000000  0 1111", std::vector<double>(16, 255), true},
        {"a run beyond the end", kAlpha8, "1 00000000  0 0000 11111111111  0 0000 1",
         std::vector<double>(16, 255), true},
        {"a long run of one",
         kAlpha8,
         "0 0001  0 0000 00000000000  0 0000  0 1110",
         {254, 255, 255, 255, 255, 255, 255, 255, 255, 255, 255, 255, 255, 255, 255, 255},
         false},
        {"the longest codes",
         kAlpha16,
         "1 1000000000000000  0 0000 00000001110  0 0000001  1",
         {32767, 32767, 32767, 32767, 32767, 32767, 32767, 32767, 32767, 32767, 32767, 32767, 32767,
          32767, 32767, 32766},
         false},
    };
    for (const auto& c : cases) {
        // These two forms leave the coded value as it is, so the table can list plain values. The
        // indices depend on the order of kForms.
        const Form& form = c.alphaType == kAlpha8 ? kForms[0] : kForms[2];
        const DecodedPlane plane = Decode(Bits(c.bits), c.alphaType, form, 4, 4);
        EXPECT_EQ(plane.samples, c.samples) << c.name;
        EXPECT_EQ(plane.isOpaque, c.isOpaque) << c.name;
    }
}

TEST(AlphaDecoder, IsChosenByLayoutAndAlphaType) {
    const struct {
        std::vector<uint32_t> pixelFormats;
        uint32_t bytesPerSample;
    } cases[] = {{{kArgb8, kBGRA, kR408, kY408, kV408}, 1},
                 {{kB64a, kB64v, kY416}, 2},
                 {{kR4fl}, 4},
                 {{k2vuy, kV210, kV216, kR10k, kR210, kN302}, 0}};
    for (const auto& [pixelFormats, bytesPerSample] : cases)
        for (const uint32_t pixelFormat : pixelFormats)
            for (const uint32_t alphaType : {0u, 1u, 2u, 3u})
                for (const bool skips : {false, true}) {
                    SCOPED_TRACE(testing::Message() << pixelFormat << ", type " << alphaType);
                    AlphaDecoderEntry entry;
                    EXPECT_EQ(SelectAlphaDecoder(&entry, alphaType, pixelFormat, skips), &entry);
                    EXPECT_EQ(entry.alphaType, alphaType);
                    EXPECT_EQ(entry.bytesPerSample, skips ? 0 : bytesPerSample);
                    EXPECT_EQ(entry.decode != nullptr,
                              !skips && bytesPerSample != 0 && (alphaType == 1 || alphaType == 2));
                }
}
