// What importers and exporters need of the ProRes codec besides the factory.
#pragma once

#include "Wendrix/CompressorBase.h"
#include "Wendrix/Export.h"

#include <quonmediatypes/MediaTypes.h>

#include <cstdint>

namespace Wendrix {

// The codec parameters of a ProRes compressor: field order, and the colour description that the
// frames will carry, in code points of ITU-T H.273.
WENDRIX_API CodecParameters MakeProResCompressorParams(quonmediatypes::FieldType fieldType,
                                                       uint16_t colorPrimaries,
                                                       uint16_t transferCharacteristic,
                                                       uint16_t matrixCoefficients);

// The bytes that a running ProRes compressor aims at for a frame. False, and 0, when it isn't
// running; false alone for any other compressor.
WENDRIX_API bool GetProResTargetFrameSize(CompressorBase* compressor, int32_t& targetSize);

// What the header of a ProRes frame says, without decoding it.
class WENDRIX_API ProResHeaderInfo {
public:
    // False, with everything at its default, when the bytes don't start a ProRes frame.
    bool AnalyzeFrame(const void* frame, int32_t size);

    bool IsValid() const;
    bool Is422() const;
    bool HasAlpha() const;    // only of 4:4:4 pictures
    int GetFieldType() const; // 0 progressive, 1 top, 2 bottom field first
    bool HasColorInfo() const;
    // By the colour description or, without one, by the height.
    bool IsRec601() const;

private:
    bool mValid = false;
    bool mIs422 = true;
    bool mHasAlpha = false;
    int32_t mFieldType = 0;
    int32_t mWidth = 0;
    int32_t mHeight = 0;
    uint8_t mColorPrimaries = 0;
    uint8_t mTransferCharacteristic = 0;
    uint8_t mMatrixCoefficients = 0;
};

} // namespace Wendrix
