// The three smallest sizes, whose blocks have one row or one column.
#include "Stores/PixelStores.h"
#include "Stores/ScalarLayouts.h"

namespace ProResDecoder {
namespace {

using ProResCodec::kChroma422;
using ProResCodec::kChroma444;

// Gives one layout at three sizes for a fixed chroma format and alpha choice. The last two
// arguments count halvings of an 8 x 8 block's sides: 2 leaves two samples (8 >> 2), 3 leaves one
// (8 >> 3).
template<typename Layout, uint32_t ChromaFormat, bool HasAlpha>
constexpr std::array<StoreMember, 3> MakeSmallestMembers() {
    return {
        MakeMember<ScalarLayout<Layout>, ChromaFormat, HasAlpha, 2, 3>(),
        MakeMember<ScalarLayout<Layout>, ChromaFormat, HasAlpha, 3, 2>(),
        MakeMember<ScalarLayout<Layout>, ChromaFormat, HasAlpha, 3, 3>(),
    };
}

// Ten lists of three make 30 members. "2vuy" has no place for alpha, so it needs no form that
// reads the plane; the other two layouts come with and without.
constexpr auto kMembers = JoinMembers(MakeSmallestMembers<Scalar2vuy, kChroma422, false>(),
                                      MakeSmallestMembers<Scalar2vuy, kChroma444, false>(),
                                      MakeSmallestMembers<ScalarR408, kChroma422, true>(),
                                      MakeSmallestMembers<ScalarR408, kChroma422, false>(),
                                      MakeSmallestMembers<ScalarR408, kChroma444, true>(),
                                      MakeSmallestMembers<ScalarR408, kChroma444, false>(),
                                      MakeSmallestMembers<ScalarY408, kChroma422, true>(),
                                      MakeSmallestMembers<ScalarY408, kChroma422, false>(),
                                      MakeSmallestMembers<ScalarY408, kChroma444, true>(),
                                      MakeSmallestMembers<ScalarY408, kChroma444, false>());

} // namespace

// A view, not a copy: the array has static storage, so the span stays valid. With constinit it is
// ready before any dynamic initialiser runs.
constinit const std::span<const StoreMember> kSmallBlockStores = kMembers;

} // namespace ProResDecoder
