/*
 * Makes encodes go wrong and checks that the failure is told and that the encoder can be used
 * afterwards. The first tests misuse the calls themselves: wrong order, wrong settings, a second
 * session, a full disk, the end of the library. The EncoderVplAnswers tests let single calls into
 * the runtime fail through Calls and compare the stream with that of an undisturbed encode. The
 * usual proof at the end is an available encoder, no runtime encoder left alive, and a short
 * encode that works.
 */
#include "EncoderVplTest.h"
#include "FailureTraces.h"
#include "IntelVPL/Encoder/EncoderVplH264.h"
#include "IntelVPL/Encoder/EncoderVplHEVC.h"

#include <gmock/gmock.h>
#include <quoncore/debug.h>
#include <vpl/mfxdefs.h>

#include <functional>
#include <set>

using namespace Wendrix;
using namespace EncodeTools;

namespace {

constexpr auto kH264 = HwAccCodecType::H264, kHEVC = HwAccCodecType::HEVC;
// The lowest 32-bit number, with just the top bit set. The fixture's Encode answers -1 if it gets
// no encoder, so a comparison with this value tells the two apart.
constexpr auto kFailed = int32_t(0x80000000);
constexpr int kPictures = 16; // more than the ring has

// Collects the library's asserts as "file:line: message" for as long as it lives. The sink points
// to this object, so the destructor has to take it away.
class Assertions {
public:
    Assertions() {
        quoncore::debug::SetAssertSink(
            [this](const char* file, int line, const char*, const char*, std::string_view message) {
                mText += std::string(file) + ":" + std::to_string(line) + ": ";
                mText += message;
            });
    }
    ~Assertions() { quoncore::debug::SetAssertSink({}); }
    // Empties the text as well, so the next call returns just what was asserted in between.
    std::string Take() { return std::exchange(mText, {}); }

private:
    std::string mText;
};

} // namespace

class EncoderVplFailures : public EncoderVplTest {
protected:
    // A failure leaves the encoder free and sound.
    void ExpectSound(HwAccCodecType codec) {
        EXPECT_EQ(Encode(MakeSettings(codec, path), 3), 0);
        // The answer 0 alone wouldn't show that the pictures arrived in the file.
        EXPECT_EQ(Probe(path, "nb_read_frames")["nb_read_frames"], "3");
    }
};

TEST(EncoderVpl, GoesThroughItsStates) {
    FailureTraces traces{"EncoderHEVCState"};
    // A refusal is the failing answer together with exactly one trace. If the answer is another
    // one, the traces aren't taken and can still show up in the check at the end.
    const auto isRefused = [&](int32_t answer) {
        return answer == kFailed && traces.Take().size() == 1;
    };
    // Made directly and not by the manager, so the test sees it before Initialize.
    EncoderVplHEVC encoder;
    EXPECT_EQ(encoder.GetCodecType(), kHEVC);
    EXPECT_EQ(encoder.GetVendor(), CodecVendor::Intel);
    EXPECT_FALSE(encoder.IsAvailable());
    EXPECT_TRUE(isRefused(encoder.Terminate()));
    // Settings are taken even before Initialize, but an encode can't start there.
    ASSERT_EQ(encoder.PutSettings(MakeSettings(kHEVC, "")), 0);
    EXPECT_TRUE(isRefused(encoder.StartEncode()));

    EXPECT_EQ(encoder.Initialize(), 0);
    EXPECT_TRUE(isRefused(encoder.Initialize()));
    EXPECT_TRUE(isRefused(encoder.FinishEncode()));
    EXPECT_TRUE(isRefused(encoder.PutSettings(nullptr)));
    EXPECT_TRUE(isRefused(encoder.PushSingleFrame(nullptr, 0, 0, 0)));
    // Terminate leads back to the first state: FinishEncode is refused again, and Initialize works
    // once more.
    EXPECT_EQ(encoder.Terminate(), 0);
    EXPECT_TRUE(isRefused(encoder.FinishEncode()));
    EXPECT_EQ(encoder.Initialize(), 0);
    EXPECT_THAT(traces.Take(), testing::IsEmpty());
}

TEST_F(EncoderVplFailures, SettingsAreRefused) {
    // Nothing is read from it; it just keeps asserts away from the usual sink.
    const Assertions assertions;
    for (const HwAccCodecType codec : kEveryCodec) {
        const auto encoder = GetEncoder(codec);
        EXPECT_EQ(encoder->StartEncode(), kFailed); // without any
        EXPECT_EQ(encoder->PutSettings(MakeSettings(codec, path)), 0);
        // Settings of the other codec are refused and also discard the good ones put before, so
        // the start that follows has nothing to work with.
        EXPECT_EQ(encoder->PutSettings(MakeSettings(codec == kH264 ? kHEVC : kH264, path)),
                  kFailed);
        EXPECT_EQ(encoder->StartEncode(), kFailed); // nothing of the first record
        EXPECT_EQ(encoder->PutSettings(nullptr), kFailed);
        EXPECT_TRUE(encoder->IsAvailable());
    }
    const auto tenBits = MakeSettings(kH264, path);
    tenBits->mProfile = 4;
    // This profile is refused by PutSettings already, while the profiles in
    // WhatTheHardwareCannotDoFailsAtTheStart are taken there and fail in StartEncode.
    EXPECT_EQ(GetEncoder(kH264)->PutSettings(tenBits), kFailed);
    EXPECT_EQ(GetEncoder(kH264)->StartEncode(), kFailed);
}

TEST_F(EncoderVplFailures, TwoPassesAreAssertedWhereSupportLooks) {
    Assertions assertions;
    // The place ends in ": " because it is compared with the text that Assertions builds from file
    // and line. File, line and wording are all part of what is expected.
    for (const auto& [codec, place] : {std::pair{kH264, "Src/GPU/Win/EncoderVplH264:227: "},
                                       {kHEVC, "Src/GPU/Win/EncoderVplHEVC:211: "}})
        for (const int32_t mode : {1, 3}) {
            const auto settings = MakeSettings(codec, path);
            settings->mBitrateMode = mode;
            const auto encoder = GetEncoder(codec);
            EXPECT_EQ(encoder->PutSettings(settings), kFailed);
            // PutSettings refuses the mode silently; the assert comes with StartEncode.
            EXPECT_EQ(assertions.Take(), "");
            EXPECT_EQ(encoder->StartEncode(), kFailed);
            EXPECT_EQ(assertions.Take(),
                      std::string(place) +
                          "ONLY CBR and VBR-onepass supported.Returning with error");
            EXPECT_TRUE(encoder->IsAvailable());
        }

    const auto settings = MakeSettings(kH264, path);
    // An unknown field type is no failure: it is asserted, and the film is encoded as progressive.
    settings->mFieldType = 5;
    EXPECT_EQ(Encode(settings, 2), 0);
    EXPECT_EQ(assertions.Take(), "Src/GPU/Win/EncoderVplH264:246: only progressive anf UFF and BFF "
                                 "supported. Defaulting to progressive");
    EXPECT_EQ(Probe(path, "field_order")["field_order"], "progressive");
}

TEST_F(EncoderVplFailures, WhatTheHardwareCannotDoFailsAtTheStart) {
    // Each case spoils settings that are otherwise good. 65536 added to a width of 320 leaves 320
    // in the lower 16 bits, so it would pass if the width were cut before the check. 4098 is even,
    // so it is refused for its size and not for being odd.
    struct {
        const char* name;
        HwAccCodecType codec;
        std::function<void(EncodeSettings&)> change;
    } const cases[] = {
        {"Extended", kH264, [](auto& s) { s.mProfile = 2; }},
        {"Still Picture", kHEVC, [](auto& s) { s.mProfile = 2; }},
        {"Range Extensions", kHEVC, [](auto& s) { s.mProfile = 3; }},
        {"odd width", kH264, [](auto& s) { s.mWidth = 321; }},
        {"odd height", kHEVC, [](auto& s) { s.mHeight = 181; }},
        {"fields of odd height", kH264,
         [](auto& s) {
             // 486 is even, but each of the two fields would have 243 rows, which is odd.
             s.mHeight = 486;
             s.mFieldType = 1;
         }},
        {"no width", kH264, [](auto& s) { s.mWidth = 0; }},
        {"negative height", kHEVC, [](auto& s) { s.mHeight = -180; }},
        {"320 pixels more than 16 bits", kH264, [](auto& s) { s.mWidth += 65536; }},
        {"too wide", kH264, [](auto& s) { s.mWidth = 4098; }},
        {"no folder", kH264, [](auto& s) { s.mOutputFilePath = u"/nowhere/film"; }},
        {"no path", kHEVC, [](auto& s) { s.mOutputFilePath.clear(); }},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        const auto encoder = GetEncoder(c.codec);
        const auto settings = MakeSettings(c.codec, path);
        c.change(*settings);
        // PutSettings accepts all of these; the refusal belongs to StartEncode.
        ASSERT_EQ(encoder->PutSettings(settings), 0);
        EXPECT_EQ(encoder->StartEncode(), kFailed);
        EXPECT_TRUE(encoder->IsAvailable());
        // A start that failed leaves no session to finish.
        EXPECT_EQ(encoder->FinishEncode(), kFailed);
        EXPECT_TRUE(encoder->IsAvailable());
        EXPECT_EQ(Calls::AliveCount("VPL encoder"), 0);
    }
    for (const HwAccCodecType codec : kEveryCodec)
        ExpectSound(codec);
}

TEST_F(EncoderVplFailures, ASecondSessionIsRefusedAndTheFirstGoesOn) {
    const auto encoder = GetEncoder(kH264);
    const auto settings = MakeSettings(kH264, path);
    ASSERT_EQ(encoder->PutSettings(settings), 0);
    ASSERT_EQ(encoder->StartEncode(), 0);
    // The manager gives out no H.264 encoder while one is at work, but HEVC is a separate one and
    // stays free.
    EXPECT_FALSE(GetEncoder(kH264));
    EXPECT_TRUE(GetEncoder(kHEVC));
    for (int i = 0; i < kPictures; ++i) {
        // Settings and starts in the middle of an encode must be refused without touching it: the
        // film still goes to the first path and has all its pictures.
        EXPECT_EQ(encoder->PutSettings(MakeSettings(kH264, "/nowhere/film")), kFailed);
        EXPECT_EQ(encoder->StartEncode(), kFailed);
        ASSERT_EQ(Push(*encoder, DrawPicture(*settings, i)), 0);
    }
    EXPECT_EQ(encoder->FinishEncode(), 0);
    EXPECT_EQ(Probe(path, "nb_read_frames")["nb_read_frames"], std::to_string(kPictures));
}

TEST_F(EncoderVplFailures, AFullDiskIsReported) {
    for (const HwAccCodecType codec : kEveryCodec)
        for (const int pictures : {1, 100}) { // the first one stays in the file's buffer
            const auto encoder = GetEncoder(codec);
            // The full disk shows at the latest when the encode is finished and the buffer is
            // written. The encoder is fetched here, and not by the fixture's Encode, because it is
            // asked again below.
            EXPECT_EQ(EncodeTools::Encode(*encoder, MakeSettings(codec, "/dev/full"), pictures),
                      kFailed);
            EXPECT_TRUE(encoder->IsAvailable());
        }
    ExpectSound(kH264);
}

TEST_F(EncoderVplFailures, TheEndOfTheLibraryEndsTheEncode) {
    const auto settings = MakeSettings(kHEVC, path);
    const auto encoder = GetEncoder(kHEVC);
    ASSERT_EQ(encoder->PutSettings(settings), 0);
    ASSERT_EQ(encoder->StartEncode(), 0);
    for (int i = 0; i < 5; ++i)
        ASSERT_EQ(Push(*encoder, DrawPicture(*settings, i)), 0);
    // Ending the library finishes the running encode: all five pictures are in the file although
    // nobody called FinishEncode. The encoder object lives on through our pointer, but refuses
    // everything.
    EncoderManager::Terminate();
    EXPECT_EQ(Probe(path, "nb_read_frames")["nb_read_frames"], "5");
    EXPECT_FALSE(encoder->IsAvailable());
    EXPECT_EQ(Push(*encoder, DrawPicture(*settings, 5)), kFailed);
    EXPECT_EQ(encoder->StartEncode(), kFailed);
    EXPECT_EQ(encoder->FinishEncode(), kFailed);
}

// --- Whatever the runtime answers ---------------------------------------------------------------

class EncoderVplAnswers : public EncoderVplFailures {
protected:
    // Hides the constant of the same name above.
    static constexpr int kPictures = 14; // two more than the ring has

    // Small pictures, as the tests below encode the film again for each call that is to fail.
    std::shared_ptr<EncodeSettings> MakeSmall(HwAccCodecType codec) const {
        auto settings = MakeSettings(codec, path);
        settings->mWidth = 96;
        settings->mHeight = 64;
        return settings;
    }
};

// A failure is told, or the stream is the same.
TEST_F(EncoderVplAnswers, NoPictureIsLostWithoutAWord) {
    for (const HwAccCodecType codec : kEveryCodec) {
        const auto settings = MakeSmall(codec);
        Calls::Reset();
        ASSERT_EQ(Encode(settings, kPictures), 0);
        const Bytes whole = ReadStream();
        // A copy, because the Reset in the loop below clears the counts.
        const std::map<std::string, uint64_t> calls = Calls::CallCounts();
        // With an empty list the loop would prove nothing.
        EXPECT_GT(calls.size(), 10u);
        for (const auto& [entry, count] : calls)
            for (const uint64_t call : std::set<uint64_t>{1, count}) {
                SCOPED_TRACE(testing::Message() << entry << ", call " << call << " of " << count);
                Calls::Reset();
                Calls::Fail(entry, {.call = call});
                // Some calls may fail without harm, so success is allowed, but then the stream
                // must match to the byte. This works because the fixture encodes with one thread.
                if (Encode(settings, kPictures) == 0) {
                    EXPECT_TRUE(ReadStream() == whole);
                }
                EXPECT_TRUE(GetEncoder(codec));
                EXPECT_EQ(Calls::AliveCount("VPL encoder"), 0);
            }
        Calls::Reset();
        ExpectSound(codec);
    }
}

TEST_F(EncoderVplAnswers, EachHasItsMeaningAtEveryCall) {
    // A busy device and a buffer that is too small are to be overcome, with the same stream as a
    // result. A wait that fails or takes too long ends the encode with a failure.
    struct {
        const char* entry;
        mfxStatus answer;
        uint64_t count; // in a row
        int32_t expected;
    } const cases[] = {
        {"MFXVideoENCODE_EncodeFrameAsync", MFX_WRN_DEVICE_BUSY, 7, 0},
        {"MFXVideoENCODE_EncodeFrameAsync", MFX_ERR_NOT_ENOUGH_BUFFER, 1, 0},
        {"MFXVideoCORE_SyncOperation", MFX_WRN_IN_EXECUTION, 1, kFailed}, // the time is over
        {"MFXVideoCORE_SyncOperation", MFX_ERR_ABORTED, 1, kFailed},
    };
    for (const HwAccCodecType codec : kEveryCodec) {
        const auto settings = MakeSmall(codec);
        ASSERT_EQ(Encode(settings, kPictures), 0);
        const Bytes whole = ReadStream();
        for (const auto& c : cases)
            for (int call = 1; call <= kPictures; call += 4) {
                SCOPED_TRACE(testing::Message() << c.entry << ", " << c.answer << ", " << call);
                Calls::Reset();
                Calls::Fail(c.entry, {.call = uint64_t(call), .count = c.count}, c.answer);
                EXPECT_EQ(Encode(settings, kPictures), c.expected);
                if (c.expected == 0) {
                    // Equal bytes also show that a repeated call neither lost a picture nor coded
                    // one twice.
                    EXPECT_TRUE(ReadStream() == whole);
                }
                EXPECT_EQ(Calls::AliveCount("VPL encoder"), 0);
            }
        Calls::Reset();
        ExpectSound(codec);
    }
}
