#include <DecoderSpeed.h>
#include <Samples/Machine.h>
#include <Session/HostSession.h>
#include <SpeedRatio.h>

int main() {
    const auto hardware = Samples::InstallHardware();
    const Session::HostSession session;
    PrintSpeedHeader("ours", "libavcodec");
    using enum FFmpegBridge::VideoCodec;
    CompareDecoder(Wendrix::CodecVendor::AMD, H264);
    CompareDecoder(Wendrix::CodecVendor::AMD, HEVC, 10);
}
