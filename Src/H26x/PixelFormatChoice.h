// Which frames a host has to render, and how the software encoders call them.
#pragma once

#include "Wendrix/H26xCodec.h"

namespace Wendrix::H26x {

// What a codec takes where nothing else is asked for.
struct SoftwareFormats {
    quonmediatypes::PixelFormat large; // more than 576 lines, in BT.709
    quonmediatypes::PixelFormat small; // in BT.601
    bool is10Bit;
};

KrPixelFormat ChoosePixelFormat(const H26xSettings& settings, const SoftwareFormats& formats,
                                bool isBiplanar, bool usesHardware);

// In interlaced H.264 the same planes with chroma rows for each field; packed formats need no
// other.
KrPixelFormat WithFieldChroma(const H26xSettings& settings, KrPixelFormat format);

// Whether an encoder that wants one format gets the right picture from such a frame, too.
bool CanStandFor(const quonmediatypes::PixelFormat& frame,
                 const quonmediatypes::PixelFormat& wanted);

// What encoders take as well, in the matrix of such a code point (ITU-T H.273): packed, because two
// planes of 10 bits have no name in BT.601. Undescribed where RGB isn't converted to the matrix.
quonmediatypes::PixelFormat PackedFormat(int32_t matrixCode, quonmediatypes::SampleDepth depth);

// The encoders' picture code.
uint32_t SoftwarePictureCode(KrPixelFormat format);

// Whether such rows hold frames of this format and width.
bool RowsFit(const quonmediatypes::PixelFormat& format, int32_t rowBytes, int32_t width);

} // namespace Wendrix::H26x
