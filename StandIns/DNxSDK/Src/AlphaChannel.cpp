/*
 * Turns the alpha of a plain picture into a tail of bytes that can stand behind a coded frame, and
 * back. Going out, TakeAlpha gathers the samples row by row and CodeAlpha packs them behind a
 * Header in pieces, each a token with its samples. Coming back, ReadAlpha checks the tail and
 * unpacks it, and PutAlpha writes the samples into a picture, changing their depth where the two
 * differ. Samples are held in 16 bits but keep the values of their own depth, which
 * AlphaChannel::bits tells. No state is kept between calls.
 */
#include "AlphaChannel.h"

#include <algorithm>
#include <cstring>
#include <limits>

namespace DNxSDK {

namespace {

using FFmpegBridge::PictureTarget;
using FFmpegBridge::PictureView;

constexpr char kMark[4] = {'D', 'N', 'X', 'a'};
struct Header {
    char mark[4];
    uint32_t bits;
    uint32_t codedBytes;
};

// A token of 16 bits stands before each piece: so many samples less one, and whether they are all
// like the one that follows.
constexpr uint16_t kRun = 0x8000;
// The count less one has to fit in the 15 bits below kRun: 32768 samples give 0x7FFF.
constexpr size_t kLongestPiece = kRun;
constexpr size_t kShortestRun = 8; // pays for its token and for the next one

// From 0 and the largest value of one depth to those of the other.
uint16_t ChangeDepth(uint16_t sample, int from, int to) {
    if (from == to)
        return sample;
    // 257 is 65535 / 255, so 255 becomes 65535 and returns as 255. Downwards the nearest value is
    // taken: 128 gives 0 and 129 gives 1.
    return to == 16 ? uint16_t(sample * 257) : uint16_t((sample + 128) / 257);
}

template<class Sample, class Byte, class Visit>
void ForEachAlpha(const RawLayout& layout, const FFmpegBridge::BasicPicture<Byte>& picture,
                  Visit visit) {
    // samplesOfPixel and alphaPlace count samples, so both are scaled to bytes.
    const auto step = layout.samplesOfPixel * ptrdiff_t(sizeof(Sample));
    for (int y = 0; y < picture.height; ++y) {
        Byte* sample = picture.planes[0] + picture.rowSteps[0] * y +
                       layout.alphaPlace * ptrdiff_t(sizeof(Sample));
        for (int x = 0; x < picture.width; ++x, sample += step)
            visit(sample);
    }
}

template<class Sample>
AlphaChannel TakeSamples(const RawLayout& layout, const PictureView& picture) {
    constexpr int kLargest = std::numeric_limits<Sample>::max();
    AlphaChannel alpha{int(8 * sizeof(Sample)), {}};
    // ANDed over the picture, this stays at kLargest only if every sample has all its bits set. An
    // opaque picture thus takes one pass and no memory, and the empty vector tells the caller so.
    int all = kLargest;
    ForEachAlpha<Sample>(layout, picture, [&](const uint8_t* at) {
        Sample sample;
        std::memcpy(&sample, at, sizeof(sample));
        all &= sample;
    });
    if (all == kLargest)
        return alpha;
    alpha.samples.resize(size_t(picture.width) * size_t(picture.height));
    uint16_t* to = alpha.samples.data();
    ForEachAlpha<Sample>(layout, picture, [&](const uint8_t* at) {
        Sample sample;
        std::memcpy(&sample, at, sizeof(sample));
        *to++ = sample;
    });
    return alpha;
}

template<class Sample>
void PutSamples(const AlphaChannel& alpha, const RawLayout& layout, const PictureTarget& picture) {
    // One sample is read for each pixel without a check, so alpha must hold width * height samples
    // of this very picture.
    const uint16_t* from = alpha.samples.data();
    ForEachAlpha<Sample>(layout, picture, [&](uint8_t* at) {
        const auto sample = Sample(ChangeDepth(*from++, alpha.bits, 8 * sizeof(Sample)));
        std::memcpy(at, &sample, sizeof(sample));
    });
}

template<class Value>
void Append(std::vector<uint8_t>& bytes, const Value* values, size_t count) {
    const auto* from = reinterpret_cast<const uint8_t*>(values);
    bytes.insert(bytes.end(), from, from + count * sizeof(Value));
}

size_t CountEqual(std::span<const uint16_t> samples) {
    const auto other = std::ranges::find_if(samples.first(std::min(samples.size(), kLongestPiece)),
                                            [&](uint16_t sample) { return sample != samples[0]; });
    return size_t(other - samples.begin());
}

// Up to where a run begins.
size_t CountOthers(std::span<const uint16_t> samples) {
    // `equal` is the length of the streak that ends at samples[count]. With a 5 and then eight 9s
    // it reaches 8 at count 8, and 8 + 1 - 8 leaves a piece of 1. The answer is never 0, because
    // CodeSamples calls this only after CountEqual has found fewer than kShortestRun.
    size_t count = 1, equal = 1;
    for (; count < std::min(samples.size(), kLongestPiece); ++count) {
        equal = samples[count] == samples[count - 1] ? equal + 1 : 1;
        if (equal == kShortestRun)
            return count + 1 - kShortestRun;
    }
    return count;
}

template<class Sample>
void CodeSamples(std::span<const uint16_t> samples, std::vector<uint8_t>& bytes) {
    while (!samples.empty()) {
        size_t count = CountEqual(samples);
        const bool isRun = count >= kShortestRun;
        if (!isRun)
            count = CountOthers(samples);
        // Ten equal samples give 9 | 0x8000 = 0x8009 and one value; three different ones give 2
        // and three values.
        const auto token = uint16_t((count - 1) | (isRun ? kRun : 0));
        Append(bytes, &token, 1);
        for (const uint16_t value : samples.first(isRun ? 1 : count)) {
            const auto sample = Sample(value);
            Append(bytes, &sample, 1);
        }
        samples = samples.subspan(count);
    }
}

template<class Sample>
bool ReadSamples(std::span<const uint8_t> bytes, std::span<uint16_t> samples) {
    while (!samples.empty()) {
        uint16_t token;
        if (bytes.size() < sizeof(token))
            return false;
        std::memcpy(&token, bytes.data(), sizeof(token));
        bytes = bytes.subspan(sizeof(token));
        const size_t count = size_t(token & ~kRun) + 1;
        const size_t stored = token & kRun ? 1 : count;
        // A count beyond the samples still wanted or the bytes still there ends the reading before
        // this piece is copied.
        if (count > samples.size() || stored * sizeof(Sample) > bytes.size())
            return false;
        for (size_t i = 0; i < stored; ++i) {
            Sample sample;
            std::memcpy(&sample, bytes.data() + i * sizeof(Sample), sizeof(Sample));
            samples[i] = sample;
        }
        // Spreads a run's one sample over the rest of it. For other pieces `stored` equals `count`
        // and the range is empty.
        std::fill(samples.begin() + ptrdiff_t(stored), samples.begin() + ptrdiff_t(count),
                  samples[0]);
        samples = samples.subspan(count);
        bytes = bytes.subspan(stored * sizeof(Sample));
    }
    // Bytes left over after the last sample count as damage, too.
    return bytes.empty();
}

// Before frames had an alpha channel, files put a plain plane or a second frame behind them.
// Readers know those by nothing but their length.
bool LooksLikeOlderAlpha(size_t tailBytes, size_t colorBytes, size_t samples) {
    for (const size_t length : {colorBytes, samples, samples * 10 / 8})
        if (tailBytes == length || tailBytes == length + 4)
            return true;
    return false;
}
constexpr size_t kMostPadding = 6;

} // namespace

AlphaChannel TakeAlpha(const RawLayout& layout, const PictureView& picture) {
    return layout.format.bits == 8 ? TakeSamples<uint8_t>(layout, picture)
                                   : TakeSamples<uint16_t>(layout, picture);
}

void PutAlpha(const AlphaChannel& alpha, const RawLayout& layout, const PictureTarget& picture) {
    if (layout.format.bits == 8)
        PutSamples<uint8_t>(alpha, layout, picture);
    else
        PutSamples<uint16_t>(alpha, layout, picture);
}

size_t LargestAlphaBytes(int width, int height) {
    const size_t samples = size_t(width) * size_t(height);
    // A run saves at least the tokens around it, so the worst case is samples of 16 bits without
    // runs, with a token for every 32768. 1920 x 1080 gives 12 + 4147200 + 130 + 6 = 4147348.
    return sizeof(Header) + samples * 2 + (samples / kLongestPiece + 2) * 2 + kMostPadding;
}

std::vector<uint8_t> CodeAlpha(const AlphaChannel& alpha, size_t colorBytes) {
    std::vector<uint8_t> bytes(sizeof(Header));
    if (alpha.bits == 8)
        CodeSamples<uint8_t>(alpha.samples, bytes);
    else
        CodeSamples<uint16_t>(alpha.samples, bytes);
    // codedBytes is taken before the padding is added, so ReadAlpha never takes the zeros for
    // tokens.
    Header header{{}, uint32_t(alpha.bits), uint32_t(bytes.size() - sizeof(Header))};
    std::memcpy(header.mark, kMark, sizeof(kMark));
    std::memcpy(bytes.data(), &header, sizeof(header));
    // Six lengths at most are refused, so this ends after kMostPadding zeros or sooner.
    while (LooksLikeOlderAlpha(bytes.size(), colorBytes, alpha.samples.size()))
        bytes.push_back(0);
    return bytes;
}

AlphaResult ReadAlpha(std::span<const uint8_t> tail, size_t samples, AlphaChannel& alpha) {
    Header header;
    if (tail.size() < sizeof(header))
        return AlphaResult::None;
    std::memcpy(&header, tail.data(), sizeof(header));
    if (std::memcmp(header.mark, kMark, sizeof(kMark)) != 0)
        return AlphaResult::None;
    tail = tail.subspan(sizeof(header));
    // From here on the mark has matched, so whatever doesn't add up is Damaged and not None.
    // `alpha` may then be partly filled and mustn't be used.
    if (header.codedBytes > tail.size() || (header.bits != 8 && header.bits != 16))
        return AlphaResult::Damaged;
    alpha.bits = int(header.bits);
    alpha.samples.resize(samples);
    const std::span<const uint8_t> coded = tail.first(header.codedBytes);
    const bool isWhole = alpha.bits == 8 ? ReadSamples<uint8_t>(coded, alpha.samples)
                                         : ReadSamples<uint16_t>(coded, alpha.samples);
    return isWhole ? AlphaResult::Found : AlphaResult::Damaged;
}

} // namespace DNxSDK
