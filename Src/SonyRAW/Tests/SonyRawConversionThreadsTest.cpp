#include "CodecTest.h"
#include "Recording.h"
#include "SonyRAW/SonyRawVideoFrame.h"

#include <Calls/Calls.h>
#include <Dravik/Event.h>
#include <Dravik/SoftwareDevice.h>
#include <quoncore/modules.h>

#include <atomic>
#include <bit>
#include <chrono>
#include <span>
#include <thread>

using namespace Wendrix;
using namespace quonmediatypes;
using quoncore::classref::Query;
using Tarvel::VideoFrameRef;

namespace {

constexpr int kWidth = kHDWidth / 16, kHeight = kHDHeight / 16;

// A clip whose table has one value for every word.
class Clip {
public:
    explicit Clip(float value, bool usesMatrix = false)
        : mValue(value), mTable(65536, std::bit_cast<uint32_t>(value)) {
        const Bytes& frame = Record(kHDType);
        const auto params = std::make_shared<SonyRawDecodeParams>();
        params->imageWidth = kHDWidth;
        params->imageHeight = kHDHeight;
        params->cameraType = 8;
        params->lutId = quoncore::utility::Guid::CreateUnique();
        params->compressedSample = quoncore::allocator::RecycledMemory::Create(frame.size());
        std::ranges::copy(std::as_bytes(std::span(frame)), params->compressedSample->Data());
        params->lutValues = mTable.data();
        params->kernelValue0 = params->kernelValue1 = params->kernelValue2 = 1;
        params->kernelValue5 = 1;
        params->useMatrix = usesMatrix;
        params->matrix = {1, 0, 0, 0, 1, 0, 0, 0, 1};
        CreateSonyRawVideoFrame(mResident, kPixelFormat_GPU16f, kWidth, kHeight, {}, {});
        Query<Tarvel::IHardwareResidentVideoFrame>(mResident)->SetDecodeParams(params);
    }

    void ConvertToHostFrame() const {
        VideoFrameRef target;
        Tarvel::CreateVideoFrame(target, kPixelFormat_BGrx, kWidth, kHeight, {}, {}, false, false);
        ASSERT_EQ(
            Query<Tarvel::IHardwareResidentCPUFrameConversion>(mResident)->ConvertToCPUVideoFrame(
                target),
            0);
        ExpectValue(Query<Tarvel::IVideoFrameMemoryAccess>(target)->GetAddress());
    }
    static VideoFrameRef MakeGPUFrame(const std::shared_ptr<Dravik::Device>& device) {
        VideoFrameRef frame;
        Tarvel::CreateGPUVideoFrame(frame, device, kPixelFormat_GPU32f, kWidth, kHeight, {},
                                    FieldType::Progressive, {}, {}, 0, 0, 0, nullptr, {}, false);
        return frame;
    }
    // Whether its device has taken it.
    bool ConvertTo(const VideoFrameRef& target) const {
        if (Query<Tarvel::IHardwareResidentGPUFrameConversion>(mResident)->ConvertToGPUVideoFrame(
                target, RenderQuality::Maximum, nullptr, {}) != 0)
            return false;
        Query<Tarvel::ICompletionEventVideoFrame>(target)->GetEvent()->Wait();
        ExpectValue(Query<Tarvel::IGPUVideoFrameMemoryAccess>(target)->GetDeviceAddress());
        return true;
    }

private:
    void ExpectValue(const void* memory) const {
        const auto* const pixels = static_cast<const float*>(memory);
        for (int i = 0; i < kWidth * kHeight * 4; i += 4)
            ASSERT_EQ(pixels[i], mValue) << i;
    }

    const float mValue;
    const std::vector<uint32_t> mTable;
    VideoFrameRef mResident;
};

class SonyRawConversion : public testing::Test {
protected:
    SonyRawConversion() {
        Record(kHDType);                             // once, before there are threads
        quoncore::utility::HideModule("OpenCL.dll"); // plays no part here, but has its own
    }
    ~SonyRawConversion() override { quoncore::utility::RestoreModule("OpenCL.dll"); }

    template<typename Work>
    static void RunThreads(const Work& work, int count = 4) {
        std::vector<std::thread> threads;
        for (int i = 0; i < count; ++i)
            threads.emplace_back([&work, i] { work(i); });
        for (std::thread& thread : threads)
            thread.join();
    }

    const Session::HostSession mSession;
    const std::shared_ptr<Dravik::SoftwareDevice> mDevice = Dravik::SoftwareDevice::Register({});
};

} // namespace

// Two clips on one device have tables of their own, and the library's end may come in between.
TEST_F(SonyRawConversion, ClipsKeepTheirTables) {
    RunThreads([&](int thread) {
        const Clip clip(thread % 2 ? 0.25f : 0.75f, thread >= 2);
        for (int round = 0; round < 10; ++round) {
            clip.ConvertToHostFrame(); // one at a time has the device
            EXPECT_TRUE(clip.ConvertTo(Clip::MakeGPUFrame(mDevice)));
            if (thread == 0 && round % 3 == 0)
                SonyRaw::Terminate();
        }
    });
    SonyRaw::Terminate();
    EXPECT_EQ(Calls::AliveCount("Sony RAW decoder"), 0);
    mDevice->Unregister();
}

// A device that leaves waits for the frame that is being converted.
TEST_F(SonyRawConversion, DevicesLeaveMeanwhile) {
    const Clip clip(0.5f);
    Calls::Reset();
    Calls::Delay("RawDev.decode", {}, std::chrono::milliseconds(50));
    std::thread converting([&] { EXPECT_TRUE(clip.ConvertTo(Clip::MakeGPUFrame(mDevice))); });
    while (Calls::CallCount("RawDev.decode") == 0)
        std::this_thread::yield();
    mDevice->Unregister();
    EXPECT_EQ(Calls::AliveCount("Sony RAW decoder"), 0);
    converting.join();
    Calls::Reset();
}

// But not for those that come later, however many threads go on.
TEST_F(SonyRawConversion, DevicesLeaveBusyThreads) {
    constexpr int kThreads = 64, kEarly = 4;
    const Clip clip(0.5f);
    Calls::Reset();
    std::atomic<bool> hasLeft{false};
    std::thread leaving([&] {
        while (Calls::CallCount("RawDev.decode") < kEarly)
            std::this_thread::yield();
        mDevice->Unregister();
        hasLeft = true;
    });
    const auto end = std::chrono::steady_clock::now() + std::chrono::minutes(1);
    RunThreads(
        [&](int thread) {
            const VideoFrameRef target = Clip::MakeGPUFrame(mDevice);
            while (thread >= kEarly && !mDevice->IsShuttingDown())
                std::this_thread::sleep_for(std::chrono::milliseconds(1));
            while (!hasLeft && std::chrono::steady_clock::now() < end)
                clip.ConvertTo(target);
            EXPECT_TRUE(hasLeft);
        },
        kThreads);
    leaving.join();
    EXPECT_FALSE(clip.ConvertTo(Clip::MakeGPUFrame(mDevice)));
}
