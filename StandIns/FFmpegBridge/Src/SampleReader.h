// Reads the headers of samples, for StreamHeader and DecodingOrder.
#pragma once

#include "CodecContext.h"
#include "FFmpegBridge/StreamHeader.h"
#include "ParameterSets.h"
#include "PictureOrder.h"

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

class SampleReader {
public:
    static bool Knows(const std::string& codec);
    explicit SampleReader(const CodecSettings& settings);

    // FFmpeg's margin must stand behind the sample. `header` is written only for a picture.
    SampleContent Read(std::span<const uint8_t> sample, SampleHeader& header);
    const std::optional<StreamFormat>& Format() const { return mFormat; }
    // Whether a reference was lost before the last picture. The decoder notices some, too: but only
    // where none may be missing on purpose, it is a loss.
    bool HasLostReference() const { return mHasLostReference; }
    bool MustHaveReferences() const { return mMustHaveReferences; }
    // Whether no part of an H.264 sample refers to other pictures. False for other codecs.
    bool IsIntra(std::span<const uint8_t> sample) const;

private:
    SampleContent ReadUnits(std::span<const uint8_t> sample, SampleHeader& header);
    void ReadSetsAlone(std::span<const uint8_t> sample);
    void ReadMPEG4Sets();
    void ReadFields(std::span<const uint8_t> sample, SampleHeader& header) const;
    void FindPlace(const Unit& slice, SampleHeader& header);
    void TakeFormat(const HeaderParser& parser, const SequenceSet* sequence);

    CodecSettings mSettings;
    UnitSyntax mSyntax;
    ParameterSets mSets;
    HeaderParser mParser;
    BidirectionalOrder mMPEG4Order;
    Continuity mContinuity;
    bool mHasLostReference = false;
    bool mMustHaveReferences = false; // MPEG-4 doesn't tell
    std::optional<StreamFormat> mFormat;
};

} // namespace FFmpegBridge
