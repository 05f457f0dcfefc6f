/*
 * Tests a frame that stays undecoded until its pixels are asked for, with a software device
 * standing in for hardware. RowsFrame takes its picture as decode parameters, one brightness for
 * each row, and paints it only when a conversion runs. The conversion to host memory goes through
 * a frame on the device, so the CPU route exercises the GPU method too. The fixture registers a
 * device for each test and holds the same frame twice: by its own type, to reach the test flags,
 * and as a plain reference, to query interfaces.
 */
#include "Tarvel/HardwareResident.h"

#include "Dravik/CommandQueue.h"
#include "Dravik/SoftwareDevice.h"
#include "Pelmora/Pelmora.h"

#include <gtest/gtest.h>

#include <vector>

using namespace quonmediatypes;
using namespace Tarvel;
using quoncore::classref::Query;

namespace {

// Its picture is one colour for each row.
class RowsFrame final : public HardwareResidentVideoFrame {
public:
    RowsFrame(int32_t width, int32_t height, std::shared_ptr<Dravik::Device> device)
        : HardwareResidentVideoFrame(kPixelFormat_BGra, width, height, {}, {}, std::move(device)) {}

    int32_t SetDecodeParams(std::any params) override {
        // The pointer form of any_cast gives null for a record of another type instead of
        // throwing. The old rows are dropped as well, so after a refused record there is nothing
        // to convert.
        const auto* rows = std::any_cast<std::shared_ptr<std::vector<float>>>(&params);
        mRows = rows ? *rows : nullptr;
        return mRows ? kResult_Success : kResult_Failed;
    }
    int64_t GetSampleSize() const override { return mRows ? int64_t(mRows->size()) : 0; }
    VideoFrameRef CloneFrame() override { return {}; }

    int32_t ConvertToGPUVideoFrameImpl(const VideoFrameRef& target, RenderQuality,
                                       const std::shared_ptr<Dravik::ColorConvertParams>&,
                                       const quoncore::utility::Guid&) override {
        if (!mRows)
            return kResult_Failed;
        const auto device = Query<ICompletionEventVideoFrame>(target)->GetDevice();
        // Noted during the conversion, because the access is given back before the test can look.
        holdsAccess = device->CurrentThreadHasExclusiveAccess();
        const int32_t width = GetBounds().right;
        std::vector<float> picture;
        // Three equal floats for each pixel: rows {1, 0.2} at width 3 give nine times 1, then nine
        // times 0.2. There must be a value for each row of the bounds, since the height passed on
        // below comes from there.
        for (const float row : *mRows)
            picture.insert(picture.end(), size_t(width) * 3, row);
        return Dravik::SwizzleRGB32ftoBGRA32f(
            device, picture.data(), size_t(width) * 12, width, GetBounds().bottom,
            Query<IGPUVideoFrameMemoryAccess>(target)->GetDeviceAddress(), target->GetPixelFormat(),
            Query<IVideoFrame2DPixelMemoryAccess>(target)->GetRowBytes(), nullptr, {});
    }
    int32_t ConvertToCPUVideoFrameImpl(const VideoFrameRef& target) override {
        return ConvertThroughGPUFrame(target, kPixelFormat_GPU16f, "RowsFrame");
    }
    bool OffersHostFrame() const override { return offersEverything; }
    bool OffersInterOpMemory() const override { return offersEverything; }
    bool HasMemory() const override { return offersEverything; }

    bool holdsAccess = false;
    bool offersEverything = false;

private:
    std::shared_ptr<std::vector<float>> mRows;
};

struct HardwareResident : testing::Test {
    // The body runs before the members go, so the device is unregistered while the frames still
    // hold it.
    ~HardwareResident() override { device->Unregister(); }

    // Has to stay ahead of the frame, which is built from it.
    std::shared_ptr<Dravik::SoftwareDevice> device = Dravik::SoftwareDevice::Register({});
    std::shared_ptr<RowsFrame> resident = std::make_shared<RowsFrame>(3, 2, device);
    VideoFrameRef frame = resident;
};

TEST_F(HardwareResident, OffersWhatItSays) {
    const auto canFind = [&](std::string_view name) {
        return frame->QueryInterface(name) != nullptr;
    };
    EXPECT_TRUE(canFind("Pelmora::IVideoFrame"));
    EXPECT_TRUE(canFind("Tarvel::HardwareResidentVideoFrame"));
    EXPECT_TRUE(canFind("Tarvel::IHardwareResidentVideoFrame"));
    EXPECT_TRUE(canFind("Tarvel::IHardwareResidentFrameConversion"));
    EXPECT_TRUE(canFind("Tarvel::IHardwareResidentGPUFrameConversion"));
    EXPECT_TRUE(canFind("Tarvel::IHardwareResidentCPUFrameConversion"));
    for (const bool offers : {false, true}) {
        // The flag changes on a frame that was already queried, so an earlier answer must not be
        // remembered.
        resident->offersEverything = offers;
        EXPECT_EQ(canFind("Tarvel::IHardwareResidentInterOpMemoryAccess"), offers);
        EXPECT_EQ(canFind("Tarvel::IHostVideoFrame"), offers);
        EXPECT_EQ(canFind("Tarvel::IVideoFrameMemoryAccess"), offers);
        EXPECT_EQ(canFind("Tarvel::IVideoFrame2DPixelMemoryAccess"), offers);
    }
    EXPECT_FALSE(canFind("Tarvel::IGPUVideoFrame"));
}

TEST_F(HardwareResident, IsDecodedWhenPixelsAreWanted) {
    VideoFrameRef target;
    CreateVideoFrame(target, kPixelFormat_bgra, 3, 2, {}, {}, false, false);
    const auto* const pixels =
        static_cast<const uint8_t*>(Query<IVideoFrameMemoryAccess>(target)->GetAddress());
    const auto conversion = Query<IHardwareResidentCPUFrameConversion>(frame);
    const auto parameters = Query<IHardwareResidentVideoFrame>(frame);

    EXPECT_EQ(parameters->SetDecodeParams(std::string("another record")), kResult_Failed);
    // Without rows the GPU step fails, and its result has to reach the caller of the CPU
    // conversion.
    EXPECT_EQ(conversion->ConvertToCPUVideoFrame(target), kResult_Failed);
    EXPECT_EQ(parameters->SetDecodeParams(
                  std::make_shared<std::vector<float>>(std::vector<float>{1, 0.2f})),
              0);
    // The failure is used up by one launch: the same conversion succeeds below without a reset.
    device->Fail(Dravik::DeviceCall::Launch);
    EXPECT_EQ(conversion->ConvertToCPUVideoFrame(target), kResult_Failed);
    EXPECT_EQ(pixels[0], 0); // untouched

    EXPECT_EQ(conversion->ConvertToCPUVideoFrame(target), 0);
    // 0.2 of 255 is 51.
    EXPECT_EQ(pixels[0], 51); // the bottom row comes first
    // Byte 23 is the alpha of the last pixel in the top row. The source has no alpha, so it has to
    // come out opaque.
    EXPECT_EQ(pixels[2 * 3 * 4 - 1], 255);
    EXPECT_TRUE(resident->holdsAccess);
    EXPECT_FALSE(device->CurrentThreadHasExclusiveAccess());
    // Neither the failed nor the finished conversion may leave its frame on the device behind.
    EXPECT_EQ(device->GetAllocatedMemory(), 0u);

    EXPECT_EQ(conversion->ConvertToCPUVideoFrame({}), kResult_Failed);
    EXPECT_EQ(conversion->ConvertToCPUVideoFrame(frame), kResult_Failed); // has no memory
    EXPECT_LT(std::make_shared<RowsFrame>(3, 2, nullptr)->ConvertToCPUVideoFrame(target), 0);
}

} // namespace
