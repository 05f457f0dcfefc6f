// Packets into pictures: all their slices, and both fields of one together.
#pragma once

#include <FFmpegBridge/StreamHeader.h>
#include <FFmpegBridge/StreamUnits.h>

#include <functional>
#include <map>
#include <memory>
#include <vector>

namespace NvidiaVideoSDK {

struct CodedPicture {
    std::span<const uint8_t> bytes;    // good until the callback returns
    FFmpegBridge::SampleHeader header; // of the first field
    bool isUnpaired = false;           // a field without its other one
    int64_t time = 0;                  // of the packet that completed it
    bool needsSets = false;            // new ones came in packets of their own
};

class PictureCutter {
public:
    // Answers whether to go on.
    using Callback = std::function<bool(const CodedPicture& picture)>;

    explicit PictureCutter(FFmpegBridge::VideoCodec codec);

    void Cut(std::span<const uint8_t> packet, int64_t time, const Callback& callback);
    // No other field comes for the last one.
    void End(const Callback& callback);

    // Of the last picture.
    const FFmpegBridge::StreamFormat& Format() const { return *mHeader->Format(); }
    // All that came so far: decoders that begin later need them too.
    void AppendSets(std::vector<uint8_t>& bytes) const;

private:
    // Units side by side in a packet.
    struct Part {
        std::span<const uint8_t> bytes;
        bool hasSets = false;
        bool hasSlices = false;
    };

    void KeepSet(const FFmpegBridge::StreamUnit& unit);
    bool Finish(const Part& part, int64_t time, const Callback& callback);
    bool FinishField(std::span<const uint8_t> field, const FFmpegBridge::SampleHeader& header,
                     int64_t time, const Callback& callback);
    // A first field without its other one is a picture.
    bool EndField(const Callback& callback);
    bool Deliver(CodedPicture picture, const Callback& callback);

    FFmpegBridge::VideoCodec mCodec;
    std::unique_ptr<FFmpegBridge::StreamHeader> mHeader;
    std::map<FFmpegBridge::SetPlace, std::vector<uint8_t>> mSets;
    bool mHasNewSets = false;

    // Of the last picture whose fields come in parts of their own: the first one, then both, for
    // owners who ask for the second one's again.
    std::vector<uint8_t> mFields;
    bool mAreBoth = false;
    FFmpegBridge::SampleHeader mFieldHeader;
    int64_t mFieldTime = 0;
};

} // namespace NvidiaVideoSDK
