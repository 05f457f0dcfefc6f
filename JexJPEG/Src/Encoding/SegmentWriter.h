// The marker segments around an image's coded data.
#pragma once

#include "Coding/CodeTable.h"
#include "Quantization/QuantSettings.h"
#include "Stream/OutputStream.h"
#include "Syntax/Headers.h"
#include "Syntax/Markers.h"

#include <cstdint>
#include <span>
#include <vector>

namespace JexJPEG::Impl {

void WriteMarker(JPEGOutputStream& stream, uint8_t marker);
// At most 65533 bytes.
void WriteSegment(JPEGOutputStream& stream, uint8_t marker, const void* data, uint32_t size);

// How the components were made of colours: Y'CbCr (or grey), or YCCK.
enum class CodedColors : uint8_t { YCbCr = 1, YCCK = 2 };
void WriteAPP14(JPEGOutputStream& stream, CodedColors colors);

void WriteDQT(JPEGOutputStream& stream, std::span<const QuantSettings::Table> tables);
void WriteDRI(JPEGOutputStream& stream, uint32_t interval);
void WriteSOF(JPEGOutputStream& stream, const FrameHeader& frame);
void WriteSOS(JPEGOutputStream& stream, const ScanHeader& scan);

struct NumberedLists {
    CodeClass codeClass;
    uint8_t number;
    CodeLists lists;
};
void WriteDHT(JPEGOutputStream& stream, std::span<const NumberedLists> tables);

} // namespace JexJPEG::Impl
