/*
 * Feeds SelectPixelStore a table of pixel formats, chroma formats and reductions and checks what
 * it fills into a PixelStoreSelection. The selection says whether there is a store for the
 * combination, which layout that store writes, whether this is already the requested layout, and
 * whether rows may be streamed past the cache. The second test repeats a streaming case with a
 * post-processing callback, which has to turn streaming off.
 */
#include "ProResEngine/ProResDecoder.h"
#include "Syntax/Macroblock.h"
#include "Syntax/PixelFormats.h"

#include <gtest/gtest.h>

using namespace ProResDecoder;
using namespace ProResPixelFormat;
using ProResCodec::kChroma422;
using ProResCodec::kChroma444;

TEST(StoreSelection, FollowsLayoutChromaFormatAndSize) {
    const struct {
        uint32_t pixelFormat, chromaFormat, h, v;
        // In these cases `direct` holds exactly where storeFormat equals pixelFormat, even for
        // combinations without a store. `streaming` needs more: a store, no reduction, and output
        // that isn't read back.
        bool isSupported, direct, streaming;
        uint32_t storeFormat;
        // The width of a reduced macroblock in the store's layout, 16 >> h pixels: k2vuy with h =
        // 2 gives 4 pixels of 2 bytes, so 8. v plays no part, and the unknown format 7 gives 0.
        int32_t macroblockBytes;
    } cases[] = {
        {kV210, kChroma422, 0, 0, true, false, false, kW216, 64},
        {kV210, kChroma444, 0, 0, true, false, false, kW216, 64},
        {kArgb8, kChroma422, 0, 0, true, false, false, kV216, 64},
        {kArgb8, kChroma444, 0, 0, true, true, true, kArgb8, 64},
        {kV216, kChroma422, 0, 0, true, true, true, kV216, 64},
        {kY416, kChroma422, 0, 0, true, true, false, kY416, 128}, // its chroma is read again
        {kY416, kChroma444, 0, 0, true, true, true, kY416, 128},
        {k2vuy, kChroma422, 2, 3, true, true, false, k2vuy, 8},
        {kR408, kChroma444, 3, 3, true, true, false, kR408, 8},
        {k2vuy, kChroma422, 0, 2, false, true, false, k2vuy, 32},
        {kV216, kChroma422, 1, 1, false, true, false, kV216, 32},
        {kBGRA, kChroma422, 1, 1, false, false, false, kV216, 32},
        {kL302, kChroma422, 0, 0, false, false, false, kV216, 64},
        {kL302, kChroma444, 0, 0, false, true, false, kL302, 64},
        {kYuvs, kChroma422, 0, 0, false, true, false, kYuvs, 32},
        {kV216, 1, 0, 0, false, true, false, kV216, 64},
        {7, kChroma422, 0, 0, false, true, false, 7, 0},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << c.pixelFormat << ' ' << c.chromaFormat << ' ' << c.h);
        const OutputDescription description = {c.pixelFormat, 0, nullptr};
        PixelStoreSelection selection;
        SelectPixelStore(&selection, &description, c.chromaFormat, c.h, c.v, 0);
        // Without support both pointers have to be null, while the other fields are still filled
        // in and compared.
        EXPECT_EQ(selection.store != nullptr, c.isSupported);
        EXPECT_EQ(selection.alignedStore != nullptr, c.isSupported);
        EXPECT_EQ(selection.direct, c.direct);
        EXPECT_EQ(selection.streaming, c.streaming);
        EXPECT_EQ(selection.storeFormat, c.storeFormat);
        EXPECT_EQ(selection.macroblockBytes, c.macroblockBytes);
    }
}

TEST(StoreSelection, KeepsRowsInTheCacheForPostProcessing) {
    const OutputDescription description = {kV216, 0, [](const PostProcessRequest&) {}};
    PixelStoreSelection selection;
    SelectPixelStore(&selection, &description, kChroma422, 0, 0, 0);
    EXPECT_EQ(selection.streaming, 0);
    // The same request without a callback streams, as the table above shows. With one, the aligned
    // store has to fall back to the ordinary one.
    EXPECT_EQ(selection.alignedStore, selection.store);
}
