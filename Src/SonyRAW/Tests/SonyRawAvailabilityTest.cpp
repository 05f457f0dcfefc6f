#include "CodecTest.h"
#include "Wendrix/GPURenderers.h"
#include "Wendrix/SonyRaw.h"

#include <OpenCLSharing/Driver.h>
#include <quoncore/modules.h>

using namespace Wendrix;

// The card may come or go between two sessions.
TEST(SonyRawAvailability, IsFoundOnceASession) {
    for (const bool hasCard : {false, true, false}) {
        const Session::HostSession session;
        if (hasCard)
            quoncore::utility::InstallModule("OpenCL.dll", OpenCLSharing::Entries());
        else
            quoncore::utility::HideModule("OpenCL.dll");
        for (const char* when : {"at first", "after a change"}) {
            EXPECT_EQ(IsSonyRawGPUDecodeAvailable(kRenderer_CUDA), hasCard) << when;
            EXPECT_EQ(IsSonyRawGPUDecodeAvailable(kRenderer_Metal), hasCard) << when;
            EXPECT_FALSE(IsSonyRawGPUDecodeAvailable(kRenderer_OpenCL)) << when;
            EXPECT_FALSE(IsSonyRawGPUDecodeAvailable(kRenderer_Software)) << when;
            EXPECT_FALSE(IsSonyRawGPUDecodeAvailable(quoncore::utility::Guid::CreateUnique()))
                << when;
            if (hasCard)
                quoncore::utility::HideModule("OpenCL.dll");
            else
                quoncore::utility::InstallModule("OpenCL.dll", OpenCLSharing::Entries());
        }
    }
    quoncore::utility::RestoreModule("OpenCL.dll");
}
