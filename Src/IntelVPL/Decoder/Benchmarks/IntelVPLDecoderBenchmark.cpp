/*
 * Compares the speed of the Intel decoder for H.264 and HEVC under three machine settings: the
 * defaults, without OpenCL, and as an integrated GPU.
 */
#include <DecoderSpeed.h>
#include <Session/HostSession.h>
#include <VPLRuntime/IntelMachine.h>
#include <Wendrix/Wendrix.h>

#include <cstdio>

namespace {

void Measure(const char* road, const VPLRuntime::IntelMachineSettings& settings) {
    // Declared before the session, so that it is destroyed after it.
    const VPLRuntime::IntelMachine machine(settings);
    const Session::HostSession session({.terminateLibrary = Wendrix::Terminate});
    std::printf("%s\n", road);
    for (const auto codec : {FFmpegBridge::VideoCodec::H264, FFmpegBridge::VideoCodec::HEVC})
        CompareDecoder(Wendrix::CodecVendor::Intel, codec);
}

} // namespace

int main() {
    Measure("Card:", {});
    Measure("Copied by the processor:", {.hasOpenCL = false});
    // Its copies are kernels, which here run on the processor, too.
    Measure("Integrated GPU:", {.isIntegrated = true});
}
