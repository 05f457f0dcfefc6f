/*
 * Tests the handles that wrap a video frame for callers of a C-style interface: their lifetime,
 * their answers for null, copying between them and the suite that creates them. Pictures are made
 * with CreateKPix, whose owner disposes of the handle, while the suite gives out a bare handle
 * that the caller has to dispose of. The copy tests address pixels from the top left through At,
 * which hides that 'bgra' is stored with the bottom row first.
 */
#include "Tarvel/KPix.h"
#include "Tarvel/Interfaces.h"

#include <gtest/gtest.h>

#include <cstring>
#include <limits>

using namespace quonmediatypes;
using namespace Tarvel;

namespace {

// Of a 'bgra' picture, from the top left.
uint32_t& At(const KPixOwner& pixels, int x, int y) {
    // With a height of 4, y = 0 is row 3 in memory. Nothing checks x and y here, so they must lie
    // inside the picture, and its pixels must take four bytes.
    Rect bounds;
    kpixGetBounds(pixels.get(), &bounds);
    char* const first = kpixGetPixels(pixels.get());
    const int row = bounds.bottom - 1 - y;
    return reinterpret_cast<uint32_t*>(first + row * kpixGetRowbytes(pixels.get()))[x];
}

TEST(KPix, KeepsItsFrameAliveUntilItIsDisposedOf) {
    KPixOwner pixels = CreateKPix(kPixelFormat_bgra, 4, 4, {4, 3});
    // The reference returned here is gone at the end of the statement and a weak pointer owns
    // nothing, so from now on only the handle keeps the frame.
    const std::weak_ptr<Pelmora::IVideoFrame> frame = GetVideoFrameFromKPix(pixels.get()).Shared();
    EXPECT_FALSE(frame.expired());
    EXPECT_EQ(GetUnderlyingVideoFrameAspectRatio(pixels.get()), PixelAspectRatio(4, 3));
    pixels.reset();
    EXPECT_TRUE(frame.expired());
    EXPECT_FALSE(CreateKPix(kPixelFormat_bgra, 4, 0));
}

TEST(KPix, AnswersNothingForANullHandle) {
    EXPECT_EQ(kpixGetPixels(nullptr), nullptr);
    EXPECT_EQ(kpixGetRowbytes(nullptr), 0);
    EXPECT_FALSE(GetVideoFrameFromKPix(nullptr));
    EXPECT_EQ(GetUnderlyingVideoFramePixelFormat(nullptr), PixelFormat());
    EXPECT_EQ(NewKPixFromVideoFrame({}), nullptr);
    // Has no result to check; it only has to return.
    DisposeKPixFromVideoFrame(nullptr);
    const Rect rect{0, 0, 1, 1};
    EXPECT_LT(kpixCopy(nullptr, nullptr, &rect, &rect, 0), 0);
}

TEST(KPix, TellsTheRowBytesOfPlanes) {
    // 130 bytes of luma are padded to 256. The 0 in the next check comes from a valid handle, so
    // it is not only the answer for null.
    EXPECT_EQ(kpixGetRowbytes(CreateKPix(kPixelFormat_nv12, 130, 4).get()), 256);
    EXPECT_EQ(kpixGetRowbytes(CreateKPix(kPixelFormat_Yvi7, 130, 4).get()), 0);
}

TEST(KPixCopy, ClipsToBothPictures) {
    const KPixOwner from = CreateKPix(kPixelFormat_bgra, 5, 4);
    for (int y = 0; y < 4; ++y)
        for (int x = 0; x < 5; ++x)
            At(from, x, y) = uint32_t(10 * y + x + 1);
    const KPixOwner to = CreateKPix(kPixelFormat_bgra, 3, 3);
    // The rectangles shift the picture and do not scale it. Target column 0 would come from source
    // column -1 and stays empty; target (1, 1) comes from source (0, 1), which holds 10 + 0 + 1 =
    // 11. Row 0 is above the target rectangle.
    const Rect fromRect{-1, 1, 10, 10};
    const Rect toRect{0, 1, 10, 10};
    ASSERT_GE(kpixCopy(from.get(), to.get(), &fromRect, &toRect, 0), 0);
    const uint32_t expected[3][3] = {{0, 0, 0}, {0, 11, 12}, {0, 21, 22}};
    for (int y = 0; y < 3; ++y)
        for (int x = 0; x < 3; ++x)
            EXPECT_EQ(At(to, x, y), expected[y][x]) << x << ' ' << y;

    // The width of such a rectangle does not fit in 32 bits, so clipping must not compute it in
    // int32_t. The target rectangle starts right of the 3 pixels there are; copying nothing still
    // counts as success.
    constexpr int32_t kMin = std::numeric_limits<int32_t>::min();
    constexpr int32_t kMax = std::numeric_limits<int32_t>::max();
    const Rect all{kMin, kMin, kMax, kMax};
    const Rect outside{7, 0, 9, 9};
    EXPECT_GE(kpixCopy(from.get(), to.get(), &all, &outside, 0), 0);
    EXPECT_EQ(At(to, 0, 0), 0u);
}

TEST(KPixCopy, ConvertsAndKeepsTheTopLeftPixelThere) {
    const KPixOwner from = CreateKPix(kPixelFormat_bgra, 4, 4);
    // Two pixels, because a pair shares its chroma in the target.
    At(from, 0, 0) = At(from, 1, 0) = 0xFFFF0000; // red
    const KPixOwner to = CreateKPix(kPixelFormat_uyv7, 4, 4);
    const Rect rect{0, 0, 4, 4};
    ASSERT_GE(kpixCopy(from.get(), to.get(), &rect, &rect, 0), 0);
    // U, Y, V, Y of video range red with Rec. 709 weights: luma is 16 + 219 * 0.2126, about 63.
    // Finding it at the very start of memory shows that the rows were turned over.
    const uint8_t red[4] = {102, 63, 240, 63};
    EXPECT_EQ(std::memcmp(kpixGetPixels(to.get()), red, 4), 0);
}

TEST(KPixCreatorSuite, MakesPictureBuffers) {
    const KrSDKKPixCreatorSuite& suite = GetKPixCreatorSuite();
    KPixHand handle = nullptr;
    ASSERT_GE(suite.CreateKPix(&handle, kKPixAccess_ReadWrite, kPixelFormat_v211.code, 50, 4, true,
                               2, 8, 9),
              0);
    EXPECT_EQ(GetUnderlyingVideoFramePixelFormat(handle), kPixelFormat_v211);
    EXPECT_EQ(GetUnderlyingVideoFrameAspectRatio(handle), PixelAspectRatio(8, 9));
    EXPECT_EQ(GetVideoFrameFromKPix(handle)->GetFieldType(), FieldType::LowerFirst);
    EXPECT_EQ(kpixGetRowbytes(handle), 256);
    DisposeKPixFromVideoFrame(handle);
    // The variable still holds the handle disposed of above. A failed call has to clear it, or the
    // caller could dispose of it twice.
    EXPECT_LT(suite.CreateKPix(&handle, kKPixAccess_ReadWrite, 0, 50, 4, false, 0, 1, 1), 0);
    EXPECT_EQ(handle, nullptr);
}

} // namespace
