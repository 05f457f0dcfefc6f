#include "SampleReader.h"

#include "Frames.h"
#include "PixelFormats.h"

#include <new>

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
    // A gradual refresh is a key frame of type P there; its first pictures are incomplete. -1
    // leaves the answer to the type.
    header.isKeyFrame = parser.key_frame != 0 && header.type == PictureType::I;
    header.isTopFieldFirst = parser.field_order == AV_FIELD_TT || parser.field_order == AV_FIELD_TB;
    header.isInterlaced = header.isTopFieldFirst || parser.field_order == AV_FIELD_BB ||
                          parser.field_order == AV_FIELD_BT;
    header.displayNumber = parser.output_picture_number;
    return header;
}

// A frame's second field may share the sample: then two slices begin at the first macroblock.
bool HasBothFields(const UnitSyntax& syntax, std::span<const uint8_t> sample) {
    UnitReader units(syntax, sample);
    int fields = 0;
    while (const std::optional<Unit> unit = units.Next())
        if (unit->kind == UnitKind::Slice && unit->body[0] & 0x80)
            ++fields;
    return fields > 1;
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
    ReadSetsAlone({});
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
    bool hasUnits = false, hasSets = false;
    while ((unit = units.Next()) && unit->kind != UnitKind::Slice) {
        hasUnits = true;
        hasSets |= unit->kind != UnitKind::Other;
        mSets.Add(*unit);
    }
    mParser.Read(sample);
    if (!unit) {
        if (hasSets)
            ReadSetsAlone(sample);
        return hasUnits ? SampleContent::NoPicture : SampleContent::Unreadable;
    }
    TakeFormat(mParser, mSets.FindForSlice(*unit));
    header = HeaderOf(mParser.Result());
    header.isIDR = mSyntax.IsIDR(*unit);
    header.isReference = unit->isReference;
    if (!mSyntax.IsHEVC()) // its fields are pictures of their own, its structures no enumerators
        ReadFields(sample, header);
    FindPlace(*unit, header);
    return SampleContent::Picture;
}

void SampleReader::ReadFields(std::span<const uint8_t> sample, SampleHeader& header) const {
    const int structure = mParser.Result().picture_structure;
    const bool isUpperField = structure == AV_PICTURE_STRUCTURE_TOP_FIELD;
    if (!isUpperField && structure != AV_PICTURE_STRUCTURE_BOTTOM_FIELD)
        return;
    header.isInterlaced = true;
    header.isTopFieldFirst = isUpperField;
    header.isSingleField = !HasBothFields(mSyntax, sample);
}

bool SampleReader::IsIntra(std::span<const uint8_t> sample) const {
    if (mSettings.codec != "h264")
        return false;
    constexpr uint32_t kTypes = 5, kI = 2, kSwitchingI = 4;
    UnitReader units(mSyntax, sample);
    while (const std::optional<Unit> unit = units.Next()) {
        if (unit->kind != UnitKind::Slice)
            continue;
        BitReader bits(unit->body);
        bits.Unsigned(); // first macroblock
        const uint32_t type = bits.Unsigned() % kTypes;
        if (type != kI && type != kSwitchingI)
            return false;
    }
    return true;
}

void SampleReader::FindPlace(const Unit& slice, SampleHeader& header) {
    const SequenceSet* const sequence = mSets.FindForSlice(slice);
    mMustHaveReferences = sequence && !sequence->mayLackNumbers;
    ReferenceNumber number;
    if (mMustHaveReferences && !mSyntax.IsHEVC())
        number = {mSets.ReferenceNumberOf(slice), 1 << sequence->numberBits};
    const Continuity::Gap gap = mContinuity.Follow(header, number);
    mHasLostReference = gap == Continuity::Gap::LostReference;
    header.isBehindCut = gap == Continuity::Gap::Cut;
}

} // namespace FFmpegBridge
