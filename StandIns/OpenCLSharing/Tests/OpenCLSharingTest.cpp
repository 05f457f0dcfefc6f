#include "OpenCLSharing/Driver.h"

#include <Calls/Calls.h>
#include <Direct3D11/Machine.h>
#include <gtest/gtest.h>

#include <array>
#include <vector>

namespace {

constexpr cl_int kAlreadyAcquired = -1008;
constexpr cl_int kNotAcquired = -1009;

class OpenCLSharingTest : public testing::Test {
protected:
    OpenCLSharingTest() {
        // The entries have to be in place before the next line loads the library by way of the
        // module's name. The other members are already built by now: their initializers run before
        // this body.
        quoncore::utility::InstallModule("OpenCL.dll", OpenCLSharing::Entries());
        mOpenCL = Dravik::LoadOpenCL();
    }
    ~OpenCLSharingTest() override {
        Calls::Reset();
        // Members are destroyed only after this body, so the device has to be let go by hand
        // before the counts are compared.
        mD3D11 = {};
        EXPECT_EQ(Calls::AliveCounts(), (std::map<std::string, int64_t>()));
        mOpenCL.reset();
        quoncore::utility::RestoreModule("OpenCL.dll");
    }

    // Extension functions are looked up by name for a platform. The cast is unchecked, so
    // `Function` has to be the pointer type that belongs to `name`.
    template<class Function>
    Function FindEntry(const char* name) const {
        return reinterpret_cast<Function>(
            mOpenCL->clGetExtensionFunctionAddressForPlatform(mDevice.platform, name));
    }

    // Two pictures of 64 x 32 with one mip level each. The subresource numbers and rows in the
    // tests depend on this shape.
    COM::Ref<ID3D11Texture2D> MakeTexture(DXGI_FORMAT format) const {
        const D3D11_TEXTURE2D_DESC description{.Width = 64,
                                               .Height = 32,
                                               .MipLevels = 1,
                                               .ArraySize = 2,
                                               .Format = format,
                                               .SampleDesc = {1, 0},
                                               .Usage = D3D11_USAGE_DEFAULT};
        COM::Ref<ID3D11Texture2D> texture;
        EXPECT_EQ(mD3D11->CreateTexture2D(&description, nullptr, texture.Receive()), S_OK);
        return texture;
    }

    std::shared_ptr<const Dravik::OpenCL> mOpenCL;
    OpenCLSharing::Device mDevice = OpenCLSharing::OpenDevice();
    COM::Ref<ID3D11Device> mD3D11 = Direct3D::CreateDevice();
};

TEST_F(OpenCLSharingTest, ShowsAnIntelGPU) {
    OpenCLSharing::SetDriverTexts({.driverVersion = "1.2.3.4"});
    cl_platform_id platform = nullptr;
    cl_uint count = 0;
    EXPECT_EQ(mOpenCL->clGetPlatformIDs(1, &platform, &count), CL_SUCCESS);
    EXPECT_EQ(count, 1u);
    std::array<char, 128> text{};
    EXPECT_EQ(
        mOpenCL->clGetPlatformInfo(platform, CL_PLATFORM_VENDOR, text.size(), text.data(), nullptr),
        CL_SUCCESS);
    EXPECT_STREQ(text.data(), "Intel(R) Corporation");

    cl_device_id device = nullptr;
    EXPECT_EQ(mOpenCL->clGetDeviceIDs(platform, CL_DEVICE_TYPE_GPU, 1, &device, nullptr),
              CL_SUCCESS);
    EXPECT_EQ(device, mDevice.device);
    // `device` is used again below, so the test also relies on this refused query leaving the
    // earlier handle in it.
    EXPECT_EQ(mOpenCL->clGetDeviceIDs(platform, CL_DEVICE_TYPE_CPU, 1, &device, nullptr),
              CL_DEVICE_NOT_FOUND);
    EXPECT_EQ(
        mOpenCL->clGetDeviceInfo(device, CL_DRIVER_VERSION, text.size(), text.data(), nullptr),
        CL_SUCCESS);
    EXPECT_STREQ(text.data(), "1.2.3.4");
    // The text needs 8 bytes with its terminator, so a size of 3 has to be refused.
    EXPECT_EQ(mOpenCL->clGetDeviceInfo(device, CL_DRIVER_VERSION, 3, text.data(), nullptr),
              CL_INVALID_VALUE);
    // The texts are set outside the fixture, so they are cleared here for the tests that follow.
    OpenCLSharing::SetDriverTexts({});
}

// Every plane of both pictures, in place: what is read is what lies in the texture.
TEST_F(OpenCLSharingTest, ImagesAreTheTexturesMemory) {
    const auto createImage =
        FindEntry<clCreateFromD3D11Texture2DKHR_fn>("clCreateFromD3D11Texture2DKHR");
    // For formats of two planes the subresource is picture * 2 + plane: 3 is the second plane of
    // picture 1. Y210 has a single plane, so there the number is the picture itself. `firstRow` is
    // where the plane starts in the picture's memory: the second one lies behind 32 rows of luma.
    const struct {
        DXGI_FORMAT format;
        cl_uint subresource;
        uint32_t picture, firstRow;
        size_t width, height, pixelBytes;
    } cases[]{
        {DXGI_FORMAT_NV12, 0, 0, 0, 64, 32, 1}, {DXGI_FORMAT_NV12, 3, 1, 32, 32, 16, 2},
        {DXGI_FORMAT_P010, 0, 0, 0, 64, 32, 2}, {DXGI_FORMAT_P010, 1, 0, 32, 32, 16, 4},
        {DXGI_FORMAT_Y210, 1, 1, 0, 32, 32, 8},
    };
    for (const auto& [format, subresource, picture, firstRow, width, height, pixelBytes] : cases) {
        SCOPED_TRACE(testing::Message() << format << ", " << subresource);
        COM::Ref<ID3D11Texture2D> texture = MakeTexture(format);
        const auto memory = Direct3D::TextureMemory(texture.Get(), picture);
        cl_int error = -1;
        const auto image = Dravik::OwnOpenCLObject(
            mOpenCL, createImage(mDevice.context.get(), 0, texture.Get(), subresource, &error));
        ASSERT_EQ(error, CL_SUCCESS);
        texture = {}; // the image holds it

        // The very last byte of the plane, which is right only if offset, pitch, size and pixel
        // format all are. For NV12 and subresource 3 it is byte 32 * 2 - 1 = 63 of row 32 + 16 - 1
        // = 47.
        uint8_t* const last = static_cast<uint8_t*>(memory.address) +
                              (firstRow + height - 1) * memory.rowPitch + width * pixelBytes - 1;
        *last = 0x5A;
        std::vector<uint8_t> pixels(width * height * pixelBytes);
        // Row and slice pitches of 0 in the call below mean tightly packed rows, so the last byte
        // of the plane ends up last in `pixels`. The blocking read has filled them when it
        // returns.
        const size_t origin[3]{}, region[]{width, height, 1};
        EXPECT_EQ(mOpenCL->clEnqueueReadImage(mDevice.queue.get(), image.get(), CL_TRUE, origin,
                                              region, 0, 0, pixels.data(), 0, nullptr, nullptr),
                  CL_SUCCESS);
        EXPECT_EQ(pixels.back(), 0x5A);
    }

    cl_int error = CL_SUCCESS;
    // A refusal has to show twice, as a null image and as an error code. The && makes sure that
    // `error` is read after the call has set it.
    const auto refuse = [&](DXGI_FORMAT format, cl_uint subresource) {
        return createImage(mDevice.context.get(), 0, MakeTexture(format).Get(), subresource,
                           &error) == nullptr &&
               error != CL_SUCCESS;
    };
    EXPECT_TRUE(refuse(DXGI_FORMAT_NV12, 4)); // past the last picture
    // Subresource 0 exists in the texture, so here the format alone is the reason.
    EXPECT_TRUE(refuse(DXGI_FORMAT_AYUV, 0));
}

TEST_F(OpenCLSharingTest, ImagesBelongToOneSideAtATime) {
    const auto createImage =
        FindEntry<clCreateFromD3D11Texture2DKHR_fn>("clCreateFromD3D11Texture2DKHR");
    const auto acquire =
        FindEntry<clEnqueueAcquireD3D11ObjectsKHR_fn>("clEnqueueAcquireD3D11ObjectsKHR");
    const auto release =
        FindEntry<clEnqueueReleaseD3D11ObjectsKHR_fn>("clEnqueueReleaseD3D11ObjectsKHR");
    const auto texture = MakeTexture(DXGI_FORMAT_NV12);
    // Both planes of picture 0, as two images of one texture that are acquired separately.
    cl_mem images[2]{};
    for (cl_uint i = 0; i < 2; ++i)
        images[i] = createImage(mDevice.context.get(), 0, texture.Get(), i, nullptr);

    const cl_command_queue queue = mDevice.queue.get();
    // Images start out on the Direct3D side, so there is nothing to release yet.
    EXPECT_EQ(release(queue, 2, images, 0, nullptr, nullptr), kNotAcquired);
    EXPECT_EQ(acquire(queue, 1, images + 1, 0, nullptr, nullptr), CL_SUCCESS);
    EXPECT_EQ(acquire(queue, 2, images, 0, nullptr, nullptr), kAlreadyAcquired); // neither
    // Succeeds only if the refused call above, whose list held one free and one acquired image,
    // left the free one alone.
    EXPECT_EQ(acquire(queue, 1, images, 0, nullptr, nullptr), CL_SUCCESS);
    cl_event event = nullptr;
    EXPECT_EQ(release(queue, 2, images, 0, nullptr, &event), CL_SUCCESS);
    EXPECT_EQ(mOpenCL->clWaitForEvents(1, &event), CL_SUCCESS);
    mOpenCL->clReleaseEvent(event);
    for (const cl_mem image : images)
        mOpenCL->clReleaseMemObject(image);
    // The loop gave up the only reference, so the handle no longer names an image and has to be
    // refused.
    EXPECT_EQ(mOpenCL->clReleaseMemObject(images[0]), CL_INVALID_VALUE);
}

} // namespace
