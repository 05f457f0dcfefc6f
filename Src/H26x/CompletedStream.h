// A hardware encoder's stream on its way into the film's file. H.264 from cards doesn't name its
// colours, and HEVC doesn't tell on which display the film was made: these headers are written
// here.
#pragma once

#include "Wendrix/H26xCodec.h"

#include <MainConceptSDK/Bufstreams.h>
#include <MainConceptSDK/SettingsRecords.h>

#include <span>
#include <vector>

namespace Wendrix::H26x {

// Whether there is anything to write.
bool NeedsHeaders(const mp4mux_stream_settings& video);

class CompletedStream final : public bufstream {
public:
    // Bytes that it sees at once. Parameter sets are much shorter than half of it.
    static constexpr size_t kBuffer = 1 << 18;

    // `video` only has to live during the call.
    CompletedStream(BufstreamPtr stream, const mp4mux_stream_settings& video);

    uint32_t read(uint8_t* to, uint32_t size) override;
    bool seek(int64_t position) override; // to the beginning alone

private:
    bool NextPiece();
    bool Fill();
    size_t FindPlace(std::span<const uint8_t> bytes) const;
    bool IsPlace(std::span<const uint8_t> unit) const;
    void TakeSequenceSet(std::span<const uint8_t> bytes);

    const BufstreamPtr mStream;
    const bool mIsH264;
    const mc_color_description mColors;
    const std::vector<uint8_t> mDisplayMessages;

    std::vector<uint8_t> mBuffer;
    size_t mBegin = 0, mEnd = 0; // of what hasn't been looked at
    bool mIsAtEnd = false;
    bool mHasMessages = false; // before the unit at mBegin
    std::vector<uint8_t> mSequenceSet;
    std::span<const uint8_t> mPiece; // to be read next
};

} // namespace Wendrix::H26x
