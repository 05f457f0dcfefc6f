// On one processor, where nothing hides what the decoders add to libavcodec's work.
#include <DecoderSpeed.h>
#include <Samples/Machine.h>
#include <Session/HostSession.h>
#include <SpeedRatio.h>
#include <Wendrix/Wendrix.h>

#include <sched.h>

namespace {

// The mask holds the one processor that the thread is on at this moment; process number 0 means
// the calling thread.
void StayOnThisProcessor() {
    cpu_set_t processors;
    CPU_ZERO(&processors);
    CPU_SET(size_t(sched_getcpu()), &processors);
    sched_setaffinity(0, sizeof(processors), &processors);
}

} // namespace

int main() {
    // Comes first because new threads inherit the mask of the thread that creates them; threads
    // started before it would keep their own.
    StayOnThisProcessor();
    const auto hardware = Samples::InstallHardware();
    const Session::HostSession session({.terminateLibrary = Wendrix::Terminate});
    PrintSpeedHeader("ours", "libavcodec");
    for (const auto codec : {FFmpegBridge::VideoCodec::H264, FFmpegBridge::VideoCodec::HEVC})
        for (const int bits : {8, 10})
            CompareDecoder(Wendrix::CodecVendor::NVIDIA, codec, bits);
}
