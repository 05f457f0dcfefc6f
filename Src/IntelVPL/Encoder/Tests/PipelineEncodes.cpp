/*
 * Runs small numbered films through the encoding pipeline and reads them back. MakeParams
 * describes the film, DrawFrame draws a picture that carries its number, and Encode pushes the
 * pictures and closes the pipeline. ReadNumbers then decodes the file and recovers the numbers, so
 * lost, repeated or reordered pictures show up when compared with Count.
 */
#include "PipelineEncodes.h"

#include "Wendrix/ConsoleOutput.h"

#include <DecodeTools.h>
#include <FFmpegBridge/Planes.h>

#include <numeric>

using namespace Wendrix;
using namespace FFmpegBridge;
using namespace TestFilms;

namespace {

bool IsP010(const EncodeParams& params) {
    return params.InputFourCC == MFX_FOURCC_P010;
}

// Whatever is neither of the two field orders is drawn as progressive.
FieldOrder FieldOrderOf(const EncodeParams& params) {
    return params.PicStruct == MFX_PICSTRUCT_FIELD_TFF   ? FieldOrder::TopFirst
           : params.PicStruct == MFX_PICSTRUCT_FIELD_BFF ? FieldOrder::BottomFirst
                                                         : FieldOrder::Progressive;
}

} // namespace

PipelineTest::PipelineTest(const VPLRuntime::IntelMachineSettings& machine) : IVFAMachine(machine) {
    // The callback holds `this`, so the destructor must take it back before `console` is gone.
    SetConsoleOutput([this](std::string_view text) { console += text; });
}

PipelineTest::~PipelineTest() {
    SetConsoleOutput(nullptr);
}

EncodeParams PipelineTest::MakeParams(uint32_t codec) const {
    EncodeParams params;
    params.CodecId = codec;
    params.CodecProfile =
        codec == MFX_CODEC_HEVC ? mfxU16(MFX_PROFILE_HEVC_MAIN) : mfxU16(MFX_PROFILE_AVC_HIGH);
    params.TargetUsage = MFX_TARGETUSAGE_BEST_SPEED;
    params.InputFourCC = MFX_FOURCC_NV12;
    params.PicStruct = MFX_PICSTRUCT_PROGRESSIVE;
    // Source and output have the same size here; a test that wants scaling changes the Dst values.
    params.Width = params.DstWidth = 160;
    params.Height = params.DstHeight = 96;
    params.FrameRate = 25;
    params.RateControlMethod = MFX_RATECONTROL_VBR;
    params.BitRate = 1000;
    params.MaxBitRate = 2000;
    params.BufferSizeKB = 250;
    params.GopPicSize = 12;
    params.MemType = D3D11_MEMORY;
    params.ImplType = MFX_IMPL_HARDWARE;
    params.UseFixedFunctionEncode = -1;
    params.DstFiles = {std::filesystem::path(path).u16string()};
    return params;
}

// Drawn in the source size, Width x Height, even if the output is scaled; scaling is left to the
// pipeline.
PipelineTest::Frame PipelineTest::DrawFrame(const EncodeParams& params, int number) {
    Frame frame(IsP010(params) ? quonmediatypes::kPixelFormat_p010
                               : quonmediatypes::kPixelFormat_nv12,
                params.Width, params.Height);
    const auto drawn = DrawMovingPicture({.format = IsP010(params) ? kP010 : kNV12,
                                          .width = params.Width,
                                          .height = params.Height,
                                          .fieldOrder = FieldOrderOf(params)},
                                         number);
    // The drawing and the frame are separate pictures with their own layouts, so the planes are
    // copied through views of both.
    EXPECT_TRUE(CopyPlanes(drawn.view, DecodeTools::ViewOf(frame)));
    return frame;
}

mfxStatus PipelineTest::Encode(const EncodeParams& params, int pictures,
                               const std::function<void(int)>& disturb) {
    CEncodingPipeline pipeline;
    mfxStatus status = pipeline.Init(&params);
    if (status == MFX_ERR_NONE)
        status = pipeline.InitializePushEncoding();
    // The first failure ends the loop, so `disturb` isn't called for later pictures and
    // EndEncoding is skipped.
    for (int i = 0; i < pictures && status == MFX_ERR_NONE; ++i) {
        if (disturb)
            disturb(i);
        status = Push(pipeline, DrawFrame(params, i));
    }
    if (status == MFX_ERR_NONE)
        status = pipeline.EndEncoding();
    // Closes after a failure too, even one from Init, and leaves the first status as it is.
    pipeline.Close();
    return status;
}

// A file that can't be opened gives an empty result, the same as an empty file.
Bytes PipelineTest::ReadStream() const {
    std::ifstream file(path, std::ios::binary);
    return {std::istreambuf_iterator<char>(file), {}};
}

std::vector<int> PipelineTest::ReadNumbers(const EncodeParams& params) const {
    std::vector<int> numbers;
    // An empty stream has no pictures and isn't given to the decoder. A missing file makes
    // file_size throw instead.
    if (std::filesystem::file_size(path) == 0)
        return numbers;
    const PictureFormat format = IsP010(params) ? kP010 : kNV12;
    // Uses the output size, since the decoded pictures have that one. NV12 at 160 x 96 takes 160 *
    // 96 * 3 / 2 = 23040 bytes, so three pictures make 69120.
    const size_t size = PictureBytes(format, params.DstWidth, params.DstHeight);
    Bytes film = EncodeTools::Decode(path, IsP010(params));
    EXPECT_EQ(film.size() % size, 0u);
    // The condition keeps an incomplete picture at the end from being read past the film; the
    // check above reports it.
    for (size_t i = 0; i + size <= film.size(); i += size)
        numbers.push_back(
            ReadPictureNumber(LayOutPicture(format, params.DstWidth, params.DstHeight, &film[i])));
    return numbers;
}

std::vector<int> Count(int pictures) {
    std::vector<int> numbers(pictures, 0);
    std::iota(numbers.begin(), numbers.end(), 0);
    return numbers;
}
