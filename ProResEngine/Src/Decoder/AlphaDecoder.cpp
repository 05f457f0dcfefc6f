// Each output layout reads the alpha plane in a form of its own; a decoder writes that form.
#include "Decoder/BitReader.h"
#include "ProResEngine/ProResDecoder.h"
#include "Syntax/AlphaCodes.h"
#include "Syntax/PixelFormats.h"

#include <algorithm>
#include <cstddef>

using namespace ProResCodec;
using namespace ProResPixelFormat;

namespace ProResDecoder {
namespace {

template<uint32_t Depth>
inline constexpr uint32_t kOpaque = (1u << Depth) - 1;

struct ByteAlpha {
    using Sample = uint8_t;
    template<uint32_t Depth>
    static Sample From(uint32_t alpha) {
        if constexpr (Depth == 8)
            return Sample(alpha);
        // The largest sum, for 65535, still fits in 32 bits and gives 255.
        return Sample((alpha * 65281 + (1u << 23)) >> 24); // alpha / 257, rounded
    }
};

// 16 to 235.
struct VideoByteAlpha {
    using Sample = uint8_t;
    template<uint32_t Depth>
    static Sample From(uint32_t alpha) {
        // Adding 127 rounds to nearest: 0 gives 16, 128 gives 126 and 255 gives 235.
        if constexpr (Depth == 8)
            return Sample(16 + (219 * alpha + 127) / 255);
        return Sample(16 + ((alpha * 56065 + (1u << 23)) >> 24));
    }
};

struct WordAlpha {
    using Sample = uint16_t;
    template<uint32_t Depth>
    static Sample From(uint32_t alpha) {
        // Times 257 repeats the byte in both halves, so 255 becomes 65535.
        return Sample(Depth == 8 ? alpha * 257 : alpha);
    }
};

struct FloatAlpha {
    using Sample = float;
    template<uint32_t Depth>
    static Sample From(uint32_t alpha) {
        return float(alpha * (1.0 / kOpaque<Depth>));
    }
};

// Writes runs of samples row by row.
template<typename Sample>
class PlaneWriter {
public:
    PlaneWriter(uint8_t* plane, uint32_t stride, uint32_t width, uint32_t height)
        : mRow(plane), mStride(stride), mWidth(width), mRows(height) {
        // Without gaps between rows the plane is treated as one long row, so that runs needn't
        // stop at row ends.
        if (stride == width * sizeof(Sample)) {
            mWidth = width * height;
            mRows = 1;
        }
        StartRow();
    }

    bool IsFull() const { return mRows == 0; }

    // What lies behind the last sample is dropped.
    void Write(Sample value, uint32_t count) {
        // A run that just fills the row also enters here, so IsFull turns true with the last
        // sample. After the final row `mNext` is stale, and Write may not be called again.
        while (count >= mLeft) {
            std::fill_n(mNext, mLeft, value);
            count -= mLeft;
            mRow += mStride;
            if (--mRows == 0)
                return;
            StartRow();
        }
        // Most runs are short, and what is written too much here is written again.
        if (mLeft >= kWide) [[likely]] {
            // A fixed count suits vector stores. A run of 3 writes 8 samples but advances by 3,
            // and the next run covers the other 5. The check of `mLeft` keeps them inside the row.
            for (uint32_t i = 0; i < kWide; ++i)
                mNext[i] = value;
            if (count > kWide)
                std::fill_n(mNext + kWide, count - kWide, value);
        } else {
            std::fill_n(mNext, count, value);
        }
        mNext += count;
        mLeft -= count;
    }

private:
    static constexpr uint32_t kWide = 8;

    void StartRow() {
        mNext = reinterpret_cast<Sample*>(mRow);
        mLeft = mWidth;
    }

    uint8_t* mRow;
    uint32_t mStride;
    uint32_t mWidth;
    uint32_t mRows;
    Sample* mNext;
    uint32_t mLeft; // of this row
};

// A leading 1 announces a difference of full depth, a leading 0 the short form. The result may be
// a negative number wrapped to unsigned, so the caller has to mask it.
template<uint32_t Depth>
uint32_t ReadDifference(BitReader& reader) {
    const uint32_t bits = reader.Next32() << 1;
    if (reader.Next32() >> 31) {
        reader.Drop(1 + Depth);
        return bits >> (32 - Depth);
    }
    reader.Drop(1 + kShortDifferenceBits<Depth>);
    return uint32_t(ShortDifference(bits >> (32 - kShortDifferenceBits<Depth>)));
}

// Returns how many samples repeat the value after its first one: a leading 1 means none, otherwise
// a short count follows, and a short count of 0 announces a long one.
uint32_t ReadRun(BitReader& reader) {
    const uint32_t bits = reader.Next32();
    if (bits >> 31) {
        reader.Drop(1);
        return 0;
    }
    const uint32_t shortRun = bits >> (31 - kShortRunBits);
    if (shortRun != 0) {
        reader.Drop(1 + kShortRunBits);
        return shortRun;
    }
    reader.Drop(1 + kShortRunBits + kLongRunBits);
    // The flag and the short count are all zeros here, so the shift leaves just the long count
    // without a mask.
    return bits >> (31 - kShortRunBits - kLongRunBits);
}

// Codes come in pairs, a difference to the previous value and a run. Each pass writes at least one
// sample, so the loop ends whatever the data holds.
template<uint32_t Depth, typename Form>
bool DecodeAlpha(const BitReader& source, uint8_t* plane, uint32_t stride, uint32_t width,
                 uint32_t height) {
    // Works on a copy, so the caller's reader keeps its position.
    BitReader reader = source;
    PlaneWriter<typename Form::Sample> writer(plane, stride, width, height);
    // Prediction starts at opaque and wraps at the depth: with 8 bits, a first difference of 1
    // turns 255 into 0.
    uint32_t alpha = kOpaque<Depth>, common = kOpaque<Depth>;
    while (!writer.IsFull()) {
        reader.Refill(); // enough for both codes
        alpha = (alpha + ReadDifference<Depth>(reader)) & kOpaque<Depth>;
        // Keeps all bits set only while every value is opaque, which answers the question without
        // a branch.
        common &= alpha;
        writer.Write(Form::template From<Depth>(alpha), 1 + ReadRun(reader));
    }
    return common == kOpaque<Depth>;
}

// One output layout with its sample size and a decoder for each depth of coded alpha.
struct AlphaForm {
    uint32_t pixelFormat;
    uint32_t bytesPerSample;
    AlphaDecoder* decode8;
    AlphaDecoder* decode16;
};

template<typename Form>
constexpr AlphaForm MakeForm(uint32_t pixelFormat) {
    return {pixelFormat, sizeof(typename Form::Sample), DecodeAlpha<8, Form>,
            DecodeAlpha<16, Form>};
}

constexpr AlphaForm kAlphaForms[] = {
    MakeForm<ByteAlpha>(kArgb8), MakeForm<ByteAlpha>(kBGRA),      MakeForm<ByteAlpha>(kR408),
    MakeForm<ByteAlpha>(kY408),  MakeForm<WordAlpha>(kB64a),      MakeForm<WordAlpha>(kB64v),
    MakeForm<WordAlpha>(kY416),  MakeForm<VideoByteAlpha>(kV408), MakeForm<FloatAlpha>(kR4fl)};

} // namespace

// `decode` stays null when alpha is skipped, when the layout isn't in the table and when the alpha
// type is neither 8-bit nor 16-bit. In the last case `bytesPerSample` is set all the same, so
// callers have to test `decode`.
AlphaDecoderEntry* SelectAlphaDecoder(AlphaDecoderEntry* entry, uint32_t alphaType,
                                      uint32_t outputFormat, uint8_t skipAlpha) {
    *entry = {alphaType, 0, nullptr};
    if (skipAlpha)
        return entry;
    for (const AlphaForm& form : kAlphaForms) {
        if (form.pixelFormat != outputFormat)
            continue;
        entry->bytesPerSample = form.bytesPerSample;
        entry->decode = alphaType == kAlpha8    ? form.decode8
                        : alphaType == kAlpha16 ? form.decode16
                                                : nullptr;
    }
    return entry;
}

} // namespace ProResDecoder
