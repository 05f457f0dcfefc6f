/*
 * Checks the settings of an encode and completes them in place. The order matters: faults of the
 * picture are sought in the values as the caller gave them, then the defaults are filled in, and
 * look-ahead and rotation are judged on the completed record. The first fault ends the check,
 * prints its reason with the usage text and becomes MFX_ERR_UNSUPPORTED. A record that is refused
 * late has therefore been changed already.
 */
#include "IntelVPL/Encoder/EncodeParams.h"

#include "IntelVPL/ConsolePrint.h"
#include "IntelVPL/Encoder/EncodeDefaults.h"
#include "Wendrix/IntelD3D11Context.h"

#include <vpl/mfxjpeg.h>
#include <vpl/mfxvideo.h>

#include <algorithm>
#include <iterator>

namespace Wendrix::ISW {

namespace {

constexpr uint8_t kHalfTurn = 180; // degrees

// The host's scale for HEVC, from good to fast.
constexpr struct {
    uint16_t quality;
    uint16_t targetUsage;
} kHEVCQualities[] = {{30, 1}, {23, 2}, {15, 4}, {7, 6}, {1, 7}};

// HEVC takes exact values of the host's scale: 30 becomes 1 and 15 becomes 4, while 20 is not in
// the table and becomes unknown. For other codecs 1 and 7 stay, and everything else, 0 included,
// becomes balanced.
uint16_t ToTargetUsage(uint32_t codec, uint16_t wanted) {
    if (codec != MFX_CODEC_HEVC)
        return wanted == MFX_TARGETUSAGE_BEST_QUALITY || wanted == MFX_TARGETUSAGE_BEST_SPEED
                   ? wanted
                   : uint16_t(MFX_TARGETUSAGE_BALANCED);
    const auto found =
        std::ranges::find(kHEVCQualities, wanted, [](const auto& row) { return row.quality; });
    return found == std::end(kHEVCQualities) ? uint16_t(MFX_TARGETUSAGE_UNKNOWN)
                                             : found->targetUsage;
}

// Returns the first fault as text, or null if there is none. It reads the caller's own values,
// where 0 means not given.
const wchar_t* FindFaultOfPicture(const EncodeParams& params) {
    if (params.DstFiles.empty())
        return L"Destination file name not found";
    if (params.Width == 0 || params.Height == 0)
        return L"-w, -h must be specified";
    if (params.CodecId != MFX_CODEC_MPEG2 && params.CodecId != MFX_CODEC_AVC &&
        params.CodecId != MFX_CODEC_JPEG && params.CodecId != MFX_CODEC_HEVC)
        return L"Unknown codec";
    if (params.RotationAngle != 0 && params.RotationAngle != kHalfTurn)
        return L"Angles other than 180 degrees are not supported.";
    if (params.JpegQuality != 0 && params.CodecId != MFX_CODEC_JPEG)
        return L"-q option is supported only for JPEG encoder";
    // Works only before CompleteDefaults, which gives a JPEG record a target usage and a bit rate
    // too.
    if ((params.TargetUsage != 0 || params.BitRate != 0) && params.CodecId == MFX_CODEC_JPEG)
        return L"-u and -b options are supported only for H.264, MPEG2 and MVC encoders. For JPEG "
               L"encoder use -q";
    // Two sources without the flag pass. It is the flag that demands exactly two.
    if (params.SourceList.size() != 2 && params.MvcFlags & EncodeParams::kMultiView)
        return L"Only 2 views are supported right now in this sample.";
    return nullptr;
}

// Later steps use earlier ones: the bit rate needs the converted target usage, the frame rate and
// the final size. H.264 at 1280 x 720 with nothing else given gets balanced, 30 frames a second
// and 3231 kbit/s.
void CompleteDefaults(EncodeParams& params) {
    constexpr double kFramesPerSecond = 30;
    // Set from the sources, whatever the caller had written there.
    params.NumViews = params.SourceList.size() == 2 ? 2 : 1;
    params.TargetUsage = ToTargetUsage(params.CodecId, params.TargetUsage);
    // Replaces negative rates and not a number as well as 0.
    if (!(params.FrameRate > 0))
        params.FrameRate = kFramesPerSecond;
    if (params.DstWidth == 0)
        params.DstWidth = params.Width;
    if (params.DstHeight == 0)
        params.DstHeight = params.Height;
    if (params.BitRate == 0)
        params.BitRate =
            uint32_t(CalculateDefaultBitrate(params.CodecId, params.TargetUsage, params.DstWidth,
                                             params.DstHeight, params.FrameRate));
    if (params.InputFourCC == 0)
        params.InputFourCC = MFX_FOURCC_NV12;
    if (params.PicStruct == 0)
        params.PicStruct = MFX_PICSTRUCT_PROGRESSIVE;
}

const wchar_t* FindFaultOfLookAhead(const EncodeParams& params) {
    constexpr uint16_t kLeastDepth = 10, kMostDepth = 100;
    const uint16_t depth = params.LookAheadDepth;
    // Either setting alone asks for look-ahead, so a depth without the rate control has to meet
    // the same conditions.
    if (params.LookAheadBrc != 0 || depth != 0) {
        // Compared as a whole: a hardware value with further bits set is refused.
        if (params.ImplType != MFX_IMPL_HARDWARE)
            return L"Look ahead BRC is supported only with -hw option!";
        if (params.CodecId != MFX_CODEC_AVC)
            return L"Look ahead BRC is supported only with H.264 encoder!";
    }
    // Both ends are allowed, so 9 and 101 are refused. A depth of 0 passes even with the rate
    // control on.
    if (depth != 0 && (depth < kLeastDepth || depth > kMostDepth))
        return L"Unsupported value of -lad parameter, must be in range [10, 100]!";
    return nullptr;
}

const wchar_t* FindFaultOfRotation(const EncodeParams& params) {
    // Relies on the defaults. Before them the output size and the picture structure may still be
    // 0, and a plain half turn would look like a resized or interlaced one.
    const bool isPlain =
        params.PicStruct == MFX_PICSTRUCT_PROGRESSIVE && params.DstWidth == params.Width &&
        params.DstHeight == params.Height && !(params.MvcFlags & EncodeParams::kMultiView) &&
        !(params.MemType & D3D11_MEMORY) && params.LookAheadBrc == 0 && params.LookAheadDepth == 0;
    return params.RotationAngle == kHalfTurn && !isPlain
               ? L"Some of the command line options are not supported with rotation plugin!"
               : nullptr;
}

// Lets the callers print the reason and return the status in a single statement.
int32_t Refuse(const wchar_t* reason) {
    PrintUsage(reason);
    return MFX_ERR_UNSUPPORTED;
}

// Adjoining literals without a comma between them form one entry, as in the line for -hw.
constexpr const wchar_t* kUsage[] = {
    L"Options: \n",
    L"   [-nv12] - the input is NV12, without this option planar YUV 4:2:0\n",
    L"   [-tff|bff] - the input is interlaced, top or bottom field first\n",
    L"   [-f frameRate] - video frame rate (frames per second)\n",
    L"   [-b bitRate] - bit rate in kbit/s, for H.264, MPEG-2 and MVC\n",
    L"   [-u speed|quality|balanced] - target usage, for H.264, MPEG-2 and MVC\n",
    L"   [-q quality] - quality of JPEG pictures, from 1 to 100 for the best\n",
    L"   [-la] - rate control that looks ahead, for H.264 with -hw\n",
    L"   [-lad depth] - how many frames it looks ahead, from 10 to 100\n",
    L"   [-dstw width] - resizes the picture to this width\n",
    L"   [-dsth height] - resizes the picture to this height\n",
    L"   [-hw] - use platform specific SDK implementation, if not specified software "
    L"implementation is used\n",
    L"   [-d3d] - surfaces in Direct3D 9 memory\n",
    L"   [-d3d11] - surfaces in Direct3D 11 memory\n",
    L"   [-viewoutput] - each MVC view in a bitstream of its own; the files that -o names hold\n",
    L"       one: both views\n",
    L"       two: a view each\n",
    L"       three: a view each, and both\n\n",
    L"User module options: \n",
    L"   [-angle 180] - turns the picture by 180 degrees before encoding; NV12 only, and not with "
    L"-tff|bff, -dstw, -dsth or -d3d\n",
    L"   [-opencl] - turns it through OpenCL\n",
    L"\n",
};

} // namespace

// Meant to run once per record. On a second pass an HEVC usage of 1 would be read as a quality and
// become 7, and a JPEG record would be refused for the usage and bit rate filled in by the first.
int32_t CheckEncodeParams(EncodeParams* params) {
    // The one failure that prints nothing.
    if (!params)
        return MFX_ERR_NULL_PTR;
    if (const wchar_t* const fault = FindFaultOfPicture(*params))
        return Refuse(fault);
    CompleteDefaults(*params);
    if (const wchar_t* const fault = FindFaultOfLookAhead(*params))
        return Refuse(fault);
    if (const wchar_t* const fault = FindFaultOfRotation(*params))
        return Refuse(fault);
    return MFX_ERR_NONE;
}

void PrintUsage(const wchar_t* message) {
    SamplePrintW(L"Intel(R) VPL Encoding Sample\n\n");
    if (message)
        SamplePrintW(L"Error: %ls\n\n", message);
    // Printed through a format of its own, so a percent sign in a usage line would be plain text.
    for (const wchar_t* const line : kUsage)
        SamplePrintW(L"%ls", line);
}

} // namespace Wendrix::ISW
