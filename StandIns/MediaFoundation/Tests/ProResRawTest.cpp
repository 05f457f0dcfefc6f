/*
 * Records synthetic frames, decodes them to sensor data and develops those to float pixels, then
 * compares with what was drawn or with libswscale's result. Decode and Develop in the fixture each
 * build a fresh RawClient, and the sample passed between them carries the metadata that
 * development needs. Tests of refusals use RawClient directly to see the error codes. After each
 * test the fixture checks that no sample or buffer is still alive.
 */
#include "MediaFoundation/Camera.h"
#include "Start.h"

#include <Calls/Calls.h>

#include "ToolOutput.h"

#include <cmath>
#include <cstring>
#include <fstream>
#include <vector>

using namespace MediaFoundation;
using namespace MediaFoundation::ProResRaw;

namespace {

// Gains of 1 and a black of 0 leave the values unscaled, as the comparison with libswscale needs:
// its command line passes no such settings.
constexpr CameraSettings kPlain{.gains = {1, 1, 1}, .black = 0, .hasWideGamut = false};

struct Size {
    uint32_t width, height;
};

// Each colour rises in a direction of its own; all of it is between 0.1 and 0.9. Of a smaller
// picture each pixel covers `step` of the whole one's, also where the last ones reach beyond the
// edge.
std::vector<float> DrawRamps(const Size& whole, const Size& size, float step) {
    std::vector<float> rgb;
    for (uint32_t y = 0; y < size.height; ++y)
        for (uint32_t x = 0; x < size.width; ++x) {
            // The half addresses the pixel's centre. With step 2 on a width of 410, pixel 0 covers
            // columns 0 and 1 and its centre lies at 1 / 410. With step 4 on a height of 333, row
            // 83 has its centre at 334 / 333, just past the edge.
            const float right = (float(x) + 0.5f) * step / float(whole.width);
            const float down = (float(y) + 0.5f) * step / float(whole.height);
            // In the order red, green, blue: red rises to the right, green downwards, and blue
            // mostly upwards with a little to the right. Swapped channels or a flipped picture
            // would therefore show.
            for (const float light : {right, down, 0.3f * right + 0.7f * (1 - down)})
                rgb.push_back(0.1f + 0.8f * light);
        }
    return rgb;
}

std::vector<float> DrawRamps(const Size& size) {
    return DrawRamps(size, size, 1);
}

// A decoder or debayer whose output is as large as its type says.
class RawClient {
public:
    explicit RawClient(const GUID& classId) : mTransform(Create<IMFTransform>(classId)) {}

    // The output type is tried only when the input type was accepted, so the result is that of the
    // first refusal.
    HRESULT SetTypes(const GUID& input, const Size& inputSize, const GUID& output,
                     const Size& outputSize) {
        const HRESULT result = mTransform->SetInputType(
            0, MakeType(input, inputSize.width, inputSize.height).Get(), 0);
        return FAILED(result)
                   ? result
                   : mTransform->SetOutputType(
                         0, MakeType(output, outputSize.width, outputSize.height).Get(), 0);
    }

    // Both types have to be set, as the transform is asked for the size of its output. The caller
    // supplies the output sample here, and `output` is replaced even when the input is refused, so
    // only a success makes its content meaningful.
    HRESULT Process(IMFSample& input, COM::Ref<IMFSample>& output) {
        OutputStreamInfo info;
        EXPECT_EQ(mTransform->GetOutputStreamInfo(0, &info), S_OK);
        output = MakeSample(std::vector<uint8_t>(info.cbSize));
        OutputBuffer buffer{.sample = output.Get()};
        uint32_t status = 0;
        const HRESULT result = mTransform->ProcessInput(0, &input, 0);
        return FAILED(result) ? result : mTransform->ProcessOutput(0, 1, &buffer, &status);
    }

    const COM::Ref<IMFTransform> mTransform;
};

// Copies the bytes out, so the result outlives the lock and needs no aligned buffer. The content
// must be a whole number of values.
template<class Value>
std::vector<Value> ValuesOf(IMFSample& sample) {
    COM::Ref<IMFMediaBuffer> buffer;
    EXPECT_EQ(sample.ConvertToContiguousBuffer(buffer.Receive()), S_OK);
    const LockedBuffer locked(buffer);
    std::vector<Value> values(locked.Content().size() / sizeof(Value));
    std::memcpy(values.data(), locked.Content().data(), locked.Content().size());
    return values;
}

class ProResRawTest : public testing::Test {
protected:
    // Runs after the test's own references are gone but before mStart ends the platform, so a
    // sample counted here was kept by something else.
    void TearDown() override {
        for (const char* kind : {"IMFSample", "IMFMediaBuffer"})
            EXPECT_EQ(Calls::AliveCount(kind), 0) << kind;
    }

    // The decoder's sample.
    COM::Ref<IMFSample> Decode(const std::vector<uint8_t>& frame, const Size& whole,
                               const Size& size) {
        RawClient decoder(kDecoder);
        // Equal widths mean full size, which is delivered as kBp16; the smaller sizes come as
        // kBp64.
        const bool isWhole = whole.width == size.width;
        EXPECT_EQ(decoder.SetTypes(kAprh, whole, isWhole ? kBp16 : kBp64, size), S_OK);
        COM::Ref<IMFSample> output;
        EXPECT_EQ(decoder.Process(*MakeSample(frame), output), S_OK);
        return output;
    }
    // B G R x.
    std::vector<float> Develop(IMFSample& sensor, const Size& size, bool isWhole) {
        RawClient debayer(kDebayer);
        EXPECT_EQ(debayer.SetTypes(isWhole ? kBp16 : kBp64, size, kDeveloped, size), S_OK);
        COM::Ref<IMFSample> output;
        EXPECT_EQ(debayer.Process(sensor, output), S_OK);
        return ValuesOf<float>(*output);
    }

    // googletest makes a new fixture for each test, so each one gets its own start and end.
    const Start mStart;
};

} // namespace

// Decodes one frame at full, half, quarter and eighth size. Sides that don't divide evenly may be
// rounded either way: half of 333 rows is accepted as 166 and as 167, and both must match the same
// ramps.
TEST_F(ProResRawTest, RampsComeBackAtEverySize) {
    const Size whole{410, 333};
    const std::vector<uint8_t> frame =
        RecordProResRawFrame(DrawRamps(whole).data(), 410, 333, {.exposure = 0.5f});
    struct Smaller {
        Size size;
        float step;
    };
    for (const auto& [size, step] :
         {Smaller{whole, 1}, Smaller{{205, 166}, 2}, Smaller{{205, 167}, 2}, Smaller{{102, 83}, 4},
          Smaller{{103, 84}, 4}, Smaller{{51, 41}, 8}, Smaller{{52, 42}, 8}}) {
        const bool isWhole = size.width == whole.width;
        const COM::Ref<IMFSample> sensor = Decode(frame, whole, size);
        const std::vector<float> pixels = Develop(*sensor, size, isWhole);
        const std::vector<float> expected = DrawRamps(whole, size, step);
        ASSERT_EQ(pixels.size(), 4 * size_t(size.width) * size.height);
        float worst = 0;
        // Two pixels along each edge are left out, where a pixel lacks neighbours on one side.
        for (uint32_t y = 2; y < size.height - 2; ++y)
            for (uint32_t x = 2; x < size.width - 2; ++x) {
                const size_t pixel = size_t(y) * size.width + x;
                EXPECT_EQ(pixels[4 * pixel + 3], 1);
                // Developed pixels are B G R x and the drawn ones R G B, so `2 - color` pairs
                // them: red is 2 in the first and 0 in the second.
                for (size_t color = 0; color < 3; ++color)
                    worst = std::max(worst, std::abs(pixels[4 * pixel + 2 - color] -
                                                     expected[3 * pixel + color]));
            }
        EXPECT_LT(worst, 0.004f) << size.width << " x " << size.height;
    }
}

// libswscale develops the same sensor data.
TEST_F(ProResRawTest, FullSizeEqualsAnotherProgramsDevelopment) {
    const Size size{128, 96};
    std::vector<float> rgb = DrawRamps(size);
    // Sends neighbouring values far apart, as smooth ramps would hide differences in how missing
    // colours are filled in. Value 3, for example, is raised by 0.37 * 9 = 3.33, and fmod brings
    // it back below 1.
    for (size_t i = 0; i < rgb.size(); ++i) // nothing smooth
        rgb[i] = std::fmod(rgb[i] + 0.37f * float(i * i % 101), 1.f);
    const COM::Ref<IMFSample> sensor =
        Decode(RecordProResRawFrame(rgb.data(), 128, 96, kPlain), size, size);
    const std::vector<uint16_t> samples = ValuesOf<uint16_t>(*sensor);
    const std::string file = testing::TempDir() + "sensor.raw";
    // The stream is a temporary, so the file is written out and closed at the end of this
    // statement, before ffmpeg opens it.
    std::ofstream(file, std::ios::binary)
        .write(reinterpret_cast<const char*>(samples.data()),
               std::streamsize(samples.size() * sizeof(uint16_t)));
    const std::vector<uint8_t> output = ReadToolOutput(
        "ffmpeg -v error -filter_threads 1 -f rawvideo -pix_fmt bayer_rggb16le -s 128x96 -i " +
        file + " -sws_flags accurate_rnd -f rawvideo -pix_fmt rgb48le -");
    // Three colours of two bytes make 6 bytes a pixel, 73728 in all. A tool that failed or stopped
    // early is noticed here, before the values are compared.
    ASSERT_EQ(output.size(), 6u * 128 * 96);
    std::vector<uint16_t> expected(output.size() / 2);
    std::memcpy(expected.data(), output.data(), output.size());

    const std::vector<float> pixels = Develop(*sensor, size, true);
    for (size_t y = 2; y < 94; ++y)
        for (size_t x = 2; x < 126; ++x)
            for (size_t color = 0; color < 3; ++color) {
                const size_t pixel = 128 * y + x;
                // Both sides are compared on the 16-bit scale, where 1.01 lets them differ by one
                // step of rounding.
                ASSERT_NEAR(pixels[4 * pixel + 2 - color] * 65520, expected[3 * pixel + color],
                            1.01)
                    << x << ", " << y << ", " << color;
            }
}

// Decodes once and then changes only attributes of the sample, which shows that the debayer reads
// them anew for each development. Grey has to stay grey under each code, so all three colours are
// held to the same value.
TEST_F(ProResRawTest, ColorCodesAndOverridesDevelopGrey) {
    const Size size{16, 16};
    const std::vector<float> grey(3 * 256, 0.18f);
    const std::vector<uint8_t> frame = RecordProResRawFrame(grey.data(), 16, 16);
    const COM::Ref<IMFSample> sensor = Decode(frame, size, size);
    const float expected[] = {0.18f,  0.18f,  0.378f, 0.398f, 0.399f,
                              0.364f, 0.423f, 0.411f, 0.411f, 0.18f};
    for (uint32_t code = 0; code < std::size(expected); ++code) {
        ASSERT_EQ(sensor->SetUINT32(kColorPrimaries, code), S_OK);
        const std::vector<float> pixels = Develop(*sensor, size, true);
        // Pixel 100 lies in row 6, column 4 of the 16 x 16 picture, well away from the edges.
        for (size_t color = 0; color < 3; ++color)
            EXPECT_NEAR(pixels[4 * 100 + color], expected[code], 1e-3) << code;
    }

    ASSERT_EQ(sensor->SetUINT32(kColorPrimaries, 0), S_OK);
    FrameMetadata metadata;
    ASSERT_EQ(sensor->GetBlob(kFrameMetadata, reinterpret_cast<uint8_t*>(&metadata), 60), S_OK);
    // Starting from the settings as shot keeps everything but the gains, so the doubled gains
    // alone explain the change from 0.18 to 0.36.
    ProcessingOverride brighter = metadata.asShot;
    for (float& gain : brighter.gains)
        gain *= 2;
    ASSERT_EQ(sensor->SetBlob(kProcessingOverride, reinterpret_cast<const uint8_t*>(&brighter), 48),
              S_OK);
    // Index 400 is the blue of pixel 100, the same pixel as above.
    EXPECT_NEAR(Develop(*sensor, size, true)[400], 0.36f, 1e-3);
}

// Each case breaks one rule: a size that is no even division, a format that belongs to the other
// sizes, sides divided differently (2048 x 540), or a division by 16. An eighth, 512 x 270, is
// accepted at the end.
TEST_F(ProResRawTest, SizesThatASensorHasNot) {
    RawClient decoder(kDecoder);
    const Size whole{4096, 2160};
    struct Wrong {
        GUID subtype;
        Size size;
    };
    for (const Wrong& wrong :
         {Wrong{kBp16, {3000, 1582}}, Wrong{kBp64, {3000, 1582}}, Wrong{kBp16, {2048, 1080}},
          Wrong{kBp64, {4096, 2160}}, Wrong{kBp64, {2048, 540}}, Wrong{kBp64, {256, 135}}})
        EXPECT_EQ(decoder.SetTypes(kAprn, whole, wrong.subtype, wrong.size), kRefusedType)
            << wrong.size.width;
    COM::Ref<IMFSample> output;
    // The refused output types have left the decoder without one, so it takes no input yet.
    EXPECT_EQ(decoder.mTransform->ProcessInput(0, MakeSample({}).Get(), 0), kTypeNotSet);
    EXPECT_EQ(decoder.SetTypes(kAprn, whole, kBp64, {512, 270}), S_OK);
    EXPECT_TRUE(RecordProResRawFrame(nullptr, 1, 2).empty());
}

TEST_F(ProResRawTest, DamagedFramesAreRefused) {
    const Size size{64, 130};
    const std::vector<uint8_t> good = RecordProResRawFrame(DrawRamps(size).data(), 64, 130);
    RawClient decoder(kDecoder);
    ASSERT_EQ(decoder.SetTypes(kAprh, size, kBp16, size), S_OK);
    COM::Ref<IMFSample> output;
    // Tries each length up to 100, where a cut falls among the first fields, and then every 97th
    // to keep the test short.
    for (size_t length = 0; length < good.size(); length += length < 100 ? 1 : 97)
        ASSERT_EQ(decoder.Process(*MakeSample(std::span(good).first(length)), output), kBadData)
            << length;
    for (size_t place = 0; place < 12; ++place) { // mark and size
        std::vector<uint8_t> changed = good;
        changed[place] ^= 1;
        ASSERT_EQ(decoder.Process(*MakeSample(changed), output), kBadData) << place;
    }
    // After all these refusals the same decoder must still take the undamaged frame.
    ASSERT_EQ(decoder.Process(*MakeSample(good), output), S_OK);

    // A sample of another size, or without metadata, isn't developed.
    RawClient debayer(kDebayer);
    COM::Ref<IMFSample> developed;
    ASSERT_EQ(debayer.SetTypes(kBp16, {64, 128}, kDeveloped, {64, 128}), S_OK);
    EXPECT_EQ(debayer.Process(*output, developed), kBadData);
    ASSERT_EQ(debayer.SetTypes(kBp16, size, kDeveloped, size), S_OK);
    // The size is right this time, so what stops the development is the metadata that a plain
    // sample doesn't have.
    EXPECT_EQ(debayer.Process(*MakeSample(std::vector<uint8_t>(64 * 130 * 2)), developed),
              kNoSuchValue);

    // A buffer that is too small is left alone, and the next frame decodes.
    const COM::Ref<IMFSample> small = MakeSample(std::vector<uint8_t>(64 * 130 * 2 - 1));
    // One byte short of the 16640 that 64 x 130 pixels of 16 bits take.
    OutputBuffer buffer{.sample = small.Get()};
    uint32_t status = 0;
    ASSERT_EQ(decoder.mTransform->ProcessInput(0, MakeSample(good).Get(), 0), S_OK);
    EXPECT_EQ(decoder.mTransform->ProcessOutput(0, 1, &buffer, &status), E_INVALIDARG);
    // Its success also shows that the input of the failed fetch doesn't keep the decoder from
    // accepting another.
    EXPECT_EQ(decoder.Process(*MakeSample(good), output), S_OK);
}
