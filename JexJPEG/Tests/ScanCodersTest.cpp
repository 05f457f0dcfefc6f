// Random coefficients through the encoder's coders into a whole stream, and back through other
// decoders.
#include "Coding/ProgressiveCoder.h"
#include "Coding/SequentialCoder.h"
#include "Core/Exceptions.h"
#include "Encoding/SegmentWriter.h"
#include "Entropy/SequentialBlocks.h"
#include "EntropyWriter.h"
#include "Interface/MemoryReader.h"
#include "MallocHooks.h"
#include "Parsing/MarkerParser.h"
#include "ReferenceDecoder.h"
#include "Stream/StreamReaderCache.h"
#include "Syntax/BlockOrder.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>

using namespace JexJPEG::Impl;

namespace {

// A stream whose bytes a test can look at.
class Written {
public:
    JPEGOutputStream& Stream() { return mStream; }
    Bytes Take() {
        mStream.Flush();
        return std::move(mBytes);
    }

private:
    static bool Append(void* context, const void* data, uint32_t size, uint8_t) {
        const auto* const bytes = static_cast<const uint8_t*>(data);
        Bytes& all = *static_cast<Bytes*>(context);
        all.insert(all.end(), bytes, bytes + size);
        return true;
    }

    Bytes mBytes;
    JPEGOutputStream mStream{JexJPEGWriter{&mBytes, Append, nullptr}};
};

struct Image {
    FrameHeader frame;
    std::vector<int16_t> blocks[kMaxComponents];

    Image(FrameType type, uint16_t width, uint16_t height,
          std::vector<std::array<uint8_t, 2>> factors) {
        frame.type = type;
        frame.width = width;
        frame.height = height;
        for (const auto& [horizontal, vertical] : factors) {
            const uint8_t c = frame.componentCount++;
            frame.components[c] = {c, horizontal, vertical, 0};
            frame.maxHorizontal = std::max(frame.maxHorizontal, horizontal);
            frame.maxVertical = std::max(frame.maxVertical, vertical);
        }
        for (uint32_t c = 0; c < frame.componentCount; ++c)
            blocks[c].resize(size_t{64} * frame.McusPerRow() * frame.McuRows() *
                             frame.components[c].BlocksPerMcu());
    }

    // From empty blocks to full ones, from small values to the largest.
    void FillRandomly(std::mt19937& random) {
        for (auto& component : blocks) {
            uint32_t density = 0, limit = 1;
            for (size_t i = 0; i < component.size(); ++i) {
                if (i % 64 == 0) {
                    density = random() % 3 == 0 ? random() % 100 : random() % 4;
                    limit = 1u << random() % 10;
                    component[i] = int16_t(random() % 2048) - 1024;
                } else {
                    component[i] = random() % 100 < density
                                       ? int16_t(random() % (2 * limit + 1) - limit)
                                       : int16_t{0};
                }
            }
        }
    }
};

std::vector<ScanHeader> SequentialScan(const FrameHeader& frame) {
    ScanHeader scan;
    for (uint8_t c = 0; c < frame.componentCount; ++c) {
        const uint8_t table = c % 2;
        scan.components[scan.componentCount++] = {c, frame.components[c].horizontal,
                                                  frame.components[c].vertical, table, table};
    }
    return {scan};
}

std::vector<ScanBlocks> TakeAllBlocks(const Image& image, const ScanHeader& scan) {
    std::vector<ScanBlocks> components;
    for (uint32_t c = 0; c < scan.componentCount; ++c)
        components.push_back({image.blocks[c].data(),
                              uint8_t(image.frame.components[c].BlocksPerMcu()),
                              scan.components[c].dcTable, scan.components[c].acTable});
    return components;
}

void WriteOptimalTables(const SymbolStatistics& statistics, JPEGOutputStream& stream,
                        CodeTables& tables) {
    std::vector<NumberedLists> written;
    const auto build = [&](CodeClass codeClass, const SymbolCounts(&counts)[4],
                           CodeTable(&codes)[4]) {
        for (uint8_t i = 0; i < 4; ++i) {
            const CodeLists lists = BuildOptimalLists(counts[i], codeClass);
            if (lists.AreValid(codeClass)) {
                codes[i] = CodeTable(lists);
                written.push_back({codeClass, i, lists});
            }
        }
    };
    build(CodeClass::DC, statistics.dc, tables.dc);
    build(CodeClass::AC, statistics.ac, tables.ac);
    WriteDHT(stream, written);
}

// Every symbol that is coded was counted before, or has no code.
Bytes EncodeImage(const Image& image, const std::vector<ScanHeader>& scans) {
    const FrameHeader& frame = image.frame;
    const int16_t* blocks[kMaxComponents];
    for (int c = 0; c < kMaxComponents; ++c)
        blocks[c] = image.blocks[c].data();
    const uint32_t mcuCount = frame.McusPerRow() * frame.McuRows();
    const bool isProgressive = frame.IsProgressive();

    SymbolStatistics statistics;
    for (const ScanHeader& scan : scans)
        if (isProgressive) {
            CountScan(frame, scan, blocks, statistics);
        } else {
            std::vector<ScanBlocks> components = TakeAllBlocks(image, scan);
            CountMCUs(components, mcuCount, statistics);
        }

    Written written;
    JPEGOutputStream& stream = written.Stream();
    WriteMarker(stream, kSOI);
    QuantSettings::Table quantizers;
    quantizers.values.fill(1);
    WriteDQT(stream, {&quantizers, 1});
    WriteSOF(stream, frame);
    CodeTables tables;
    WriteOptimalTables(statistics, stream, tables);
    BitWriter writer(stream);
    for (const ScanHeader& scan : scans) {
        WriteSOS(stream, scan);
        if (isProgressive) {
            CodeScan(frame, scan, blocks, tables, writer);
        } else {
            // In parts, as encoders of several threads do.
            std::vector<ScanBlocks> components = TakeAllBlocks(image, scan);
            CodeMCUs(components, mcuCount / 3, tables, writer);
            CodeMCUs(components, mcuCount - mcuCount / 3, tables, writer);
        }
        writer.Align();
    }
    WriteMarker(stream, kEOI);
    return written.Take();
}

void ExpectSameCoefficients(const Image& image, const Bytes& stream) {
    const ReferenceCoefficients read = ReadReferenceCoefficients(stream);
    ASSERT_EQ(read.components.size(), image.frame.componentCount);
    for (uint32_t c = 0; c < image.frame.componentCount; ++c) {
        const FrameComponent& component = image.frame.components[c];
        for (uint32_t row = 0; row < image.frame.OwnBlockRows(component); ++row)
            for (uint32_t column = 0; column < image.frame.OwnBlocksPerRow(component); ++column) {
                const int16_t* const sent =
                    &image.blocks[c][64 * BlockIndex(image.frame, component, row, column)];
                const int16_t* const got =
                    &read.components[c]
                         .blocks[64 * (size_t{row} * read.components[c].blocksPerRow + column)];
                ASSERT_TRUE(std::equal(sent, sent + 64, got))
                    << "component " << c << " at " << column << ", " << row;
            }
    }
}

const std::vector<std::array<uint8_t, 2>> kSamplings[] = {
    {{1, 1}},
    {{1, 1}, {1, 1}, {1, 1}},
    {{2, 2}, {1, 1}, {1, 1}},
    {{2, 1}, {1, 1}, {1, 1}, {2, 1}},
    {{4, 2}, {1, 1}},
    {{1, 2}, {2, 1}, {2, 2}},
};

} // namespace

TEST(ScanCoders, SequentialScansAreReadBack) {
    std::mt19937 random(1);
    for (const auto& factors : kSamplings)
        for (int round = 0; round < 6; ++round) {
            Image image(FrameType::Baseline, uint16_t(1 + random() % 300),
                        uint16_t(1 + random() % 100), factors);
            image.FillRandomly(random);
            ExpectSameCoefficients(image, EncodeImage(image, SequentialScan(image.frame)));
        }
}

TEST(ScanCoders, ProgressiveScansAreReadBack) {
    std::mt19937 random(2);
    for (uint32_t script = 0; script < 4; ++script)
        for (const auto& factors : kSamplings)
            for (int round = 0; round < 6; ++round) {
                SCOPED_TRACE(script);
                Image image(FrameType::Progressive, uint16_t(1 + random() % 300),
                            uint16_t(1 + random() % 100), factors);
                image.FillRandomly(random);
                ExpectSameCoefficients(image,
                                       EncodeImage(image, ProgressiveScript(script, image.frame)));
            }
}

// More blocks than one run of them may have, with a correction bit for every coefficient.
TEST(ScanCoders, LongRunsAreCut) {
    for (uint32_t script = 0; script < 4; ++script)
        for (const int16_t value : {0, 4}) {
            Image image(FrameType::Progressive, 2048, 1200, {{1, 1}});
            std::ranges::fill(image.blocks[0], value);
            const size_t last = image.blocks[0].size();
            image.blocks[0][last - 1] = 1;
            ExpectSameCoefficients(image,
                                   EncodeImage(image, ProgressiveScript(script, image.frame)));
        }
}

TEST(ScanCoders, OwnDecoderReadsTheSame) {
    std::mt19937 random(3);
    Image image(FrameType::Baseline, 333, 99, {{2, 2}, {1, 1}, {1, 1}});
    image.FillRandomly(random);
    const Bytes bytes = EncodeImage(image, SequentialScan(image.frame));

    JPEGStreamData data({bytes.data(), uint32_t(bytes.size())});
    const JexJPEGReader source = data.Reader();
    JPEGStreamReaderCache reader(source);
    Recovery recovery(true, nullptr);
    ParsedStream stream;
    MarkerParser(reader, recovery, stream).ReadMarkers();
    const ScanContext context = {stream.frame, stream.scan, stream.huffmanTables, 0, recovery};
    EntropyState state;
    StartScan(context, reader, state);
    std::vector<int16_t> read[3];
    int16_t* areas[3];
    for (int c = 0; c < 3; ++c) {
        read[c].resize(image.blocks[c].size());
        areas[c] = read[c].data();
    }
    ASSERT_TRUE(DecodeSequentialScan(areas, context, state)) << state.error;
    for (int c = 0; c < 3; ++c)
        EXPECT_EQ(read[c], image.blocks[c]);
}

TEST(ScanCoders, SymbolsWithoutACodeAreRefused) {
    CodeLists lists;
    lists.counts[1] = 3;
    lists.symbols = {0x00, 0x01, 0xF0};
    CodeTables tables;
    tables.dc[0] = tables.ac[0] = CodeTable(lists);
    Written written;
    BitWriter writer(written.Stream());
    std::array<int16_t, 64> block{};
    const auto encode = [&] {
        ScanBlocks component{block.data()};
        CodeMCUs({&component, 1}, 1, tables, writer);
    };
    EXPECT_NO_THROW(encode());
    for (const int16_t value : {2, -1023, -32768}) { // the last one has 16 bits
        block[1] = value;
        EXPECT_THROW(encode(), Exception) << value;
    }
}

TEST(BitWriter, WritesBitsInTheirOrder) {
    std::mt19937 random(4);
    Written written;
    BitWriter writer(written.Stream());
    EntropyWriter expected;
    for (int part = 0; part < 200; ++part) {
        BitCursor cursor = writer.Open();
        for (uint32_t i = random() % 1000; i > 0; --i) {
            const int count = int(random() % 33);
            const uint64_t ones = (uint64_t{1} << count) - 1;
            const uint64_t value = random() % 3 ? ones : random() & ones; // many bytes of 0xFF
            writer.MakeRoom(cursor, 16);
            cursor.Put(value, count);
            expected.Put(uint32_t(value), count);
        }
        writer.Close(cursor);
        if (random() % 2) {
            writer.Align();
            expected.Align();
        }
    }
    writer.Align();
    EXPECT_EQ(written.Take(), expected.Take());
}
