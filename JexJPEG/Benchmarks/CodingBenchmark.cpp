// Quantised coefficients into a stream beside libjpeg-turbo, which gets the same ones, the same
// scans and one thread too.
#include "Coding/PresetCodes.h"
#include "Coding/ProgressiveCoder.h"
#include "Coding/SequentialCoder.h"
#include "EncodedPicture.h"
#include "Entropy/SequentialBlocks.h"
#include "Interface/MemoryReader.h"
#include "LibraryMemory.h"
#include "Parsing/MarkerParser.h"
#include "Stream/StreamReaderCache.h"

#include <JexJPEG/Functions.h>

#include <SpeedRatio.h>

#include <cstdlib>
#include <string>

using namespace JexJPEG::Impl;

namespace {

enum class Tables { Preset, Optimized };

// All blocks of a picture, by component.
struct Coefficients {
    FrameHeader frame;
    ScanHeader scan;
    std::vector<int16_t> blocks[kMaxComponents];

    explicit Coefficients(const std::vector<uint8_t>& bytes) {
        JPEGStreamData data({bytes.data(), uint32_t(bytes.size())});
        const JexJPEGReader source = data.Reader();
        JPEGStreamReaderCache reader(source);
        Recovery recovery(true, nullptr);
        ParsedStream stream;
        MarkerParser(reader, recovery, stream).ReadMarkers();
        frame = stream.frame;
        scan = stream.scan;
        const ScanContext context = {frame, scan, stream.huffmanTables, 0, recovery};
        EntropyState state;
        StartScan(context, reader, state);
        int16_t* areas[kMaxComponents] = {};
        for (uint32_t c = 0; c < frame.componentCount; ++c) {
            blocks[c].resize(size_t{64} * frame.McusPerRow() * frame.McuRows() *
                             frame.components[c].BlocksPerMcu());
            areas[c] = blocks[c].data();
        }
        if (!DecodeSequentialScan({areas, frame.componentCount}, context, state))
            std::abort();
    }

    uint32_t McuCount() const { return frame.McusPerRow() * frame.McuRows(); }
    std::vector<ScanBlocks> All() const {
        std::vector<ScanBlocks> components;
        for (uint32_t c = 0; c < frame.componentCount; ++c)
            components.push_back({blocks[c].data(), uint8_t(frame.components[c].BlocksPerMcu()),
                                  uint8_t(c > 0), uint8_t(c > 0)});
        return components;
    }
};

void BuildTables(const SymbolStatistics& statistics, CodeTables& tables) {
    for (int i = 0; i < 4; ++i) {
        tables.dc[i] = CodeTable(BuildOptimalLists(statistics.dc[i], CodeClass::DC));
        tables.ac[i] = CodeTable(BuildOptimalLists(statistics.ac[i], CodeClass::AC));
    }
}

void EncodeSequential(const Coefficients& image, Tables kind) {
    CodeTables tables;
    if (kind == Tables::Optimized) {
        SymbolStatistics statistics;
        std::vector<ScanBlocks> components = image.All();
        CountMCUs(components, image.McuCount(), statistics);
        BuildTables(statistics, tables);
    } else {
        for (const bool forChroma : {false, true}) {
            tables.dc[forChroma] = CodeTable(PresetLists(CodeClass::DC, 8, forChroma));
            tables.ac[forChroma] = CodeTable(PresetLists(CodeClass::AC, 8, forChroma));
        }
    }
    JPEGOutputStream stream;
    BitWriter writer(stream);
    std::vector<ScanBlocks> components = image.All();
    CodeMCUs(components, image.McuCount(), tables, writer);
    writer.Align();
}

void EncodeProgressive(const Coefficients& image, uint32_t script) {
    const int16_t* blocks[kMaxComponents];
    for (int c = 0; c < kMaxComponents; ++c)
        blocks[c] = image.blocks[c].data();
    const std::vector<ScanHeader> scans = ProgressiveScript(script, image.frame);
    SymbolStatistics statistics;
    for (const ScanHeader& scan : scans)
        CountScan(image.frame, scan, blocks, statistics);
    CodeTables tables;
    BuildTables(statistics, tables);
    JPEGOutputStream stream;
    BitWriter writer(stream);
    for (const ScanHeader& scan : scans) {
        CodeScan(image.frame, scan, blocks, tables, writer);
        writer.Align();
    }
}

// Keeps a picture's coefficients, as its transcoder does.
class Peer {
public:
    explicit Peer(const std::vector<uint8_t>& bytes) {
        mSource.err = jpeg_std_error(&mErrors);
        jpeg_create_decompress(&mSource);
        jpeg_mem_src(&mSource, bytes.data(), (unsigned long)bytes.size());
        jpeg_read_header(&mSource, TRUE);
        mCoefficients = jpeg_read_coefficients(&mSource);
    }
    ~Peer() { jpeg_destroy_decompress(&mSource); }
    Peer(const Peer&) = delete;
    Peer& operator=(const Peer&) = delete;

    void Encode(Tables kind, const std::vector<ScanHeader>& progressiveScans) {
        jpeg_compress_struct info = {};
        info.err = &mErrors;
        jpeg_create_compress(&info);
        jpeg_copy_critical_parameters(&mSource, &info);
        info.optimize_coding = kind == Tables::Optimized;
        std::vector<jpeg_scan_info> scans;
        for (const ScanHeader& scan : progressiveScans) {
            jpeg_scan_info& added = scans.emplace_back();
            added = {scan.componentCount,    {},
                     scan.spectralStart,     scan.spectralEnd,
                     scan.approximationHigh, scan.approximationLow};
            for (int i = 0; i < scan.componentCount; ++i)
                added.component_index[i] = scan.components[i].component;
        }
        if (!scans.empty()) {
            info.scan_info = scans.data();
            info.num_scans = int(scans.size());
        }
        unsigned char* data = nullptr;
        unsigned long size = 0;
        jpeg_mem_dest(&info, &data, &size);
        jpeg_write_coefficients(&info, mCoefficients);
        jpeg_finish_compress(&info);
        jpeg_destroy_compress(&info);
        std::free(data);
    }

private:
    jpeg_decompress_struct mSource = {};
    jpeg_error_mgr mErrors = {};
    jvirt_barray_ptr* mCoefficients = nullptr;
};

} // namespace

int main() {
    const LibraryMemory memory;
    PrintSpeedHeader("ours", "libjpeg-turbo");
    for (const int quality : {50, 85, 95}) {
        const std::vector<uint8_t> bytes =
            Encode({.width = 1920, .height = 1080, .quality = quality});
        const Coefficients image(bytes);
        Peer peer(bytes);
        const std::string name = "HD 4:2:0, quality " + std::to_string(quality);
        PrintSpeedRatio((name + ", preset").c_str(),
                        [&] { EncodeSequential(image, Tables::Preset); },
                        [&] { peer.Encode(Tables::Preset, {}); });
        PrintSpeedRatio((name + ", optimised").c_str(),
                        [&] { EncodeSequential(image, Tables::Optimized); },
                        [&] { peer.Encode(Tables::Optimized, {}); });
        for (uint32_t script = 0; script < 4; ++script) {
            const std::vector<ScanHeader> scans = ProgressiveScript(script, image.frame);
            PrintSpeedRatio((name + ", script " + std::to_string(script)).c_str(),
                            [&] { EncodeProgressive(image, script); },
                            [&] { peer.Encode(Tables::Optimized, scans); });
        }
    }
}
