#include "CodecTest.h"
#include "Recording.h"
#include "SonyRAW/SonyRawVideoFrame.h"

#include <Calls/Calls.h>
#include <Dravik/SoftwareDevice.h>
#include <quoncore/modules.h>

#include <bit>
#include <span>
#include <thread>

using namespace Wendrix;
using namespace quonmediatypes;
using quoncore::classref::Query;

// Two clips on one device have tables of their own, and the library's end may come in between.
TEST(SonyRawConversion, ClipsKeepTheirTables) {
    const Session::HostSession session;
    quoncore::utility::HideModule("OpenCL.dll"); // plays no part here, but has threads of its own
    const auto device = Dravik::SoftwareDevice::Register({});
    const Bytes& frame = Record(kHDType);
    const auto sample = quoncore::allocator::RecycledMemory::Create(frame.size());
    std::ranges::copy(std::as_bytes(std::span(frame)), sample->Data());

    constexpr int kWidth = kHDWidth / 16, kHeight = kHDHeight / 16;
    const auto convert = [&](int thread) {
        const float value = thread % 2 ? 0.25f : 0.75f; // for every word
        const std::vector<uint32_t> table(65536, std::bit_cast<uint32_t>(value));
        const auto params = std::make_shared<SonyRawDecodeParams>();
        params->imageWidth = kHDWidth;
        params->imageHeight = kHDHeight;
        params->cameraType = 8;
        params->lutId = quoncore::utility::Guid::CreateUnique();
        params->compressedSample = sample;
        params->lutValues = table.data();
        params->kernelValue0 = params->kernelValue1 = params->kernelValue2 = 1;
        params->kernelValue5 = 1;
        params->useMatrix = thread >= 2;
        params->matrix = {1, 0, 0, 0, 1, 0, 0, 0, 1};
        Tarvel::VideoFrameRef resident, target;
        CreateSonyRawVideoFrame(resident, kPixelFormat_GPU16f, kWidth, kHeight, {}, {});
        Query<Tarvel::IHardwareResidentVideoFrame>(resident)->SetDecodeParams(params);
        Tarvel::CreateVideoFrame(target, kPixelFormat_BGrx, kWidth, kHeight, {}, {}, false, false);
        const auto conversion = Query<Tarvel::IHardwareResidentCPUFrameConversion>(resident);
        const auto* const pixels =
            static_cast<const float*>(Query<Tarvel::IVideoFrameMemoryAccess>(target)->GetAddress());
        for (int round = 0; round < 10; ++round) {
            ASSERT_EQ(conversion->ConvertToCPUVideoFrame(target), 0);
            for (int i = 0; i < kWidth * kHeight * 4; i += 4)
                ASSERT_EQ(pixels[i], value) << "thread " << thread << ", value " << i;
            if (thread == 0 && round % 3 == 0)
                SonyRaw::Terminate();
        }
    };
    std::vector<std::thread> threads;
    for (int i = 0; i < 4; ++i)
        threads.emplace_back(convert, i);
    for (std::thread& thread : threads)
        thread.join();
    SonyRaw::Terminate();
    EXPECT_EQ(Calls::AliveCount("Sony RAW decoder"), 0);
    device->Unregister();
    quoncore::utility::RestoreModule("OpenCL.dll");
}
