// What an encode of Intel's needs to know, in the runtime's own values.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

namespace Wendrix {

// Filled by ISW::IntelEncoder::Initialize. The pipeline copies what it keeps.
struct EncodeParams {
    static constexpr uint16_t kMultiView = 1, kFileForEachView = 2; // of MvcFlags

    uint16_t TargetUsage = 0; // 1 the best picture to 7 the highest speed
    uint32_t CodecId = 0;
    uint32_t InputFourCC = 0;
    uint16_t PicStruct = 0;
    uint16_t Width = 0;
    uint16_t Height = 0;
    double FrameRate = 0;
    uint32_t BitRate = 0; // kbit/s
    uint16_t MvcFlags = 0;
    uint16_t JpegQuality = 0;
    uint32_t NumViews = 0;
    uint16_t DstWidth = 0; // of the encoded picture
    uint16_t DstHeight = 0;
    uint32_t MemType = 0;                // a Wendrix::MemType
    int32_t UseFixedFunctionEncode = 0;  // 0 no, 1 yes, any other value: as the platform likes it
    std::vector<const void*> SourceList; // two for two views
    std::vector<std::u16string> DstFiles;
    uint8_t RotationAngle = 0; // degrees
    uint8_t LookAheadBrc = 0;
    uint16_t LookAheadDepth = 0; // frames
    uint16_t CodecProfile = 0;
    uint16_t CodecLevel = 0;
    uint16_t RateControlMethod = 0;
    uint32_t MaxBitRate = 0; // kbit/s; 0: not given
    uint16_t GopPicSize = 0;
    uint16_t GopRefDist = 0;
    uint16_t ParNumerator = 0;
    uint16_t ParDenominator = 0;
    uint32_t ImplType = 0;
    uint32_t BufferSizeKB = 0;           // units of 1000 bytes
    uint16_t VideoSignalInfoPresent = 0; // whether the three code points below count
    uint16_t ColourPrimaries = 0;
    uint16_t TransferCharacteristics = 0;
    uint16_t MatrixCoefficients = 0;
};

namespace ISW {

// Fills in what was left open, and refuses what doesn't go together. 0; -2 without a record; -3
// after the usage text with the reason.
int32_t CheckEncodeParams(EncodeParams* params);

// The options of the tool that the check was written for, for a person at the console.
void PrintUsage(const wchar_t* message); // null: no error

} // namespace ISW

} // namespace Wendrix
