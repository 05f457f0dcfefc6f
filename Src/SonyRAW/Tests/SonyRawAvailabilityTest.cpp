// The answers stay for the life of the process, so this program asks once.
#include "CodecTest.h"
#include "Wendrix/GPURenderers.h"
#include "Wendrix/SonyRaw.h"

#include <OpenCLSharing/Driver.h>
#include <quoncore/modules.h>

using namespace Wendrix;

TEST(SonyRawAvailability, IsFoundOnce) {
    const Session::HostSession session;
    quoncore::utility::InstallModule("OpenCL.dll", OpenCLSharing::Entries());
    for (const char* when : {"with a card", "without it"}) {
        EXPECT_TRUE(IsSonyRawGPUDecodeAvailable(kRenderer_CUDA)) << when;
        EXPECT_TRUE(IsSonyRawGPUDecodeAvailable(kRenderer_Metal)) << when;
        EXPECT_FALSE(IsSonyRawGPUDecodeAvailable(kRenderer_OpenCL)) << when;
        EXPECT_FALSE(IsSonyRawGPUDecodeAvailable(kRenderer_Software)) << when;
        EXPECT_FALSE(IsSonyRawGPUDecodeAvailable(quoncore::utility::Guid::CreateUnique())) << when;
        quoncore::utility::HideModule("OpenCL.dll");
    }
    quoncore::utility::RestoreModule("OpenCL.dll");
}
