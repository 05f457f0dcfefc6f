#include "Pictures/PackedRows.h"

#include "Pictures/PackedOrder.h"
#include "Pictures/Sampling.h"

#include <algorithm>
#include <cstring>
#include <type_traits>
#include <utility>

namespace FFmpegBridge {
namespace {

constexpr int kMostPixels = 6; // of a group

template<class Number>
using Unaligned [[gnu::aligned(1), gnu::may_alias]] = Number;

// The samples of one group as one number, where that is possible: a row then is a plain loop over
// whole numbers, which compilers turn into vector code.
template<class Word, int kSamples>
struct GroupNumber {
    static constexpr size_t kBytes = sizeof(Word) * kSamples;
    static constexpr bool kExists = kBytes == 4 || kBytes == 8;
    using Type = std::conditional_t<kBytes == 4, uint32_t, uint64_t>;
};

template<class Word, PackedOrder kOrder>
auto GroupsOf(const uint8_t* row) {
    using Group = GroupNumber<Word, kOrder.samples>;
    if constexpr (Group::kExists) {
        return [numbers = reinterpret_cast<const Unaligned<typename Group::Type>*>(row)](
                   int group, int place) {
            return Word(numbers[group] >> 8 * int(sizeof(Word)) * place);
        };
    } else {
        return [words = reinterpret_cast<const Word*>(row)](int group, int place) {
            return words[group * kOrder.samples + place];
        };
    }
}

template<class Word, PackedOrder kOrder>
void SplitRow(const uint8_t* row, const std::array<uint16_t*, 4>& components, int width,
              int shiftOfWords) {
    const int wordShift = sizeof(Word) == 1 ? 0 : shiftOfWords;
    const auto sample = GroupsOf<Word, kOrder>(row);
    const int groups = (width + kOrder.pixels - 1) / kOrder.pixels;
    auto split = [&]<int kComponent>() {
        constexpr int kPlace = kOrder.places[size_t(kComponent)];
        if constexpr (kPlace >= 0) {
            uint16_t* const __restrict to = components[size_t(kComponent)];
            if constexpr (kOrder.pixels == 2 && (kComponent == 0 || kComponent == kAlpha)) {
                constexpr int kSecond = kComponent == 0 ? kOrder.secondLuma : kOrder.secondAlpha;
                auto* const __restrict pairs = reinterpret_cast<Unaligned<uint32_t>*>(to);
                for (int group = 0; group < groups; ++group)
                    pairs[group] = uint32_t(sample(group, kPlace) >> wordShift) |
                                   uint32_t(sample(group, kSecond) >> wordShift) << 16;
            } else {
                for (int group = 0; group < groups; ++group)
                    to[group] = uint16_t(sample(group, kPlace) >> wordShift);
            }
        }
    };
    split.template operator()<0>();
    split.template operator()<1>();
    split.template operator()<2>();
    split.template operator()<3>();
}

// The sample of a component at a place in a group.
template<PackedOrder kOrder, int kPlace>
uint32_t PlacedSample(const std::array<const uint16_t*, 4>& components, int group) {
    if constexpr (kPlace == kOrder.places[0])
        return components[0][group * kOrder.pixels];
    else if constexpr (kPlace == kOrder.places[1])
        return components[1][group];
    else if constexpr (kPlace == kOrder.places[2])
        return components[2][group];
    else if constexpr (kPlace == kOrder.places[3])
        return components[3][group * kOrder.pixels];
    else
        return components[kPlace == kOrder.secondLuma ? 0 : 3][group * kOrder.pixels + 1];
}

template<class Word, PackedOrder kOrder>
void JoinGroups(const std::array<const uint16_t*, 4>& rows, uint8_t* row, int groups,
                int shiftOfWords) {
    const int wordShift = sizeof(Word) == 1 ? 0 : shiftOfWords;
    const std::array<const uint16_t*, 4> components = rows; // a copy that no row can overwrite
    using Group = GroupNumber<Word, kOrder.samples>;
    if constexpr (Group::kExists) {
        using Number = typename Group::Type;
        constexpr int kBits = 8 * sizeof(Word);
        auto* const __restrict to = reinterpret_cast<Unaligned<Number>*>(row);
        for (int group = 0; group < groups; ++group)
            to[group] = (Number(PlacedSample<kOrder, 0>(components, group)) |
                         Number(PlacedSample<kOrder, 1>(components, group)) << kBits |
                         Number(PlacedSample<kOrder, 2>(components, group)) << 2 * kBits |
                         Number(PlacedSample<kOrder, 3>(components, group)) << 3 * kBits)
                        << wordShift;
    } else {
        auto* const __restrict to = reinterpret_cast<Word*>(row);
        auto join = [&]<int... kPlace>(int group, std::integer_sequence<int, kPlace...>) {
            ((to[group * kOrder.samples + kPlace] =
                  Word(PlacedSample<kOrder, kPlace>(components, group) << wordShift)),
             ...);
        };
        for (int group = 0; group < groups; ++group)
            join(group, std::make_integer_sequence<int, kOrder.samples>());
    }
}

// A last group of fewer pixels than a whole one, with its last samples repeated.
struct LastGroup {
    std::array<std::array<uint16_t, kMostPixels>, kComponents> samples{};
    std::array<const uint16_t*, kComponents> components{};

    // `subsampled` tells whether two pixels share a sample of the second and third component.
    LastGroup(const std::array<const uint16_t*, 4>& row, int start, int width, bool subsampled) {
        for (size_t component = 0; component < kComponents; ++component) {
            if (!row[component])
                continue;
            const int shift = subsampled && (component == 1 || component == 2) ? 1 : 0;
            const int last = Reduced(width, shift) - 1;
            for (int at = 0; at < kMostPixels; ++at)
                samples[component][size_t(at)] =
                    row[component][std::min((start >> shift) + at, last)];
            components[component] = samples[component].data();
        }
    }
};

template<class Word, PackedOrder kOrder>
void JoinRow(const std::array<const uint16_t*, 4>& components, uint8_t* row, int width,
             int wordShift) {
    const int groups = width / kOrder.pixels;
    JoinGroups<Word, kOrder>(components, row, groups, wordShift);
    if (const int start = groups * kOrder.pixels; start < width) {
        const LastGroup last(components, start, width, true);
        JoinGroups<Word, kOrder>(
            last.components, row + size_t(groups * kOrder.samples) * sizeof(Word), 1, wordShift);
    }
}

// Six pixels in four words of three samples each: Cb0 Y0 Cr0, Y1 Cb1 Y2, Cr1 Y3 Cb2, Y4 Cr2 Y5.
void SplitV210(const uint8_t* row, const std::array<uint16_t*, 4>& components, int width, int) {
    uint16_t* __restrict luma = components[0];
    uint16_t* __restrict cb = components[1];
    uint16_t* __restrict cr = components[2];
    for (int x = 0; x < width; x += 6, row += 16, luma += 6, cb += 3, cr += 3) {
        uint32_t words[4];
        std::memcpy(words, row, sizeof(words));
        auto sample = [&](int word, int place) {
            return uint16_t(words[word] >> 10 * place & 0x3FF);
        };
        cb[0] = sample(0, 0), luma[0] = sample(0, 1), cr[0] = sample(0, 2);
        luma[1] = sample(1, 0), cb[1] = sample(1, 1), luma[2] = sample(1, 2);
        cr[1] = sample(2, 0), luma[3] = sample(2, 1), cb[2] = sample(2, 2);
        luma[4] = sample(3, 0), cr[2] = sample(3, 1), luma[5] = sample(3, 2);
    }
}

void JoinV210Groups(const std::array<const uint16_t*, 4>& components, uint8_t* row, int groups) {
    const uint16_t* __restrict luma = components[0];
    const uint16_t* __restrict cb = components[1];
    const uint16_t* __restrict cr = components[2];
    for (int group = 0; group < groups; ++group, row += 16, luma += 6, cb += 3, cr += 3) {
        auto word = [](uint32_t low, uint32_t middle, uint32_t high) {
            return low | middle << 10 | high << 20;
        };
        const uint32_t words[4] = {word(cb[0], luma[0], cr[0]), word(luma[1], cb[1], luma[2]),
                                   word(cr[1], luma[3], cb[2]), word(luma[4], cr[2], luma[5])};
        std::memcpy(row, words, sizeof(words));
    }
}

void JoinV210(const std::array<const uint16_t*, 4>& components, uint8_t* row, int width, int) {
    const int groups = width / 6;
    JoinV210Groups(components, row, groups);
    if (const int start = groups * 6; start < width)
        JoinV210Groups(LastGroup(components, start, width, true).components, row + groups * 16, 1);
}

template<size_t... kIndex>
PackedRowFunctions Find(const PictureFormat& format, std::index_sequence<kIndex...>) {
    PackedRowFunctions functions{};
    auto consider = [&]<PackedOrder kOrder>() {
        if (kOrder.order != format.order)
            return;
        if (WordBytes(format) == 1)
            functions = {SplitRow<uint8_t, kOrder>, JoinRow<uint8_t, kOrder>};
        else
            functions = {SplitRow<uint16_t, kOrder>, JoinRow<uint16_t, kOrder>};
    };
    (consider.template operator()<kPackedOrders[kIndex]>(), ...);
    return functions;
}

} // namespace

PackedRowFunctions PackedRowsOf(const PictureFormat& format) {
    if (format.order == SampleOrder::V210)
        return {SplitV210, JoinV210};
    return Find(format, std::make_index_sequence<kPackedOrders.size()>());
}

} // namespace FFmpegBridge
