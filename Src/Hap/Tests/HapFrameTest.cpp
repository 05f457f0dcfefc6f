/*
 * Tests the frame parser with frames built byte by byte. Words, ShortSection, LongSection and
 * Chunks write the format, without checking that sizes or tables make sense, so they serve for
 * damaged frames as well as good ones. Decode runs HapDecode on a frame and keeps the result, the
 * format and the bytes used. The textures are a plain byte pattern, since the parser doesn't look
 * into their blocks.
 */
#include "Hap/HapFrame.h"

#include <gtest/gtest.h>
#include <snappy-c.h>

#include <algorithm>
#include <numeric>
#include <string>
#include <vector>

using namespace Wendrix;

namespace {

using Bytes = std::vector<uint8_t>;

Bytes Join(std::initializer_list<Bytes> parts) {
    Bytes all;
    for (const Bytes& part : parts)
        all.insert(all.end(), part.begin(), part.end());
    return all;
}

// Writes the lowest byte first whatever the machine's own order is: 200 becomes C8 00 00 00.
Bytes Words(std::initializer_list<uint32_t> values) {
    Bytes bytes;
    for (const uint32_t value : values)
        for (int shift = 0; shift < 32; shift += 8)
            bytes.push_back(uint8_t(value >> shift));
    return bytes;
}

// The type lands in the fourth byte, above the size: 900 bytes of type 0xAB give the word
// 0xAB000384, in memory 84 03 00 AB. An empty payload needs LongSection, because a size of 0 here
// announces a second word.
Bytes ShortSection(uint8_t type, const Bytes& payload) {
    return Join({Words({uint32_t(payload.size()) | uint32_t(type) << 24}), payload});
}
// Leaves the three size bytes 0 and puts the size into a word of its own. Allowed for small
// payloads too.
Bytes LongSection(uint8_t type, const Bytes& payload) {
    return Join({Words({uint32_t(type) << 24, uint32_t(payload.size())}), payload});
}

// A value stays for three bytes, then grows by 7 modulo 256. Snappy finds repeats in this, and a
// chunk in the wrong place still changes the bytes.
Bytes Texture(size_t size) {
    Bytes texture(size);
    for (size_t i = 0; i < size; ++i)
        texture[i] = uint8_t(i / 3 * 7);
    return texture;
}

// The size goes in as the room in the buffer and comes back as the length written, so it has to
// start at snappy's maximum.
Bytes Snappy(const Bytes& data) {
    size_t size = snappy_max_compressed_length(data.size());
    Bytes compressed(size);
    snappy_compress(reinterpret_cast<const char*>(data.data()), data.size(),
                    reinterpret_cast<char*>(compressed.data()), &size);
    compressed.resize(size);
    return compressed;
}

// The simplest callback that keeps the promise of HapDecodeCallback: each index once, and no
// return before the last is done.
void DecodeInOrder(const std::function<void(size_t)>& decodeChunk, size_t count) {
    for (size_t i = 0; i < count; ++i)
        decodeChunk(i);
}

struct Decoded {
    HapResult result;
    Bytes texture;
    HapTextureFormat format = HapTextureFormat::None;
};

// The default capacity is more than any texture here needs, so BufferTooSmall comes up only where
// a test asks for less.
Decoded Decode(const Bytes& frame, uint32_t index = 0, size_t capacity = 4096) {
    // Exact copies on the heap, so that a sanitizer sees every byte outside.
    const Bytes input = frame;
    Decoded decoded{{}, Bytes(capacity), {}};
    size_t used = 0;
    decoded.result = HapDecode(input, index, DecodeInOrder, decoded.texture, used, decoded.format);
    // After an error the output is undefined and used may not be set, so the texture is emptied
    // and can't be compared by mistake.
    decoded.texture.resize(decoded.result == HapResult::NoError ? used : 0);
    return decoded;
}

// What a chunked texture is made of.
struct Chunks {
    // Entry i of each table describes chunk i. Compressors take one byte an entry, sizes and
    // offsets four.
    Bytes compressors;
    Bytes sizes;
    Bytes offsets; // no table when empty
    Bytes data;

    Bytes Frame() const {
        // Type 0x77 is unknown to the parser. Standing between the tables it is part of every
        // chunked frame, so each of these tests also checks that it is skipped.
        Bytes tables = Join({ShortSection(0x02, compressors), ShortSection(0x77, {1, 2, 3}),
                             ShortSection(0x03, sizes)});
        if (!offsets.empty())
            tables = Join({tables, ShortSection(0x04, offsets)});
        // The data follows the instructions directly, and offsets count from its first byte.
        return ShortSection(0xCB, Join({ShortSection(0x01, tables), data}));
    }
};

} // namespace

TEST(HapFrame, ReadsEveryWayToStoreATexture) {
    const Bytes texture = Texture(900);
    // Parts of 300, 200 and 400 bytes. The middle one is stored plain between two of snappy, so
    // the decoder must tell chunks apart by their own compressor.
    const Bytes first(texture.begin(), texture.begin() + 300);
    const Bytes second(texture.begin() + 300, texture.begin() + 500);
    const Bytes third(texture.begin() + 500, texture.end());
    const Bytes a = Snappy(first), c = Snappy(third);
    const uint32_t aSize = uint32_t(a.size()), cSize = uint32_t(c.size());

    // In the case with offsets the data lies backwards, c, second, a: the first chunk starts at
    // cSize + 200 and the last at 0. The tables keep the order of the texture.
    const struct {
        const char* name;
        Bytes frame;
        HapTextureFormat format;
    } cases[] = {
        {"plain", ShortSection(0xAB, texture), HapTextureFormat::RGBDXT1},
        {"plain with a long header", LongSection(0xAE, texture), HapTextureFormat::RGBADXT5},
        {"snappy", ShortSection(0xBF, Snappy(texture)), HapTextureFormat::YCoCgDXT5},
        {"bytes after the frame", Join({ShortSection(0xA1, texture), {1, 2}}),
         HapTextureFormat::AlphaRGTC1},
        {"chunks one after another",
         Chunks{{0x0B, 0x0A, 0x0B}, Words({aSize, 200, cSize}), {}, Join({a, second, c})}.Frame(),
         HapTextureFormat::RGBDXT1},
        {"chunks with offsets",
         Chunks{{0x0B, 0x0A, 0x0B},
                Words({aSize, 200, cSize}),
                Words({cSize + 200, cSize, 0}),
                Join({c, second, a})}
             .Frame(),
         HapTextureFormat::RGBDXT1},
        {"one of several", ShortSection(0x0D, ShortSection(0xAB, texture)),
         HapTextureFormat::RGBDXT1},
    };
    for (const auto& [name, frame, format] : cases) {
        SCOPED_TRACE(name);
        const Decoded decoded = Decode(frame);
        EXPECT_EQ(decoded.result, HapResult::NoError);
        EXPECT_EQ(decoded.format, format);
        EXPECT_EQ(decoded.texture, texture);
        // A buffer of exactly the texture's size is enough, and one byte less is refused, however
        // the texture is stored.
        EXPECT_EQ(Decode(frame, 0, texture.size()).result, HapResult::NoError);
        EXPECT_EQ(Decode(frame, 0, texture.size() - 1).result, HapResult::BufferTooSmall);
        EXPECT_EQ(Decode(frame, 1).result, HapResult::BadArguments);
    }

    // Tables without entries agree on 0 chunks, which is a valid, empty texture. The tables need
    // long headers because their size is 0.
    const Bytes noChunks = Join({LongSection(0x02, {}), LongSection(0x03, {})});
    const Decoded nothing = Decode(ShortSection(0xCB, ShortSection(0x01, noChunks)));
    EXPECT_EQ(nothing.result, HapResult::NoError);
    EXPECT_TRUE(nothing.texture.empty());
}

TEST(HapFrame, FindsTheTexturesOfAContainer) {
    const Bytes color = Texture(160), alpha = Texture(80);
    // The first texture has a long header, so the way to the second leads over eight bytes instead
    // of four.
    const Bytes frame =
        ShortSection(0x0D, Join({LongSection(0xAF, color), ShortSection(0xB1, Snappy(alpha))}));
    size_t count = 0;
    EXPECT_EQ(HapGetFrameTextureCount(frame, count), HapResult::NoError);
    EXPECT_EQ(count, 2u);
    EXPECT_EQ(Decode(frame, 0).texture, color);
    EXPECT_EQ(Decode(frame, 1).texture, alpha);
    EXPECT_EQ(Decode(frame, 1).format, HapTextureFormat::AlphaRGTC1);
    EXPECT_EQ(Decode(frame, 2).result, HapResult::BadArguments);

    // Cut inside the second texture, with a top-level size that agrees.
    const Bytes cut = ShortSection(0x0D, Bytes(frame.begin() + 4, frame.end() - 1));
    EXPECT_EQ(HapGetFrameTextureCount(cut, count), HapResult::BadFrame);
    // The search stops at texture 0 and never meets the damage, while the count has to walk over
    // both.
    EXPECT_EQ(Decode(cut, 0).texture, color);
    EXPECT_EQ(Decode(cut, 1).result, HapResult::BadFrame);
}

TEST(HapFrame, RefusesDamagedFrames) {
    const Bytes data = Texture(30);
    // The offsets are what the parser would assume without a table, so a case may drop them and
    // still have a good frame.
    const Chunks good{{0x0A, 0x0A, 0x0A}, Words({10, 10, 10}), Words({0, 10, 20}), data};
    ASSERT_EQ(Decode(good.Frame()).texture, data);
    // Every case starts from a copy of the good frame, so the one change is what causes the error.
    const auto change = [&](auto apply) {
        Chunks chunks = good;
        apply(chunks);
        return chunks.Frame();
    };
    // A snappy length goes on while the high bit is set and has at most five bytes, so this one
    // never ends.
    const Bytes noSnappy(40, 0xFF);
    const Bytes badSnappy = {20, 0xFF, 0xFF, 0xFF}; // 20 bytes, copied from nowhere

    // An empty frame counts as a missing argument, one that is merely too short as damaged.
    // Damaged snappy is InternalError for a whole texture and BadFrame inside a chunk.
    const struct {
        const char* name;
        Bytes frame;
        HapResult result;
    } cases[] = {
        {"empty", {}, HapResult::BadArguments},
        {"three bytes", {0, 0, 0}, HapResult::BadFrame},
        {"half a long header", {0, 0, 0, 0xAB, 1, 0}, HapResult::BadFrame},
        {"size too large by one", {3, 0, 0, 0xAB, 1, 2}, HapResult::BadFrame},
        {"largest size", Join({Words({0xAB000000, 0xFFFFFFFF}), data}), HapResult::BadFrame},
        {"unknown texture", ShortSection(0xA2, data), HapResult::BadFrame},
        {"unknown compressor", ShortSection(0xDB, data), HapResult::BadFrame},
        {"snappy without a length", ShortSection(0xBB, noSnappy), HapResult::InternalError},
        {"damaged snappy", ShortSection(0xBB, badSnappy), HapResult::InternalError},
        {"no instructions", ShortSection(0xCB, ShortSection(0x02, data)), HapResult::BadFrame},
        {"empty instructions", ShortSection(0xCB, LongSection(0x01, {})), HapResult::BadFrame},
        {"no size table", ShortSection(0xCB, ShortSection(0x01, ShortSection(0x02, {0x0A}))),
         HapResult::BadFrame},
        {"fewer sizes", change([](Chunks& c) {
             c.sizes = Words({10, 10});
         }),
         HapResult::BadFrame},
        {"more offsets", change([](Chunks& c) {
             // Each offset would fit the data; four entries against three compressors are the only
             // fault.
             c.offsets = Words({0, 0, 0, 0});
         }),
         HapResult::BadFrame},
        {"offsets that hold none", change([](Chunks& c) {
             // Three bytes don't fill one entry, so the table has 0, not 3.
             c.offsets = {0, 0, 0};
         }),
         HapResult::BadFrame},
        {"a chunk past the end", change([](Chunks& c) {
             // The last chunk would end at 31, one byte behind the data.
             c.offsets = Words({0, 10, 21});
         }),
         HapResult::BadFrame},
        {"sizes past the end", change([](Chunks& c) {
             c.offsets = {}, c.sizes = Words({10, 10, 11});
         }),
         HapResult::BadFrame},
        {"offset and size that wrap", change([](Chunks& c) {
             // In 32 bits 0xFFFFFFFF + 10 is 9, which a test of the sum alone would let pass.
             c.offsets = Words({0, 10, 0xFFFFFFFF});
         }),
         HapResult::BadFrame},
        {"unknown chunk compressor", change([](Chunks& c) { c.compressors[1] = 0x0C; }),
         HapResult::BadFrame},
        {"chunk of damaged snappy", Chunks{{0x0B, 0x0A}, Words({4, 0}), {}, badSnappy}.Frame(),
         HapResult::BadFrame},
        {"chunk of snappy without a length", Chunks{{0x0B}, Words({30}), {}, noSnappy}.Frame(),
         HapResult::BadFrame},
    };
    for (const auto& [name, frame, result] : cases)
        EXPECT_EQ(Decode(frame).result, result) << name;

    // The first one in order counts, whichever chunk is decoded first; the others are decoded.
    Bytes output(64);
    size_t used = 0;
    HapTextureFormat format;
    const auto backwards = [](const std::function<void(size_t)>& decodeChunk, size_t count) {
        while (count > 0)
            decodeChunk(--count);
    };
    const Bytes frame = change([](Chunks& c) { c.compressors[1] = 0x0C; });
    EXPECT_EQ(HapDecode(frame, 0, backwards, output, used, format), HapResult::BadFrame);
    // Bytes 20 to 29 belong to the third chunk, which is good although the second has an unknown
    // compressor.
    EXPECT_TRUE(std::equal(data.begin() + 20, data.end(), output.begin() + 20));
    // The frame is still the damaged one, so BadArguments shows that the arguments are checked
    // before the frame is read.
    EXPECT_EQ(HapDecode(frame, 0, nullptr, output, used, format), HapResult::BadArguments);
    EXPECT_EQ(HapDecode(frame, 0, backwards, {}, used, format), HapResult::BadArguments);
}

TEST(HapFrame, NoPrefixOfAFrameIsReadPastItsEnd) {
    const Bytes texture = Texture(400), half(texture.begin(), texture.begin() + 200);
    // Both chunks hold the same half, so one size serves for both.
    const uint32_t size = uint32_t(Snappy(half).size());
    const Bytes chunked =
        Chunks{{0x0B, 0x0B}, Words({size, size}), {}, Join({Snappy(half), Snappy(half)})}.Frame();
    const Bytes frame = ShortSection(0x0D, Join({chunked, ShortSection(0xB1, Snappy(texture))}));
    // Starts at 1, since an empty frame gives BadArguments. Each cut leaves the container shorter
    // than its header says, so even texture 0 is refused when all of its own bytes are there.
    for (size_t length = 1; length < frame.size(); ++length) {
        const Bytes cut(frame.begin(), frame.begin() + ptrdiff_t(length));
        EXPECT_EQ(Decode(cut).result, HapResult::BadFrame) << length;
    }
}
