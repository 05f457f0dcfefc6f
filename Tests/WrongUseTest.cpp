// What every decompressor owes a host that calls it wrongly: an answer, no success without a
// picture, and no memory written but the buffer's.
#include "FailureTraces.h"
#include "KindTest.h"

#include <Samples/Coding.h>
#include <Samples/MovingPicture.h>

extern "C" {
#include <libavutil/log.h>
}

#include <algorithm>
#include <chrono>
#include <span>
#include <thread>

using namespace Wendrix;
using namespace quonmediatypes;

namespace {

class WrongUse : public KindTest {
protected:
    void SetUp() override {
        av_log_set_level(AV_LOG_QUIET);
        CodecFactory::MakeDecompressor(GetParam().type, mDecompressor, GetParam().vendor);
        if (!mDecompressor)
            GTEST_SKIP() << "the library only writes these frames";
        const int width = std::max(36, GetParam().leastWidth);
        const int height = std::max(20, GetParam().leastHeight);
        mStream = GetParam().make(Samples::DrawFilm(1, width, height));
    }

    static bool IsUnwritten(const Picture& picture) {
        return std::ranges::all_of(picture.Contents(),
                                   [](uint8_t byte) { return byte == Picture::kUnwritten; });
    }

    std::shared_ptr<DecompressorBase> mDecompressor; // nothing has begun
    Samples::Stream mStream;
};

class Refusals : public WrongUse {}; // of large pictures, too

class Compressors : MachineWithHardware, public CodecTest {};

// Completions tell of runs, and ProRes RAW tells of each step of the system's transforms.
std::vector<Samples::Kind> KindsThatTellOnce() {
    std::vector<Samples::Kind> kinds = Samples::Kinds();
    std::erase_if(kinds, [](const Samples::Kind& kind) {
        return kind.road != Samples::Road::SingleFrames || kind.type == CodecType::ProResRAW ||
               kind.type == CodecType::ProResRAWHQ;
    });
    return kinds;
}

} // namespace

TEST_P(WrongUse, BuffersOfOtherFormatsAndSizes) {
    Samples::BegunDecompressor decompressor(GetParam(), mStream);
    for (const PixelFormatEntry& entry : ListPixelFormats()) {
        if (entry.format.IsCustom())
            continue;
        for (const int divisor : {1, 2, 16}) {
            const Picture buffer(entry.format, std::max(mStream.width / divisor, 2),
                                 std::max(mStream.height / divisor, 2));
            const CodecErrorType answer =
                decompressor.Decode(mStream.frames, {&buffer, 1}, mStream.width, mStream.height);
            EXPECT_TRUE(answer != CodecErrorType::None || !IsUnwritten(buffer))
                << entry.format << " at 1/" << divisor;
        }
    }
    const Picture right(decompressor.Format(), mStream.width, mStream.height);
    EXPECT_EQ(decompressor.Decode(mStream.frames.front(), right), CodecErrorType::None);
}

TEST_P(Refusals, AreTracedOnce) {
    Samples::BegunDecompressor decompressor(GetParam(), mStream);
    const Samples::Frame& frame = mStream.frames.front();
    const auto picture = [&](int width, int height) {
        return Picture(decompressor.Format(), width, height);
    };
    const int width = mStream.width, height = mStream.height;
    const struct {
        const char* name;
        Samples::Frame frame;
        Picture buffer;
        int width, height;
    } cases[] = {
        {"the right call", frame, picture(width, height), width, height},
        {"no frame", {}, picture(width, height), width, height},
        {"a small buffer", frame, picture(2, 2), width, height},
        {"no size", frame, picture(width, height), 0, 0},
        {"another size", frame, picture(3 * width, 5 * height), 3 * width, 5 * height},
        {"a third of the frame",
         {frame.begin(), frame.begin() + ptrdiff_t(frame.size() / 3)},
         picture(width, height),
         width,
         height},
        {"another file", Samples::Frame(1000, 'x'), picture(width, height), width, height},
    };
    FailureTraces traces;
    for (const auto& c : cases) {
        const CodecErrorType answer =
            decompressor.Decode({&c.frame, 1}, {&c.buffer, 1}, c.width, c.height);
        const std::vector<std::string> lines = traces.Take();
        EXPECT_EQ(lines.size(), answer == CodecErrorType::None ? 0 : 1)
            << c.name << ", answer " << int(answer) << ": " << testing::PrintToString(lines);
    }
    if (!GetParam().makeResident)
        return;
    const Samples::Frame& cut = cases[5].frame;
    const Picture host(kPixelFormat_bgra, width, height);
    EXPECT_EQ(Samples::ConvertToHostFrame(GetParam().makeResident(mStream, frame), host), 0);
    EXPECT_LT(Samples::ConvertToHostFrame(GetParam().makeResident(mStream, cut), host), 0);
    const std::vector<std::string> lines = traces.Take();
    EXPECT_EQ(lines.size(), 1) << testing::PrintToString(lines);
}

TEST_F(Compressors, TraceRefusalsOnce) {
    constexpr int kWidth = 64, kHeight = 48;
    FailureTraces traces;
    int refusals = 0;
    const auto expectTrace = [&](const char* what, CodecErrorType answer) {
        const std::vector<std::string> lines = traces.Take();
        refusals += answer != CodecErrorType::None;
        EXPECT_EQ(lines.size(), answer == CodecErrorType::None ? 0 : 1)
            << what << ", answer " << int(answer) << ": " << testing::PrintToString(lines);
    };
    for (const CodecType type : kCodecTypes) {
        const auto compressor = MakeCompressor(type);
        traces.Take(); // most codecs have none
        if (!compressor)
            continue;
        SCOPED_TRACE("codec " + std::to_string(int(type)));
        const auto compress = [&](const char* what, const Picture& picture, size_t bytes) {
            std::shared_ptr<quoncore::allocator::RecycledMemory> output;
            size_t size = 0;
            expectTrace(what, compressor->CompressPixels(bytes > 0 ? picture.Row(0) : nullptr,
                                                         bytes, picture.RowStep(), output, size));
        };
        const Picture picture(kPixelFormat_bgra, kWidth, kHeight);
        compress("before the beginning", picture, picture.Size());
        PixelFormats formats;
        compressor->GetSupportedPixelFormats(formats);
        const PixelFormat format = formats.empty() ? kPixelFormat_bgra : formats.front();
        expectTrace("no size", compressor->BeginCompression(0, 0, false, 100, format, {}));
        compress("a picture of no size", picture, picture.Size());
        expectTrace("no parameters",
                    compressor->BeginCompression(kWidth, kHeight, false, 100, format, {}));
        compress("no pixels", picture, 0);
        compress("few pixels", picture, 100);
    }
    EXPECT_GT(refusals, 30);
}

TEST_P(WrongUse, CallsOutOfTurnAndWithoutAnything) {
    const PixelFormat format =
        GetParam().format.IsDescribed() ? GetParam().format : kPixelFormat_bgra;
    const Samples::Frame& frame = mStream.frames.front();
    const auto callAll = [&](KPixHand buffer, const void* data, size_t size) {
        const CodecErrorType answer = mDecompressor->DecompressPixels(
            data, size, mStream.width, mStream.height, format, buffer, {});
        mDecompressor->DecompressPixelsAsync({}, data, size, mStream.width, mStream.height, format,
                                             buffer, {});
        mDecompressor->DecompressPixelsMultipleSamplesAsync({}, {nullptr}, mStream.width,
                                                            mStream.height, format, {buffer}, {});
        mDecompressor->DecompressPixelsMultipleSamplesAsync({}, {}, 0, 0, {}, {buffer}, {});
        EXPECT_FALSE(mDecompressor->DecompressToVideoFrame(nullptr, data, size, {}));
        mDecompressor->RequestCancel();
        return answer;
    };
    for (const char* turn : {"before the beginning", "after the end"}) {
        const Picture buffer(format, mStream.width, mStream.height);
        EXPECT_NE(callAll(buffer.Handle(), nullptr, 0), CodecErrorType::None) << turn;
        EXPECT_TRUE(IsUnwritten(buffer)) << turn;
        callAll(nullptr, frame.data(), frame.size()); // runs may drop a picture
        EXPECT_TRUE(callAll(buffer.Handle(), frame.data(), frame.size()) != CodecErrorType::None ||
                    !IsUnwritten(buffer))
            << turn;
        mDecompressor->EndDecompression();
        mDecompressor->BeginDecompression(mStream.width, mStream.height, format, mStream.parameters,
                                          mStream.properties);
        mDecompressor->BeginDecompression(0, -1, {}, {}, {});
        mDecompressor->EndDecompression();
    }
}

TEST_P(WrongUse, CompletionsMayDropTheDecompressor) {
    PixelFormats formats;
    mDecompressor->GetSupportedPixelFormats(formats);
    const PixelFormat format = GetParam().format.IsDescribed() ? GetParam().format : formats.at(0);
    const Picture buffer(format, mStream.width, mStream.height);
    const Samples::Frame& frame = mStream.frames.front();
    const auto sample = quoncore::allocator::RecycledMemory::Create(frame.size());
    std::ranges::copy(std::as_bytes(std::span(frame)), sample->Data());
    if (mStream.sharedContext)
        mDecompressor->SetSharedContext(mStream.sharedContext);
    ASSERT_EQ(mDecompressor->BeginDecompression(mStream.width, mStream.height, format,
                                                mStream.parameters, mStream.properties),
              CodecErrorType::None);

    const std::weak_ptr<DecompressorBase> alive = mDecompressor;
    const auto owner = std::make_shared<std::shared_ptr<DecompressorBase>>();
    DecompressorBase& decompressor = *mDecompressor;
    owner->swap(mDecompressor);
    const auto drop = [owner, buffer](CodecErrorType, KPixHand) { owner->reset(); };
    const CodecErrorType answer = decompressor.DecompressPixelsMultipleSamplesAsync(
        drop, {sample, sample}, mStream.width, mStream.height, format,
        {buffer.Handle(), buffer.Handle()}, {});
    if (answer != CodecErrorType::None && *owner) { // takes single frames alone
        KPixHand handle = buffer.Handle();
        decompressor.DecompressPixelsAsync(drop, frame.data(), frame.size(), mStream.width,
                                           mStream.height, format, handle, {});
    }
    for (int i = 0; i < 10000 && !alive.expired(); ++i)
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
    EXPECT_TRUE(alive.expired());
}

INSTANTIATE_TEST_SUITE_P(Codecs, WrongUse, testing::ValuesIn(SmallKinds()), KindTestName);

INSTANTIATE_TEST_SUITE_P(Codecs, Refusals, testing::ValuesIn(KindsThatTellOnce()), KindTestName);
