#include <EncoderSpeed.h>
#include <Session/HostSession.h>
#include <VPLRuntime/IntelMachine.h>
#include <Wendrix/ConsoleOutput.h>
#include <Wendrix/Wendrix.h>

#include <cstdio>

using FFmpegBridge::EncoderSpeed;
using Wendrix::CodecVendor;
using Wendrix::HwAccCodecType;

namespace {

// H.264 is so fast that the start, with its large surfaces, would count for too much in a short
// film.
void CompareBothCodecs(int width, int height) {
    CompareEncoder(CodecVendor::Intel, HwAccCodecType::H264, EncoderSpeed::Faster,
                   {.width = width, .height = height, .bPictures = 2, .pictures = 24});
    CompareEncoder(CodecVendor::Intel, HwAccCodecType::HEVC, EncoderSpeed::Faster,
                   {.width = width, .height = height});
}

} // namespace

int main() {
    Wendrix::SetConsoleOutput([](std::string_view) {});
    {
        const VPLRuntime::IntelMachine machine({.hasOpenCL = false});
        const Session::HostSession session({.terminateLibrary = Wendrix::Terminate});
        std::printf("Copied by the processor:\n");
        CompareBothCodecs(1920, 1080);
        CompareBothCodecs(3840, 2160);
    }
    const VPLRuntime::IntelMachine machine;
    const Session::HostSession session({.terminateLibrary = Wendrix::Terminate});
    // Its copies are kernels, which here run on the processor, too.
    std::printf("Copied by OpenCL:\n");
    CompareBothCodecs(1920, 1080);
}
