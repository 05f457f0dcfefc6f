/*
 * Decides how decoded macroblocks reach the output and records it in a PixelStoreSelection. The
 * output format is first mapped to the one that macroblocks are stored in, then the tables are
 * searched for a store function that fits this format, the chroma, the reduction and the alpha.
 * Where the two formats differ, rows have to be converted afterwards, which is possible only at
 * full size.
 */
#include "Decoder/RowFinishing.h"
#include "ProResEngine/ProResDecoder.h"
#include "Stores/StoreTables.h"
#include "Syntax/Macroblock.h"
#include "Syntax/PixelFormats.h"

#include <algorithm>

using namespace ProResPixelFormat;
using ProResCodec::kChroma422;
using ProResCodec::kMacroblockSize;

namespace ProResDecoder {
namespace {

struct WantedStore {
    uint32_t storeFormat;
    uint32_t chromaFormat;
    uint32_t hReduction;
    uint32_t vReduction;
    bool alpha;

    // A member that doesn't write alpha also serves a request with alpha; writing alpha that
    // wasn't asked for is what gets refused.
    bool IsServedBy(const StoreMember& member) const {
        return member.storeFormat == storeFormat && member.chromaFormat == chromaFormat &&
               member.hReduction == hReduction && member.vReduction == vReduction &&
               (!member.alpha || alpha);
    }
};

// One that writes the alpha goes before one that doesn't.
const StoreMember* FindStore(const WantedStore& wanted, Processor::InstructionSet instructionSet) {
    const StoreMember* best = nullptr;
    // The first match stays unless one that writes alpha turns up later, so the order of the
    // families decides between equals. `best` points into the tables, not into this temporary
    // list.
    for (const std::span<const StoreMember>& family :
         {kPacked422Stores, kYCbCrAStores, kFloatStores, kSmallBlockStores,
          SelectRgbStores(instructionSet)})
        for (const StoreMember& member : family)
            if (wanted.IsServedBy(member) && (!best || member.alpha))
                best = &member;
    return best;
}

// 4:2:2 pictures become RGB by whole rows, since the chroma between two pixels needs both.
uint32_t SelectStoreFormat(uint32_t pixelFormat, uint32_t chromaFormat) {
    if (pixelFormat == kV210)
        return kW216;
    const bool isRgb = CanConvertRows(pixelFormat) || pixelFormat == kL302;
    return chromaFormat == kChroma422 && isRgb ? kV216 : pixelFormat;
}

} // namespace

PixelStoreSelection* SelectPixelStore(PixelStoreSelection* selection,
                                      const OutputDescription* description, uint32_t chromaFormat,
                                      uint32_t hReduction, uint32_t vReduction, uint8_t alpha,
                                      Processor::InstructionSet instructionSet) {
    const uint32_t storeFormat = SelectStoreFormat(description->pixelFormat, chromaFormat);
    const Description* layout = Find(storeFormat);
    *selection = {.description = description, .chromaFormat = chromaFormat, .alpha = alpha};
    selection->direct = storeFormat == description->pixelFormat;
    selection->storeFormat = storeFormat;
    // Measured in the stored format, not the output's: with 4 bytes per pixel and hReduction 1,
    // (16 >> 1) * 4 = 32. An unknown format gives 0.
    selection->macroblockBytes =
        layout ? int32_t((kMacroblockSize >> hReduction) * layout->bytesPerPixel) : 0;

    // Reduced rows have no conversion.
    if (!selection->direct &&
        (hReduction != 0 || vReduction != 0 || !CanConvertRows(description->pixelFormat)))
        return selection;
    const StoreMember* member =
        FindStore({storeFormat, chromaFormat, hReduction, vReduction, alpha != 0}, instructionSet);
    // Without a match `store` keeps its default, as in the return above, though the formats are
    // already filled in.
    if (!member)
        return selection;
    // What streams past the caches is slow to read again.
    const bool isReadAgain = !selection->direct || description->postProcess ||
                             CompletesChroma(storeFormat, chromaFormat);
    selection->store = member->store;
    selection->alignedStore = isReadAgain ? member->store : member->alignedStore;
    selection->streaming = member->streaming && !isReadAgain;
    return selection;
}

} // namespace ProResDecoder
