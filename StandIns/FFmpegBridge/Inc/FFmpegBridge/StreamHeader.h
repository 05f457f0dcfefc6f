// What the headers of H.264, HEVC and MPEG-4 samples say, without decoding them.
#pragma once

#include "FFmpegBridge/Picture.h"

#include <optional>
#include <span>
#include <string>

namespace FFmpegBridge {

struct StreamFormat {
    PictureFormat format; // as the decoder delivers it
    int codedWidth = 0;   // whole blocks
    int codedHeight = 0;
    int cropLeft = 0; // the visible part
    int cropTop = 0;
    int width = 0;
    int height = 0;
    Ratio frameRate; // pictures a second; 0/0 when the stream doesn't say
    int referenceFrames = 0;
    int profile = 0; // the stream's own numbers
    int level = 0;
    bool mayHaveFields = false; // of H.264: pictures may be interlaced

    friend bool operator==(const StreamFormat&, const StreamFormat&) = default;
};

struct SampleHeader {
    PictureType type = PictureType::Unknown;
    bool isKeyFrame = false;      // decoding can begin here
    bool isIDR = false;           // and no later picture is shown before this one
    bool isInterlaced = false;    // of H.264: two fields, of different times
    bool isTopFieldFirst = false; // of interlaced pictures
    bool isSingleField = false;   // the other field comes in a sample of its own
    bool isSecondField = false;   // and the picture is complete with this one
    bool isReference = true;      // later pictures may refer to it
    bool isBehindCut = false;     // a key picture that doesn't follow the samples before it
    bool lacksReferences = false; // to samples from before a cut, or the first one that was read
    // A gradual refresh, which began so many samples before, ends here: whoever has decoded them
    // all has all that is shown from now on.
    std::optional<int> refreshLength;
    // Grows in display order up to the next cut, and to the next picture with which numbers begin
    // anew: an IDR picture, or another one that says so.
    int displayNumber = 0;
    bool restartsNumbers = false;
};

// One thread at a time. Nothing throws but std::bad_alloc.
class FFMPEG_BRIDGE_API StreamHeader {
public:
    // `codec` is "h264", "hevc" or "mpeg4"; null for others. With an "avcC" or "hvcC" record as
    // extradata, samples have lengths before their units, else start codes.
    static std::unique_ptr<StreamHeader> Open(const std::string& codec,
                                              std::span<const uint8_t> extradata = {});
    ~StreamHeader();

    // The sample's picture; empty when there is none that can be read. Parameter sets are kept for
    // the samples that follow. Display numbers count on from the samples before: read them all, in
    // their order.
    std::optional<SampleHeader> Read(std::span<const uint8_t> sample);

    // Of the last picture read, or of the parameter sets where only those have come; empty before.
    const std::optional<StreamFormat>& Format() const;

private:
    struct State;
    explicit StreamHeader(std::unique_ptr<State> state);

    std::unique_ptr<State> mState;
};

} // namespace FFmpegBridge
