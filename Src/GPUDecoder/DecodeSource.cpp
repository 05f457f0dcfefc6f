#include "GPUDecoder/DecodeSource.h"

#include "Framework/VideoFrames.h"

#include <cstring>

namespace Wendrix::GPUDecoder {

std::optional<DecodeSource> ReadDecodeSource(const Tarvel::VideoFrameRef& frame) {
    const auto memory = QueryVideoFrameMemoryAccess(frame);
    const std::span<const std::byte> bytes(static_cast<const std::byte*>(memory->GetAddress()),
                                           memory->GetSize());
    if (bytes.size() < sizeof(DecodeSourceHeader))
        return std::nullopt;
    DecodeSourceHeader header;
    std::memcpy(&header, bytes.data(), sizeof(header));
    const auto stream = bytes.subspan(sizeof(header));
    if (header.payloadSize > stream.size())
        return std::nullopt;
    return DecodeSource{frame, header, stream.first(header.payloadSize)};
}

} // namespace Wendrix::GPUDecoder
