// Reads the headers of samples, for StreamHeader and DecodingOrder.
#pragma once

#include "FFmpeg/CodecContext.h"
#include "FFmpegBridge/StreamHeader.h"
#include "Headers/DisplayNumbers.h"
#include "Headers/FieldPairs.h"
#include "Headers/ParameterSets.h"
#include "Headers/Recovery.h"
#include "Headers/References.h"
#include "Headers/StreamCuts.h"

namespace FFmpegBridge {

enum class SampleContent : uint8_t {
    Unreadable, // not even a unit
    NoPicture,
    Picture,
};

// libavcodec's parser, with the context that holds what it learns of the stream.
class HeaderParser {
public:
    explicit HeaderParser(const CodecSettings& settings);

    // FFmpeg's margin must stand behind the sample.
    void Read(std::span<const uint8_t> sample);

    const AVCodecParserContext& Result() const { return *mParser; }
    StreamFormat Format() const; // without what the parameter sets add

private:
    struct Close {
        void operator()(AVCodecParserContext* parser) const { av_parser_close(parser); }
    };
    std::unique_ptr<AVCodecParserContext, Close> mParser;
    CodecContextOwner mContext;
};

// MPEG-4 writes no display numbers. Its B-pictures are shown between the last two others.
class BidirectionalOrder {
public:
    int Next(bool isBetween);

private:
    int mReference = 0;
    int mBetween = 0;
};

// Where H.264 can be decoded from: pictures are right when so many references have come.
struct RecoveryPoint {
    int references = 0;
    bool isExact = false;
};

class SampleReader {
public:
    static bool Knows(const std::string& codec);
    explicit SampleReader(const CodecSettings& settings);

    // The next sample comes from elsewhere.
    void Restart();

    // FFmpeg's margin must stand behind the sample. `header` is written only for a picture.
    SampleContent Read(std::span<const uint8_t> sample, SampleHeader& header);
    const std::optional<StreamFormat>& Format() const { return mFormat; }
    // Whether an H.264 picture was lost before the last one. Of other codecs the decoder knows.
    bool HasLostReference() const { return mHasLostReference; }
    // Whether all that the last picture refers to was read and is right.
    bool HasReferences() const { return mHasReferences || mReferences.AreAllRight(); }
    // Whether it refers to samples from before the last restart.
    bool LacksReferences(const SampleHeader& header, Recovery& recovery);
    References& GetReferences() { return mReferences; }
    // Of H.264: the last picture's.
    bool HasArithmeticCoding() const { return mHasArithmeticCoding; }
    // Only where lossless pictures begin or end.
    bool ChangesScans() const { return mChangesScans; }
    bool IsInDisplayOrder() const { return mIsInDisplayOrder; }
    const ParameterSets& Sets() const { return mSets; }

private:
    SampleContent ReadUnits(std::span<const uint8_t> sample, SampleHeader& header);
    void ReadSetsAlone(std::span<const uint8_t> sample);
    void ReadMPEG4Sets();
    // Of an H.264 slice; empty when its sets haven't come.
    std::optional<SliceHeader> ReadSlice(const Unit& slice) const;
    void ReadPicture(const Unit& slice, std::span<const uint8_t> sample,
                     const std::optional<RecoveryPoint>& recoveryPoint, SampleHeader& header);
    void CheckReferences(std::span<const uint8_t> sample, const SliceHeader& picture);
    void FindRefresh(const SliceHeader& slice, SampleHeader& header);
    void TakeFormat(const HeaderParser& parser, const SequenceSet* sequence);

    CodecSettings mSettings;
    UnitSyntax mSyntax;
    ParameterSets mSets;
    HeaderParser mParser;
    BidirectionalOrder mMPEG4Order;
    StreamCuts mCuts;
    // Only H.264 fills these, up to the format. Other codecs' references are all wrong behind a
    // restart, and all right once they are trusted.
    struct Refresh {
        int lastNumber = 0; // of the reference that completes it
        int samples = 0;    // so far
    };
    std::optional<Refresh> mRefresh;
    DisplayNumbers mDisplayNumbers;
    FieldPairs mFields;
    References mReferences;
    bool mHasLostReference = false;
    bool mHasReferences = false;
    bool mHasArithmeticCoding = false;
    bool mMayBeLossless = false;
    bool mChangesScans = false;
    bool mIsInDisplayOrder = false;
    std::optional<StreamFormat> mFormat;
};

} // namespace FFmpegBridge
