// Packets into pictures, for the parser's owner.
#pragma once

#include "DisplayOrder.h"
#include "NvidiaVideoSDK/nvcuvid.h"
#include "PictureCutter.h"

#include <Calls/Calls.h>

#include <optional>
#include <vector>

struct CUvideoparser_st {
public:
    explicit CUvideoparser_st(const CUVIDPARSERPARAMS& parameters);

    // False for a packet that isn't what the owner's callbacks need.
    bool Parse(const CUVIDSOURCEDATAPACKET& packet);

private:
    using CodedPicture = NvidiaVideoSDK::CodedPicture;

    void ParseGroup(std::span<const uint8_t> group, int64_t time);
    int Deliver(const CodedPicture& picture);
    // These three answer whether the owner wants to go on.
    bool DeliverAndShow(const CodedPicture& picture);
    bool Show(size_t mostWaiting);
    bool Announce(CUVIDEOFORMAT format);
    int64_t TimeOf(int64_t place) const; // from the group's first picture on

    Calls::Alive mAlive{"video parser"};
    CUVIDPARSERPARAMS mOwner;
    FFmpegBridge::VideoCodec mCodec;
    NvidiaVideoSDK::PictureCutter mCutter;
    uint64_t mStream;

    std::optional<CUVIDEOFORMAT> mAnnounced;
    int mSurfaces = 1;
    int mNextSurface = 0;
    NvidiaVideoSDK::DisplayOrder mOrder; // of a parser that shows

    std::vector<uint8_t> mPicture; // put together from several places
};
