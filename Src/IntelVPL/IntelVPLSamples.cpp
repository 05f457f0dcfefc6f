#include <Samples/Machine.h>
#include <VPLRuntime/IntelMachine.h>
#include <Wendrix/ConsoleOutput.h>

namespace {

// A card beside the others.
const Samples::HardwareRegistrar gHardware([] {
    // The encoders count their pictures at the console, in the midst of a program's own output.
    Wendrix::SetConsoleOutput([](std::string_view) {});
    return std::make_shared<VPLRuntime::IntelMachine>();
});

} // namespace
