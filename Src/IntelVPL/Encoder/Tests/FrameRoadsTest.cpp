// The ways on which frames reach the encoder, and its stream the disk.
#include "PipelineEncodes.h"

#include <quoncore/debug.h>

using namespace Wendrix;
using namespace quonmediatypes;

namespace {

// Every road gets this many pictures. It has to be greater than kLastCopy, so that pictures still
// follow the failed copy.
constexpr int kPictures = 16;
constexpr char kCopySwitch[] = "IntelEncoder.UseCLFrameCopy";
constexpr char kCopyByGPU[] = "clEnqueueNDRangeKernel";

enum class Road { GPU, Processor, FailingGPU };

class FrameRoadsTest : public PipelineTest {
protected:
    // The film in frames of this format.
    Bytes EncodeBy(Road road, const EncodeParams& params, const PixelFormat& format) {
        // The number of the kernel call that is made to fail, so four pictures are copied by the
        // GPU before it.
        constexpr int kLastCopy = 5;
        auto& database = quoncore::debug::DebugDatabase::Instance();
        // The entry stands only until Init has returned, so the later pictures of this road depend
        // on what Init read.
        if (road == Road::Processor)
            database.SetEntry(kCopySwitch, "false");
        // The calls are counted from here, so the count checked at the end belongs to this film
        // alone.
        Calls::Reset();
        if (road == Road::FailingGPU)
            Calls::Fail(kCopyByGPU, {.call = kLastCopy});
        CEncodingPipeline pipeline;
        EXPECT_EQ(pipeline.Init(&params), MFX_ERR_NONE);
        database.ClearEntry(kCopySwitch);
        for (int i = 0; i < kPictures; ++i) {
            const Frame frame = DrawFrame(params, i);
            // DrawFrame gives NV12, or P010 for P010 params. For another format the picture is
            // converted before it is pushed.
            EXPECT_EQ(Push(pipeline, frame.Format() == format ? frame : frame.ConvertedTo(format)),
                      MFX_ERR_NONE);
        }
        EXPECT_EQ(pipeline.EndEncoding(), MFX_ERR_NONE);
        // The stream is read back from the file, so the pipeline has to be closed first.
        pipeline.Close();

        const bool isConverted = !format.IsPlanar() || params.InputFourCC == MFX_FOURCC_RGB4;
        // The failed call is counted too, and no later picture tries the kernel again: of 16
        // pictures, FailingGPU counts 5 calls, not 16. Packed frames and RGB4 input don't use this
        // kernel on any road.
        const int copies = isConverted || road == Road::Processor ? 0
                           : road == Road::GPU                    ? kPictures
                                                                  : kLastCopy;
        EXPECT_EQ(Calls::CallCount(kCopyByGPU), uint64_t(copies));
        return ReadStream();
    }
};

} // namespace

TEST_F(FrameRoadsTest, AllGiveTheSameStream) {
    EncodeParams main = MakeParams(MFX_CODEC_AVC);
    EncodeParams main10 = MakeParams(MFX_CODEC_HEVC);
    main10.CodecProfile = MFX_PROFILE_HEVC_MAIN10;
    main10.InputFourCC = MFX_FOURCC_P010;
    EncodeParams scaled = main; // other surfaces than the encoder's get the frames
    // From 160 x 96 this makes 80 x 48.
    scaled.DstWidth /= 2;
    scaled.DstHeight /= 2;
    EncodeParams rgb = main;
    rgb.InputFourCC = MFX_FOURCC_RGB4;
    const struct {
        const char* name;
        const EncodeParams& params;
        std::vector<PixelFormat> formats; // that lose nothing
    } films[] = {
        {"H.264", main, {kPixelFormat_nv12, kPixelFormat_vux7, kPixelFormat_uyv7}},
        {"H.264, scaled", scaled, {kPixelFormat_nv12, kPixelFormat_vux7}},
        {"H.264 from RGB", rgb, {kPixelFormat_nv12, kPixelFormat_bgrx}},
        {"HEVC, 10 bits", main10, {kPixelFormat_p010}},
    };
    for (const auto& film : films) {
        // The first format of each film is the one DrawFrame draws, so the reference stream comes
        // from unconverted frames.
        const Bytes expected = EncodeBy(Road::Processor, film.params, film.formats[0]);
        // Two empty streams would be equal as well, so the reference must have some content.
        EXPECT_GT(expected.size(), 1000u);
        for (const PixelFormat& format : film.formats)
            for (const Road road : {Road::GPU, Road::Processor, Road::FailingGPU}) {
                SCOPED_TRACE(std::string(film.name) + ", road " + std::to_string(int(road)));
                EXPECT_TRUE(EncodeBy(road, film.params, format) == expected) << format;
            }
    }
}

TEST_F(FrameRoadsTest, AFullDiskShowsInTheEnd) {
    // A few pictures still fit into the stream's own buffer; many meet the disk on their way.
    for (const int pictures : {1, 60}) {
        EncodeParams params = MakeParams(MFX_CODEC_AVC);
        params.DstFiles = {u"/dev/full"};
        EXPECT_EQ(Encode(params, pictures), MFX_ERR_UNDEFINED_BEHAVIOR) << pictures;
    }
    // A new pipeline with an ordinary file then works as usual, and all three pictures come back
    // in order.
    const EncodeParams params = MakeParams(MFX_CODEC_AVC);
    EXPECT_EQ(Encode(params, 3), MFX_ERR_NONE);
    EXPECT_EQ(ReadNumbers(params), Count(3));
}
