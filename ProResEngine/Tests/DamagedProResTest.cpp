// Damage is reported, gives the good slices, and never shows what the memory held before.
#include "Common/BigEndian.h"
#include "ProResEngine/ProResDecoder.h"
#include "SourcePicture.h"
#include "Syntax/PixelFormats.h"
#include "TestEncoder.h"

#include <algorithm>
#include <gtest/gtest.h>
#include <memory>
#include <string>
#include <vector>

using namespace ProResPixelFormat;
using ProResDecoder::kBadArgument;
using ProResDecoder::kDamagedData;
using ProResDecoder::kSuccess;

namespace {

using Bytes = std::vector<uint8_t>;

// Two rows of two slices: eight macroblocks, then one.
constexpr uint32_t kWidth = 144, kHeight = 32, kFirstSliceWidth = 128;
// Offsets into an encoded frame: 4 bytes of size and 4 of type, the frame header of 148 bytes, the
// picture header of 8, then one 16-bit size for each of the four slices. The picture header thus
// starts at 156, the table at 164 and the first slice at 172. The tests damage bytes at these
// places, so they depend on the encoder writing exactly these sizes.
constexpr size_t kHeader = 8, kPicture = kHeader + 148, kSliceTable = kPicture + 8,
                 kSlices = kSliceTable + 4 * 2;
// Stands for what the caller's memory held before; a pixel with another value has been written.
constexpr uint8_t kOldPixels = 0x5A;

struct Decoded {
    int32_t result;
    // Neither 0 nor 1, so a decoder that leaves the flag unset is noticed.
    uint8_t alphaOpaque = 0xEE;
    Bytes pixels;
};

// Each test gets its own encoder and decoder. Within a test the same decoder handle takes damaged
// and good frames in turn, so a frame that failed must leave nothing behind that spoils the next
// one. The handle comes from a C-style interface and is released through the deleter.
class DamagedFrames : public testing::Test {
protected:
    Bytes Encode(uint32_t codec, uint32_t pixelFormat, uint32_t interlaceMode = 0,
                 bool hasAlpha = false) {
        const SourcePicture source = MakePicture(pixelFormat, kWidth, kHeight, 6);
        return mEncoder.Encode({codec, interlaceMode, hasAlpha}, source.frame).bytes;
    }

    // Decodes a frame given as one piece into rows without gaps. The buffer is filled with the old
    // value on each call, so nothing is carried over from an earlier frame.
    Decoded Decode(const Bytes& frame, uint32_t pixelFormat) {
        const int32_t rowBytes = int32_t(MinRowBytes(pixelFormat, kWidth));
        Decoded decoded;
        decoded.pixels.assign(size_t(rowBytes) * kHeight, kOldPixels);
        const ProResDecoder::BufferChunk chunk = {frame.data(), frame.size(), nullptr};
        const ProResDecoder::TargetPicture target = {.pixels = decoded.pixels.data(),
                                                     .rowBytes = rowBytes,
                                                     .width = kWidth,
                                                     .height = kHeight,
                                                     .output = {.pixelFormat = pixelFormat}};
        decoded.result =
            ProResDecoder::DecodeFrame(mHandle.get(), &chunk, &target, &decoded.alphaOpaque);
        return decoded;
    }

private:
    struct Destroy {
        void operator()(ProResDecoderHandle* handle) const { ProResDecoder::Destroy(handle); }
    };
    TestEncoder mEncoder;
    std::unique_ptr<ProResDecoderHandle, Destroy> mHandle{ProResDecoder::Create(2, nullptr)};
};

bool IsUntouched(const Bytes& pixels) {
    return std::ranges::all_of(pixels, [](uint8_t byte) { return byte == kOldPixels; });
}

// Behind the slice's own header.
void FillCodes(uint8_t* slice, size_t size, uint8_t value) {
    // The first 6 bytes stay, so the slice's header remains valid and the damage is met only when
    // the codes are read.
    for (size_t i = 6; i < size; ++i)
        slice[i] = value;
}

size_t SliceSize(const Bytes& frame, size_t slice) {
    // The size comes from the frame's own table, so callers read it from an undamaged entry.
    return ReadBigEndian16(&frame[kSliceTable + 2 * slice]);
}

} // namespace

TEST_F(DamagedFrames, AreRefusedBeforeAPixelIsTouched) {
    // Each case changes one field and leaves the rest valid. The fields are big endian: the width
    // 144 is 0x00 0x90, so clearing its second byte makes it 0. Byte 12 of the frame header has
    // the chroma format in its top two bits, where 4:2:2 is 2, and flipping both gives 1; the
    // interlace mode is in bits 2 and 3. The picture header's last byte holds the slice width and
    // height as powers of two, so 0x40 means 16 macroblocks.
    const struct {
        const char* name;
        void (*damage)(Bytes& frame);
    } cases[] = {
        {"empty", [](Bytes& frame) { frame.clear(); }},
        {"only the start", [](Bytes& frame) { frame.resize(8); }},
        {"cut in the header", [](Bytes& frame) { frame.resize(100); }},
        {"cut in the last slice", [](Bytes& frame) { frame.pop_back(); }},
        {"larger than its data", [](Bytes& frame) { frame[0] = 1; }},
        {"another type", [](Bytes& frame) { frame[4] = 'j'; }},
        {"header too small", [](Bytes& frame) { frame[kHeader + 1] = 19; }},
        {"header behind the frame", [](Bytes& frame) { frame[kHeader] = 0xFF; }},
        {"later version", [](Bytes& frame) { frame[kHeader + 3] = 2; }},
        {"no width", [](Bytes& frame) { frame[kHeader + 9] = 0; }},
        {"no height", [](Bytes& frame) { frame[kHeader + 11] = 0; }},
        {"chroma format 0", [](Bytes& frame) { frame[kHeader + 12] &= 0x3F; }},
        {"chroma format 1", [](Bytes& frame) { frame[kHeader + 12] ^= 0xC0; }},
        {"interlace mode 3", [](Bytes& frame) { frame[kHeader + 12] |= 0x0C; }},
        {"no second field", [](Bytes& frame) { frame[kHeader + 12] |= 0x04; }},
        {"picture header too small", [](Bytes& frame) { frame[kPicture] = 7 << 3; }},
        {"picture behind the frame", [](Bytes& frame) { frame[kPicture + 1] = 1; }},
        {"picture without its slices", [](Bytes& frame) { frame[kPicture + 3] = 0; }},
        {"slices too wide", [](Bytes& frame) { frame[kPicture + 7] = 0x40; }},
        {"slices too high", [](Bytes& frame) { frame[kPicture + 7] |= 1; }},
        {"slice behind the picture", [](Bytes& frame) { frame[kSliceTable + 6] = 0xFF; }},
    };
    const Bytes frame = Encode(kApch, kV216);
    // The undamaged frame has to decode first, or the refusals below would prove nothing.
    ASSERT_EQ(Decode(frame, kV216).result, kSuccess);
    for (const auto& c : cases) {
        // A fresh copy for each case keeps the damage from adding up.
        Bytes damaged = frame;
        c.damage(damaged);
        const Decoded decoded = Decode(damaged, kV216);
        EXPECT_EQ(decoded.result, kDamagedData) << c.name;
        EXPECT_TRUE(IsUntouched(decoded.pixels)) << c.name;
        EXPECT_EQ(decoded.alphaOpaque, 0) << c.name;
    }
}

TEST_F(DamagedFrames, KeepTheGoodSlices) {
    const Bytes frame = Encode(kApch, kV216);
    for (const uint32_t format : {kV216, k2vuy, kArgb8, kV210}) {
        const size_t rowBytes = size_t(MinRowBytes(format, kWidth));
        // 126 is the largest multiple of 6 in the first slice's 128 pixels, because v210 packs
        // pixels in groups of six. The comparison starts another 32 bytes on, which at four bytes
        // a pixel is pixel 134. Around the border at 128 a group or an interpolated chroma value
        // can depend on both slices.
        const size_t sliceBytes = size_t(MinRowBytes(format, kFirstSliceWidth / 6 * 6));
        const Decoded whole = Decode(frame, format);
        Bytes damaged = frame;
        damaged[kSlices] = 0; // the first slice's header has no size
        const Decoded decoded = Decode(damaged, format);
        EXPECT_EQ(decoded.result, kDamagedData);
        EXPECT_EQ(decoded.alphaOpaque, 0);
        // Rows that go through a buffer become black, others keep what the caller had.
        const Bytes black = format == kV210    ? Bytes{0, 2, 1, 32}
                            : format == kArgb8 ? Bytes{255, 0, 0, 0}
                                               : Bytes(4, kOldPixels);
        // Only the first macroblock row has the damaged slice. Its black is checked by the first
        // four bytes of each row: in v210 they form the word 0x20010200, that is Cb 512, Y' 64 and
        // Cr 512; in Argb8 they are alpha 255 and three zeros.
        for (size_t row = 0; row < 16; ++row) {
            const uint8_t* pixels = &decoded.pixels[row * rowBytes];
            EXPECT_TRUE(std::equal(black.begin(), black.end(), pixels)) << format << ' ' << row;
            EXPECT_TRUE(std::equal(pixels + sliceBytes + 32, pixels + rowBytes,
                                   &whole.pixels[row * rowBytes + sliceBytes + 32]))
                << format << ' ' << row;
        }
        // The second macroblock row has two good slices of its own and must match the whole
        // picture to the byte.
        EXPECT_TRUE(std::equal(decoded.pixels.begin() + ptrdiff_t(16 * rowBytes),
                               decoded.pixels.end(),
                               whole.pixels.begin() + ptrdiff_t(16 * rowBytes)));
    }
}

// Their last chroma lies halfway to the next macroblock's.
TEST_F(DamagedFrames, GoodSlicesTakeNothingFromDamagedOnes) {
    Bytes frame = Encode(kApch, kV216);
    // The second slice starts where the first one ends; a header size of 0 makes it invalid.
    frame[kSlices + SliceSize(frame, 0)] = 0;
    for (const uint32_t format : {kY416, kR4fl}) {
        // Both layouts keep Cb and Cr in the second half of a pixel: 4 of 8 bytes in kY416, 8 of
        // 16 in kR4fl.
        const size_t pixelBytes = Find(format)->bytesPerPixel, chromaBytes = pixelBytes / 2;
        const Decoded decoded = Decode(frame, format);
        EXPECT_EQ(decoded.result, kDamagedData);
        for (size_t row = 0; row < 16; ++row) {
            const auto damaged =
                decoded.pixels.begin() + ptrdiff_t((row * kWidth + kFirstSliceWidth) * pixelBytes);
            const auto end = damaged + ptrdiff_t((kWidth - kFirstSliceWidth) * pixelBytes);
            EXPECT_TRUE(IsUntouched({damaged, end})) << row;
            // With 4:2:2 the chroma of pixel 127 would be the mean of those of 126 and 128. As 128
            // belongs to the damaged slice, 127 has to repeat the chroma of 126, which lies one
            // pixel further back.
            EXPECT_TRUE(std::equal(damaged - ptrdiff_t(chromaBytes), damaged,
                                   damaged - ptrdiff_t(chromaBytes + pixelBytes)))
                << row;
        }
    }
}

// The slice begins with its own 6 bytes of header, then come the luma codes.
TEST_F(DamagedFrames, ReportWhatASliceCanNotHold) {
    const struct {
        const char* name;
        void (*damage)(uint8_t* slice, size_t size);
    } cases[] = {
        {"luma larger than the slice", [](uint8_t* slice, size_t) { slice[2] = 0xFF; }},
        {"header as large as the slice", [](uint8_t* slice, size_t) { slice[0] = 0xF8; }},
        {"a code of 48 bits",
         [](uint8_t* slice, size_t) {
             slice[6] = slice[7] = 0;
             slice[8] = 0x07; // 21 zeros: the first code would have 48 bits
         }},
        {"only zeros", [](uint8_t* slice, size_t size) { FillCodes(slice, size, 0); }},
        {"levels behind the last block",
         [](uint8_t* slice, size_t size) { FillCodes(slice, size, 0x55); }},
    };
    const Bytes frame = Encode(kApch, kV216);
    for (const auto& c : cases) {
        Bytes damaged = frame;
        // The last slice is found by adding the sizes of the three before it. It ends the frame,
        // so a decoder that read on past the slice would also leave the frame's data.
        const size_t lastSlice =
            kSlices + SliceSize(frame, 0) + SliceSize(frame, 1) + SliceSize(frame, 2);
        // The size is taken from the intact frame, so it stays right whatever the damage does.
        c.damage(&damaged[lastSlice], SliceSize(frame, 3));
        EXPECT_EQ(Decode(damaged, kV216).result, kDamagedData) << c.name;
    }
}

TEST_F(DamagedFrames, RefuseWhatTheTargetCanNotHold) {
    const Bytes frame = Encode(kApch, kV216);
    // Twice the four bytes a pixel that kV216 takes, with the old value everywhere, so that one
    // buffer serves all targets.
    Bytes pixels(8 * kWidth * kHeight, kOldPixels);
    ProResDecoderHandle* const decoder = ProResDecoder::Create(1, nullptr);
    const ProResDecoder::BufferChunk chunk = {frame.data(), frame.size(), nullptr};
    const ProResDecoder::TargetPicture good = {.pixels = pixels.data(),
                                               .rowBytes = 4 * kWidth,
                                               .width = kWidth,
                                               .height = kHeight,
                                               .output = {.pixelFormat = kV216}};
    using Target = ProResDecoder::TargetPicture;
    // Each change spoils one property of a target that is otherwise good. The case for smaller
    // sizes also halves the width and height, so that only the layout can be the reason for the
    // refusal. Rows of 0x7FFFFFFF bytes are refused even for a progressive frame, because twice
    // that distance overflows 32 bits.
    const struct {
        const char* name;
        void (*change)(Target& target);
    } cases[] = {
        {"no pixels", [](Target& target) { target.pixels = nullptr; }},
        {"short rows", [](Target& target) { target.rowBytes = 4 * kWidth - 1; }},
        {"rows that a field can't double", [](Target& target) { target.rowBytes = 0x7FFFFFFF; }},
        {"another width", [](Target& target) { --target.width; }},
        {"another height", [](Target& target) { ++target.height; }},
        {"unknown layout", [](Target& target) { target.output.pixelFormat = 7; }},
        {"a layout for sources only", [](Target& target) { target.output.pixelFormat = kYuvs; }},
        {"a layout without a conversion",
         [](Target& target) { target.output.pixelFormat = kL302; }},
        {"v210 from the bottom",
         [](Target& target) {
             target.output.pixelFormat = kV210;
             target.rowBytes = -target.rowBytes;
         }},
        {"a layout without smaller sizes",
         [](Target& target) {
             target.reduction = 1;
             target.width /= 2;
             target.height /= 2;
         }},
        {"a size that doesn't exist", [](Target& target) { target.reduction = 4; }},
    };
    for (const auto& c : cases) {
        Target target = good;
        c.change(target);
        EXPECT_EQ(ProResDecoder::DecodeFrame(decoder, &chunk, &target, nullptr), kBadArgument)
            << c.name;
        // Checked after every case in the same buffer, which works only because no decode has
        // succeeded yet.
        EXPECT_TRUE(IsUntouched(pixels)) << c.name;
    }
    // After all the refusals the same decoder still takes the good target, and the null pointer
    // for the alpha flag is allowed. A null decoder, chunk or target is not.
    EXPECT_EQ(ProResDecoder::DecodeFrame(decoder, &chunk, &good, nullptr), kSuccess);
    EXPECT_EQ(ProResDecoder::DecodeFrame(nullptr, &chunk, &good, nullptr), kBadArgument);
    EXPECT_EQ(ProResDecoder::DecodeFrame(decoder, nullptr, &good, nullptr), kBadArgument);
    EXPECT_EQ(ProResDecoder::DecodeFrame(decoder, &chunk, nullptr, nullptr), kBadArgument);
    ProResDecoder::Destroy(decoder);
}
