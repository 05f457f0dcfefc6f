// The codebooks in a form without cases, for coders that compute many codes at once.
#pragma once

#include "Syntax/Codebooks.h"

#include <cstddef>
#include <cstdint>

namespace ProResEncoder {

// By the previous run or magnitude: a code is x = value + offset in 2 * log2(x) + base bits. Only
// values below `unary` differ: they are Golomb-Rice codes in which the stop bit, whose weight is
// `stop`, comes first or has no bits behind it.
struct alignas(16) BookShapes {
    uint8_t offset[16]; // one more, so that it isn't negative
    uint8_t base[16];   // two more
    uint8_t unary[16];
    uint8_t stop[16];
    uint8_t unaryLength; // 0: the larger one of value + 1 and `stop`
};

template<size_t Count>
constexpr BookShapes MakeShapes(const ProResCodec::CodebookIndex (&books)[Count]) {
    BookShapes shapes{};
    for (size_t previous = 0; previous < 16; ++previous) {
        const auto [rice, exponential, switchBits] =
            ProResCodec::kCodebooks[books[previous < Count ? previous : Count - 1]];
        const int limit = (switchBits + 1) << rice;
        shapes.offset[previous] = uint8_t(1 + (1 << exponential) - limit);
        shapes.base[previous] = uint8_t(2 + 2 + switchBits - exponential);
        // Where the orders follow each other, both kinds of code agree on the last Golomb-Rice
        // values.
        shapes.unary[previous] = uint8_t(exponential == rice + 1 ? switchBits << rice : limit);
        shapes.stop[previous] = uint8_t(1 << rice);
        if (shapes.unary[previous] > 0 && rice > 1) // only one book of a family is like that
            shapes.unaryLength = uint8_t(1 + rice);
    }
    return shapes;
}
inline constexpr BookShapes kDcShapes = MakeShapes(ProResCodec::kDcBooks);
inline constexpr BookShapes kRunShapes = MakeShapes(ProResCodec::kRunBooks);
inline constexpr BookShapes kLevelShapes = MakeShapes(ProResCodec::kLevelBooks);

} // namespace ProResEncoder
