/*
 * Checks a frame that wraps an object of the caller's under a custom pixel format. The frame and
 * its clone share that object, report the sizes they were given and offer no access to pixels. The
 * object has to live until the last of them is gone.
 */
#include "Tarvel/CustomMemoryFrame.h"

#include <gtest/gtest.h>

using namespace quonmediatypes;
using namespace Tarvel;
using quoncore::classref::Query;

TEST(CustomMemoryFrame, KeepsItsObjectAndOffersNoMemory) {
    constexpr PixelFormat kCustom{FourCharacterCode("@PRB"), kUndescribedProperties};
    auto object = std::make_shared<int>(7);
    const std::weak_ptr<int> alive = object;
    VideoFrameRef frame =
        CreateCustomMemoryVideoFrame(kCustom, object, 1000, 1920, 1080, 1024, {4, 3}, {});
    ASSERT_TRUE(frame);
    // Set before cloning, so that the loop also shows the clone taking it over.
    frame->SetFieldType(FieldType::LowerFirst);
    VideoFrameRef clone = frame->CloneFrame();
    for (const VideoFrameRef& each : {frame, clone}) {
        const auto custom = Query<ICustomMemoryVideoFrame>(each);
        EXPECT_EQ(custom->GetObject(), object);
        EXPECT_EQ(custom->GetSize(), 1000u);
        EXPECT_EQ(custom->GetAllocatedSize(), 1024u);
        EXPECT_EQ(each->GetPixelFormat(), kCustom);
        EXPECT_EQ(each->GetBounds(), (Rect{0, 0, 1920, 1080}));
        EXPECT_EQ(each->GetPixelAspectRatio(), PixelAspectRatio(4, 3));
        EXPECT_EQ(each->GetFieldType(), FieldType::LowerFirst);
        EXPECT_FALSE(Query<IVideoFrameMemoryAccess>(each));
        EXPECT_FALSE(Query<IVideoFrame2DPixelMemoryAccess>(each));
    }
    // With the test's own reference gone, only the clone keeps the object alive after the frame is
    // reset.
    object.reset();
    frame.Reset();
    EXPECT_FALSE(alive.expired());
    clone.Reset();
    EXPECT_TRUE(alive.expired());

    const auto other = std::make_shared<int>();
    // Each call has one thing wrong: no object, a width of 0, and an ordinary pixel format instead
    // of a custom one.
    EXPECT_FALSE(CreateCustomMemoryVideoFrame(kCustom, nullptr, 1, 2, 2, 1, {}, {}));
    EXPECT_FALSE(CreateCustomMemoryVideoFrame(kCustom, other, 1, 0, 2, 1, {}, {}));
    EXPECT_FALSE(CreateCustomMemoryVideoFrame(kPixelFormat_bgra, other, 1, 2, 2, 1, {}, {}));
}
