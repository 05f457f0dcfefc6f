/*
 * Checks frames in host memory: their size and zeroed content for each listed pixel format, the
 * sizes that are refused, the properties they keep and pass on to clones, the interfaces they
 * offer, and where the rows of a field lie. Most of it works on frames from MakeFrame.
 */
#include "Tarvel/Frames.h"
#include "Pelmora/Pelmora.h"
#include "Tarvel/Interfaces.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <limits>

using namespace quonmediatypes;
using namespace Tarvel;
using quoncore::classref::Query;

namespace {

// Gives an empty reference when the frame is refused, which the test of all formats relies on.
VideoFrameRef MakeFrame(const PixelFormat& format, int32_t width, int32_t height) {
    VideoFrameRef frame;
    CreateVideoFrame(frame, format, width, height, {4, 3}, Pelmora::ColorSpaces::OR709, false,
                     false);
    return frame;
}

TEST(HostFrame, HasZeroedMemoryOfTheFormatsSize) {
    for (const PixelFormatEntry& entry : ListPixelFormats()) {
        // Odd numbers, so that formats which group columns or rows have to round up.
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
    // kMax by 1 is too long for a row, at 16 bytes a pixel. With kMax / 16 a row has 2,147,483,632
    // bytes and still fits, but kMax such rows are far more than can be allocated.
    for (const auto [width, height] :
         {Size{0, 1}, Size{1, 0}, Size{-1, 1}, Size{kMax, 1}, Size{kMax / 16, kMax}}) {
        // Starts out valid, so that the last check shows the failed call emptying it.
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
    // Each call returns the value held before. 0 leaves it unset, 7 is taken, and 8 comes too late
    // and gets 7 back.
    EXPECT_EQ(frame->SetOnceValue(0), 0);
    EXPECT_EQ(frame->SetOnceValue(7), 0);
    EXPECT_EQ(frame->SetOnceValue(8), 7);
    EXPECT_EQ(frame->GetOnceValue(), 7);
    frame->SetRect3({1, 2, 3, 4});
    // After a reset the rectangle is still reported, as the full bounds.
    frame->ResetRect3();
    Rect rect;
    EXPECT_TRUE(frame->GetRect3(rect));
    EXPECT_EQ(rect, frame->GetBounds());

    // The alpha type is part of the pixel format, so setting it exchanges the format of the frame.
    frame->SetAlphaType(AlphaType::Filler);
    EXPECT_EQ(frame->GetPixelFormat(), kPixelFormat_bgrx);
    EXPECT_FALSE(frame->HasAlpha());
    // A format that has no variant with such alpha yields the empty format, while GPU32f stays as
    // it is.
    EXPECT_EQ(WithAlphaType(kPixelFormat_RGB1, AlphaType::Straight), PixelFormat());
    EXPECT_EQ(WithAlphaType(kPixelFormat_GPU32f, AlphaType::Straight), kPixelFormat_GPU32f);

    // Taken after the alpha change, so the clone must have the new format and not the one the
    // frame was created with.
    const VideoFrameRef clone = frame->CloneFrame();
    EXPECT_EQ(clone->GetPixelFormat(), kPixelFormat_bgrx);
    EXPECT_EQ(clone->GetBounds(), frame->GetBounds());
    EXPECT_EQ(clone->GetPixelAspectRatio(), PixelAspectRatio(4, 3));
}

TEST(HostFrame, OffersItsInterfacesByName) {
    const VideoFrameRef frame = MakeFrame(kPixelFormat_bgra, 4, 4);
    // The very same object has to come back, not a wrapper around it.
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
    // Rows of uyv7 lie top down, those of bgra bottom up. With 4 rows of bgra, the top row is
    // memory row 3, so the upper field has rows 3 and 1 and begins at 1. With 5 rows it has 4, 2
    // and 0 and begins at 0.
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

} // namespace
