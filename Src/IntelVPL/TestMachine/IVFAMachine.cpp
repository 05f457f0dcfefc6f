/*
 * Prepares the state around IVFA for a test and makes Direct3D 11 textures that OpenCL can read as
 * images. A surface takes its device from the IVFA instance, fills the texture with pseudo-random
 * samples and then wraps its planes as images. Sample reads the texture's memory directly, so a
 * test can compare a copy with something the copy didn't produce. Surfaces have to be gone before
 * the machine, whose destructor expects no object to be alive.
 */
#include "IVFAMachine.h"

#include <Calls/Calls.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <random>

using Wendrix::IVFA;

namespace {

// Both flags are static and would outlive a machine, so the next one, perhaps with other settings,
// would take over an old answer.
void ForgetDriverCheck() {
    IVFA::m_bDriverCheckDone = false;
    IVFA::m_bDriverCheckPassed = false;
}

} // namespace

IVFAMachine::IVFAMachine(const VPLRuntime::IntelMachineSettings& settings) : mMachine(settings) {
    ForgetDriverCheck();
}

IVFAMachine::~IVFAMachine() {
    Calls::Reset();
    // The instance goes before the machine it was made on, and the count comes last, when both
    // have let go of their objects.
    IVFA::Terminate();
    ForgetDriverCheck();
    mMachine.reset();
    EXPECT_EQ(Calls::AliveCounts(), (std::map<std::string, int64_t>()));
}

Surface::Surface(const std::shared_ptr<IVFA>& ivfa, DXGI_FORMAT format, int width, int height)
    : mFormat(format), mHeight(height) {
    const D3D11_TEXTURE2D_DESC description{.Width = uint32_t(width),
                                           .Height = uint32_t(height),
                                           .MipLevels = 1,
                                           .ArraySize = 1,
                                           .Format = format,
                                           .SampleDesc = {1, 0},
                                           .Usage = D3D11_USAGE_DEFAULT,
                                           .BindFlags = D3D11_BIND_DECODER};
    ID3D11Device* const device = ivfa->GetDevicePtrRef()->GetHandles().d3d11Device.get();
    EXPECT_EQ(device->CreateTexture2D(&description, nullptr, mTexture.Receive()), S_OK);

    const auto memory = Memory();
    const bool isPacked = format == DXGI_FORMAT_Y210;
    // In the biplanar formats chroma begins at row memory.rows and has half the rows, rounded up:
    // 17 for a height of 34.
    const size_t rows = isPacked ? size_t(height) : memory.rows + (size_t(height) + 1) / 2;
    // The sequence goes on from surface to surface, so a later one in the same thread gets other
    // samples, yet a run can be repeated.
    static thread_local std::minstd_rand random(1);
    // The upper ten bits of a word carry the sample; for NV12 one word fills two samples of eight
    // bits.
    const uint32_t mask = format == DXGI_FORMAT_NV12 ? 0xFFFF : 0xFFC0; // 10 bits
    for (size_t i = 0; i < rows * memory.rowPitch / 2; ++i)
        static_cast<uint16_t*>(memory.address)[i] = uint16_t(random() >> 4 & mask);

    for (int plane = 0; plane < (isPacked ? 1 : 2); ++plane)
        mImages.planes[plane] = ivfa->m_clCreateFromD3D11Texture2DKHR(
            ivfa->GetContext(), 0, mTexture.Get(), cl_uint(plane), nullptr);
}

Surface::~Surface() {
    for (const cl_mem image : mImages.planes)
        if (image)
            Dravik::LoadOpenCL()->clReleaseMemObject(image);
}

void Surface::Clear() {
    const auto memory = Memory();
    std::fill_n(static_cast<uint8_t*>(memory.address),
                (memory.rows + (size_t(mHeight) + 1) / 2) * memory.rowPitch, uint8_t(0));
}

uint32_t Surface::Sample(int plane, int x, int y) const {
    const auto memory = Memory();
    // Here x counts samples, not pixels: in a chroma plane 0 and 1 are the two halves of the first
    // pair.
    const auto* row = static_cast<const uint8_t*>(memory.address) +
                      (size_t(plane) * memory.rows + size_t(y)) * memory.rowPitch;
    return mFormat == DXGI_FORMAT_NV12 ? row[x] : reinterpret_cast<const uint16_t*>(row)[x];
}
