#include "FFmpegBridge/StreamHeader.h"

#include "Headers/Recovery.h"
#include "Headers/SampleReader.h"

#include <algorithm>

namespace FFmpegBridge {

struct StreamHeader::State {
    explicit State(const CodecSettings& settings) : reader(settings) {}

    SampleReader reader;
    Recovery recovery;
    std::vector<uint8_t> lastSample; // that had a picture
    SampleHeader last;
    bool firstFieldLacks = false;
};

StreamHeader::StreamHeader(std::unique_ptr<State> state) : mState(std::move(state)) {}
StreamHeader::~StreamHeader() = default;

std::unique_ptr<StreamHeader> StreamHeader::Open(const std::string& codec,
                                                 std::span<const uint8_t> extradata) {
    if (!SampleReader::Knows(codec))
        return nullptr;
    const CodecSettings settings{.codec = codec, .extradata{extradata.begin(), extradata.end()}};
    return std::unique_ptr<StreamHeader>(new StreamHeader(std::make_unique<State>(settings)));
}

std::optional<SampleHeader> StreamHeader::Read(std::span<const uint8_t> sample) {
    if (!sample.empty() && std::ranges::equal(sample, mState->lastSample)) // somebody asks again
        return mState->last;
    const PacketOwner packet = MakePacket(sample, 0);
    SampleHeader header;
    if (!packet)
        return std::nullopt;
    const std::span<const uint8_t> bytes(packet->data, size_t(packet->size));
    if (mState->reader.Read(bytes, header) != SampleContent::Picture)
        return std::nullopt;
    header.lacksReferences = mState->reader.LacksReferences(header, mState->recovery);
    if (header.isSecondField)
        header.lacksReferences = mState->firstFieldLacks;
    mState->firstFieldLacks = header.lacksReferences;
    mState->lastSample.assign(sample.begin(), sample.end());
    mState->last = header;
    return header;
}

const std::optional<StreamFormat>& StreamHeader::Format() const {
    return mState->reader.Format();
}

} // namespace FFmpegBridge
