// Any decoder of libavcodec: packets in, pictures out in display order.
#pragma once

#include "FFmpegBridge/Picture.h"

#include <deque>
#include <optional>
#include <span>
#include <string>
#include <vector>

namespace FFmpegBridge {

struct CodecSettings {
    std::string codec; // libavcodec's name: "h264", "hevc", "mpeg2video", "dnxhd", "prores", "cfhd"
    std::vector<uint8_t> extradata{}; // parameter sets: "avcC" or "hvcC" record, or start codes
    uint32_t codecTag = 0; // four characters of the container, the first in the lowest byte
    // Hints for codecs whose packets don't say.
    int width = 0;
    int height = 0;
    int bitsPerSample = 0;
    // Slices of one picture that are decoded side by side; 0 follows the processors that the
    // process may use. HEVC always takes one: libavcodec's threads give wrong samples now and then.
    // No picture waits for later packets.
    int threads = 0;
};

// One thread at a time. Nothing throws but std::bad_alloc.
class FFMPEG_BRIDGE_API Decoder {
public:
    // Null when libavcodec has no such decoder or refuses the settings.
    static std::unique_ptr<Decoder> Open(const CodecSettings& settings);
    ~Decoder();

    // Decodes one packet, whose bytes are free again afterwards. False when the decoder refuses it;
    // later packets may decode well.
    bool Send(std::span<const uint8_t> packet, int64_t time = 0);

    // The next picture in display order; empty when it needs more packets.
    std::optional<Picture> Receive();

    // The stream's end: all pictures that still wait can be received. Send then begins anew.
    void Drain();

    // Forgets packets and pictures, not parameter sets: the next packet comes from elsewhere.
    void Flush();

private:
    struct Context;
    explicit Decoder(std::unique_ptr<Context> context);
    bool CollectPictures();

    std::unique_ptr<Context> mContext;
    std::deque<Picture> mPictures;
    bool mDrained = false;
};

} // namespace FFmpegBridge
