#include "Headers/SampleReader.h"

#include "Pictures/Frames.h"
#include "Pictures/PixelFormats.h"

#include <algorithm>
#include <new>
#include <utility>

namespace FFmpegBridge {
namespace {

constexpr const char* kMPEG4 = "mpeg4"; // its headers have start codes, but no units

Ratio FrameRateOf(const AVCodecContext& context) {
    constexpr int kFastest = 1000; // pictures a second; more is a damaged or meaningless field
    AVRational rate = context.framerate;
    if (rate.num <= 0 || rate.den <= 0)
        return {};
    if (context.codec_id == AV_CODEC_ID_H264) // counts fields
        av_reduce(&rate.num, &rate.den, rate.num, int64_t(rate.den) * 2, INT32_MAX);
    if (rate.num <= 0 || rate.den <= 0 || rate.num / rate.den > kFastest)
        return {};
    return {rate.num, rate.den};
}

SampleHeader HeaderOf(const AVCodecParserContext& parser) {
    SampleHeader header;
    header.type = TypeOf(parser.pict_type);
    header.isKeyFrame = parser.key_frame != 0 && header.type == PictureType::I; // -1 is unknown
    header.displayNumber = parser.output_picture_number;
    return header;
}

// Of H.264. The parser keeps some fields of earlier slices where this one has none.
void ReadSliceFields(const SliceHeader& slice, const SequenceSet& sequence,
                     const DisplayNumbers::Fields& numbers, SampleHeader& header) {
    header.type = slice.type;
    header.isKeyFrame = slice.isIDR;
    header.restartsNumbers = slice.isIDR || slice.EndsSequence();
    header.displayNumber = numbers.First();
    header.isInterlaced =
        slice.isField || sequence.hasAdaptiveFields || numbers.upper != numbers.lower;
    header.isTopFieldFirst =
        slice.isField ? !slice.isLowerField : header.isInterlaced && numbers.upper <= numbers.lower;
}

// Out of the messages in front of a picture.
std::optional<RecoveryPoint> FindRecoveryPoint(const Unit& unit) {
    constexpr int kMessages = 6;
    constexpr uint32_t kRecoveryPoint = 6, kLongest = 1 << 12;
    if (unit.type != kMessages)
        return std::nullopt;
    BitReader bits(unit.body);
    const auto readSum = [&] {
        uint32_t sum = 0, part = 255;
        while (part == 255 && !bits.IsPastEnd())
            sum += part = bits.Bits(8);
        return sum;
    };
    while (!bits.IsPastEnd()) {
        const uint32_t type = readSum(), bytes = readSum();
        if (type == kRecoveryPoint) {
            const int references = int(std::min(bits.Unsigned(), 1u << 16));
            return RecoveryPoint{references, bits.Bit() != 0};
        }
        if (type == 128 || bytes > kLongest) // the unit's end
            break;
        bits.Skip(int(bytes) * 8);
    }
    return std::nullopt;
}

// A frame's second field may share the sample: then two slices begin at the first macroblock.
std::optional<Unit> FindSecondField(const UnitSyntax& syntax, std::span<const uint8_t> sample,
                                    ParameterSets& sets) {
    UnitReader units(syntax, sample);
    int fields = 0;
    while (const std::optional<Unit> unit = units.Next()) {
        if (unit->kind == UnitKind::Slice && unit->body[0] & 0x80 && ++fields == 2)
            return unit;
        sets.Add(*unit); // between the fields, too
    }
    return std::nullopt;
}

void AppendBits(std::vector<bool>& bits, uint32_t value, int count) {
    for (int bit = count - 1; bit >= 0; --bit)
        bits.push_back(value >> bit & 1);
}

// The parser gives size and format only with a slice. This is the beginning of one, of an IDR
// picture that uses the given picture parameter set.
std::vector<uint8_t> MakeSlice(const UnitSyntax& syntax, uint32_t pictureSet) {
    std::vector<bool> bits;
    if (syntax.IsHEVC())
        AppendBits(bits, 0b10, 2); // the first slice; earlier pictures are shown
    else
        AppendBits(bits, 0b1'0001000, 8); // the first macroblock; all slices are intra
    int length = 1;
    while ((pictureSet + 1) >> length)
        ++length;
    AppendBits(bits, pictureSet + 1, 2 * length - 1);
    constexpr size_t kSliceBits = 128;
    bits.resize(kSliceBits, true); // the rest reads as small numbers

    std::vector<uint8_t> slice =
        syntax.IsHEVC() ? std::vector<uint8_t>{19 << 1, 1} : std::vector<uint8_t>{0x65};
    for (size_t at = 0; at < bits.size(); at += 8) {
        int byte = 0;
        for (size_t bit = 0; bit < 8; ++bit)
            byte = byte << 1 | int(bits[at + bit]);
        slice.push_back(uint8_t(byte));
    }
    return slice;
}

} // namespace

HeaderParser::HeaderParser(const CodecSettings& settings) : mContext(MakeDecoderContext(settings)) {
    if (mContext)
        mParser.reset(av_parser_init(mContext->codec_id));
    if (!mParser)
        throw std::bad_alloc();
    mParser->flags |= PARSER_FLAG_COMPLETE_FRAMES;
}

void HeaderParser::Read(std::span<const uint8_t> sample) {
    uint8_t* output = nullptr;
    int outputBytes = 0;
    av_parser_parse2(mParser.get(), mContext.get(), &output, &outputBytes, sample.data(),
                     int(sample.size()), AV_NOPTS_VALUE, AV_NOPTS_VALUE, 0);
}

int BidirectionalOrder::Next(bool isBetween) {
    constexpr int kMostBetween = 256;
    if (isBetween)
        return mReference - kMostBetween + ++mBetween;
    mBetween = 0;
    mReference = mReference < INT32_MAX - kMostBetween ? mReference + kMostBetween : 0;
    return mReference;
}

StreamFormat HeaderParser::Format() const {
    StreamFormat format;
    if (mContext->codec_id == AV_CODEC_ID_MPEG4) {
        constexpr int kMacroblock = 16;
        format.format = kI420;
        format.width = mContext->width;
        format.height = mContext->height;
        format.codedWidth = (format.width + kMacroblock - 1) / kMacroblock * kMacroblock;
        format.codedHeight = (format.height + kMacroblock - 1) / kMacroblock * kMacroblock;
    } else {
        format.format = Describe(AVPixelFormat(mParser->format));
        format.width = mParser->width;
        format.height = mParser->height;
        format.codedWidth = mParser->coded_width;
        format.codedHeight = mParser->coded_height;
    }
    format.frameRate = FrameRateOf(*mContext);
    format.profile = mContext->profile & 0xFF; // above it FFmpeg keeps flags of its own
    format.level = mContext->level;
    return format;
}

bool SampleReader::Knows(const std::string& codec) {
    return codec == "h264" || codec == "hevc" || codec == kMPEG4;
}

SampleReader::SampleReader(const CodecSettings& settings)
    : mSettings(settings), mSyntax(settings.codec == "hevc", settings.extradata),
      mSets(mSyntax, settings.codec == kMPEG4 ? std::vector<uint8_t>() : settings.extradata),
      mParser(settings) {
    mReferences.Restart();
    ReadSetsAlone({});
}

void SampleReader::Restart() {
    mReferences.Restart();
    mRefresh.reset();
}

void SampleReader::TakeFormat(const HeaderParser& parser, const SequenceSet* sequence) {
    StreamFormat format = parser.Format();
    if (format.width < 1 || format.height < 1)
        return;
    if (sequence) {
        format.cropLeft = sequence->cropLeft;
        format.cropTop = sequence->cropTop;
        format.referenceFrames = sequence->referenceFrames;
        format.mayHaveFields = sequence->mayHaveFields;
    }
    mFormat = format;
}

// The parser looks at the extradata when the first bytes come: a comment without text.
void SampleReader::ReadMPEG4Sets() {
    const std::array<uint8_t, 4 + AV_INPUT_BUFFER_PADDING_SIZE> comment{0, 0, 1, 0xB2};
    HeaderParser parser(mSettings);
    parser.Read(std::span(comment).first(4));
    TakeFormat(parser, nullptr);
}

// Through a parser of its own: a slice that isn't there must not count in the order of pictures.
void SampleReader::ReadSetsAlone(std::span<const uint8_t> sample) {
    if (mSettings.codec == kMPEG4)
        return ReadMPEG4Sets();
    const std::optional<uint32_t> pictureSet = mSets.LastPictureSet();
    if (!pictureSet)
        return;
    const std::vector<uint8_t> slice = MakeSlice(mSyntax, *pictureSet);
    std::vector<uint8_t> bytes(sample.begin(), sample.end());
    if (const int lengthBytes = mSyntax.LengthBytes()) {
        bytes.insert(bytes.end(), size_t(lengthBytes), 0);
        bytes.back() = uint8_t(slice.size());
    } else {
        bytes.insert(bytes.end(), {0, 0, 1});
    }
    bytes.insert(bytes.end(), slice.begin(), slice.end());
    const size_t size = bytes.size();
    bytes.resize(size + AV_INPUT_BUFFER_PADDING_SIZE);

    HeaderParser parser(mSettings);
    parser.Read({bytes.data(), size});
    TakeFormat(parser, mSets.FindForSlice(*mSyntax.Parse(slice)));
}

SampleContent SampleReader::Read(std::span<const uint8_t> sample, SampleHeader& header) {
    if (mSettings.codec != kMPEG4)
        return ReadUnits(sample, header);
    constexpr uint8_t kPictureCode = 0xB6;
    bool hasStart = false, hasPicture = false;
    for (auto rest = SkipStartCode(sample); !rest.empty() && !hasPicture;
         rest = SkipStartCode(rest)) {
        hasStart = true;
        hasPicture = rest[0] == kPictureCode;
    }
    mParser.Read(sample);
    TakeFormat(mParser, nullptr);
    if (!hasPicture)
        return hasStart ? SampleContent::NoPicture : SampleContent::Unreadable;
    header = HeaderOf(mParser.Result());
    header.displayNumber = mMPEG4Order.Next(header.type == PictureType::B);
    return SampleContent::Picture;
}

SampleContent SampleReader::ReadUnits(std::span<const uint8_t> sample, SampleHeader& header) {
    UnitReader units(mSyntax, sample);
    std::optional<Unit> unit;
    std::optional<RecoveryPoint> recoveryPoint;
    bool hasUnits = false, hasSets = false;
    while ((unit = units.Next()) && unit->kind != UnitKind::Slice) {
        hasUnits = true;
        hasSets |= unit->kind != UnitKind::Other;
        mSets.Add(*unit);
        if (!mSyntax.IsHEVC() && !recoveryPoint)
            recoveryPoint = FindRecoveryPoint(*unit);
    }
    mParser.Read(sample);
    if (!unit) {
        if (hasSets)
            ReadSetsAlone(sample);
        return hasUnits ? SampleContent::NoPicture : SampleContent::Unreadable;
    }
    TakeFormat(mParser, mSets.FindForSlice(*unit));
    header = HeaderOf(mParser.Result());
    header.isIDR = header.restartsNumbers = mSyntax.IsIDR(*unit);
    header.isReference = unit->isReference;
    if (mSyntax.IsHEVC())
        header.isBehindCut = mCuts.IsCut(header, true);
    else
        ReadPicture(*unit, sample, recoveryPoint, header);
    bool mayEndWithSets = false;
    while ((unit = units.Next())) {
        mSets.Add(*unit);
        mayEndWithSets |= unit->kind != UnitKind::Slice;
    }
    if (!mayEndWithSets) // saves a look at all bytes
        return SampleContent::Picture;
    if (const auto sets = SetsBehindSlice(mSyntax, sample);
        !sets.empty() && !FirstSlice(mSyntax, sets))
        mParser.Read(sets); // it stops at the first slice
    return SampleContent::Picture;
}

std::optional<SliceHeader> SampleReader::ReadSlice(const Unit& slice) const {
    const SequenceSet* const sequence = mSets.FindForSlice(slice);
    return sequence ? std::optional(ReadSliceHeader(slice, *mSets.FindPictureSet(slice), *sequence))
                    : std::nullopt;
}

void SampleReader::ReadPicture(const Unit& unit, std::span<const uint8_t> sample,
                               const std::optional<RecoveryPoint>& recoveryPoint,
                               SampleHeader& header) {
    mHasReferences = mChangesScans = false;
    const std::optional<SliceHeader> slice = ReadSlice(unit);
    if (!slice)
        return;
    const SequenceSet& sequence = *mSets.FindForSlice(unit);
    mIsInDisplayOrder = sequence.isInDisplayOrder;
    mHasArithmeticCoding = mSets.FindPictureSet(unit)->hasArithmeticCoding;
    mChangesScans = std::exchange(mMayBeLossless, sequence.mayBeLossless) != sequence.mayBeLossless;
    ReadSliceFields(*slice, sequence, mDisplayNumbers.Next(*slice, sequence.order), header);
    header.isKeyFrame |=
        recoveryPoint && recoveryPoint->references == 0 && slice->type == PictureType::I;
    const std::optional<Unit> other =
        slice->isField ? FindSecondField(mSyntax, sample, mSets) : std::nullopt;
    const std::optional<SliceHeader> second = other ? ReadSlice(*other) : std::nullopt;
    header.isSingleField = slice->isField && !second;
    header.isSecondField = mFields.IsSecond(header, slice->number);

    const bool isNext = mReferences.Begin(*slice, header, sequence) == 0;
    mHasReferences = true;
    CheckReferences(sample, *slice);
    mHasLostReference = !isNext && !sequence.mayLackNumbers;
    header.isBehindCut = !header.isSecondField && mCuts.IsCut(header, !mHasLostReference);
    if (!isNext)
        mRefresh.reset();
    if (recoveryPoint && recoveryPoint->isExact && !header.isKeyFrame && !mRefresh)
        mRefresh = Refresh{(slice->number + recoveryPoint->references) % slice->numberEnd};
    FindRefresh(*slice, header);
    if (second) {
        SampleHeader later;
        later.isSecondField = true;
        later.displayNumber = mDisplayNumbers.Next(*second, sequence.order).First();
        mReferences.Begin(*second, later, sequence);
        CheckReferences(sample, *second);
    }
}

void SampleReader::FindRefresh(const SliceHeader& slice, SampleHeader& header) {
    if (!mRefresh)
        return;
    if (slice.isReference && slice.number == mRefresh->lastNumber)
        header.refreshLength = std::exchange(mRefresh, std::nullopt)->samples;
    else
        ++mRefresh->samples;
}

// Of a frame, or of one field: the other one may refer to it.
void SampleReader::CheckReferences(std::span<const uint8_t> sample, const SliceHeader& picture) {
    if (mReferences.AreAllRight())
        return;
    UnitReader units(mSyntax, sample);
    while (const std::optional<Unit> unit = units.Next()) {
        if (unit->kind != UnitKind::Slice)
            continue;
        const std::optional<SliceHeader> slice = ReadSlice(*unit);
        if (slice && (slice->isLowerField != picture.isLowerField || mReferences.AreRight(*slice)))
            continue;
        mReferences.Spoil();
        mHasReferences = false;
        return;
    }
}

bool SampleReader::LacksReferences(const SampleHeader& header, Recovery& recovery) {
    const bool wasWaiting = recovery.IsWaiting();
    const bool lacks = recovery.Lacks(header);
    if (wasWaiting && !recovery.IsWaiting())
        mReferences.TrustAll();
    if (!recovery.IsWaiting())
        return lacks;
    if (mReferences.AreAllRight()) // for all later pictures, too
        recovery.End();
    return !HasReferences();
}

} // namespace FFmpegBridge
