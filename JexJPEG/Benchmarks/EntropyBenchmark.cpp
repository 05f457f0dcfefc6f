// Coefficients alone, without transform and colours, beside libjpeg-turbo: the part of a decode
// that stays on one thread where a stream has no restart intervals.
#include "EncodedPicture.h"
#include "Entropy/SequentialBlocks.h"
#include "Interface/MemoryReader.h"
#include "LibraryMemory.h"
#include "Parsing/MarkerParser.h"
#include "Stream/StreamReaderCache.h"

#include <JexJPEG/Functions.h>

#include <SpeedRatio.h>

#include <string>

using namespace JexJPEG::Impl;

namespace {

void ReadCoefficients(const std::vector<uint8_t>& bytes) {
    JPEGStreamData data({bytes.data(), uint32_t(bytes.size())});
    const JexJPEGReader source = data.Reader();
    JPEGStreamReaderCache reader(source);
    Recovery recovery(true, nullptr);
    ParsedStream stream;
    MarkerParser(reader, recovery, stream).ReadMarkers();
    for (HuffmanTable& table : stream.huffmanTables.ac)
        table.PreparePairs();
    const ScanContext context = {stream.frame, stream.scan, stream.huffmanTables,
                                 stream.restartInterval, recovery};
    EntropyState state;
    StartScan(context, reader, state);

    const uint32_t mcus = context.McusPerRow();
    std::vector<int16_t> blocks[kMaxComponents];
    BlockRun runs[kMaxComponents] = {};
    for (uint32_t j = 0; j < stream.scan.componentCount; ++j) {
        const ScanComponent& component = stream.scan.components[j];
        blocks[j].resize(size_t{mcus} * component.horizontal * component.vertical * 64);
        runs[j].blocks = blocks[j].data();
    }
    for (uint32_t row = 0; row < context.McuRows(); ++row)
        if (!DecodeMCUs({runs, stream.scan.componentCount}, mcus, context, state))
            std::abort();
}

void ReadPeerCoefficients(const std::vector<uint8_t>& bytes) {
    jpeg_decompress_struct info = {};
    jpeg_error_mgr errors;
    info.err = jpeg_std_error(&errors);
    jpeg_create_decompress(&info);
    jpeg_mem_src(&info, bytes.data(), (unsigned long)bytes.size());
    jpeg_read_header(&info, TRUE);
    jpeg_read_coefficients(&info);
    jpeg_destroy_decompress(&info);
}

} // namespace

int main() {
    const LibraryMemory memory;
    PrintSpeedHeader("ours", "libjpeg-turbo");
    for (const int quality : {50, 75, 85, 95, 100}) {
        const std::vector<uint8_t> bytes =
            Encode({.width = 1920, .height = 1080, .quality = quality});
        PrintSpeedRatio(("HD 4:2:0, quality " + std::to_string(quality)).c_str(),
                        [&] { ReadCoefficients(bytes); }, [&] { ReadPeerCoefficients(bytes); });
    }
}
