/*
 * Checks that the OpenCL library is taken only when it has all its entry points, and that OpenCL
 * kernels load only on a device whose handles include a context.
 */
#include "Dravik/OpenCL.h"

#include "Dravik/Kernel.h"
#include "Dravik/SoftwareDevice.h"
#include "quoncore/modules.h"

#include <gtest/gtest.h>

using namespace Dravik;

namespace {

TEST(OpenCLTest, HasAllEntriesOrNone) {
    {
        // The loaded library is shared while someone holds it, so this scope must end before the
        // module is hidden.
        const auto openCL = LoadOpenCL();
        ASSERT_TRUE(openCL);
        EXPECT_EQ(LoadOpenCL(), openCL);
    }
    quoncore::utility::HideModule("OpenCL.dll");
    EXPECT_FALSE(LoadOpenCL());
    int entry = 0;
    // A module with a single entry must count as no library at all.
    quoncore::utility::InstallModule("OpenCL.dll", {{"clGetPlatformIDs", &entry}});
    EXPECT_FALSE(LoadOpenCL());
    quoncore::utility::RestoreModule("OpenCL.dll");
    EXPECT_TRUE(LoadOpenCL());
}

TEST(OpenCLTest, KernelsNeedAContext) {
    const auto openCL = LoadOpenCL();
    DeviceHandles handles;
    ASSERT_EQ(openCL->clGetPlatformIDs(1, &handles.openCLPlatform, nullptr), CL_SUCCESS);
    ASSERT_EQ(openCL->clGetDeviceIDs(handles.openCLPlatform, CL_DEVICE_TYPE_ALL, 1,
                                     &handles.openCLDevice, nullptr),
              CL_SUCCESS);
    // Takes its copy of the handles before the context is added, so this device has none.
    const auto without = SoftwareDevice::Register({.handles = handles});
    handles.openCLContext =
        OwnOpenCLObject(openCL, openCL->clCreateContext(nullptr, 1, &handles.openCLDevice, nullptr,
                                                        nullptr, nullptr));
    const auto with = SoftwareDevice::Register({.handles = handles});

    EXPECT_FALSE(LoadKernel(without, "IVFA_Kernels", "CopyImageToBufferKernel"));
    const auto kernel = LoadKernel(with, "IVFA_Kernels", "CopyImageToBufferKernel");
    ASSERT_TRUE(kernel);
    EXPECT_TRUE(kernel->openCL);
    // A wrong kernel name and a wrong module name each give null.
    EXPECT_FALSE(LoadKernel(with, "IVFA_Kernels", "Unknown"));
    EXPECT_FALSE(LoadKernel(with, "Unknown", "CopyImageToBufferKernel"));
    with->Unregister();
    without->Unregister();
}

} // namespace
