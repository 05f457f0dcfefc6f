#include <EncoderSpeed.h>
#include <Samples/Machine.h>
#include <Session/HostSession.h>
#include <Wendrix/Wendrix.h>

using FFmpegBridge::EncoderSpeed;
using Wendrix::CodecVendor;
using Wendrix::HwAccCodecType;

int main() {
    const auto hardware = Samples::InstallHardware();
    const Session::HostSession session({.terminateLibrary = Wendrix::Terminate});
    CompareEncoder(CodecVendor::AMD, HwAccCodecType::H264, EncoderSpeed::Veryfast);
    CompareEncoder(CodecVendor::AMD, HwAccCodecType::HEVC, EncoderSpeed::Veryfast);
}
