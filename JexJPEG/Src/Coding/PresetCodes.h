#pragma once

#include "Coding/CodeTable.h"

#include <cstdint>

namespace JexJPEG::Impl {

// Huffman tables for a quality, without looking at the picture. The first table of a class that an
// image uses is made for luma, all others for chroma. Qualities 0 to 12 have tables of their own,
// from coarse to fine; any other number takes the middle ones.
CodeLists PresetLists(CodeClass codeClass, uint32_t quality, bool forChroma);

} // namespace JexJPEG::Impl
