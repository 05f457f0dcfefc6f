#include "Direct3D11/Machine.h"

#include <Calls/Calls.h>

#include <gmock/gmock.h>

namespace {

using namespace quoncore::utility;
using testing::IsEmpty;

// As codecs find the entries.
struct Devices : testing::Test {
    // Both modules are installed before they are loaded by name, and the entries are looked up
    // through the loaded handles.
    Devices() {
        InstallModule("d3d11.dll", Direct3D::D3D11Entries());
        InstallModule("dxgi.dll", Direct3D::DXGIEntries());
        direct3D = OS_LoadModule(u"d3d11.dll");
        dxgi = OS_LoadModule(u"dxgi.dll");
        FindEntry(direct3D, "D3D11CreateDevice", createDevice);
        FindEntry(dxgi, "CreateDXGIFactory1", createFactory);
    }
    ~Devices() override {
        // Members are destroyed only after this body, so without this line the device would still
        // be alive at the count below.
        device = {};
        // The inner braces are one adapter with default values; a plain {} would be an empty list,
        // with which no device can be created.
        Direct3D::SetAdapters({{}});
        OS_UnloadModule(direct3D);
        OS_UnloadModule(dxgi);
        RestoreModule("d3d11.dll");
        RestoreModule("dxgi.dll");
        EXPECT_THAT(Calls::AliveCounts(), IsEmpty());
    }

    HRESULT Create(IDXGIAdapter* adapter, D3D_DRIVER_TYPE type) {
        return createDevice(adapter, type, nullptr, 0, nullptr, 0, D3D11_SDK_VERSION,
                            device.Receive(), nullptr, nullptr);
    }

    Module *direct3D, *dxgi;
    PFN_D3D11_CREATE_DEVICE createDevice;
    PFN_CREATE_DXGI_FACTORY1 createFactory;
    COM::Ref<ID3D11Device> device;
};

} // namespace

TEST_F(Devices, AdaptersAreFoundByTheirVendor) {
    Direct3D::SetAdapters({{.vendorId = 0x8086, .name = u"First"},
                           {.vendorId = 0x51434F4D, .name = std::u16string(200, u'x')}});
    COM::Ref<IDXGIFactory1> factory;
    ASSERT_EQ(createFactory(IDXGIFactory1::kId, reinterpret_cast<void**>(factory.Receive())), S_OK);
    COM::Ref<IDXGIAdapter1> adapter;
    EXPECT_EQ(factory->EnumAdapters1(2, adapter.Receive()), DXGI_ERROR_NOT_FOUND);
    ASSERT_EQ(factory->EnumAdapters1(1, adapter.Receive()), S_OK);
    DXGI_ADAPTER_DESC1 description;
    EXPECT_EQ(adapter->GetDesc1(&description), S_OK);
    EXPECT_EQ(description.VendorId, 0x51434F4Du);
    // Description has room for 128 units, so the name of 200 is cut to 127 and a terminator.
    EXPECT_EQ(std::u16string(description.Description), std::u16string(127, u'x'));

    // The device remembers whose it is.
    EXPECT_EQ(Create(adapter.Get(), D3D_DRIVER_TYPE_HARDWARE), E_INVALIDARG);
    // A given adapter goes only with the UNKNOWN driver type; HARDWARE is for calls without one.
    ASSERT_EQ(Create(adapter.Get(), D3D_DRIVER_TYPE_UNKNOWN), S_OK);
    COM::Ref<IDXGIAdapter> own;
    ASSERT_EQ(device.Query<IDXGIDevice>()->GetAdapter(own.Receive()), S_OK);
    EXPECT_EQ(own.Query<IDXGIAdapter1>()->GetDesc1(&description), S_OK);
    EXPECT_EQ(description.VendorId, 0x51434F4Du);
}

TEST_F(Devices, NoAdapterNoDevice) {
    EXPECT_EQ(Create(nullptr, D3D_DRIVER_TYPE_HARDWARE), S_OK);
    Direct3D::SetAdapters({});
    EXPECT_EQ(Create(nullptr, D3D_DRIVER_TYPE_HARDWARE), DXGI_ERROR_UNSUPPORTED);
    // The device of the first call must not remain in the reference after the second has failed.
    EXPECT_FALSE(device);
    EXPECT_FALSE(Direct3D::CreateDevice());
}

TEST_F(Devices, GivesTheFirstLevelItHas) {
    const auto create = [&](std::vector<D3D_FEATURE_LEVEL> levels, D3D_FEATURE_LEVEL& level) {
        // With no place for the device, success is S_FALSE instead of S_OK, yet the level is still
        // written.
        return createDevice(nullptr, D3D_DRIVER_TYPE_HARDWARE, nullptr, 0, levels.data(),
                            uint32_t(levels.size()), D3D11_SDK_VERSION, nullptr, &level, nullptr);
    };
    constexpr auto kLevel12 = D3D_FEATURE_LEVEL(0xC000);
    D3D_FEATURE_LEVEL level{};
    // The caller's order decides: 12 is passed over, 11_1 is taken and 10_0 is not reached.
    EXPECT_EQ(create({kLevel12, D3D_FEATURE_LEVEL_11_1, D3D_FEATURE_LEVEL_10_0}, level), S_FALSE);
    EXPECT_EQ(level, D3D_FEATURE_LEVEL_11_1);
    EXPECT_EQ(create({kLevel12}, level), E_INVALIDARG);
}

TEST_F(Devices, ContextAndDeviceLeadToEachOther) {
    ASSERT_EQ(Create(nullptr, D3D_DRIVER_TYPE_HARDWARE), S_OK);
    COM::Ref<ID3D11DeviceContext> context;
    device->GetImmediateContext(context.Receive());
    COM::Ref<ID3D11Device> parent;
    context->GetDevice(parent.Receive());
    EXPECT_EQ(parent, device);
    EXPECT_TRUE(device.Query<ID3D11VideoDevice>());
    EXPECT_TRUE(device.Query<IDXGIDevice1>());
    EXPECT_TRUE(context.Query<ID3D11VideoContext>());
    EXPECT_FALSE(context.Query<IDXGIDevice1>());
    // Device and context must lead to the same lock, or holding one would not keep users of the
    // other out.
    EXPECT_EQ(context.Query<ID3D10Multithread>(), device.Query<ID3D10Multithread>());
    device = parent = {};
    EXPECT_EQ(Calls::AliveCount("Direct3D 11 device"), 1); // the context holds it
}
