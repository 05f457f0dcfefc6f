#include "Direct3D11/Machine.h"

#include <Calls/Calls.h>

#include <gmock/gmock.h>

#include <cstring>
#include <thread>

namespace {

constexpr D3D11_TEXTURE2D_DESC kTexture{.Width = 640,
                                        .Height = 360,
                                        .MipLevels = 1,
                                        .ArraySize = 1,
                                        .Format = DXGI_FORMAT_NV12,
                                        .SampleDesc = {1, 0}};
constexpr D3D11_TEXTURE2D_DESC kStaging = [] {
    D3D11_TEXTURE2D_DESC description = kTexture;
    description.Usage = D3D11_USAGE_STAGING;
    description.CPUAccessFlags = D3D11_CPU_ACCESS_READ;
    return description;
}();

} // namespace

TEST(Context, ProtectedCallsAreSerialised) {
    const auto device = Direct3D::CreateDevice();
    COM::Ref<ID3D11DeviceContext> context;
    device->GetImmediateContext(context.Receive());
    EXPECT_EQ(device.Query<ID3D10Multithread>()->SetMultithreadProtected(1), 0);
    EXPECT_EQ(context.Query<ID3D10Multithread>()->GetMultithreadProtected(), 1);

    // All read one texture into their own, and write their own into one.
    COM::Ref<ID3D11Texture2D> shared;
    ASSERT_EQ(device->CreateTexture2D(&kTexture, nullptr, shared.Receive()), S_OK);
    const auto work = [&](int value) {
        COM::Ref<ID3D11Texture2D> own, staging;
        device->CreateTexture2D(&kTexture, nullptr, own.Receive());
        device->CreateTexture2D(&kStaging, nullptr, staging.Receive());
        const auto memory = Direct3D::TextureMemory(own.Get(), 0);
        std::memset(memory.address, value, size_t(memory.rowPitch) * memory.rows * 3 / 2);
        for (int i = 0; i < 50; ++i) {
            context->CopyResource(shared.Get(), own.Get());
            context->CopyResource(staging.Get(), shared.Get());
            D3D11_MAPPED_SUBRESOURCE mapped;
            ASSERT_EQ(context->Map(staging.Get(), 0, D3D11_MAP_READ, 0, &mapped), S_OK);
            const auto* const bytes = static_cast<uint8_t*>(mapped.pData);
            EXPECT_EQ(bytes[0], bytes[size_t(mapped.RowPitch) * 539 + 639]);
            context->Unmap(staging.Get(), 0);
        }
    };
    {
        std::vector<std::jthread> threads;
        for (int value = 1; value <= 4; ++value)
            threads.emplace_back(work, value);
    }
    EXPECT_THAT(Direct3D::TakeMessages(), testing::IsEmpty());
}

TEST(Context, TwoThreadsInAnUnprotectedOneAreTold) {
    const auto device = Direct3D::CreateDevice();
    COM::Ref<ID3D11DeviceContext> context;
    device->GetImmediateContext(context.Receive());
    constexpr const char* kMap = "ID3D11DeviceContext.Map";
    Calls::Reset();
    Calls::Delay(kMap, {}, std::chrono::milliseconds(100));
    {
        const std::jthread slow([&] { context->Map(nullptr, 0, D3D11_MAP_READ, 0, nullptr); });
        while (Calls::CallCount(kMap) == 0)
            std::this_thread::yield();
        context->Map(nullptr, 0, D3D11_MAP_READ, 0, nullptr);
    }
    EXPECT_EQ(Direct3D::TakeMessages().size(), 1u);
}
