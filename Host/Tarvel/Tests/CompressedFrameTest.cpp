/*
 * Checks a frame that carries compressed video: it hands out the caller's own memory block and
 * describes the video's size, pixel aspect ratio and field type, but has an empty pixel format. A
 * clone must give the same answers and point to the same memory.
 */
#include "Tarvel/CompressedFrame.h"

#include "Tarvel/Interfaces.h"

#include <gtest/gtest.h>

using namespace quonmediatypes;
using namespace Tarvel;
using quoncore::allocator::RecycledMemory;
using quoncore::classref::Query;

TEST(CompressedFrame, OffersItsMemoryAndDescribesTheVideo) {
    const auto memory = RecycledMemory::Create(100);
    VideoFrameRef frame;
    ASSERT_EQ(
        CreateCompressedVideoFrame(frame, memory, 1920, 1080, {4, 3}, FieldType::LowerFirst, {}),
        0);
    const VideoFrameRef clone = frame->CloneFrame();
    for (const VideoFrameRef& each : {frame, clone}) {
        const auto access = Query<IVideoFrameMemoryAccess>(each);
        EXPECT_EQ(access->GetAddress(), memory->Data());
        EXPECT_EQ(access->GetSize(), 100u);
        EXPECT_EQ(each->GetBounds(), (Rect{0, 0, 1920, 1080}));
        EXPECT_EQ(each->GetPixelAspectRatio(), PixelAspectRatio(4, 3));
        EXPECT_EQ(each->GetFieldType(), FieldType::LowerFirst);
        EXPECT_EQ(each->GetPixelFormat(), PixelFormat());
        // Compressed data has no rows to step through.
        EXPECT_FALSE(Query<IVideoFrame2DPixelMemoryAccess>(each));
    }
    // The frame still holds the valid one from above, so the next check shows that a failed call
    // empties it.
    EXPECT_LT(CreateCompressedVideoFrame(frame, nullptr, 1920, 1080, {}, {}, {}), 0);
    EXPECT_FALSE(frame);
    EXPECT_LT(CreateCompressedVideoFrame(frame, memory, 0, 1080, {}, {}, {}), 0);
}
