#include "quoncore/hash.h"

#include <algorithm>
#include <bit>
#include <cstring>

namespace quoncore::utility {

namespace {

constexpr uint64_t kFactors[2] = {0x87c37b91114253d5, 0x4cf5ad432745937f};
constexpr size_t kBlockSize = 16;

// The two words of a block, each scrambled for its half of the hash.
std::array<uint64_t, 2> ScrambleBlock(const uint8_t* block) {
    std::array<uint64_t, 2> words;
    std::memcpy(words.data(), block, kBlockSize);
    return {std::rotl(words[0] * kFactors[0], 31) * kFactors[1],
            std::rotl(words[1] * kFactors[1], 33) * kFactors[0]};
}

void MixBlock(std::array<uint64_t, 2>& hash, const uint8_t* block) {
    const std::array<uint64_t, 2> words = ScrambleBlock(block);
    hash[0] = (std::rotl(hash[0] ^ words[0], 27) + hash[1]) * 5 + 0x52dce729;
    hash[1] = (std::rotl(hash[1] ^ words[1], 31) + hash[0]) * 5 + 0x38495ab5;
}

uint64_t Avalanche(uint64_t value) {
    value = (value ^ value >> 33) * 0xff51afd7ed558ccd;
    value = (value ^ value >> 33) * 0xc4ceb9fe1a85ec53;
    return value ^ value >> 33;
}

} // namespace

void UpdateHashState(Murmur3MixerState& state, const void* bytes, size_t count) {
    const auto* from = static_cast<const uint8_t*>(bytes);
    while (count > 0) {
        const size_t begun = state.mCount % kBlockSize;
        const size_t portion = std::min(count, kBlockSize - begun);
        std::copy_n(from, portion, state.mBlock.begin() + ptrdiff_t(begun));
        from += portion;
        count -= portion;
        state.mCount += portion;
        if (begun + portion == kBlockSize) {
            MixBlock(state.mHash, state.mBlock.data());
            state.mBlock = {};
        }
    }
}

Guid GetHashResult(const Murmur3MixerState& state) {
    // A last block that isn't full is only xored in; one of zeroes changes nothing.
    const std::array<uint64_t, 2> words = ScrambleBlock(state.mBlock.data());
    uint64_t first = state.mHash[0] ^ words[0] ^ state.mCount;
    uint64_t second = state.mHash[1] ^ words[1] ^ state.mCount;
    first += second;
    second += first;
    first = Avalanche(first);
    second = Avalanche(second);
    first += second;
    second += first;
    Guid::Bytes result;
    std::memcpy(result.data(), &first, sizeof(first));
    std::memcpy(result.data() + sizeof(first), &second, sizeof(second));
    return Guid::GuidFromBytes(result);
}

} // namespace quoncore::utility
