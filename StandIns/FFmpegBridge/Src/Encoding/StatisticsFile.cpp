/*
 * Looks after the files that a first encoding pass writes for a second. PrepareStatistics runs
 * before the encoder opens them, AreStatisticsWhole after it has closed them, and RemoveStatistics
 * clears old or useless ones. The text file is judged by its first line and its line ends, the
 * block file by its size alone.
 */
#include "Encoding/StatisticsFile.h"

#include "FFmpegBridge/VideoEncoder.h"

#include <filesystem>
#include <fstream>

namespace fs = std::filesystem;

namespace FFmpegBridge {

namespace {

constexpr std::string_view kFirstLine = "#options:";

constexpr const char *kH264Blocks = ".mbtree", *kHEVCBlocks = ".cutree";

fs::path BlockFile(const VideoSettings& settings) {
    return settings.statisticsFile +
           (settings.codec == VideoCodec::H264 ? kH264Blocks : kHEVCBlocks);
}

// One byte for the picture's type, then two for each block of 16 × 16 samples; libx265 may use
// smaller blocks.
int64_t SmallestRecord(const VideoSettings& settings) {
    // Fields come in pairs of block rows. With 400 rows, a progressive picture has 25 rows of
    // blocks, an interlaced one 13 pairs, so 26.
    const int rows = settings.fieldOrder == FieldOrder::Progressive ? 16 : 32;
    const int64_t columns = (settings.width + 15) / 16;
    return 1 + 2 * columns * ((settings.height + rows - 1) / rows * (rows / 16));
}

} // namespace

std::string PrepareStatistics(const VideoSettings& settings) {
    std::error_code error;
    const fs::path file = settings.statisticsFile;
    const fs::file_status status = fs::status(file, error);
    if (settings.pass == EncoderPass::Second) {
        // A missing or empty file leaves the line empty, which fails the test below like a foreign
        // file does.
        std::string line;
        std::getline(std::ifstream(file), line);
        return line.starts_with(kFirstLine) ? "" : "the statistics file holds no first pass";
    }
    // The encoders put a new file in the old one's place, whatever that was.
    if (fs::exists(status) && !fs::is_regular_file(status))
        return "the statistics file is no plain file";
    // Old block files go too, so that they can't pass for results of the new pass. Opening the
    // stream then creates an empty file, which proves that the path can be written.
    RemoveStatistics(settings.statisticsFile);
    if (!std::ofstream(file))
        return "the statistics file can't be written";
    return {};
}

bool AreStatisticsWhole(const VideoSettings& settings, int64_t pictures) {
    std::ifstream text(settings.statisticsFile);
    std::string line;
    if (!std::getline(text, line) || !line.starts_with(kFirstLine))
        return false;
    int64_t count = 0, references = 0;
    while (std::getline(text, line)) {
        // Reaching the end while reading a line means that its line break is missing: the file was
        // cut off.
        if (text.eof() || !line.ends_with(';'))
            return false;
        ++count;
        // Only pictures other than these B-pictures count towards the records expected in the
        // block file.
        references += line.find(" type:b ") == std::string::npos;
    }
    if (count != pictures)
        return false;
    std::error_code error;
    const auto size = int64_t(fs::file_size(BlockFile(settings), error));
    if (error) // fast presets have none
        return true;
    // The test for zero also keeps the division from failing.
    return references == 0
               ? size == 0
               : size % references == 0 && size / references >= SmallestRecord(settings);
}

void RemoveStatistics(const std::string& statisticsFile) {
    for (const char* const ending : {"", kH264Blocks, kHEVCBlocks}) {
        fs::path file = statisticsFile + ending;
        std::error_code error;
        fs::remove(file, error);
        fs::remove(file += ".temp", error); // until the encoder has closed it
    }
}

} // namespace FFmpegBridge
