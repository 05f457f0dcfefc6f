/*
 * Checks how EncodingParameters turns an EncodeParams into the mfxVideoParam structures that Intel
 * VPL reads, without starting an encoder. Each test begins with MakeParams, changes a few members,
 * calls InitMfxEncParams with a runtime version and a platform, and reads the public members
 * encoder and processing. Where scaling or views matter, InitMfxVppParams and
 * AllocAndInitMVCSeqDesc follow, in that order. Extension buffers are looked up by position, so
 * their order is part of what the tests pin down.
 */
#include "IntelVPL/Encoder/EncodingParameters.h"

#include "IntelVPL/IntelPlatform.h"

#include <gmock/gmock.h>

#include <span>
#include <vector>

using namespace Wendrix;
using namespace Wendrix::IntelVPL;
using testing::ElementsAre;
using testing::ElementsAreArray;

namespace {

// Newer than the 1.27 at which HEVC colors begin, so the version holds nothing back in tests that
// don't vary it. Designated initializers must follow the declaration, hence Minor before Major.
constexpr mfxVersion kRuntime{{.Minor = 9, .Major = 2}};

// A progressive NV12 stream whose source and destination sizes agree, so that nothing is scaled
// unless a test changes one of them. 1080 is no multiple of 16, which makes the rounding of the
// coded height visible.
EncodeParams MakeParams(uint32_t codec) {
    EncodeParams params;
    params.CodecId = codec;
    params.InputFourCC = MFX_FOURCC_NV12;
    params.PicStruct = MFX_PICSTRUCT_PROGRESSIVE;
    params.Width = params.DstWidth = 1920;
    params.Height = params.DstHeight = 1080;
    params.FrameRate = 25;
    params.RateControlMethod = MFX_RATECONTROL_VBR;
    params.BitRate = 1000;
    return params;
}

// Lists the ids in the order in which the buffers are attached. With no buffers the span has
// length zero, and its pointer isn't read.
std::vector<uint32_t> Buffers(const mfxVideoParam& parameters) {
    std::vector<uint32_t> ids;
    for (const mfxExtBuffer* const buffer : std::span(parameters.ExtParam, parameters.NumExtParam))
        ids.push_back(buffer->BufferId);
    return ids;
}

template<class Buffer>
const Buffer& Get(const mfxVideoParam& parameters, size_t index) {
    // The runtime tells buffers apart by the header's id and size, so a wrong size would make the
    // cast below read beyond the structure. The check doesn't stop the test, and the index must
    // already be known to be below NumExtParam.
    EXPECT_EQ(parameters.ExtParam[index]->BufferSz, sizeof(Buffer));
    // Every extension buffer begins with its mfxExtBuffer header, so the header's address is that
    // of the whole structure. The reference is valid as long as the parameters own the buffer.
    return reinterpret_cast<const Buffer&>(*parameters.ExtParam[index]);
}

} // namespace

TEST(EncodingParameters, RatesShareAMultiplier) {
    // The rate members of mfxInfoMFX have 16 bits, so larger values are divided by one shared
    // multiplier, which stays 0 when all of them fit. For a buffer of 131071 the multiplier is 3,
    // because twice 65535 is only 131070; the division rounds down, giving 1000 / 3 = 333, 2000 /
    // 3 = 666 and 43690. A target above the highest rate is lowered first: 200000 becomes 100000,
    // which needs 2, while 200000 itself would need 4.
    const struct {
        uint32_t target, highest, buffer;
        std::vector<int> result; // target, highest, buffer, multiplier
    } cases[] = {
        {1000, 2000, 300, {1000, 2000, 300, 0}},
        {65535, 65535, 65535, {65535, 65535, 65535, 0}},
        {65536, 65536, 3, {32768, 32768, 1, 2}},
        {200000, 100000, 2000, {50000, 50000, 1000, 2}},
        {1000, 2000, 131071, {333, 666, 43690, 3}},
        {140000, 0, 0, {46666, 46666, 0, 3}}, // no highest rate is given
    };
    for (const auto& rate : cases) {
        EncodeParams params = MakeParams(MFX_CODEC_HEVC);
        params.BitRate = rate.target;
        params.MaxBitRate = rate.highest;
        params.BufferSizeKB = rate.buffer;
        EncodingParameters parameters;
        ASSERT_EQ(parameters.InitMfxEncParams(params, kRuntime, kTigerLake), MFX_ERR_NONE);
        const mfxInfoMFX& mfx = parameters.encoder.mfx;
        // The braces of vector<int> widen the 16-bit members, so that a failure prints plain
        // numbers and compares with the int table.
        EXPECT_THAT((std::vector<int>{mfx.TargetKbps, mfx.MaxKbps, mfx.BufferSizeInKB,
                                      mfx.BRCParamMultiplier}),
                    ElementsAreArray(rate.result))
            << rate.target;
    }
}

TEST(EncodingParameters, FieldsHaveWholeMacroblocks) {
    // Coded sizes are rounded up to 16, but the height of a picture in fields to 32, since each
    // field has half of the rows and needs whole macroblocks itself. 1072 is 67 * 16 and would do
    // for a progressive picture; in fields it becomes 34 * 32 = 1088. 480 is 15 * 32 and stays.
    const struct {
        uint16_t picStruct, width, height;
        std::vector<int> coded;
    } cases[] = {
        {MFX_PICSTRUCT_PROGRESSIVE, 1920, 1080, {1920, 1088}},
        {MFX_PICSTRUCT_PROGRESSIVE, 722, 480, {736, 480}},
        {MFX_PICSTRUCT_FIELD_TFF, 720, 480, {720, 480}},
        {MFX_PICSTRUCT_FIELD_BFF, 720, 1072, {720, 1088}},
    };
    for (const auto& picture : cases) {
        EncodeParams params = MakeParams(MFX_CODEC_AVC);
        params.PicStruct = picture.picStruct;
        params.DstWidth = picture.width;
        params.DstHeight = picture.height;
        EncodingParameters parameters;
        ASSERT_EQ(parameters.InitMfxEncParams(params, kRuntime, kTigerLake), MFX_ERR_NONE);
        parameters.InitMfxVppParams(params);
        const mfxFrameInfo& frames = parameters.encoder.mfx.FrameInfo;
        EXPECT_THAT((std::vector<int>{frames.Width, frames.Height}),
                    ElementsAreArray(picture.coded));
        // The crop keeps the true size, so the rows and columns added by rounding aren't shown.
        EXPECT_THAT((std::vector<int>{frames.CropW, frames.CropH}),
                    ElementsAre(picture.width, picture.height));
        // The scaler reads the source size, which stays 1920x1080 from MakeParams, and writes the
        // destination size of the case. The pair holds copies, and binding it to a reference keeps
        // it alive to the end of the loop body.
        const auto& [in, out] =
            std::pair(parameters.processing.vpp.In, parameters.processing.vpp.Out);
        EXPECT_THAT((std::vector<int>{in.CropW, in.CropH, out.CropW, out.CropH}),
                    ElementsAre(1920, 1080, picture.width, picture.height));
    }
}

TEST(EncodingParameters, FixedFunctionsAreForNewPlatforms) {
    // Modes 0 and 1 are a plain off and on: 1 is obeyed even on Skylake. Modes 2 and -1 look at
    // the platform, so 2 is off on Ice Lake and on from Tiger Lake, and -1 is on for a number
    // above kTigerLake but off for an unknown platform.
    const struct {
        int32_t mode;
        uint16_t platform;
        bool isOn;
    } cases[] = {
        {0, kTigerLake, false}, {1, kSkylake, true},        {2, kIceLake, false},
        {2, kTigerLake, true},  {-1, kTigerLake + 5, true}, {-1, kUnknownPlatform, false},
    };
    for (const auto& [mode, platform, isOn] : cases) {
        EncodeParams params = MakeParams(MFX_CODEC_AVC);
        params.UseFixedFunctionEncode = mode;
        EncodingParameters parameters;
        ASSERT_EQ(parameters.InitMfxEncParams(params, kRuntime, platform), MFX_ERR_NONE);
        // Off is expected as 0, the SDK's value for unspecified, and not as MFX_CODINGOPTION_OFF.
        EXPECT_EQ(parameters.encoder.mfx.LowPower, isOn ? MFX_CODINGOPTION_ON : 0)
            << mode << " on " << platform;
    }
}

TEST(EncodingParameters, HEVCCarriesItsColors) {
    // The two sides of the boundary: 1.27 is the first version that gets the color buffer. Below
    // it NV12 is still encoded, without the buffer, whereas P010 is refused.
    constexpr mfxVersion kOld{{.Minor = 26, .Major = 1}}, kFirst{{.Minor = 27, .Major = 1}};
    const struct {
        uint32_t codec, fourCC;
        mfxVersion runtime;
        mfxStatus status;
        bool hasColors;
    } cases[] = {
        {MFX_CODEC_HEVC, MFX_FOURCC_P010, kRuntime, MFX_ERR_NONE, true},
        {MFX_CODEC_HEVC, MFX_FOURCC_P010, kFirst, MFX_ERR_NONE, true},
        {MFX_CODEC_HEVC, MFX_FOURCC_P010, kOld, MFX_ERR_UNSUPPORTED, false},
        {MFX_CODEC_HEVC, MFX_FOURCC_NV12, kRuntime, MFX_ERR_NONE, true},
        {MFX_CODEC_HEVC, MFX_FOURCC_NV12, kOld, MFX_ERR_NONE, false},
        {MFX_CODEC_AVC, MFX_FOURCC_NV12, kRuntime, MFX_ERR_NONE, false},
    };
    for (const auto& stream : cases) {
        EncodeParams params = MakeParams(stream.codec);
        params.InputFourCC = stream.fourCC;
        params.VideoSignalInfoPresent = 1;
        params.ColourPrimaries = 9;
        params.TransferCharacteristics = 16;
        params.MatrixCoefficients = 10;
        EncodingParameters parameters;
        // Not an ASSERT, because one case expects an error, and the number of buffers is checked
        // after a refusal as well.
        EXPECT_EQ(parameters.InitMfxEncParams(params, stream.runtime, kTigerLake), stream.status);
        ASSERT_EQ(parameters.encoder.NumExtParam, stream.hasColors ? 1 : 0);
        if (!stream.hasColors)
            continue;
        const auto& colors = Get<mfxExtVideoSignalInfo>(parameters.encoder, 0);
        // The test sets only the last three numbers. The format 5, the range 0 and the flag 1 are
        // what must come out when nothing else is said about the signal.
        EXPECT_THAT((std::vector<int>{colors.VideoFormat, colors.VideoFullRange,
                                      colors.ColourDescriptionPresent, colors.ColourPrimaries,
                                      colors.TransferCharacteristics, colors.MatrixCoefficients}),
                    ElementsAre(5, 0, 1, 9, 16, 10));
    }
}

TEST(EncodingParameters, TwoViewsDependOnEachOther) {
    EncodeParams params = MakeParams(MFX_CODEC_AVC);
    params.MvcFlags = EncodeParams::kMultiView | EncodeParams::kFileForEachView;
    // A look-ahead depth replaces the VBR of MakeParams with MFX_RATECONTROL_LA, which is checked
    // below.
    params.LookAheadDepth = 40;
    EncodingParameters parameters;
    ASSERT_EQ(parameters.InitMfxEncParams(params, kRuntime, kTigerLake), MFX_ERR_NONE);
    parameters.InitMfxVppParams(params);
    // A single view has nothing to refer to and is refused. The call with two views must still
    // work afterwards on the same object.
    EXPECT_EQ(parameters.AllocAndInitMVCSeqDesc(1), MFX_ERR_UNSUPPORTED);
    ASSERT_EQ(parameters.AllocAndInitMVCSeqDesc(2), MFX_ERR_NONE);

    const mfxVideoParam& encoder = parameters.encoder;
    EXPECT_EQ(encoder.mfx.CodecProfile, MFX_PROFILE_AVC_STEREO_HIGH);
    EXPECT_EQ(encoder.mfx.RateControlMethod, MFX_RATECONTROL_LA);
    // An ASSERT, since the Get calls below take the positions 0, 1 and 2 from this order.
    ASSERT_THAT(Buffers(encoder), ElementsAre(MFX_EXTBUFF_MVC_SEQ_DESC, MFX_EXTBUFF_CODING_OPTION,
                                              MFX_EXTBUFF_CODING_OPTION2));
    EXPECT_EQ(Get<mfxExtCodingOption>(encoder, 1).ViewOutput, MFX_CODINGOPTION_ON);
    EXPECT_EQ(Get<mfxExtCodingOption2>(encoder, 2).LookAheadDepth, 40);
    ASSERT_THAT(Buffers(parameters.processing),
                ElementsAre(MFX_EXTBUFF_VPP_DONOTUSE, MFX_EXTBUFF_MVC_SEQ_DESC));
    EXPECT_EQ(Get<mfxExtVPPDoNotUse>(parameters.processing, 0).NumAlg, 4u);

    const auto& views = Get<mfxExtMVCSeqDesc>(encoder, 0);
    ASSERT_EQ(views.NumView, 2u);
    // View 0 is the base and refers to no other view in its anchor pictures. View 1 has one
    // reference in list 0, view 0, and has one for non-anchor pictures too.
    EXPECT_EQ(views.View[0].NumAnchorRefsL0, 0);
    EXPECT_EQ(views.View[1].ViewId, 1);
    EXPECT_EQ(views.View[1].NumAnchorRefsL0, 1);
    EXPECT_EQ(views.View[1].AnchorRefL0[0], 0);
    EXPECT_EQ(views.View[1].NumNonAnchorRefsL0, 1);
    EXPECT_THAT(std::vector(views.ViewId, views.ViewId + views.NumViewId), ElementsAre(0, 1));
    ASSERT_EQ(views.NumOP, 1u);
    // A single operation point covers both views, so a decoder that picks it has to output the two
    // of them.
    EXPECT_EQ(views.OP->NumTargetViews, 2);
    EXPECT_EQ(views.OP->TargetViewId[1], 1);
}
