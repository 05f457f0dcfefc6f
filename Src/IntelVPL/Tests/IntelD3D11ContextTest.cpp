#include "Wendrix/IntelD3D11Context.h"

#include "Wendrix/MFXFrameAllocator.h"

#include <Calls/Calls.h>
#include <Direct3D11/Machine.h>
#include <Dravik/SoftwareDevice.h>
#include <quoncore/debug.h>
#include <VPLRuntime/IntelMachine.h>

#include <gmock/gmock.h>

#include <optional>
#include <string>

namespace Wendrix {

namespace {

using quoncore::utility::ModuleLoadCount;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;

struct Context : testing::Test {
    Context() {
        for (const char* category : kCategories)
            quoncore::debug::SetTraceLevel(category, 9);
        quoncore::debug::SetTraceSink(
            [this](int, std::string_view, std::string_view text) { traces += text; });
    }
    ~Context() override {
        quoncore::debug::SetTraceSink(nullptr);
        for (const char* category : kCategories)
            quoncore::debug::SetTraceLevel(category, 0);
        Calls::Reset();
        machine.reset();
        EXPECT_THAT(Direct3D::TakeMessages(), IsEmpty());
        EXPECT_THAT(Calls::AliveCounts(), IsEmpty());
    }

    static constexpr const char* kCategories[] = {"IntelVPL", "IVFA", "VPLDecoderBase"};
    std::string traces;
    std::optional<VPLRuntime::IntelMachine> machine{
        VPLRuntime::IntelMachineSettings{.hasOpenCL = false}};
};

} // namespace

TEST_F(Context, GivesSessionsTheHostsDevice) {
    std::optional<IntelD3D11Context> context(std::in_place);
    ASSERT_TRUE(context->Valid());
    EXPECT_TRUE(context->UsingD3D11());

    mfxHandleType type = MFX_HANDLE_VA_DISPLAY;
    mfxHDL handle = nullptr;
    EXPECT_EQ(context->GetDeviceHandleAndType(type, handle), MFX_ERR_NONE);
    EXPECT_EQ(type, MFX_HANDLE_D3D11_DEVICE);
    EXPECT_EQ(handle, machine->GPU()->GetHandles().d3d11Device.get());
    EXPECT_EQ(handle, context->GetD3D11Device());
    EXPECT_EQ(context->ResetDevice(), MFX_ERR_NONE);

    COM::Ref<ID3D11DeviceContext> immediate;
    context->GetD3D11Device()->GetImmediateContext(immediate.Receive());
    EXPECT_TRUE(immediate.Query<ID3D10Multithread>()->GetMultithreadProtected());

    const IntelD3D11Context copy = *context;
    context.reset();
    EXPECT_THAT(traces, HasSubstr("IntelD3D11Context destroyed"));
    EXPECT_EQ(copy.GetD3D11Device(), handle);
    EXPECT_TRUE(copy.CreateAllocator(true));
}

TEST_F(Context, IsNotValidWithoutAGPUThatItMayUse) {
    const Dravik::DeviceHandles handles = machine->GPU()->GetHandles();
    machine->GPU()->Unregister();

    const struct {
        const char* name;
        Dravik::DeviceFramework framework;
        Dravik::DeviceVendor vendor;
        bool hasDirect3D, mayUseIt;
        bool isValid;
    } cases[] = {
        {"as it should be", Dravik::DeviceFramework::OpenCL, Dravik::DeviceVendor::Intel, true,
         true, true},
        {"another's", Dravik::DeviceFramework::OpenCL, Dravik::DeviceVendor::AMD, true, true,
         false},
        {"no Direct3D", Dravik::DeviceFramework::OpenCL, Dravik::DeviceVendor::Intel, false, true,
         false},
        {"the host's alone", Dravik::DeviceFramework::OpenCL, Dravik::DeviceVendor::Intel, true,
         false, false},
    };
    for (const auto& gpu : cases) {
        SCOPED_TRACE(gpu.name);
        Dravik::DeviceHandles own;
        if (gpu.hasDirect3D) {
            own.d3d11Device = handles.d3d11Device;
            own.d3d11ImmediateContext = handles.d3d11ImmediateContext;
        }
        own.mayUseD3D11Device = gpu.mayUseIt;
        const auto device = Dravik::SoftwareDevice::Register(
            {.framework = gpu.framework, .vendor = gpu.vendor, .name = gpu.name, .handles = own});

        traces.clear();
        const IntelD3D11Context context;
        EXPECT_TRUE(context.UsingD3D11());
        EXPECT_EQ(context.Valid(), gpu.isValid);
        EXPECT_EQ(context.GetD3D11Device() != nullptr, gpu.isValid);
        EXPECT_EQ(context.CreateAllocator(false) != nullptr, gpu.isValid);
        if (!gpu.isValid) {
            EXPECT_THAT(traces, HasSubstr("D3D11 device and context not found"));
            EXPECT_THAT(traces, HasSubstr("Return on error: error code -2,\t"));
        }
        device->Unregister();
    }

    // Without any GPU nobody looks for one.
    traces.clear();
    EXPECT_FALSE(IntelD3D11Context().Valid());
    EXPECT_THAT(traces, Not(HasSubstr("D3D11 device and context not found")));
}

TEST_F(Context, WithoutDirect3DIsInSystemMemory) {
    const std::pair<const char*, quoncore::utility::ModuleEntries> modules[] = {
        {"d3d11.dll", Direct3D::D3D11Entries()}, {"dxgi.dll", Direct3D::DXGIEntries()}};
    for (const auto& [missing, entries] : modules) {
        SCOPED_TRACE(missing);
        quoncore::utility::InstallModule(missing, {}); // it has no entries
        EXPECT_FALSE(D3DFunctionLoader().Valid());
        quoncore::utility::HideModule(missing);

        const auto functions = std::make_shared<D3DFunctionLoader>();
        EXPECT_FALSE(functions->Valid() || functions->UsingD3D11());
        EXPECT_FALSE(functions->D3D11CreateDevice() || functions->CreateDXGIFactory1());

        IntelD3D11Context context(functions);
        EXPECT_EQ(context.GetD3DFuncs(), functions);
        EXPECT_FALSE(context.Valid() || context.UsingD3D11());
        EXPECT_EQ(context.GetD3D11Device(), nullptr);
        EXPECT_FALSE(context.CreateAllocator(false) || context.CreateAllocator(true));
        EXPECT_EQ(context.ResetDevice(), MFX_ERR_NONE);

        mfxHandleType type = MFX_HANDLE_VA_DISPLAY;
        mfxHDL handle = &type;
        EXPECT_LT(context.GetDeviceHandleAndType(type, handle), MFX_ERR_NONE);
        EXPECT_EQ(type, MFX_HANDLE_VA_DISPLAY);
        EXPECT_EQ(handle, &type);
        quoncore::utility::InstallModule(missing, entries);
    }
    EXPECT_TRUE(D3DFunctionLoader().Valid());
}

TEST_F(Context, LoadersShareTheirModules) {
    const size_t before = ModuleLoadCount("d3d11.dll");
    {
        std::optional<D3DFunctionLoader> first(std::in_place);
        D3DFunctionLoader second = *first, third;
        EXPECT_EQ(ModuleLoadCount("d3d11.dll"), before + 2);
        third = second;
        first.reset();
        EXPECT_EQ(ModuleLoadCount("d3d11.dll"), before + 1);
        EXPECT_EQ(ModuleLoadCount("dxgi.dll"), before + 1);
        EXPECT_TRUE(second.Valid());
    }
    EXPECT_EQ(ModuleLoadCount("d3d11.dll"), before);
    EXPECT_EQ(ModuleLoadCount("dxgi.dll"), before);
}

TEST_F(Context, EachFailingCallRefusesIt_AndTheNextOneWorks) {
    Calls::Reset();
    ASSERT_TRUE(IntelD3D11Context().Valid());
    const auto counts = Calls::CallCounts();
    EXPECT_THAT(counts, Not(IsEmpty()));
    for (const auto& [entry, count] : counts)
        for (uint64_t call = 1; call <= count; ++call) {
            SCOPED_TRACE(entry + " " + std::to_string(call));
            Calls::Reset();
            Calls::Fail(entry, {.call = call});
            const IntelD3D11Context context;
            EXPECT_FALSE(context.Valid());
            EXPECT_FALSE(context.CreateAllocator(false));
            EXPECT_TRUE(IntelD3D11Context().Valid());
        }
}

} // namespace Wendrix
