// Each picture right after its sample, in decoding order, as hardware decoders deliver it.
#pragma once

#include "FFmpegBridge/Decoder.h"
#include "FFmpegBridge/StreamHeader.h"

namespace FFmpegBridge {

enum class SampleResult : uint8_t {
    Picture,   // decoded
    NoPicture, // parameter sets alone, or the first of two fields
    HeldBack,  // refers to pictures that the decoder hasn't seen: after a flush or a cut in the
               // stream
    Damaged,   // the decoder refused it
};

struct DecodedSample {
    SampleResult result = SampleResult::NoPicture;
    Picture picture; // empty without one
};

// One thread at a time. Nothing throws but std::bad_alloc.
class FFMPEG_BRIDGE_API DecodingOrder {
public:
    // `settings.codec` is "h264", "hevc" or "mpeg4"; null for others and for refused settings.
    // Where Decode hears of later samples, up to `pictures` of HEVC are decoded side by side; 0
    // follows the processors that the process may use. Where it doesn't, more than one only costs
    // time.
    static std::unique_ptr<DecodingOrder> Open(const CodecSettings& settings, int pictures = 1);
    ~DecodingOrder();

    // One sample: a picture with both its fields, or a single field. Its bytes are free again
    // afterwards. A picture's memory is never written again, however long it is held.
    //
    // Where H.264 or HEVC samples don't follow each other, as their numbers show it, pictures that
    // refer to missing ones are held back or damaged, up to the next key picture. In H.264 a whole
    // gradual refresh ends that, too, and an intra picture for those that refer to no earlier one.
    // In HEVC a loss among the pictures that are shown before a key picture ends with them.
    // The last sample may be given again, and brings the same once more.
    //
    // `later` are the samples that come next, unless Flush does, as far as they are known already.
    // They change nothing but the time it takes.
    DecodedSample Decode(std::span<const uint8_t> sample, int64_t time = 0,
                         std::span<const std::span<const uint8_t>> later = {});

    // Another number than Open's, from the next sample on that refers to none before it.
    void SetPictures(int pictures);

    // The next sample comes from elsewhere. Parameter sets stay known. A new decoder begins like
    // this, too.
    void Flush();

    // Of the last sample, whatever became of its picture.
    const std::optional<StreamFormat>& Format() const;

private:
    struct Context;
    explicit DecodingOrder(std::unique_ptr<Context> context);

    std::unique_ptr<Context> mContext;
};

} // namespace FFmpegBridge
