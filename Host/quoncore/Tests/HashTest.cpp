#include "quoncore/hash.h"

#include <gtest/gtest.h>

#include <string_view>

using namespace quoncore::utility;

namespace {

Guid Hash(std::string_view text, size_t portion) {
    HashValueMixerState state;
    for (; !text.empty(); text.remove_prefix(std::min(portion, text.size())))
        UpdateHashState(state, text.data(), std::min(portion, text.size()));
    return GetHashResult(state);
}

// The first and third are published values of MurmurHash3_x64_128 with seed 0.
TEST(Hash, IsMurmur3InAnyPortions) {
    for (const auto& [text, hash] :
         {std::pair{"", "00000000-0000-0000-0000-000000000000"},
          {"0123456789abcdef", "a7d14acf-946d-e04b-da08-a7635c5bc387"},
          {"The quick brown fox jumps over the lazy dog", "6c1b07bc-7bbc-4be3-4793-9ac4a93c437a"}})
        for (const size_t portion : {1, 7, 16, 100})
            EXPECT_EQ(Hash(text, portion), Guid(hash)) << text << ", " << portion;
    EXPECT_NE(Hash("ab", 2), Hash(std::string_view("ab\0", 3), 3));
}

} // namespace
