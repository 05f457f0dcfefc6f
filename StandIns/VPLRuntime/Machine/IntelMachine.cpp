/*
 * Sets up a simulated Intel GPU for the process and takes it away again. IntelMachine owns one
 * Installation, whose members load the runtime's library and install entries for the Direct3D,
 * DXGI and OpenCL modules; its constructor then describes the machine to the runtime and registers
 * the device. These are settings of the whole process, which is why two machines can't stand side
 * by side. Members are undone in reverse order, so the library is closed after the modules are
 * restored.
 */
#include "VPLRuntime/IntelMachine.h"

#include "../Src/MachineValues.h"

#include <Direct3D11/Machine.h>
#include <Dravik/SoftwareDevice.h>
#include <OpenCLSharing/Driver.h>
#include <quoncore/modules.h>

#include <dlfcn.h>

#include <filesystem>
#include <stdexcept>

namespace VPLRuntime {

using namespace quoncore::utility;

namespace {

constexpr uint32_t kIntel = 0x8086;
constexpr uint16_t kMajorVersion = 2;
constexpr uint16_t kMinorVersion = 8;

struct Unload {
    void operator()(void* library) const { dlclose(library); }
};
using Library = std::unique_ptr<void, Unload>;

// It lies beside this library.
std::filesystem::path FindRuntime() {
    // dladdr names the library or program that holds this function, so the runtime is found by its
    // place and not by a search path.
    Dl_info self{};
    dladdr(reinterpret_cast<const void*>(&FindRuntime), &self);
    return std::filesystem::path(self.dli_fname).replace_filename(VPL_RUNTIME_MODULE);
}

Library LoadRuntime() {
    // RTLD_NOW lets missing symbols fail here and not at a later call. RTLD_LOCAL keeps the
    // runtime's names from other libraries, so Describe has to look its entry up through this
    // handle.
    Library library(dlopen(FindRuntime().c_str(), RTLD_NOW | RTLD_LOCAL));
    if (!library)
        throw std::runtime_error(dlerror());
    return library;
}

class InstalledModule {
public:
    InstalledModule(std::string_view name, ModuleEntries entries) : mName(name) {
        InstallModule(mName, std::move(entries));
    }
    ~InstalledModule() { RestoreModule(mName); }
    InstalledModule(const InstalledModule&) = delete;
    InstalledModule& operator=(const InstalledModule&) = delete;

private:
    const std::string mName;
};

template<class Interface>
std::shared_ptr<Interface> Own(COM::Ref<Interface> object) {
    // The reference passes to the shared_ptr, whose deleter gives it back once. A shared_ptr calls
    // such a deleter for null too, so the object mustn't be empty.
    return {object.Detach(), [](Interface* owned) { owned->Release(); }};
}

Dravik::DeviceHandles MakeHandles(const OpenCLSharing::Device& openCL) {
    COM::Ref<ID3D11Device> device = Direct3D::CreateDevice();
    if (!device)
        throw std::runtime_error("no Direct3D device");
    COM::Ref<ID3D11DeviceContext> context;
    device->GetImmediateContext(context.Receive());
    return {.openCLPlatform = openCL.platform,
            .openCLDevice = openCL.device,
            .openCLContext = openCL.context,
            .openCLQueue = openCL.queue,
            .d3d11Device = Own(std::move(device)),
            .d3d11ImmediateContext = Own(std::move(context))};
}

} // namespace

struct IntelMachine::Installation {
    explicit Installation(const IntelMachineSettings& settings);
    ~Installation() {
        // This calls into the runtime's library, which is still open here: members are destroyed
        // only after this body.
        Describe({});
        gpu->Unregister();
        Direct3D::SetAdapters({{}});
    }

    void Describe(const MachineValues& machine) const {
        const auto describe =
            reinterpret_cast<DescribeMachine*>(dlsym(runtime.get(), kDescribeMachine));
        describe(machine);
    }

    const Library runtime = LoadRuntime();
    const InstalledModule direct3D{"d3d11.dll", Direct3D::D3D11Entries()};
    const InstalledModule adapters{"dxgi.dll", Direct3D::DXGIEntries()};
    const InstalledModule openCL{"OpenCL.dll", OpenCLSharing::Entries()};
    std::shared_ptr<Dravik::SoftwareDevice> gpu;
    MachineValues values;
};

IntelMachine::Installation::Installation(const IntelMachineSettings& settings)
    : values{uint16_t(settings.platform), kMajorVersion, kMinorVersion, settings.mostThreads} {
    Describe(values);
    const std::string name =
        settings.isIntegrated ? "Intel Iris Xe Graphics" : "Intel Arc Graphics";
    // Adapter and device get the same name and memory size, so both describe one GPU. The name is
    // copied char by char, which is right only while it is plain ASCII.
    Direct3D::SetAdapters({{.vendorId = kIntel,
                            .name = {name.begin(), name.end()},
                            .memorySize = settings.memorySize}});
    OpenCLSharing::SetDriverTexts({.driverVersion = settings.openCLDriver});
    // Without OpenCL an empty device goes on from here, and its handles and extensions are
    // registered as they are.
    const OpenCLSharing::Device device =
        settings.hasOpenCL ? OpenCLSharing::OpenDevice() : OpenCLSharing::Device();
    gpu = Dravik::SoftwareDevice::Register({.framework = Dravik::DeviceFramework::OpenCL,
                                            .vendor = Dravik::DeviceVendor::Intel,
                                            .integrated = settings.isIntegrated,
                                            .memorySize = settings.memorySize,
                                            .name = name,
                                            .extensions = device.extensions,
                                            .computeUnits = settings.computeUnits,
                                            .handles = MakeHandles(device)});
}

IntelMachine::IntelMachine(const IntelMachineSettings& settings)
    : mInstallation(std::make_unique<Installation>(settings)) {}

// Defined here, where Installation is complete, because the unique_ptr has to delete one.
IntelMachine::~IntelMachine() = default;

const std::shared_ptr<Dravik::SoftwareDevice>& IntelMachine::GPU() const {
    return mInstallation->gpu;
}

void IntelMachine::SetRuntimeVersion(uint16_t major, uint16_t minor) {
    // The values are kept from the start so that a new version leaves platform and thread limit as
    // they were; Describe passes on the whole set each time.
    MachineValues& values = mInstallation->values;
    values.majorVersion = major;
    values.minorVersion = minor;
    mInstallation->Describe(values);
}

} // namespace VPLRuntime
