#include "FFmpegBridge/StreamHeader.h"

#include "PictureOrder.h"
#include "SampleReader.h"

namespace FFmpegBridge {

struct StreamHeader::State {
    explicit State(const CodecSettings& settings) : reader(settings) {}

    SampleReader reader;
    Recovery recovery;
    FieldPairs fields;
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
    const PacketOwner packet = MakePacket(sample, 0);
    SampleHeader header;
    if (!packet ||
        mState->reader.Read({packet->data, size_t(packet->size)}, header) != SampleContent::Picture)
        return std::nullopt;
    header.isSecondField = mState->fields.IsSecond(header);
    header.lacksReferences = mState->recovery.Lacks(header);
    if (header.isSecondField)
        header.lacksReferences = mState->firstFieldLacks;
    mState->firstFieldLacks = header.lacksReferences;
    return header;
}

const std::optional<StreamFormat>& StreamHeader::Format() const {
    return mState->reader.Format();
}

} // namespace FFmpegBridge
