#include "Pelmora/Pelmora.h"
#include "Tarvel/Interfaces.h"
#include "Tarvel/KPix.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>
#include <limits>

using namespace quonmediatypes;
using namespace Tarvel;
using quoncore::classref::Query;

namespace {

VideoFrameRef MakeFrame(const PixelFormat& format, int32_t width, int32_t height) {
    VideoFrameRef frame;
    CreateVideoFrame(frame, format, width, height, {4, 3}, Pelmora::ColorSpaces::OR709, false,
                     false);
    return frame;
}

// A picture buffer for the length of a test.
class ScopedKPix {
public:
    ScopedKPix(const PixelFormat& format, int32_t width, int32_t height)
        : mHandle(NewKPixFromVideoFrame(MakeFrame(format, width, height))) {}
    ~ScopedKPix() { DisposeKPixFromVideoFrame(mHandle); }
    ScopedKPix(const ScopedKPix&) = delete;
    ScopedKPix& operator=(const ScopedKPix&) = delete;
    operator KPixHand() const { return mHandle; }

    // Of a 'bgra' picture, from the top left.
    uint32_t& At(int x, int y) const {
        Rect bounds;
        kpixGetBounds(mHandle, &bounds);
        char* row = kpixGetPixels(mHandle) + (bounds.bottom - 1 - y) * kpixGetRowbytes(mHandle);
        return reinterpret_cast<uint32_t*>(row)[x];
    }

private:
    KPixHand mHandle;
};

TEST(HostFrame, HasZeroedMemoryOfTheFormatsSize) {
    for (const PixelFormatEntry& entry : ListPixelFormats()) {
        const VideoFrameRef frame = MakeFrame(entry.format, 47, 5);
        ASSERT_EQ(bool(frame), entry.layout != SampleLayout::Unknown) << entry.format;
        if (!frame)
            continue;
        const auto memory = Query<IVideoFrameMemoryAccess>(frame);
        const auto* bytes = static_cast<const char*>(memory->GetAddress());
        EXPECT_EQ(memory->GetSize(), PixelFormatSize(entry.format, 47, 5));
        EXPECT_TRUE(std::all_of(bytes, bytes + memory->GetSize(), [](char byte) { return !byte; }));
        EXPECT_EQ(Query<IVideoFrame2DPixelMemoryAccess>(frame)->GetRowBytes(),
                  UncompressedPixelFormatRowBytes(entry.format, 47));
    }
}

TEST(HostFrame, IsRefusedWithoutASizeThatFits) {
    constexpr int32_t kMax = std::numeric_limits<int32_t>::max();
    struct Size {
        int32_t width, height;
    };
    for (const auto [width, height] :
         {Size{0, 1}, Size{1, 0}, Size{-1, 1}, Size{kMax, 1}, Size{kMax / 16, kMax}}) {
        VideoFrameRef frame = MakeFrame(kPixelFormat_bgra, 1, 1);
        EXPECT_EQ(CreateVideoFrame(frame, kPixelFormat_BGra, width, height, {}, {}, false, false),
                  int32_t(0xa00f0006));
        EXPECT_FALSE(frame);
    }
}

TEST(HostFrame, KeepsItsProperties) {
    const VideoFrameRef frame = MakeFrame(kPixelFormat_bgra, 100, 50);
    EXPECT_EQ(frame->GetBounds(), (Rect{0, 0, 100, 50}));
    frame->SetOrigin({2, 4}); // the far edge stays
    EXPECT_EQ(frame->GetBounds(), (Rect{0, 0, 100, 50}));
    EXPECT_EQ(frame->SetOnceValue(0), 0);
    EXPECT_EQ(frame->SetOnceValue(7), 0);
    EXPECT_EQ(frame->SetOnceValue(8), 7);
    EXPECT_EQ(frame->GetOnceValue(), 7);
    frame->SetRect3({1, 2, 3, 4});
    frame->ResetRect3();
    Rect rect;
    EXPECT_TRUE(frame->GetRect3(rect));
    EXPECT_EQ(rect, frame->GetBounds());

    frame->SetAlphaType(AlphaType::Filler);
    EXPECT_EQ(frame->GetPixelFormat(), kPixelFormat_bgrx);
    EXPECT_FALSE(frame->HasAlpha());
    EXPECT_EQ(WithAlphaType(kPixelFormat_RGB1, AlphaType::Straight), PixelFormat());
    EXPECT_EQ(WithAlphaType(kPixelFormat_GPU32f, AlphaType::Straight), kPixelFormat_GPU32f);

    const VideoFrameRef clone = frame->CloneFrame();
    EXPECT_EQ(clone->GetPixelFormat(), kPixelFormat_bgrx);
    EXPECT_EQ(clone->GetBounds(), frame->GetBounds());
    EXPECT_EQ(clone->GetPixelAspectRatio(), PixelAspectRatio(4, 3));
}

TEST(HostFrame, OffersItsInterfacesByName) {
    const VideoFrameRef frame = MakeFrame(kPixelFormat_bgra, 4, 4);
    EXPECT_EQ(Query<Pelmora::IVideoFrame>(frame).Get(), frame.Get());
    EXPECT_TRUE(Query<IHostVideoFrame>(frame)->HasMemory());
    EXPECT_FALSE(Query<ICompletionEventVideoFrame>(frame));
}

TEST(HostFrame, FindsTheRowsOfAField) {
    struct Case {
        PixelFormat format;
        int32_t height;
        FieldType type;
        int32_t firstRowInMemory; // of the field that is shown first
    };
    for (const auto& [format, height, type, row] : {
             Case{kPixelFormat_uyv7, 4, FieldType::UpperFirst, 0},
             Case{kPixelFormat_uyv7, 4, FieldType::LowerFirst, 1},
             Case{kPixelFormat_bgra, 4, FieldType::UpperFirst, 1},
             Case{kPixelFormat_bgra, 5, FieldType::UpperFirst, 0},
             Case{kPixelFormat_bgra, 4, FieldType::LowerFirst, 0},
         }) {
        const VideoFrameRef frame = MakeFrame(format, 4, height);
        frame->SetFieldType(type);
        EXPECT_EQ(Query<IVideoFrame2DPixelMemoryAccess>(frame)->GetFirstRowOfField(0), row);
    }
}

TEST(KPix, KeepsItsFrameAliveUntilItIsDisposedOf) {
    VideoFrameRef frame = MakeFrame(kPixelFormat_bgra, 4, 4);
    const std::weak_ptr<Pelmora::IVideoFrame> watch = frame.Shared();
    const KPixHand handle = NewKPixFromVideoFrame(frame);
    frame.Reset();
    EXPECT_FALSE(watch.expired());
    EXPECT_EQ(GetVideoFrameFromKPix(handle).Get(), watch.lock().get());
    EXPECT_EQ(GetUnderlyingVideoFrameAspectRatio(handle), PixelAspectRatio(4, 3));
    DisposeKPixFromVideoFrame(handle);
    EXPECT_TRUE(watch.expired());
}

TEST(KPix, AnswersNothingForANullHandle) {
    EXPECT_EQ(kpixGetPixels(nullptr), nullptr);
    EXPECT_EQ(kpixGetRowbytes(nullptr), 0);
    EXPECT_FALSE(GetVideoFrameFromKPix(nullptr));
    EXPECT_EQ(GetUnderlyingVideoFramePixelFormat(nullptr), PixelFormat());
    EXPECT_EQ(NewKPixFromVideoFrame({}), nullptr);
    DisposeKPixFromVideoFrame(nullptr);
    const Rect rect{0, 0, 1, 1};
    EXPECT_LT(kpixCopy(nullptr, nullptr, &rect, &rect, 0), 0);
}

TEST(KPix, TellsTheRowBytesOfPlanes) {
    EXPECT_EQ(kpixGetRowbytes(ScopedKPix(kPixelFormat_nv12, 130, 4)), 256);
    EXPECT_EQ(kpixGetRowbytes(ScopedKPix(kPixelFormat_Yvi7, 130, 4)), 0);
}

TEST(KPixCopy, ClipsToBothPictures) {
    const ScopedKPix from(kPixelFormat_bgra, 5, 4);
    for (int y = 0; y < 4; ++y)
        for (int x = 0; x < 5; ++x)
            from.At(x, y) = uint32_t(10 * y + x + 1);
    const ScopedKPix to(kPixelFormat_bgra, 3, 3);
    const Rect fromRect{-1, 1, 10, 10};
    const Rect toRect{0, 1, 10, 10};
    ASSERT_GE(kpixCopy(from, to, &fromRect, &toRect, 0), 0);
    const uint32_t expected[3][3] = {{0, 0, 0}, {0, 11, 12}, {0, 21, 22}};
    for (int y = 0; y < 3; ++y)
        for (int x = 0; x < 3; ++x)
            EXPECT_EQ(to.At(x, y), expected[y][x]) << x << ' ' << y;

    constexpr int32_t kMin = std::numeric_limits<int32_t>::min();
    constexpr int32_t kMax = std::numeric_limits<int32_t>::max();
    const Rect all{kMin, kMin, kMax, kMax};
    const Rect outside{7, 0, 9, 9};
    EXPECT_GE(kpixCopy(from, to, &all, &outside, 0), 0);
    EXPECT_EQ(to.At(0, 0), 0u);
}

TEST(KPixCopy, ConvertsAndKeepsTheTopLeftPixelThere) {
    const ScopedKPix from(kPixelFormat_bgra, 4, 4);
    from.At(0, 0) = from.At(1, 0) = 0xFFFF0000; // red
    const ScopedKPix to(kPixelFormat_uyv7, 4, 4);
    const Rect rect{0, 0, 4, 4};
    ASSERT_GE(kpixCopy(from, to, &rect, &rect, 0), 0);
    const uint8_t red[4] = {102, 63, 240, 63};
    EXPECT_EQ(std::memcmp(kpixGetPixels(to), red, 4), 0);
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
    EXPECT_LT(suite.CreateKPix(&handle, kKPixAccess_ReadWrite, 0, 50, 4, false, 0, 1, 1), 0);
    EXPECT_EQ(handle, nullptr);
}

} // namespace
