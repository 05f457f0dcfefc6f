#include "FFmpegBridge/StreamHeader.h"

#include "SampleReader.h"

namespace FFmpegBridge {

struct StreamHeader::State {
    SampleReader reader;
};

StreamHeader::StreamHeader(std::unique_ptr<State> state) : mState(std::move(state)) {}
StreamHeader::~StreamHeader() = default;

std::unique_ptr<StreamHeader> StreamHeader::Open(const std::string& codec,
                                                 std::span<const uint8_t> extradata) {
    if (!SampleReader::Knows(codec))
        return nullptr;
    const CodecSettings settings{.codec = codec, .extradata{extradata.begin(), extradata.end()}};
    return std::unique_ptr<StreamHeader>(
        new StreamHeader(std::unique_ptr<State>(new State{SampleReader(settings)})));
}

std::optional<SampleHeader> StreamHeader::Read(std::span<const uint8_t> sample) {
    const PacketOwner packet = MakePacket(sample, 0);
    SampleHeader header;
    if (!packet ||
        mState->reader.Read({packet->data, size_t(packet->size)}, header) != SampleContent::Picture)
        return std::nullopt;
    return header;
}

const std::optional<StreamFormat>& StreamHeader::Format() const {
    return mState->reader.Format();
}

} // namespace FFmpegBridge
