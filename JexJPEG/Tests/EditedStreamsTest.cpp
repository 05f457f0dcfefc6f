// Streams that no tool writes: unusual ones must look as before, damaged ones must end in a code.
#include "DecoderHarness.h"
#include "Pictures.h"
#include "StreamEditing.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <ostream>

namespace {

constexpr const char* kPlain = "";
constexpr const char* kScanPerComponent = "-sample 1x1 -scans <(echo '0; 1; 2;')";
constexpr const char* kRestarts = "-restart 1";

Bytes MakeJPEG(const std::string& arguments) {
    return MakeStream("cjpeg " + arguments + " -outfile out.jpg in.ppm", 100, 75);
}

class EditedStreamsTest : public testing::Test {
protected:
    void SetUp() override {
        if (!HasTool("cjpeg"))
            GTEST_SKIP() << "cjpeg is not installed";
    }
};

struct HarmlessEdit {
    const char* name;
    const char* arguments;
    void (*edit)(Bytes& stream);
};

const HarmlessEdit kHarmlessEdits[] = {
    {"junk before the image", kPlain,
     [](Bytes& stream) {
         Insert(stream, 0, {0x00, 0xFF, 0x12, 0xFF, 0xFF, 0xDB, 0x7F});
     }},
    {"junk between segments", kPlain,
     [](Bytes& stream) {
         Insert(stream, FindMarker(stream, kSOF0), {0x12, 0x34, 0xFF, 0x00});
     }},
    {"fill bytes", kPlain,
     [](Bytes& stream) {
         Insert(stream, FindMarker(stream, kSOF0), {0xFF, 0xFF, 0xFF});
         Insert(stream, FindMarker(stream, kSOS), {0xFF});
         Insert(stream, FindMarker(stream, kEOI), {0xFF, 0xFF});
     }},
    {"fill bytes before restart markers", kRestarts,
     [](Bytes& stream) {
         Insert(stream, FindMarker(stream, kRST0), {0xFF, 0xFF});
     }},
    {"data behind the image", kPlain,
     [](Bytes& stream) { Insert(stream, stream.size(), Bytes(stream)); }},
    {"one identifier for all components", kPlain,
     [](Bytes& stream) {
         for (size_t c = 0; c < 3; ++c) {
             stream[FindMarker(stream, kSOF0) + 10 + 3 * c] = 1;
             stream[FindMarker(stream, kSOS) + 5 + 2 * c] = 1;
         }
     }},
    {"quantisation tables behind the frame header", kPlain,
     [](Bytes& stream) {
         for (int table = 0; table < 2; ++table) {
             const size_t begin = FindMarker(stream, kDQT);
             const Bytes segment = Slice(stream, begin, SegmentEnd(stream, begin));
             Erase(stream, begin, begin + segment.size());
             Insert(stream, SegmentEnd(stream, FindMarker(stream, kSOF0)), segment);
         }
     }},
    {"a table changed once its component is complete", kScanPerComponent,
     [](Bytes& stream) {
         Insert(stream, FindMarker(stream, kSOS, 1), MakeFlatQuantTable(0, 99));
         Insert(stream, FindMarker(stream, kEOI), MakeFlatQuantTable(1, 99));
     }},
    {"an unusual sample precision", kPlain,
     [](Bytes& stream) { stream[FindMarker(stream, kSOF0) + 4] = 0; }},
    {"a colour-transform segment too short to be one", kPlain,
     [](Bytes& stream) {
         Insert(stream, 2, MakeSegment(kAPP14, {'Z', 'a', 'v', 'e', 'l', 0, 100, 0, 0, 0, 0}));
     }},
};

TEST_F(EditedStreamsTest, HarmlessEditsChangeNoPixel) {
    for (const HarmlessEdit& edit : kHarmlessEdits) {
        SCOPED_TRACE(edit.name);
        Bytes stream = MakeJPEG(edit.arguments);
        for (const uint16_t scale : {1, 2, 4}) {
            DecodeSettings settings;
            settings.first = settings.second = scale;
            settings.colorType = eJexJPEGColorRGB;
            const DecodedImage expected = Decode(stream, settings);
            ASSERT_EQ(expected.result, 0);
            Bytes edited = stream;
            edit.edit(edited);
            EXPECT_EQ(Decode(edited, settings), expected) << "scale 1/" << scale;
            settings.buffered = false;
            if (scale == 1) {
                EXPECT_EQ(Decode(edited, settings), expected) << "unbuffered";
            }
        }
    }
}

struct Damage {
    const char* name;
    const char* arguments;
    void (*edit)(Bytes& stream);
    int32_t code;
    int32_t tolerantCode;
};

void CutAt(Bytes& stream, size_t position) {
    stream.resize(position);
}
void SetByte(Bytes& stream, uint8_t marker, size_t offset, uint8_t value) {
    stream[FindMarker(stream, marker) + offset] = value;
}
// A table with one code, of one bit.
void InsertHuffmanTable(Bytes& stream, uint8_t number, uint8_t symbol) {
    Bytes payload(18, 0);
    payload[0] = number;
    payload[1] = 1;
    payload[17] = symbol;
    Insert(stream, FindMarker(stream, kSOS), MakeSegment(kDHT, payload));
}

const Damage kDamages[] = {
    {"no image", kPlain, [](Bytes& s) { CutAt(s, 0); }, eJexJPEGErrorEmptyImage,
     eJexJPEGErrorEmptyImage},
    {"nothing but the ends", kPlain,
     [](Bytes& s) {
         s = {0xFF, kSOI, 0xFF, kEOI};
     },
     eJexJPEGErrorEmptyImage, eJexJPEGErrorEmptyImage},
    {"no scan", kPlain,
     [](Bytes& s) {
         CutAt(s, FindMarker(s, kSOS)), Insert(s, s.size(), {0xFF, kEOI});
     },
     eJexJPEGErrorNoScanData, eJexJPEGErrorNoScanData},
    {"cut in a header", kPlain, [](Bytes& s) { CutAt(s, FindMarker(s, kSOS) + 7); },
     eJexJPEGErrorDataEndsEarly, eJexJPEGErrorNoScanData},
    {"cut in the data", kPlain, [](Bytes& s) { CutAt(s, s.size() / 2); },
     eJexJPEGErrorDataEndsEarly, 0},
    {"cut in parallel bands", kRestarts, [](Bytes& s) { CutAt(s, s.size() / 2); },
     eJexJPEGErrorDataEndsEarly, 0},
    {"cut in progressive scans", "-progressive", [](Bytes& s) { CutAt(s, s.size() / 2); },
     eJexJPEGErrorDataEndsEarly, 0},
    {"cut in a component's scan", kScanPerComponent,
     [](Bytes& s) { CutAt(s, FindMarker(s, kSOS, 2) + 40); }, eJexJPEGErrorDataEndsEarly, 0},
    {"cut between two components' scans", kScanPerComponent,
     [](Bytes& s) { CutAt(s, FindMarker(s, kSOS, 1)); }, eJexJPEGErrorDataEndsEarly, 0},
    {"a component without a scan", kScanPerComponent,
     [](Bytes& s) { Erase(s, FindMarker(s, kSOS, 1), FindMarker(s, kSOS, 2)); },
     eJexJPEGErrorDataEndsEarly, 0},
    {"end marker in the data", kPlain,
     [](Bytes& s) {
         Insert(s, FindMarker(s, kSOS) + 400, {0xFF, kEOI});
     },
     eJexJPEGErrorDataEndsEarly, 0},
    {"second start of image", kPlain,
     [](Bytes& s) {
         Insert(s, FindMarker(s, kSOF0), {0xFF, kSOI});
     },
     eJexJPEGErrorNoScanData, eJexJPEGErrorNoScanData},
    {"second frame header", kPlain,
     [](Bytes& s) {
         const size_t frame = FindMarker(s, kSOF0);
         Insert(s, frame, Slice(s, frame, SegmentEnd(s, frame)));
     },
     eJexJPEGErrorStartOfFrame, eJexJPEGErrorStartOfFrame},
    {"no height", kPlain, [](Bytes& s) { SetByte(s, kSOF0, 5, 0), SetByte(s, kSOF0, 6, 0); },
     eJexJPEGErrorEmptyImage, eJexJPEGErrorEmptyImage},
    {"12-bit samples", kPlain, [](Bytes& s) { SetByte(s, kSOF0, 4, 12); },
     eJexJPEGErrorStartOfFrame, eJexJPEGErrorStartOfFrame},
    {"five components", kPlain, [](Bytes& s) { SetByte(s, kSOF0, 9, 5); },
     eJexJPEGErrorComponentCount, eJexJPEGErrorComponentCount},
    {"sampling factor 0", kPlain, [](Bytes& s) { SetByte(s, kSOF0, 11, 0x20); },
     eJexJPEGErrorStartOfFrame, eJexJPEGErrorStartOfFrame},
    {"sampling factors 3 and 2", kPlain,
     [](Bytes& s) { SetByte(s, kSOF0, 11, 0x31), SetByte(s, kSOF0, 14, 0x21); },
     eJexJPEGErrorSamplingFactor, eJexJPEGErrorSamplingFactor},
    {"quantisation table 4", kPlain, [](Bytes& s) { SetByte(s, kDQT, 4, 4); },
     eJexJPEGErrorQuantTableNumber, eJexJPEGErrorQuantTableNumber},
    {"quantisation table missing", kPlain, [](Bytes& s) { SetByte(s, kSOF0, 12, 3); },
     eJexJPEGErrorQuantTableNumber, eJexJPEGErrorQuantTableNumber},
    {"quantisation precision", kPlain, [](Bytes& s) { SetByte(s, kDQT, 4, 0x20); },
     eJexJPEGErrorQuantPrecision, eJexJPEGErrorQuantPrecision},
    {"short quantisation table", kPlain,
     [](Bytes& s) {
         Insert(s, 2, MakeSegment(kDQT, {0, 1}));
     },
     eJexJPEGErrorQuantTable, eJexJPEGErrorQuantTable},
    {"DC size 12", kPlain, [](Bytes& s) { InsertHuffmanTable(s, 0x00, 12); },
     eJexJPEGErrorHuffmanSymbol, eJexJPEGErrorHuffmanSymbol},
    {"DC symbol with a run", kPlain, [](Bytes& s) { InsertHuffmanTable(s, 0x00, 0x1B); },
     eJexJPEGErrorHuffmanSymbol, eJexJPEGErrorHuffmanSymbol},
    {"AC size 12", kPlain, [](Bytes& s) { InsertHuffmanTable(s, 0x10, 0x0C); },
     eJexJPEGErrorHuffmanSymbol, eJexJPEGErrorHuffmanSymbol},
    {"Huffman table 4", kPlain, [](Bytes& s) { InsertHuffmanTable(s, 0x04, 1); },
     eJexJPEGErrorHuffmanTable, eJexJPEGErrorHuffmanTable},
    {"scan of an unknown component", kPlain, [](Bytes& s) { SetByte(s, kSOS, 5, 77); },
     eJexJPEGErrorStartOfScan, eJexJPEGErrorStartOfScan},
    {"scan with a bad approximation", kPlain, [](Bytes& s) { SetByte(s, kSOS, 13, 0xE0); },
     eJexJPEGErrorStartOfScan, eJexJPEGErrorStartOfScan},
    {"scan before the frame", kPlain,
     [](Bytes& s) {
         const size_t scan = FindMarker(s, kSOS);
         Insert(s, 2, Slice(s, scan, SegmentEnd(s, scan)));
     },
     eJexJPEGErrorScanBeforeFrame, eJexJPEGErrorScanBeforeFrame},
    {"restart marker out of order", kRestarts, [](Bytes& s) { s[FindMarker(s, 0xD1) + 1] = 0xD5; },
     eJexJPEGErrorNoScanData, 0},
    {"damage above a restart marker out of order", kRestarts,
     [](Bytes& s) {
         s[FindMarker(s, 0xD2) + 1] = 0xD5;
         Erase(s, FindMarker(s, 0xD0) + 12, FindMarker(s, 0xD1));
     },
     eJexJPEGErrorDataEndsEarly, 0},
    {"101 scans", kScanPerComponent,
     [](Bytes& s) {
         const Bytes scan = Slice(s, FindMarker(s, kSOS, 2), FindMarker(s, kEOI));
         for (int i = 0; i < 98; ++i)
             Insert(s, FindMarker(s, kEOI), scan);
     },
     eJexJPEGErrorTooManyScans, eJexJPEGErrorTooManyScans},
};

TEST_F(EditedStreamsTest, DamageEndsInItsCode) {
    for (const Damage& damage : kDamages) {
        SCOPED_TRACE(damage.name);
        Bytes stream = MakeJPEG(damage.arguments);
        damage.edit(stream);
        for (const bool tolerant : {false, true}) {
            DecodeSettings settings;
            settings.tolerant = tolerant;
            settings.columnStep = 3;
            const DecodedImage image = Decode(stream, settings);
            EXPECT_EQ(image.result, tolerant ? damage.tolerantCode : damage.code)
                << (tolerant ? "tolerant" : "strict");
            EXPECT_EQ(image.writtenOutside, 0u);
            settings.parallelRestartIntervals = false;
            if (image.result == 0) {
                settings.background = 0xE3;
                EXPECT_EQ(Decode(stream, settings), image) << "pixels were left out";
            } else {
                EXPECT_EQ(Decode(stream, settings).result, image.result) << "without bands";
            }
        }
    }
    EXPECT_EQ(CountingMemory::BlocksOut(), 0u);
}

// Small streams, so that every place can be tried. No answer but a code, and no byte outside.
TEST_F(EditedStreamsTest, EveryCutAndEveryWrongByteEnds) {
    constexpr const char* kKinds[] = {"", "-restart 1", "-progressive", "-scans <(echo '0;1;2;')"};
    for (const char* arguments : kKinds) {
        SCOPED_TRACE(arguments);
        const Bytes stream =
            MakeStream(std::string("cjpeg ") + arguments + " -outfile out.jpg in.ppm", 20, 33);
        DecodeSettings settings;
        settings.schedulerKind = 3;
        for (size_t position = 0; position < stream.size(); ++position) {
            Bytes cut = Slice(stream, 0, position);
            settings.tolerant = position % 2;
            EXPECT_EQ(Decode(cut, settings).writtenOutside, 0u) << position;
            for (const uint8_t value : {0x00, 0x01, 0xFF}) {
                Bytes wrong = stream;
                wrong[position] = value;
                settings.tolerant = !settings.tolerant;
                settings.maxDimension = 256;
                EXPECT_EQ(Decode(wrong, settings).writtenOutside, 0u) << position;
            }
        }
        EXPECT_EQ(CountingMemory::BlocksOut(), 0u);
    }
}

} // namespace
