// The input is a source frame's memory: header and stream.
#include <Dravik/Event.h>
#include <NvidiaVideoSDK/Machine.h>
#include <Session/HostSession.h>
#include <Tarvel/CompressedFrame.h>
#include <Tarvel/Interfaces.h>
#include <Wendrix/Decoder.h>

#include <cstdlib>
#include <cstring>

using quonmediatypes::FieldType;

namespace {

// The machine is built before the session and outlasts it.
struct Host {
    NvidiaVideoSDK::Machine machine;
    Session::HostSession session;
};

} // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    // Sizes that have to be rounded: the decoder's memory for them is that of 52 by 36.
    constexpr int kWidth = 50, kHeight = 35;
    // Built by the first input and kept for all later ones.
    static const Host host;
    if (size == 0)
        return 0;
    // Nothing lies behind it: a sanitizer sees what is read there.
    const auto bytes = std::make_shared<std::vector<uint8_t>>(data, data + size);
    const auto memory = std::make_shared<quoncore::allocator::RecycledMemory>();
    memory->AttachToExternalBuffer(bytes->data(), size, bytes);
    Tarvel::VideoFrameRef group;
    if (Tarvel::CreateCompressedVideoFrame(group, memory, kWidth, kHeight, {1, 1},
                                           FieldType::Progressive, {}) < 0)
        std::abort();

    Wendrix::DecodeSourceHeader header;
    // An input shorter than the header overwrites only its beginning; the rest keeps its defaults.
    std::memcpy(&header, data, std::min(size, sizeof(header)));
    const auto decoder = Wendrix::Decoder::GetOrCreateDeviceDecoder(
        Dravik::Detail::GetPrimaryDevice(Dravik::DeviceFramework::CUDA));
    // The group's first frame and its third. The sum below is unsigned, since an input may name
    // the largest first number.
    for (const int64_t place : {0, 2}) {
        Tarvel::VideoFrameRef frame;
        const int32_t answer = decoder->Decode(
            group, frame, {}, int64_t(uint64_t(header.firstFrameNumber) + uint64_t(place)), 1,
            kWidth, kHeight, {1, 1}, FieldType::Progressive, {});
        // A frame has to come with the answer 0 and with no other.
        if (bool(frame) != (answer == 0))
            std::abort();
        // Work on this frame ends before the next request or input starts.
        if (frame)
            quoncore::classref::Query<Tarvel::ICompletionEventVideoFrame>(frame)
                ->GetEvent()
                ->Wait();
    }
    return 0;
}
