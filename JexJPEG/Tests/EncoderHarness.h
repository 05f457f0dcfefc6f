// One encode through the flat functions, with everything that a caller can choose.
#pragma once

#include "Pictures.h"

#include "JexJPEG/Functions.h"

#include <cstdint>
#include <string>
#include <utility>
#include <vector>

enum class SourceKind { Memory, Reader, Bands };

struct EncodeSettings {
    JexJPEG::EncoderOptions options = {.method = 8, .codingMode = JexJPEG::kBaseline};
    uint32_t colorType = eJexJPEGColorRGB;
    uint32_t schedulerKind = 0;
    bool hasScheduler = true;
    uint32_t threadCount = 8;
    bool useSimd = true;
    uint8_t simdLevel = 0;
    bool deadZone = false;
    uint32_t mode = JexJPEG::kWriteBytes;
    SourceKind source = SourceKind::Memory;
    uint32_t bandRows = 10;
    bool isPlanar = false;
    bool isBottomUp = false;
    std::vector<std::pair<uint8_t, Bytes>> segments; // application segments of the caller's
    Bytes* preview = nullptr;  // interleaved samples, as large as the picture's
    uint64_t failingWrite = 0; // the n-th write is refused
};

struct EncodedStream {
    int32_t result = 0;
    Bytes bytes;
    uint32_t size = 0; // as counted
    uint32_t finishCalls = 0;
};

EncodedStream Encode(const Picture& image, const EncodeSettings& settings);

// Options by what they ask for.
JexJPEG::EncoderOptions Options(uint32_t method, uint32_t codingMode, uint32_t huffmanMode);
// Custom tables: the same quantiser everywhere, or growing with the frequency, and sampling factors
// such as "2x1,1x1,1x1".
void SetCustomTables(JexJPEG::EncoderOptions& options, const std::string& sampling,
                     uint16_t quantizer, uint16_t growth = 0);
