// The standard texture blocks, decoded into 'bgra' pixels. Our own decoder because libsquish, whose
// rules and results it has, takes 12 to 36 times as long.
#pragma once

#include "Hap/BlockRow.h"

namespace Wendrix::Hap {

inline constexpr size_t kDXT1BlockBytes = 8;
inline constexpr size_t kDXT5BlockBytes = 16;
inline constexpr size_t kRGTC1BlockBytes = 8;

// Of RGB textures: the black that blocks of three colours have beside them is opaque too.
BlockRowDecoder DecodeDXT1Row;
BlockRowDecoder DecodeDXT5Row;
// Replaces the alpha of the pixels and keeps their colours.
BlockRowDecoder DecodeRGTC1AlphaRow;

} // namespace Wendrix::Hap
