#pragma once

#include "Core/Allocation.h"
#include "Stream/StreamReader.h"

namespace JexJPEG::Impl {

inline constexpr uint32_t kStreamBufferSize = 4096;

// The buffered reader: its window holds as much as the buffer takes, and it knows truthfully
// whether count bytes can still be had. A source that ended once isn't asked again.
class JPEGStreamReaderCache final : public JPEGStreamReader {
public:
    explicit JPEGStreamReaderCache(const JexJPEGReader& source,
                                   uint32_t bufferSize = kStreamBufferSize);

    // Grows the buffer to hold count bytes; throws -103 or -108 when it can't.
    bool Ensure(uint32_t count) override;

private:
    void Grow(uint64_t needed);

    std::unique_ptr<uint8_t[], DataDeleter> mBuffer;
    uint32_t mCapacity = 0;
    bool mMore = true; // the source may still deliver
};

} // namespace JexJPEG::Impl
