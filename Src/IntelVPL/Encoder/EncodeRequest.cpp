/*
 * Turns the settings of an export into the parameters that the encoder runs with. MakeEncodeParams
 * is the way in: it empties the result, lets the Set functions translate the request one group at
 * a time, has CheckEncodeParams look at the whole, and then lets the Settle functions fill in what
 * depends on that check. Numbers from the request go through the Choice tables, where an unlisted
 * number gives a fallback code instead of an error. The order counts: the codec has to be known
 * before profile and level, and the rates before the size of the buffer.
 */
#include "IntelVPL/Encoder/EncodeRequest.h"

#include "Framework/DebugSwitches.h"
#include "Framework/Trace.h"
#include "Wendrix/IntelD3D11Context.h"

#include <quoncore/string.h>
#include <quoncore/utility.h>
#include <vpl/mfxvideo.h>

#include <algorithm>
#include <cmath>
#include <iterator>
#include <numeric>
#include <span>

namespace Wendrix::ISW {

namespace {

constexpr char kCategory[] = "IntelEncoder";

// What a number of the request means to the runtime, and to those who read the trace.
struct Choice {
    int32_t number;
    uint32_t code;
    const char* name; // null: not traced
};

// More formats are listed than MakeEncodeParams accepts: YV12, for one, is translated here and
// refused there. RGB4 and RendererRGB4 share a code, but only the latter is traced.
constexpr Choice kInputFormats[] = {
    {int32_t(InputFormat::NV12), MFX_FOURCC_NV12, "MFX_FOURCC_NV12"},
    {int32_t(InputFormat::YV12), MFX_FOURCC_YV12, nullptr},
    {int32_t(InputFormat::YUY2), MFX_FOURCC_YUY2, nullptr},
    {int32_t(InputFormat::RGB4), MFX_FOURCC_RGB4, nullptr},
    {int32_t(InputFormat::RendererRGB4), MFX_FOURCC_RGB4, "MFX_FOURCC_RGB4"},
    {int32_t(InputFormat::P8), MFX_FOURCC_P8, nullptr},
    {int32_t(InputFormat::P8Texture), MFX_FOURCC_P8_TEXTURE, nullptr},
    {int32_t(InputFormat::P010), MFX_FOURCC_P010, "MFX_FOURCC_P010"},
};

constexpr Choice kCodecs[] = {
    {int32_t(OutputCodec::H264), MFX_CODEC_AVC, "MFX_CODEC_AVC"},
    {int32_t(OutputCodec::MPEG2), MFX_CODEC_MPEG2, "MFX_CODEC_MPEG2"},
    {int32_t(OutputCodec::VC1), MFX_CODEC_VC1, "MFX_CODEC_VC1"},
    {int32_t(OutputCodec::HEVC), MFX_CODEC_HEVC, "MFX_CODEC_HEVC"},
};

constexpr Choice kH264Profiles[] = {
    {1, MFX_PROFILE_AVC_BASELINE, "PROFILE_AVC_BASELINE"},
    {2, MFX_PROFILE_AVC_MAIN, "PROFILE_AVC_MAIN"},
    {3, MFX_PROFILE_AVC_EXTENDED, "PROFILE_AVC_EXTENDED"},
    {4, MFX_PROFILE_AVC_HIGH, "PROFILE_AVC_HIGH"},
    {5, MFX_PROFILE_AVC_CONSTRAINED_BASELINE, "PROFILE_AVC_CONSTRAINED_BASELINE"},
    {6, MFX_PROFILE_AVC_CONSTRAINED_HIGH, nullptr},
    {7, MFX_PROFILE_AVC_PROGRESSIVE_HIGH, "PROFILE_AVC_PROGRESSIVE_HIGH"},
};
constexpr Choice kMPEG2Profiles[] = {
    {0, MFX_PROFILE_UNKNOWN, "MFX_PROFILE_UNKNOWN"},
    {1, MFX_PROFILE_MPEG2_SIMPLE, "MFX_PROFILE_MPEG2_SIMPLE"},
    {2, MFX_PROFILE_MPEG2_MAIN, "MFX_PROFILE_MPEG2_MAIN"},
    {3, MFX_PROFILE_MPEG2_HIGH, "MFX_PROFILE_MPEG2_HIGH"},
};
constexpr Choice kHEVCProfiles[] = {
    {1, MFX_PROFILE_HEVC_MAIN, "PROFILE_HEVC_MAIN"},
    {2, MFX_PROFILE_HEVC_MAIN10, "PROFILE_HEVC_MAIN10"},
    {3, MFX_PROFILE_HEVC_MAINSP, "PROFILE_HEVC_MAINSP"},
    {4, MFX_PROFILE_HEVC_REXT, "PROFILE_HEVC_REXT"},
};
// The fallback for H.264 and HEVC. It has a name, so a profile that isn't listed shows up in the
// trace, while the nameless default of Choose would pass in silence.
constexpr Choice kUnknownProfile{0, MFX_PROFILE_UNKNOWN, "PROFILE_UNKNOWN"};

// Numbered from 0 to 3, not times ten like the two lists below. Without names, since ChooseLevel
// has traced the number already.
constexpr Choice kMPEG2Levels[] = {
    {0, MFX_LEVEL_MPEG2_LOW, nullptr},
    {1, MFX_LEVEL_MPEG2_MAIN, nullptr},
    {2, MFX_LEVEL_MPEG2_HIGH, nullptr},
    {3, MFX_LEVEL_MPEG2_HIGH1440, nullptr},
};
// The runtime's codes are the levels times ten, but for one.
constexpr int32_t kH264Levels[] = {10, 11, 12, 13, 20, 21, 22, 30, 31, 32, 40, 41, 42, 50, 51, 52};
constexpr int32_t kHEVCLevels[] = {10, 20, 21, 30, 31, 40, 41, 50, 51, 52, 60, 61, 62};
// Missing from kH264Levels, so ChooseLevel has to ask for it first; FindLevel would make it
// MFX_LEVEL_UNKNOWN.
constexpr int32_t kH264Level1b = 16;

// Number and code are the same here. The table is there to give names to the trace and to turn a
// number that isn't listed into 0.
constexpr Choice kPictureStructures[] = {
    {MFX_PICSTRUCT_PROGRESSIVE, MFX_PICSTRUCT_PROGRESSIVE, "PROGRESSIVE"},
    {MFX_PICSTRUCT_FIELD_TFF, MFX_PICSTRUCT_FIELD_TFF, "FIELD_TFF"},
    {MFX_PICSTRUCT_FIELD_BFF, MFX_PICSTRUCT_FIELD_BFF, "FIELD_BFF"},
    {MFX_PICSTRUCT_FIELD_REPEATED, MFX_PICSTRUCT_FIELD_REPEATED, "FIELD_REPEATED"},
    {MFX_PICSTRUCT_FRAME_DOUBLING, MFX_PICSTRUCT_FRAME_DOUBLING, "FRAME_DOUBLING"},
    {MFX_PICSTRUCT_FRAME_TRIPLING, MFX_PICSTRUCT_FRAME_TRIPLING, "FRAME_TRIPLING"},
};

constexpr Choice kMemoryTypes[] = {
    {SYSTEM_MEMORY, SYSTEM_MEMORY, "SYSTEM_MEMORY"},
    {D3D9_MEMORY, D3D9_MEMORY, "D3D9_MEMORY"},
    {D3D11_MEMORY, D3D11_MEMORY, "D3D11_MEMORY"},
};

// One trace line where the choice has a name.
uint32_t Choose(std::span<const Choice> choices, int32_t number, const char* what,
                const Choice& otherwise = {}) {
    // A number without a row isn't reported as an error: the code of the fallback comes back, 0
    // unless the caller gave another. Whoever can't live with that has to test the result, as
    // MakeEncodeParams does with the input format.
    const auto found = std::ranges::find(choices, number, &Choice::number);
    const Choice& choice = found == choices.end() ? otherwise : *found;
    if (choice.name)
        WENDRIX_TRACE(6, kCategory, what << choice.name);
    return choice.code;
}

// Expects the runtime's codec code, not the number of an OutputCodec. VC1, and a codec that wasn't
// found, end in the default branch.
uint16_t ChooseProfile(uint32_t codec, int32_t profile) {
    constexpr char kWhat[] = "Output codec profile - ";
    switch (codec) {
    case MFX_CODEC_AVC:
        return uint16_t(Choose(kH264Profiles, profile, kWhat, kUnknownProfile));
    case MFX_CODEC_MPEG2:
        return uint16_t(Choose(kMPEG2Profiles, profile, kWhat));
    case MFX_CODEC_HEVC:
        return uint16_t(Choose(kHEVCProfiles, profile, kWhat, kUnknownProfile));
    default:
        return MFX_PROFILE_UNKNOWN;
    }
}

// The level doubles as its own code, so being listed is all that matters: 41 stays 41, and 43
// becomes MFX_LEVEL_UNKNOWN.
uint16_t FindLevel(std::span<const int32_t> levels, int32_t level) {
    return std::ranges::count(levels, level) ? uint16_t(level) : uint16_t(MFX_LEVEL_UNKNOWN);
}

uint16_t ChooseLevel(uint32_t codec, const EncodeRequest& request) {
    WENDRIX_TRACE(6, kCategory, "Output codec level: " << request.level);
    switch (codec) {
    case MFX_CODEC_AVC:
        return request.level == kH264Level1b ? uint16_t(MFX_LEVEL_AVC_1b)
                                             : FindLevel(kH264Levels, request.level);
    case MFX_CODEC_MPEG2:
        return uint16_t(Choose(kMPEG2Levels, request.level, ""));
    case MFX_CODEC_HEVC:
        // Level and tier share one field, the tier as a flag above the level's number: level 51
        // with MFX_TIER_HEVC_HIGH, 0x100, gives 0x133.
        return uint16_t(FindLevel(kHEVCLevels, request.level) |
                        (request.highTier ? MFX_TIER_HEVC_HIGH : 0));
    default:
        return MFX_LEVEL_UNKNOWN;
    }
}

void SetCodec(EncodeParams& params, const EncodeRequest& request) {
    params.CodecId = Choose(kCodecs, int32_t(request.codec), "Output codec - ");
    if (params.CodecId == MFX_CODEC_HEVC) {
        // Colour description and target usage are handed on for HEVC alone; for other codecs they
        // keep the defaults of the emptied parameters.
        params.VideoSignalInfoPresent = 1;
        params.ColourPrimaries = uint16_t(request.signalInfo.primaries);
        params.TransferCharacteristics = uint16_t(request.signalInfo.transfer);
        params.MatrixCoefficients = uint16_t(request.signalInfo.matrix);
        params.TargetUsage = uint16_t(request.hevcQuality);
    }
    // Both choose their table by CodecId, so it must be set by now.
    params.CodecProfile = ChooseProfile(params.CodecId, request.profile);
    params.CodecLevel = ChooseLevel(params.CodecId, request);
}

void SetOutput(EncodeParams& params, const EncodeRequest& request) {
    // An entry is added even when the path is empty, and that empty entry is what the trace calls
    // streaming.
    params.DstFiles.push_back(request.outputPath);
    if (request.outputPath.empty())
        WENDRIX_TRACE(6, kCategory, "Using streaming IO");
    else
        WENDRIX_TRACE(6, kCategory,
                      "Output file path: " << quoncore::string::UTF16ToUTF8(request.outputPath));
}

// Chroma has half of the rows and columns, and the runtime's sizes have 16 bits.
bool IsCodableSize(uint32_t size) {
    // 65534 is the largest size that passes; 1081 fails as odd, and 65536 as too large. 0 counts
    // as even and passes here.
    return size % 2 == 0 && size <= UINT16_MAX;
}

uint32_t ToKilobits(float megabits) {
    // Fits into 32 bits, and a float holds it exactly. Converting a larger float to uint32_t would
    // be undefined.
    constexpr float kMost = 4'000'000'000;
    // 12.5 becomes 12500. Negative rates give 0, and so does NaN, since no comparison with it is
    // true.
    return megabits > 0 ? uint32_t(std::min(1000 * megabits, kMost)) : 0;
}

void SetRates(EncodeParams& params, const EncodeRequest& request) {
    // Set before the question, so that a request with neither of the two known modes ends with a
    // constant rate as well.
    params.RateControlMethod = MFX_RATECONTROL_CBR;
    if (request.rateControl == RateControl::Variable) {
        params.RateControlMethod = MFX_RATECONTROL_VBR;
        WENDRIX_TRACE(6, kCategory, "Output rate control: RATECONTROL_VBR");
    } else if (request.rateControl == RateControl::Constant)
        WENDRIX_TRACE(6, kCategory, "Output rate control: RATECONTROL_CBR");
    else
        WENDRIX_TRACE(6, kCategory, "Output rate control: None. Defaulting to CBR");

    params.BitRate = ToKilobits(request.bitrateMbps);
    params.MaxBitRate = ToKilobits(request.maxBitrateMbps);
    WENDRIX_TRACE(6, kCategory,
                  "Output bitrate, maxbitrate in kbps: " << params.BitRate << ", "
                                                         << params.MaxBitRate);
    params.FrameRate = request.frameRate;
    WENDRIX_TRACE(
        6, kCategory,
        "Output frame rate: " << quoncore::utility::ConvertFloatToBufferT(params.FrameRate, 17));
}

// Reduced, and as near as 16 bits allow.
void SetPixelAspect(EncodeParams& params, const EncodeRequest& request) {
    uint64_t numerator = request.parNumerator, denominator = request.parDenominator;
    // The common divisor is 0 only when both parts are 0, and then nothing may be divided. 128:90
    // becomes 64:45.
    if (const uint64_t common = std::gcd(numerator, denominator)) {
        numerator /= common;
        denominator /= common;
    }
    // The larger part becomes 65535 and the other follows, rounded to the nearest: 200000:100001
    // turns into 65535:32768. A part that would round to 0, as in 1:200000, is raised to 1, for a
    // ratio must not lose a side; only a part that was 0 stays 0. The products need the 64 bits.
    if (const uint64_t largest = std::max(numerator, denominator); largest > UINT16_MAX) {
        const auto scale = [largest](uint64_t part) {
            return part ? std::max<uint64_t>((part * UINT16_MAX + largest / 2) / largest, 1) : 0;
        };
        numerator = scale(numerator);
        denominator = scale(denominator);
    }
    params.ParNumerator = uint16_t(numerator);
    params.ParDenominator = uint16_t(denominator);
    WENDRIX_TRACE(6, kCategory,
                  "Output par num, par den: " << params.ParNumerator << ", "
                                              << params.ParDenominator);
}

void SetGroups(EncodeParams& params, const EncodeRequest& request) {
    // Negative sizes become 0, which SettleGroups later replaces. Without the upper bound, 65536
    // would wrap to 0 and be taken for a size left open.
    params.GopPicSize = uint16_t(std::clamp(request.gopSize, 0, int32_t(UINT16_MAX)));
    WENDRIX_TRACE(6, kCategory, "Output no of picture in GOP: " << params.GopPicSize);
    params.GopRefDist = uint16_t(request.gopRefDist);
    WENDRIX_TRACE(6, kCategory, "Distance between I and P frame: " << params.GopRefDist);
}

// After the check, which knows the rate that suits the picture.
void SettleRates(EncodeParams& params, BufferLimit limit) {
    constexpr uint32_t kMostKilobits = 6200;
    constexpr uint64_t kLargeBuffer = 2'625'000, kSmallBuffer = 1'750'000; // bytes
    constexpr int kBitsOfByte = 8;
    // A constant rate has its average as its maximum, whatever the request said. A variable one
    // keeps its average at or below the maximum, if there is one; a maximum of 0 means none was
    // given and must not pull the average down to 0.
    const bool isConstant = params.RateControlMethod == MFX_RATECONTROL_CBR;
    if (isConstant)
        params.MaxBitRate = params.BitRate;
    else if (params.MaxBitRate != 0)
        params.BitRate = std::min(params.BitRate, params.MaxBitRate);
    // This mode limits the rates and not the buffer's bytes. A missing maximum becomes the limit
    // itself, so the average still can't exceed it.
    if (limit == BufferLimit::Rates) {
        params.BitRate = std::min(params.BitRate, kMostKilobits);
        params.MaxBitRate =
            params.MaxBitRate ? std::min(params.MaxBitRate, kMostKilobits) : kMostKilobits;
    }
    // Bits per second, in 64 bits because kilobits times 1000 soon leave 32.
    const uint64_t average = uint64_t(params.BitRate) * 1000,
                   highest = uint64_t(params.MaxBitRate) * 1000;
    // Room for one second at the highest rate, or one and a half at the average, whichever is
    // more. A constant 20000 kbit/s gives 30,000,000 bits or 3,750,000 bytes, which Large cuts to
    // 2625 KB and Small to 1750 KB. At 8000 kbit/s it is 1500 KB, and neither limit takes effect.
    uint64_t bytes = std::max(highest, average * 3 / 2) / kBitsOfByte;
    if (limit == BufferLimit::Large)
        bytes = std::min(bytes, kLargeBuffer);
    else if (limit == BufferLimit::Small)
        bytes = std::min(bytes, kSmallBuffer);
    params.BufferSizeKB = uint32_t(bytes / 1000);
}

void SettleGroups(EncodeParams& params) {
    // As many pictures as a second has, with the fraction dropped: 29.97 gives 29. The lower bound
    // keeps a rate below 1 from giving 0 again.
    if (params.GopPicSize == 0)
        params.GopPicSize = uint16_t(std::clamp(params.FrameRate, 1.0, double(UINT16_MAX)));
}

} // namespace

// Only eIEError_None makes the parameters usable. After an error they hold what was set up to that
// point, and what the caller had in them before is gone in either case.
IEError MakeEncodeParams(const EncodeRequest& request, EncodeParams& params) {
    params = {};
    params.InputFourCC = Choose(kInputFormats, int32_t(request.inputFormat),
                                "Input colorspace - output of renderer: ");
    if (params.InputFourCC != MFX_FOURCC_NV12 && params.InputFourCC != MFX_FOURCC_RGB4 &&
        params.InputFourCC != MFX_FOURCC_P010) {
        WENDRIX_TRACE(5, kCategory, "Frames of input format " << int32_t(request.inputFormat));
        return eIEError_UnsupportedFormat;
    }
    SetCodec(params, request);
    SetOutput(params, request);
    WENDRIX_TRACE(6, kCategory,
                  "Output width, height: " << request.width << ", " << request.height);
    // Must come before the casts to 16 bits, where a width of 65538 would turn into 2 without
    // notice.
    if (!IsCodableSize(request.width) || !IsCodableSize(request.height)) {
        WENDRIX_TRACE(5, kCategory,
                      "No size to code: " << request.width << " x " << request.height);
        return eIEError_InvalidParams;
    }
    params.Width = uint16_t(request.width);
    params.Height = uint16_t(request.height);
    SetRates(params, request);
    params.PicStruct = uint16_t(
        Choose(kPictureStructures, request.picStruct, "Output field type: MFX_PICSTRUCT_"));
    SetPixelAspect(params, request);
    SetGroups(params, request);
    params.MemType = Choose(kMemoryTypes, request.memType, "Memory type during encoding: ");
    params.UseFixedFunctionEncode = GetDebugIntValue(quoncore::debug::DebugDatabase::Instance(),
                                                     "IntelEncoder.UseFixedFunctionEncode", -1);
    // Takes the parameters by pointer and sees only what has been set by now, so everything it is
    // to judge belongs above. The Settle calls belong below, as they build on the rates it leaves
    // behind.
    if (CheckEncodeParams(&params) != MFX_ERR_NONE) {
        WENDRIX_TRACE(5, kCategory, "Settings that don't go together: the console says which");
        return eIEError_InvalidParams;
    }
    SettleRates(params, request.bufferLimitMode);
    SettleGroups(params);
    params.ImplType = MFX_IMPL_HARDWARE;
    return eIEError_None;
}

} // namespace Wendrix::ISW
