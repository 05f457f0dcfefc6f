#include "Direct3D11/Machine.h"

#include <Calls/Calls.h>

#include <gmock/gmock.h>

#include <cstring>
#include <random>

namespace {

using testing::ElementsAre;
using testing::IsEmpty;

struct Textures : testing::Test {
    ~Textures() override {
        // Both references go before the count below, as members would be released only after this
        // body.
        context = {};
        device = {};
        EXPECT_THAT(Direct3D::TakeMessages(), IsEmpty());
        EXPECT_THAT(Calls::AliveCounts(), IsEmpty());
    }

    // A failed creation is recorded as a test failure but does not stop the test; the caller gets
    // whatever reference the call left.
    COM::Ref<ID3D11Texture2D> Create(D3D11_TEXTURE2D_DESC description,
                                     const D3D11_SUBRESOURCE_DATA* data = nullptr) {
        COM::Ref<ID3D11Texture2D> texture;
        EXPECT_EQ(device->CreateTexture2D(&description, data, texture.Receive()), S_OK);
        return texture;
    }

    COM::Ref<ID3D11Device> device = Direct3D::CreateDevice();
    // Initialised from the device, so it must stay declared after it: members are initialised in
    // the order of their declaration.
    COM::Ref<ID3D11DeviceContext> context = [this] {
        COM::Ref<ID3D11DeviceContext> immediate;
        device->GetImmediateContext(immediate.Receive());
        return immediate;
    }();
};

// Fields that are not named become zero, which means default usage, no binding and no access by
// the CPU.
constexpr D3D11_TEXTURE2D_DESC Describe(DXGI_FORMAT format, uint32_t width, uint32_t height) {
    return {.Width = width,
            .Height = height,
            .MipLevels = 1,
            .ArraySize = 1,
            .Format = format,
            .SampleDesc = {1, 0}};
}

// Turns a description into that of a texture the CPU can map. Binding flags are cleared because a
// staging texture with any is refused, and the array shrinks to one picture, enough to receive one
// subresource. Format and size stay, so that whole copies match.
constexpr D3D11_TEXTURE2D_DESC Staging(D3D11_TEXTURE2D_DESC description,
                                       uint32_t access = D3D11_CPU_ACCESS_READ) {
    description.Usage = D3D11_USAGE_STAGING;
    description.BindFlags = description.MiscFlags = 0;
    description.ArraySize = 1;
    description.CPUAccessFlags = access;
    return description;
}

std::vector<uint8_t> MakeNoise(size_t bytes) {
    // The fixed seed gives the same bytes in each run, so a failure can be repeated.
    std::mt19937 random(1);
    std::vector<uint8_t> noise(bytes);
    for (uint8_t& value : noise)
        value = uint8_t(random());
    return noise;
}

} // namespace

TEST_F(Textures, EveryFormatGoesInAndOutAtOddSizes) {
    const struct {
        DXGI_FORMAT format;
        // Tightly packed sizes for 131 by 33 pixels. Formats that share chroma between two pixels
        // round the width up to 132: NV12 has 132 bytes a row, YUY2 has 66 pairs of 4 bytes, or
        // 264. The 4:2:0 formats add 17 chroma rows, half of 33 rounded up. The others keep 131
        // pixels, so BGRA has 131 * 4 = 524 bytes.
        size_t rowBytes, rows;
    } cases[] = {
        {DXGI_FORMAT_NV12, 132, 33 + 17},
        {DXGI_FORMAT_P010, 264, 33 + 17},
        {DXGI_FORMAT_P016, 264, 33 + 17},
        {DXGI_FORMAT_420_OPAQUE, 132, 33 + 17},
        {DXGI_FORMAT_YUY2, 264, 33},
        {DXGI_FORMAT_Y210, 528, 33},
        {DXGI_FORMAT_Y216, 528, 33},
        {DXGI_FORMAT_B8G8R8A8_UNORM, 524, 33},
        {DXGI_FORMAT_AYUV, 524, 33},
        {DXGI_FORMAT_Y410, 524, 33},
        {DXGI_FORMAT_Y416, 1048, 33},
        {DXGI_FORMAT_P8, 131, 33},
        {DXGI_FORMAT_R16_UNORM, 262, 33},
        {DXGI_FORMAT_R16_UINT, 262, 33},
        {DXGI_FORMAT_R10G10B10A2_UNORM, 524, 33},
    };
    for (const auto& [format, rowBytes, rows] : cases) {
        SCOPED_TRACE(format);
        const D3D11_TEXTURE2D_DESC description = Describe(format, 131, 33);
        const std::vector<uint8_t> noise = MakeNoise(rowBytes * rows);
        // One pitch serves both planes, so in the 4:2:0 formats the chroma rows follow directly
        // after the 33 luma rows.
        const D3D11_SUBRESOURCE_DATA data{noise.data(), uint32_t(rowBytes), 0};
        const auto texture = Create(description, &data);
        const auto staging = Create(Staging(description));
        context->CopySubresourceRegion(staging.Get(), 0, 0, 0, 0, texture.Get(), 0, nullptr);

        D3D11_MAPPED_SUBRESOURCE mapped{};
        ASSERT_EQ(context->Map(staging.Get(), 0, D3D11_MAP_READ, 0, &mapped), S_OK);
        // The pitch must exceed even the row rounded up to 128 bytes, so that code which assumes a
        // tight or merely aligned pitch shows itself. For NV12, 132 bytes round up to 256, and the
        // pitch has to be larger still.
        EXPECT_GT(mapped.RowPitch, (rowBytes + 127) / 128 * 128);
        EXPECT_EQ(mapped.DepthPitch, mapped.RowPitch * rows);
        for (size_t row = 0; row < rows; ++row) {
            // 131 pixels of NV12 are 131 bytes of luma, and 66 pairs of chroma.
            const bool isLuma = rows > 33 && row < 33;
            // Rows are compared one by one because the two pitches differ. The last luma sample of
            // a padded row belongs to no pixel and is left out: for P010 that leaves 264 / 132 *
            // 131 = 262 bytes. Formats with only 33 rows have no chroma plane and are compared
            // whole.
            EXPECT_EQ(std::memcmp(static_cast<uint8_t*>(mapped.pData) + row * mapped.RowPitch,
                                  noise.data() + row * rowBytes,
                                  isLuma ? rowBytes / 132 * 131 : rowBytes),
                      0)
                << row;
        }
        context->Unmap(staging.Get(), 0);
    }
}

TEST_F(Textures, ARectangleMovesBetweenPicturesOfAnArray) {
    D3D11_TEXTURE2D_DESC description = Describe(DXGI_FORMAT_NV12, 64, 48);
    description.ArraySize = 3;
    const auto texture = Create(description);
    for (uint32_t i = 0; i < 3; ++i) {
        const auto [address, pitch, rows] = Direct3D::TextureMemory(texture.Get(), i);
        // Each picture is filled with its own index, so a copied byte tells where it came from.
        // The rows returned count luma only; half as many chroma rows follow, 48 + 24 = 72 here.
        std::memset(address, int(i), size_t(pitch) * (rows + rows / 2));
    }
    // Left, top, front, right, bottom, back, with the far edges excluded: 10 by 6 pixels from (2,
    // 4). They land at (50, 20) in picture 1.
    const D3D11_BOX box{2, 4, 0, 12, 10, 1};
    context->CopySubresourceRegion(texture.Get(), 1, 50, 20, 0, texture.Get(), 2, &box);

    const auto [address, pitch, rows] = Direct3D::TextureMemory(texture.Get(), 1);
    EXPECT_EQ(rows, 48u);
    for (uint32_t y = 0; y < 72; ++y)
        for (uint32_t x = 0; x < 64; ++x) {
            const bool isLuma = y < 48;
            // Luma lands in rows 20 to 25. Chroma has half the rows, so it lands in 10 to 12 of
            // its plane, which begins at row 48. The columns are the same in both planes, since a
            // chroma pair takes two bytes for two pixels.
            const bool isInside =
                x >= 50 && x < 60 && (isLuma ? y >= 20 && y < 26 : y >= 48 + 10 && y < 48 + 13);
            ASSERT_EQ(static_cast<uint8_t*>(address)[size_t(pitch) * y + x], isInside ? 2 : 1)
                << x << ' ' << y;
        }
    // The array has pictures 0 to 2, so an index of 3 gives a null address.
    EXPECT_FALSE(Direct3D::TextureMemory(texture.Get(), 3).address);
}

TEST_F(Textures, OnlyStagingTexturesAreMapped_ForTheAccessTheyAllow) {
    const D3D11_TEXTURE2D_DESC description = Describe(DXGI_FORMAT_NV12, 64, 48);
    const auto texture = Create(description);
    const auto readable = Create(Staging(description));
    const auto writable = Create(Staging(description, D3D11_CPU_ACCESS_WRITE));
    const auto both = Create(Staging(description, D3D11_CPU_ACCESS_READ | D3D11_CPU_ACCESS_WRITE));
    const auto map = [&](const auto& resource, D3D11_MAP access) {
        D3D11_MAPPED_SUBRESOURCE mapped;
        const HRESULT result = context->Map(resource.Get(), 0, access, 0, &mapped);
        // A successful mapping is undone at once, since a texture that is still mapped would
        // refuse the next attempt whatever its access.
        if (SUCCEEDED(result))
            context->Unmap(resource.Get(), 0);
        return result;
    };
    const D3D11_MAP accesses[] = {D3D11_MAP_READ, D3D11_MAP_WRITE, D3D11_MAP_READ_WRITE};
    // The answers come in the order of accesses: read, write, then both. Reading and writing
    // together needs both flags, so one flag alone allows only its own access.
    const auto mapAll = [&](const auto& resource) {
        std::vector<bool> answers;
        for (const D3D11_MAP access : accesses)
            answers.push_back(map(resource, access) == S_OK);
        return answers;
    };
    EXPECT_THAT(mapAll(texture), ElementsAre(false, false, false));
    EXPECT_THAT(mapAll(readable), ElementsAre(true, false, false));
    EXPECT_THAT(mapAll(writable), ElementsAre(false, true, false));
    EXPECT_THAT(mapAll(both), ElementsAre(true, true, true));
}

TEST_F(Textures, RefusesWhatNoCardMakes) {
    // 16384 is the largest side accepted, so the cases with 16385 fail by a single pixel.
    const D3D11_TEXTURE2D_DESC good = Describe(DXGI_FORMAT_NV12, 16384, 16384);
    // Copies the good description and changes one field through a pointer to member, so each
    // refusal has one cause.
    const auto change = [&](auto&& member, auto value) {
        D3D11_TEXTURE2D_DESC description = good;
        description.*member = value;
        return description;
    };
    D3D11_TEXTURE2D_DESC boundStaging = Staging(good);
    boundStaging.BindFlags = D3D11_BIND_DECODER;
    const struct {
        D3D11_TEXTURE2D_DESC description;
        HRESULT answer;
    } cases[] = {
        {good, S_FALSE}, // asked without a place for the texture
        {Staging(good), S_FALSE},
        {change(&D3D11_TEXTURE2D_DESC::Width, 16385), E_INVALIDARG},
        {change(&D3D11_TEXTURE2D_DESC::Height, 16385), E_INVALIDARG},
        {change(&D3D11_TEXTURE2D_DESC::Width, 0), E_INVALIDARG},
        {change(&D3D11_TEXTURE2D_DESC::Format, DXGI_FORMAT_UNKNOWN), E_INVALIDARG},
        {change(&D3D11_TEXTURE2D_DESC::MipLevels, 2), E_INVALIDARG},
        {change(&D3D11_TEXTURE2D_DESC::ArraySize, 0), E_INVALIDARG},
        {change(&D3D11_TEXTURE2D_DESC::ArraySize, 100), E_OUTOFMEMORY},
        {change(&D3D11_TEXTURE2D_DESC::CPUAccessFlags, D3D11_CPU_ACCESS_READ), E_INVALIDARG},
        {Staging(good, 0), E_INVALIDARG},
        {boundStaging, E_INVALIDARG},
    };
    // Without a place for the texture the call only judges the description, and S_FALSE means that
    // it would do. An array of 100 such NV12 pictures would take about 40 GB, since each has 16384
    // * 16384 * 3 / 2 bytes; that is answered as lack of memory, not as a wrong argument.
    for (const auto& [description, answer] : cases)
        EXPECT_EQ(device->CreateTexture2D(&description, nullptr, nullptr), answer)
            << &description - &cases[0].description;
}

TEST_F(Textures, WrongCopiesChangeNothingAndAreTold) {
    const D3D11_TEXTURE2D_DESC description = Describe(DXGI_FORMAT_NV12, 64, 48);
    const auto texture = Create(description);
    const auto other = Create(Describe(DXGI_FORMAT_P010, 64, 48));
    const auto smaller = Create(Describe(DXGI_FORMAT_NV12, 62, 48));
    const auto staging = Create(Staging(description));
    // Taking the messages also empties the list, so each check counts only what came since the
    // last one, and exactly one is expected.
    const auto isTold = [&] { return Direct3D::TakeMessages().size() == 1; };

    // CopyResource needs equal formats and equal sizes; this pair differs in format, the next in
    // width.
    context->CopyResource(other.Get(), texture.Get());
    EXPECT_TRUE(isTold());
    context->CopyResource(smaller.Get(), texture.Get());
    EXPECT_TRUE(isTold());
    // Without a box the whole source is meant, and 64 columns do not fit into 62.
    context->CopySubresourceRegion(smaller.Get(), 0, 0, 0, 0, texture.Get(), 0, nullptr);
    EXPECT_TRUE(isTold());
    // The texture has one picture, so there is no subresource 1 to copy into.
    context->CopySubresourceRegion(texture.Get(), 1, 0, 0, 0, texture.Get(), 0, nullptr);
    EXPECT_TRUE(isTold());
    // Columns 1 and 2 belong to different chroma pairs of NV12, so this box would split both.
    const D3D11_BOX cutsAPair{1, 0, 0, 3, 2, 1};
    context->CopySubresourceRegion(staging.Get(), 0, 0, 0, 0, texture.Get(), 0, &cutsAPair);
    EXPECT_TRUE(isTold());

    D3D11_MAPPED_SUBRESOURCE mapped;
    ASSERT_EQ(context->Map(staging.Get(), 0, D3D11_MAP_READ, 0, &mapped), S_OK);
    // A second mapping is refused through its result and leaves no message; otherwise the check
    // after the next copy would count two.
    EXPECT_EQ(context->Map(staging.Get(), 0, D3D11_MAP_READ, 0, &mapped), E_INVALIDARG);
    context->CopyResource(staging.Get(), texture.Get());
    EXPECT_TRUE(isTold());
    context->Unmap(staging.Get(), 0);
    // The first Unmap ended the mapping, so this one has nothing to undo and is reported.
    context->Unmap(staging.Get(), 0);
    EXPECT_TRUE(isTold());
}

TEST_F(Textures, ALostCopyShowsAtTheNextMapping) {
    const D3D11_TEXTURE2D_DESC description = Describe(DXGI_FORMAT_NV12, 64, 48);
    const auto texture = Create(description);
    const auto staging = Create(Staging(description));
    // CopyResource has no result to carry the failure, so the context has to keep it until a call
    // that can return one.
    Calls::Fail("ID3D11DeviceContext.CopyResource");
    D3D11_MAPPED_SUBRESOURCE mapped;
    context->CopyResource(staging.Get(), texture.Get());
    EXPECT_EQ(context->Map(staging.Get(), 0, D3D11_MAP_READ, 0, &mapped),
              DXGI_ERROR_DEVICE_REMOVED);
    // The failure is reported once; after that the same mapping succeeds.
    EXPECT_EQ(context->Map(staging.Get(), 0, D3D11_MAP_READ, 0, &mapped), S_OK);
    context->Unmap(staging.Get(), 0);
}

TEST_F(Textures, BuffersAreOneLongRow) {
    const D3D11_BUFFER_DESC description{
        .ByteWidth = 1000, .Usage = D3D11_USAGE_STAGING, .CPUAccessFlags = D3D11_CPU_ACCESS_READ};
    COM::Ref<ID3D11Buffer> buffer;
    const std::vector<uint8_t> noise = MakeNoise(1000);
    // A buffer has no rows to step over, so both pitches may stay zero.
    const D3D11_SUBRESOURCE_DATA data{noise.data(), 0, 0};
    ASSERT_EQ(device->CreateBuffer(&description, &data, buffer.Receive()), S_OK);
    D3D11_MAPPED_SUBRESOURCE mapped;
    ASSERT_EQ(context->Map(buffer.Get(), 0, D3D11_MAP_READ, 0, &mapped), S_OK);
    EXPECT_EQ(mapped.RowPitch, 1000u);
    EXPECT_EQ(std::memcmp(mapped.pData, noise.data(), 1000), 0);
    context->Unmap(buffer.Get(), 0);
}
