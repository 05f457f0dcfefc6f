/*
 * Tests D3D11FrameAllocator on a device whose calls and living objects are counted by Calls, which
 * can also make a chosen call fail. Requests go mostly through the function table: Alloc gives
 * ids, Lock brings a picture to the processor, Unlock takes it back, and GetHDL names the texture
 * behind an id. The fixture looks at that texture's memory directly, so a test can tell what was
 * really copied. When a test ends, the fixture closes the allocator and expects neither Direct3D
 * messages nor living objects.
 */
#include "IntelVPL/D3D11FrameAllocator.h"

#include "IntelVPL/BusyWait.h"
#include "IntelVPL/MappedFrameData.h"
#include "Wendrix/ConsoleOutput.h"

#include <Calls/Calls.h>
#include <Direct3D11/Machine.h>

#include <gmock/gmock.h>

#include <cstring>
#include <string>
#include <vector>

namespace Wendrix {

namespace {

using testing::ElementsAre;
using testing::IsEmpty;

constexpr uint16_t kDecoderTarget = MFX_MEMTYPE_FROM_DECODE | MFX_MEMTYPE_DXVA2_DECODER_TARGET;
// With the external flag, equal requests of a decoder receive the same surfaces; without it a
// request gets its own.
constexpr uint16_t kSharedTarget = kDecoderTarget | MFX_MEMTYPE_EXTERNAL_FRAME;
constexpr uint16_t kEncoderTarget = MFX_MEMTYPE_FROM_ENCODE | MFX_MEMTYPE_DXVA2_DECODER_TARGET;

// The surface is larger than the part that is shown, 96 x 34 against 90 x 33, so a mix-up of the
// two would change the sizes that tests look at.
mfxFrameAllocRequest MakeRequest(uint32_t type, uint32_t count, uint32_t fourCC = MFX_FOURCC_NV12) {
    mfxFrameAllocRequest request{};
    request.Type = uint16_t(type);
    request.NumFrameSuggested = uint16_t(count);
    request.Info.FourCC = fourCC;
    request.Info.Width = 96;
    request.Info.Height = 34;
    request.Info.CropW = 90;
    request.Info.CropH = 33;
    return request;
}

// The ids are small numbers carried in pointers. NumFrameActual may exceed what was asked for, so
// it sets the length here.
std::vector<uintptr_t> GetIds(const mfxFrameAllocResponse& response) {
    std::vector<uintptr_t> ids;
    for (size_t i = 0; i < response.NumFrameActual; ++i)
        ids.push_back(uintptr_t(response.mids[i]));
    return ids;
}

// Sessions call through the table, and so do most tests.
struct Allocator : testing::Test {
    Allocator() { Start({}); }
    // The order matters: Close drops the surfaces that a test hasn't freed, then the fixture's
    // reference to the device goes, and only then can the counts be empty.
    ~Allocator() override {
        allocator.Close();
        device = {};
        EXPECT_THAT(Direct3D::TakeMessages(), IsEmpty());
        EXPECT_THAT(Calls::AliveCounts(), IsEmpty());
    }

    struct Mode {
        bool useSingleTexture = false, skipStagingBuffers = false;
    };
    // Tests call this again, without a Close, to change the mode. The shared flag is there to be
    // found again in the textures' descriptions.
    void Start(Mode mode) {
        D3D11AllocatorParams parameters;
        parameters.device = device.Get();
        parameters.useSingleTexture = mode.useSingleTexture;
        parameters.skipStagingBuffers = mode.skipStagingBuffers;
        parameters.miscFlags = D3D11_RESOURCE_MISC_SHARED;
        EXPECT_EQ(allocator.Init(&parameters), MFX_ERR_NONE);
    }

    mfxFrameAllocResponse Alloc(mfxFrameAllocRequest request) {
        mfxFrameAllocResponse response{};
        EXPECT_EQ(table.Alloc(table.pthis, &request, &response), MFX_ERR_NONE);
        return response;
    }
    // The response is dropped, so surfaces from a successful request can't be freed by the test
    // and stay until the allocator lets go of them.
    mfxStatus AllocStatus(mfxFrameAllocRequest request) {
        mfxFrameAllocResponse response{};
        return table.Alloc(table.pthis, &request, &response);
    }
    // Takes a copy, so that a test can free the same response twice whatever the first call does
    // to the record.
    mfxStatus Free(mfxFrameAllocResponse response) { return table.Free(table.pthis, &response); }

    // What the GPU sees.
    Direct3D::PictureMemory GetMemory(mfxMemId id) {
        mfxHDLPair pair{};
        EXPECT_EQ(table.GetHDL(table.pthis, id, reinterpret_cast<mfxHDL*>(&pair)), MFX_ERR_NONE);
        // The pair holds the texture and the index of the picture in it, which matters when one
        // texture array serves a whole request.
        return Direct3D::TextureMemory(static_cast<ID3D11Texture2D*>(pair.first),
                                       uint32_t(uintptr_t(pair.second)));
    }
    uint8_t& FirstByte(mfxMemId id) { return *static_cast<uint8_t*>(GetMemory(id).address); }

    COM::Ref<ID3D11Device> device = Direct3D::CreateDevice();
    D3D11FrameAllocator allocator;
    const mfxFrameAllocator& table = allocator;
};

// What is printed meanwhile.
class Printed {
public:
    Printed() {
        // The callback holds a pointer to this object. That is why the class can't be copied and
        // why the destructor takes the callback away before the text is gone.
        SetConsoleOutput([this](std::string_view text) { mText += text; });
    }
    ~Printed() { SetConsoleOutput(nullptr); }
    Printed(const Printed&) = delete;
    Printed& operator=(const Printed&) = delete;

    const std::string& Text() const { return mText; }

private:
    std::string mText;
};

} // namespace

// Ids are counted through the whole life of an allocator and aren't given out again after a Free;
// only Close and a new Init begin at 1.
TEST_F(Allocator, IdsFollowEachOtherAndStartAgain) {
    const auto first = Alloc(MakeRequest(kDecoderTarget, 4));
    const auto second = Alloc(MakeRequest(kEncoderTarget, 3));
    EXPECT_THAT(GetIds(first), ElementsAre(1, 2, 3, 4));
    EXPECT_THAT(GetIds(second), ElementsAre(5, 6, 7));

    EXPECT_EQ(Free(first), MFX_ERR_NONE);
    EXPECT_EQ(Free(first), MFX_ERR_INVALID_HANDLE);
    mfxHDLPair pair{};
    // Id 4 was the last one of the freed response.
    EXPECT_EQ(table.GetHDL(table.pthis, mfxMemId(4), reinterpret_cast<mfxHDL*>(&pair)),
              MFX_ERR_INVALID_HANDLE);
    // The next id is 8, although 1 to 4 are free by now.
    EXPECT_THAT(GetIds(Alloc(MakeRequest(kDecoderTarget, 1))), ElementsAre(8));
    // Three pictures of the second response and the new one, each with a staging texture, make
    // eight.
    EXPECT_EQ(Calls::AliveCount("Direct3D 11 texture"), 2 * (3 + 1)); // staging ones too

    EXPECT_EQ(Free(second), MFX_ERR_NONE);
    EXPECT_EQ(Free(second), MFX_ERR_INVALID_HANDLE);
    allocator.Close();
    EXPECT_EQ(Calls::AliveCount("Direct3D 11 texture"), 0);
    // After Close there is no device to allocate on until Init is called again.
    EXPECT_EQ(AllocStatus(MakeRequest(kDecoderTarget, 1)), MFX_ERR_NOT_INITIALIZED);
    Start({});
    EXPECT_THAT(GetIds(Alloc(MakeRequest(kDecoderTarget, 2))), ElementsAre(1, 2));
}

// An equal request doesn't create anything: it gets the ids of the existing set and becomes one
// more owner of it.
TEST_F(Allocator, ADecodersSurfacesAreSharedAmongEqualRequests) {
    const auto first = Alloc(MakeRequest(kSharedTarget, 4));
    const auto second = Alloc(MakeRequest(kSharedTarget, 3));
    // Three were asked for, but the answer is the whole set of four.
    EXPECT_THAT(GetIds(second), ElementsAre(1, 2, 3, 4));
    // A set doesn't grow: five don't fit into four, and the request fails rather than getting a
    // second set.
    EXPECT_EQ(AllocStatus(MakeRequest(kSharedTarget, 5)), MFX_ERR_MEMORY_ALLOC);

    // Pictures of another kind need surfaces of their own, though as much of them is shown.
    auto other = MakeRequest(kSharedTarget, 1, MFX_FOURCC_P010);
    EXPECT_THAT(GetIds(Alloc(other)), ElementsAre(5));
    // Two more rows make a third kind, as the surface's own size counts and not just the part
    // shown.
    other.Info.Height += 2;
    EXPECT_THAT(GetIds(Alloc(other)), ElementsAre(6));

    EXPECT_EQ(Free(first), MFX_ERR_NONE);
    // One owner is left after the first Free, so the last surface must still be there to write to.
    FirstByte(second.mids[3]) = 1;
    EXPECT_EQ(Free(second), MFX_ERR_NONE);
    // Two requests were answered, so a third Free finds nothing to give back.
    EXPECT_EQ(Free(second), MFX_ERR_INVALID_HANDLE);
    // What remains is the two sets of one picture, each picture with its staging texture.
    EXPECT_EQ(Calls::AliveCount("Direct3D 11 texture"), 2 * 2);
}

TEST_F(Allocator, RefusesRequests) {
    // The type "for nobody" names video memory but not who the frames come from. An unknown format
    // is refused on the shared path as well as on the plain one.
    const struct {
        const char* name;
        mfxFrameAllocRequest request;
        mfxStatus answer;
    } cases[] = {
        {"no frames", MakeRequest(kDecoderTarget, 0), MFX_ERR_MEMORY_ALLOC},
        {"for nobody", MakeRequest(MFX_MEMTYPE_DXVA2_DECODER_TARGET, 1), MFX_ERR_UNSUPPORTED},
        {"system memory", MakeRequest(MFX_MEMTYPE_FROM_DECODE | MFX_MEMTYPE_SYSTEM_MEMORY, 1),
         MFX_ERR_UNSUPPORTED},
        {"format", MakeRequest(kDecoderTarget, 1, MFX_FOURCC_YV12), MFX_ERR_UNSUPPORTED},
        {"shared, format", MakeRequest(kSharedTarget, 1, MFX_FOURCC_YV12), MFX_ERR_UNSUPPORTED},
    };
    for (const auto& [name, request, answer] : cases)
        EXPECT_EQ(AllocStatus(request), answer) << name;

    mfxFrameAllocResponse response{};
    EXPECT_EQ(table.Alloc(table.pthis, nullptr, &response), MFX_ERR_MEMORY_ALLOC);
    // Even the allocator's own pointer is null here, so it has to be checked before it is used.
    EXPECT_EQ(table.Alloc(nullptr, nullptr, nullptr), MFX_ERR_MEMORY_ALLOC);
    EXPECT_EQ(table.Free(table.pthis, nullptr), MFX_ERR_INVALID_HANDLE);
    // The failed request above left the response without ids, and such a response belongs to no
    // allocation.
    EXPECT_EQ(table.Free(table.pthis, &response), MFX_ERR_INVALID_HANDLE);

    // Parameters of another derived type carry no device. Init has to notice that instead of
    // reading them as its own.
    struct : mfxAllocatorParams {
    } others;
    D3D11AllocatorParams withoutDevice;
    EXPECT_EQ(allocator.Init(&others), MFX_ERR_NOT_INITIALIZED);
    EXPECT_EQ(allocator.Init(&withoutDevice), MFX_ERR_NOT_INITIALIZED);
    EXPECT_EQ(allocator.Init(nullptr), MFX_ERR_NOT_INITIALIZED);
}

// The binding follows from both the user and the format: YUY2 is bound for the decoder when it
// comes from decoding, but as a render target when it is input for processing. P8 textures get no
// binding at all.
TEST_F(Allocator, BindsTexturesForTheirUser) {
    constexpr uint32_t kInput = MFX_MEMTYPE_FROM_VPPIN | MFX_MEMTYPE_DXVA2_DECODER_TARGET;
    const struct {
        uint32_t type;
        uint32_t fourCC;
        uint32_t bindFlags;
    } cases[] = {
        {kDecoderTarget, MFX_FOURCC_NV12, D3D11_BIND_DECODER},
        {kDecoderTarget, MFX_FOURCC_YUY2, D3D11_BIND_DECODER},
        {kInput, MFX_FOURCC_NV12, D3D11_BIND_DECODER},
        {kInput, MFX_FOURCC_YUY2, D3D11_BIND_RENDER_TARGET},
        {kEncoderTarget, MFX_FOURCC_RGB4, D3D11_BIND_RENDER_TARGET},
        {kEncoderTarget, MFX_FOURCC_A2RGB10, D3D11_BIND_RENDER_TARGET},
        {MFX_MEMTYPE_FROM_VPPOUT | MFX_MEMTYPE_DXVA2_DECODER_TARGET, MFX_FOURCC_NV12,
         D3D11_BIND_RENDER_TARGET},
        {MFX_MEMTYPE_FROM_ENCODE | MFX_MEMTYPE_DXVA2_PROCESSOR_TARGET, MFX_FOURCC_P010,
         D3D11_BIND_RENDER_TARGET},
        {kEncoderTarget, MFX_FOURCC_P8_TEXTURE, 0},
        {MFX_MEMTYPE_FROM_ENCODE | MFX_MEMTYPE_DXVA2_PROCESSOR_TARGET, MFX_FOURCC_P8_TEXTURE, 0},
    };
    for (const auto& [type, fourCC, bindFlags] : cases) {
        // The four bytes of the code are its letters, so a failure names the format in plain text.
        SCOPED_TRACE(std::string(reinterpret_cast<const char*>(&fourCC), 4));
        Start({});
        const auto response = Alloc(MakeRequest(type, 2, fourCC));
        mfxHDLPair pair{};
        // The second picture is asked for, so that more than the first handle has to be right.
        EXPECT_EQ(allocator.GetFrameHDL(response.mids[1], reinterpret_cast<mfxHDL*>(&pair)),
                  MFX_ERR_NONE);
        D3D11_TEXTURE2D_DESC description{};
        static_cast<ID3D11Texture2D*>(pair.first)->GetDesc(&description);
        EXPECT_EQ(description.BindFlags, bindFlags);
        EXPECT_EQ(description.MiscFlags, D3D11_RESOURCE_MISC_SHARED);

        // Render targets can't be arrays of more than two.
        const bool isTarget = bindFlags == D3D11_BIND_RENDER_TARGET;
        Start({.useSingleTexture = true});
        EXPECT_EQ(AllocStatus(MakeRequest(type, 2, fourCC)), MFX_ERR_NONE);
        // Same type and format as the request before, one picture more: only render targets may
        // fail here.
        EXPECT_EQ(AllocStatus(MakeRequest(type, 3, fourCC)),
                  isTarget ? MFX_ERR_MEMORY_ALLOC : MFX_ERR_NONE);
    }
}

// Lock copies from the texture to a staging texture if the id allows reading, and Unlock copies
// back if it allows writing. The access is packed into the id by ReadWriteMemId. The test runs
// through four modes, since the source is a texture or a slice of an array, and the staging
// texture may exist already or be made by the lock.
TEST_F(Allocator, CopiesWhatTheAccessSays) {
    constexpr uint8_t kOfGPU = 1, kOfProcessor = 2;
    const struct {
        ReadWriteMemId::Access access;
        bool isRead, isWritten;
    } cases[] = {
        {ReadWriteMemId::kReadAndWrite, true, true},
        {ReadWriteMemId::kRead, true, false},
        {ReadWriteMemId::kWrite, false, true},
    };
    const auto countCopies = [] {
        return Calls::CallCount("ID3D11DeviceContext.CopySubresourceRegion");
    };
    for (const Mode mode :
         {Mode{}, Mode{.useSingleTexture = true}, Mode{.skipStagingBuffers = true},
          Mode{.useSingleTexture = true, .skipStagingBuffers = true}}) {
        Start(mode);
        const auto response = Alloc(MakeRequest(kDecoderTarget, 3));
        // The default mode has 3 + 3 textures, a single array 1 + 3, and without staging buffers
        // it is 3 or 1.
        EXPECT_EQ(Calls::AliveCount("Direct3D 11 texture"),
                  (mode.useSingleTexture ? 1 : 3) + (mode.skipStagingBuffers ? 0 : 3));
        // The middle picture has a neighbour on either side, so a copy to a wrong slice shows up.
        const mfxMemId id = response.mids[1];
        for (const auto& [access, isRead, isWritten] : cases) {
            SCOPED_TRACE(int(access));
            const ReadWriteMemId use(id, access);
            // A plain id is for both.
            for (const mfxMemId given : {use.Get(), id}) {
                // A plain id can only be compared with the case that both reads and writes.
                if (given == id && access != ReadWriteMemId::kReadAndWrite)
                    continue;
                // Set again for each use, because the one before may have left the processor's
                // value in the middle picture.
                for (const mfxMemId each : {response.mids[0], id, response.mids[2]})
                    FirstByte(each) = kOfGPU;
                // Calls are counted as a difference, as the counter runs on over all cases.
                const uint64_t copies = countCopies();
                mfxFrameData data{};
                ASSERT_EQ(table.Lock(table.pthis, given, &data), MFX_ERR_NONE);
                // Without reading nothing was copied, so the content is left unchecked.
                if (isRead) {
                    EXPECT_EQ(*data.Y, kOfGPU);
                }
                if (isWritten)
                    *data.Y = kOfProcessor;
                EXPECT_EQ(table.Unlock(table.pthis, given, &data), MFX_ERR_NONE);
                // Reading and writing take two copies, either one alone takes one. A superfluous
                // copy would leave the pixels right but fail here.
                EXPECT_EQ(countCopies() - copies, uint64_t(isRead) + isWritten);
                // Unlock clears the pointers and the pitch, so that the caller isn't left with
                // addresses of unmapped memory.
                EXPECT_FALSE(data.Y || data.U || data.V || IntelVPL::GetPitch(data));
                EXPECT_EQ(FirstByte(id), isWritten ? kOfProcessor : kOfGPU);
                EXPECT_EQ(FirstByte(response.mids[0]), kOfGPU);
                EXPECT_EQ(FirstByte(response.mids[2]), kOfGPU);
            }
        }
        // Only the picture that was locked has got a staging texture.
        if (mode.skipStagingBuffers) {
            // One array and one staging texture make 2; three textures and one staging texture
            // make 4, though the picture was locked several times.
            EXPECT_EQ(Calls::AliveCount("Direct3D 11 texture"), mode.useSingleTexture ? 2 : 4);
        }
        EXPECT_EQ(Free(response), MFX_ERR_NONE);
        mfxFrameData data{};
        // The freed id is no longer known, so neither call may reach a texture with it.
        EXPECT_EQ(table.Lock(table.pthis, id, &data), MFX_ERR_LOCK_MEMORY);
        EXPECT_EQ(table.Unlock(table.pthis, id, &data), MFX_ERR_LOCK_MEMORY);
    }
}

// Against the textures themselves: where the GPU has a channel's first sample, the processor finds
// it.
TEST_F(Allocator, EveryFormatIsLaidOutForTheProcessor) {
    constexpr int kNone = -1;
    constexpr int kChroma = 1000; // the second plane begins here
    const struct {
        uint32_t fourCC;
        int y, u, v, a;
    } cases[] = {
        {MFX_FOURCC_NV12, 0, kChroma, kChroma + 1, kNone},
        {MFX_FOURCC_P010, 0, kChroma, kChroma + 2, kNone},
        {MFX_FOURCC_YUY2, 0, 1, 3, kNone},
        {MFX_FOURCC_RGB4, 2, 1, 0, 3},
        {MFX_FOURCC_A2RGB10, 2, 1, 0, 3},
        {MFX_FOURCC_P8_TEXTURE, 0, kNone, kNone, kNone},
        {MFX_FOURCC_Y410, kNone, 0, kNone, kNone},
        {MFX_FOURCC_Y416, 2, 0, 4, 6},
        {MFX_FOURCC_Y210, 0, 2, 6, kNone},
        {MFX_FOURCC_Y216, 0, 2, 6, kNone},
    };
    for (const auto& [fourCC, y, u, v, a] : cases) {
        SCOPED_TRACE(std::string(reinterpret_cast<const char*>(&fourCC), 4));
        auto request = MakeRequest(kDecoderTarget, 1, fourCC);
        // At four bytes a pixel this is a row of 65536 bytes, one more than the 16 bits of a half
        // can count.
        request.Info.Width = 16384; // rows of 64 KiB and more need both halves of the pitch
        const mfxMemId id = Alloc(request).mids[0];
        const auto texture = GetMemory(id);
        // The second plane follows the rows of the first as the texture has them, which may be
        // more than the request's height.
        const size_t planeSize = size_t(texture.rowPitch) * texture.rows;
        auto* const picture = static_cast<uint8_t*>(texture.address);
        // The first eight bytes hold 10 to 17 and those of the second plane 100 to 107, so no two
        // places look alike.
        for (size_t i = 0; i < 8; ++i)
            picture[i] = uint8_t(10 + i);
        if (u >= kChroma)
            for (size_t i = 0; i < 8; ++i)
                picture[planeSize + i] = uint8_t(100 + i);

        mfxFrameData data{};
        ASSERT_EQ(table.Lock(table.pthis, id, &data), MFX_ERR_NONE);
        EXPECT_EQ(IntelVPL::GetPitch(data), texture.rowPitch);
        const auto expectAt = [&](const uint8_t* channel, int offset) {
            // A channel that the format lacks must be null, not merely unused.
            ASSERT_EQ(channel != nullptr, offset != kNone);
            if (channel) {
                // For V of P010 the offset is 1002 and the value 102; for A of Y416 it is 6 and
                // 16.
                EXPECT_EQ(*channel, offset >= kChroma ? 100 + offset - kChroma : 10 + offset);
            }
        };
        expectAt(data.Y, y);
        expectAt(data.U, u);
        expectAt(data.V, v);
        expectAt(data.A, a);
        EXPECT_EQ(table.Unlock(table.pthis, id, &data), MFX_ERR_NONE);
    }

    // These have no channels in libvpl's record.
    for (const uint32_t fourCC : {MFX_FOURCC_P016, MFX_FOURCC_AYUV}) {
        // Such surfaces can be allocated for the GPU, but a lock has to fail rather than leave
        // pointers unset.
        mfxFrameData data{};
        const mfxMemId id = Alloc(MakeRequest(kDecoderTarget, 1, fourCC)).mids[0];
        EXPECT_EQ(table.Lock(table.pthis, id, &data), MFX_ERR_LOCK_MEMORY);
    }
}

// However many frames are asked for, P8 gives one buffer. Both ids are handed out, but only the
// first can be locked.
TEST_F(Allocator, AP8RequestIsOneBuffer) {
    const auto response = Alloc(MakeRequest(kEncoderTarget, 2, MFX_FOURCC_P8));
    EXPECT_THAT(GetIds(response), ElementsAre(1, 2));
    EXPECT_EQ(Calls::AliveCount("Direct3D 11 buffer"), 1);
    EXPECT_EQ(Calls::AliveCount("Direct3D 11 texture"), 0);

    mfxHDLPair pair{};
    EXPECT_EQ(table.GetHDL(table.pthis, response.mids[0], reinterpret_cast<mfxHDL*>(&pair)),
              MFX_ERR_NONE);
    D3D11_BUFFER_DESC description{};
    static_cast<ID3D11Buffer*>(pair.first)->GetDesc(&description);
    // Width times height of one frame, 3264 bytes: the number of frames doesn't enter into it.
    EXPECT_EQ(description.ByteWidth, 96u * 34);

    mfxFrameData data{};
    EXPECT_EQ(table.Lock(table.pthis, response.mids[0], &data), MFX_ERR_NONE);
    EXPECT_TRUE(data.Y);
    EXPECT_FALSE(data.U || data.V);
    EXPECT_EQ(table.Unlock(table.pthis, response.mids[0], &data), MFX_ERR_NONE);
    EXPECT_EQ(table.Lock(table.pthis, response.mids[1], &data), MFX_ERR_LOCK_MEMORY);
}

TEST_F(Allocator, WaitsForABusyGPU_NotForEver) {
    const mfxMemId id = Alloc(MakeRequest(kDecoderTarget, 1)).mids[0];
    const Printed printed;
    mfxFrameData data{};
    // Three answers that the GPU is still drawing, then success: the lock has to try again, and
    // without printing anything.
    Calls::Fail("ID3D11DeviceContext.Map", {.count = 3}, DXGI_ERROR_WAS_STILL_DRAWING);
    EXPECT_EQ(table.Lock(table.pthis, id, &data), MFX_ERR_NONE);
    EXPECT_EQ(table.Unlock(table.pthis, id, &data), MFX_ERR_NONE);
    EXPECT_EQ(printed.Text(), "");

    // The limit is shared by the whole process, so the old value is kept and put back below. Five
    // milliseconds keep the test short.
    const auto limit = IntelVPL::busyLimit.exchange(std::chrono::milliseconds(5));
    // Now the GPU never gets ready, and the lock may only end by the limit.
    Calls::Fail("ID3D11DeviceContext.Map", {.count = Calls::kEvery}, DXGI_ERROR_WAS_STILL_DRAWING);
    EXPECT_EQ(table.Lock(table.pthis, id, &data), MFX_ERR_LOCK_MEMORY);
    EXPECT_EQ(printed.Text(), "ERROR: m_pDeviceContext->Map = 0x887a000a\n");
    IntelVPL::busyLimit = limit;

    // Any other failure isn't waited for.
    Calls::Reset();
    Calls::Fail("ID3D11DeviceContext.Map");
    EXPECT_EQ(table.Lock(table.pthis, id, &data), MFX_ERR_LOCK_MEMORY);
    // A second call would mean that the lock had tried again after an error that waiting can't
    // cure.
    EXPECT_EQ(Calls::CallCount("ID3D11DeviceContext.Map"), 1u);
    Calls::Reset();
}

// Whatever was created before the failing call has to be released again, and the allocator must go
// on working.
TEST_F(Allocator, AFailedCreationLeavesNothing) {
    const Printed printed;
    // The third texture, then the third staging texture of four.
    for (const uint64_t call : {3, 4 + 3}) {
        Calls::Fail("ID3D11Device.CreateTexture2D", {.call = call});
        EXPECT_EQ(AllocStatus(MakeRequest(kSharedTarget, 4)), MFX_ERR_MEMORY_ALLOC);
        EXPECT_EQ(Calls::AliveCount("Direct3D 11 texture"), 0);
    }
    // Both messages name index 2. Their spelling differs, down to the case of the hexadecimal
    // digits, and is compared as it is.
    EXPECT_EQ(printed.Text(), "CreateTexture2D(2) failed, hr = 0x8007000e\n"
                              "Create staging texture(2) failed hr = 0x8007000E\n");
    Calls::Fail("ID3D11Device.CreateBuffer");
    EXPECT_EQ(AllocStatus(MakeRequest(kEncoderTarget, 1, MFX_FOURCC_P8)), MFX_ERR_MEMORY_ALLOC);
    // The failed requests used up no ids, and the failed set of four isn't found by this equal
    // kind of request.
    EXPECT_THAT(GetIds(Alloc(MakeRequest(kSharedTarget, 1))), ElementsAre(1));

    // The staging texture that a lock makes.
    Start({.skipStagingBuffers = true});
    const mfxMemId id = Alloc(MakeRequest(kDecoderTarget, 1)).mids[0];
    mfxFrameData data{};
    Calls::Fail("ID3D11Device.CreateTexture2D");
    // The lock fails with its staging texture but leaves the picture usable: the next lock makes
    // the texture anew and succeeds.
    EXPECT_EQ(table.Lock(table.pthis, id, &data), MFX_ERR_LOCK_MEMORY);
    EXPECT_EQ(table.Lock(table.pthis, id, &data), MFX_ERR_NONE);
    EXPECT_EQ(table.Unlock(table.pthis, id, &data), MFX_ERR_NONE);
}

// A copy works between allocators that share a device, if both pictures are textures of one format
// and size; anything else is refused.
TEST_F(Allocator, CopiesBetweenAllocators) {
    // Declared in the test, this allocator is gone before the fixture counts what is alive.
    D3D11FrameAllocator other;
    D3D11AllocatorParams parameters;
    parameters.device = device.Get();
    ASSERT_EQ(other.Init(&parameters), MFX_ERR_NONE);
    auto request = MakeRequest(kDecoderTarget, 1);
    auto tenBits = MakeRequest(kDecoderTarget, 1, MFX_FOURCC_P010);
    auto large = request;
    large.Info.Height += 2;
    mfxFrameAllocResponse source{}, deeper{}, larger{};
    ASSERT_EQ(other.AllocFrames(&request, &source), MFX_ERR_NONE);
    ASSERT_EQ(other.AllocFrames(&tenBits, &deeper), MFX_ERR_NONE);
    ASSERT_EQ(other.AllocFrames(&large, &larger), MFX_ERR_NONE);
    mfxFrameData data{};
    // The source gets its mark by a lock and an unlock, so the value has reached the texture
    // before the copy begins.
    ASSERT_EQ(other.LockFrame(source.mids[0], &data), MFX_ERR_NONE);
    *data.Y = 7;
    ASSERT_EQ(other.UnlockFrame(source.mids[0], &data), MFX_ERR_NONE);

    // The target is one array of two pictures, so the copy has to aim at a slice and not just at a
    // texture.
    Start({.useSingleTexture = true});
    const auto target = Alloc(MakeRequest(kDecoderTarget, 2));
    const auto copy = [&](mfxMemId to, mfxMemId from, MFXFrameAllocator& owner) {
        // Only the ids are filled in: formats and sizes must come from what the allocators know,
        // not from these records.
        mfxFrameSurface1 destination{}, origin{};
        destination.Data.MemId = to;
        origin.Data.MemId = from;
        return allocator.CopyFrameFrom(&destination, &origin, owner);
    };
    // Both slices begin at 0. Only the second may turn into 7.
    FirstByte(target.mids[0]) = FirstByte(target.mids[1]) = 0;
    EXPECT_EQ(copy(target.mids[1], source.mids[0], other), MFX_ERR_NONE);
    EXPECT_EQ(FirstByte(target.mids[0]), 0);
    EXPECT_EQ(FirstByte(target.mids[1]), 7);

    // Ten bits against eight, then 36 rows against 34, and last an id that neither allocator has
    // given out, once on either side.
    EXPECT_EQ(copy(target.mids[1], deeper.mids[0], other), MFX_ERR_INVALID_HANDLE);
    EXPECT_EQ(copy(target.mids[1], larger.mids[0], other), MFX_ERR_INVALID_HANDLE);
    EXPECT_EQ(copy(target.mids[1], mfxMemId(9), other), MFX_ERR_INVALID_HANDLE);
    EXPECT_EQ(copy(mfxMemId(9), source.mids[0], other), MFX_ERR_INVALID_HANDLE);
    const mfxMemId buffer = Alloc(MakeRequest(kEncoderTarget, 1, MFX_FOURCC_P8)).mids[0];
    const mfxMemId bytes = Alloc(MakeRequest(kEncoderTarget, 1, MFX_FOURCC_P8_TEXTURE)).mids[0];
    // The format family is alike, but one is a buffer and the other a texture.
    EXPECT_EQ(copy(bytes, buffer, allocator), MFX_ERR_INVALID_HANDLE);

    const COM::Ref<ID3D11Device> secondDevice = Direct3D::CreateDevice();
    parameters.device = secondDevice.Get();
    // Declared after its device, so it lets go of its textures before the device's reference ends.
    D3D11FrameAllocator elsewhere;
    ASSERT_EQ(elsewhere.Init(&parameters), MFX_ERR_NONE);
    ASSERT_EQ(elsewhere.AllocFrames(&request, &source), MFX_ERR_NONE);
    // The format and size would fit, but a texture of one device can't be used by the context of
    // another.
    EXPECT_EQ(copy(target.mids[1], source.mids[0], elsewhere), MFX_ERR_INVALID_HANDLE);
}

} // namespace Wendrix
