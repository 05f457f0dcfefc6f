// Packets into pictures, for the parser's owner.
#pragma once

#include "NvidiaVideoSDK/nvcuvid.h"

#include <Calls/Calls.h>
#include <FFmpegBridge/StreamHeader.h>
#include <FFmpegBridge/StreamUnits.h>

#include <map>
#include <vector>

struct CUvideoparser_st {
public:
    explicit CUvideoparser_st(const CUVIDPARSERPARAMS& parameters);

    void Parse(const CUVIDSOURCEDATAPACKET& packet);

private:
    // Units side by side in a packet.
    struct Part {
        std::span<const uint8_t> bytes;
        bool hasSets = false;
        bool hasSlices = false;
    };

    void KeepSet(const FFmpegBridge::StreamUnit& unit);
    void Finish(const Part& part, int64_t time);
    void FinishField(std::span<const uint8_t> field, const FFmpegBridge::SampleHeader& header,
                     int64_t time);
    void EndField();
    void Deliver(std::span<const uint8_t> picture, bool isKeyPicture, int64_t time);
    bool AnnounceChange();

    Calls::Alive mAlive{"video parser"};
    CUVIDPARSERPARAMS mOwner;
    FFmpegBridge::VideoCodec mCodec;
    std::unique_ptr<FFmpegBridge::StreamHeader> mHeader;

    // They may come alone, and only once; decoders that begin later need them too.
    std::map<FFmpegBridge::SetPlace, std::vector<uint8_t>> mSets;
    bool mHasNewSets = false;

    std::optional<CUVIDEOFORMAT> mAnnounced;
    int mSurfaces = 1;
    int mNextSurface = 0;

    // The first field of a picture whose second one comes in another part.
    std::vector<uint8_t> mField;
    bool mIsKeyField = false;
    int64_t mFieldTime = 0;

    std::vector<uint8_t> mPicture; // put together from several places
};
