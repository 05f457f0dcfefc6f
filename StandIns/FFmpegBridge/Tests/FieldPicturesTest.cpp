#include "FFmpegBridge/DecodingOrder.h"

#include "Film.h"

#include <TestFilms/FieldStream.h>

#include <algorithm>

using namespace FFmpegBridge;
using namespace TestFilms;

namespace {

Bytes Join(const Bytes& first, const Bytes& second) {
    Bytes joined = first;
    joined.insert(joined.end(), second.begin(), second.end());
    return joined;
}

TEST(FieldPicturesTest, TwoSamplesMakeOnePicture) {
    const FieldStream stream = MakeFieldStream(5);
    const auto decoder = DecodingOrder::Open({.codec = "h264"});
    EXPECT_EQ(decoder->Decode(stream.sets).result, SampleResult::NoPicture);
    ASSERT_TRUE(decoder->Format());
    EXPECT_EQ(decoder->Format()->height, FieldStream::kHeight);
    for (size_t frame = 0; frame < stream.frames.size(); ++frame) {
        EXPECT_EQ(decoder->Decode(stream.fields[2 * frame], int64_t(frame)).result,
                  SampleResult::NoPicture);
        const DecodedSample decoded = decoder->Decode(stream.fields[2 * frame + 1], 100);
        ASSERT_EQ(decoded.result, SampleResult::Picture) << frame;
        EXPECT_EQ(decoded.picture.time, int64_t(frame)); // the first field's
        EXPECT_TRUE(PlaneBytes(decoded.picture.view) == stream.frames[frame]) << frame;
    }
}

TEST(FieldPicturesTest, OneSampleMayHoldBoth) {
    const FieldStream stream = MakeFieldStream(5);
    constexpr uint8_t kPictureSet[] = {0, 0, 0, 1, 0x68};
    const auto lowerSet = std::find_end(stream.sets.begin(), stream.sets.end(),
                                        std::begin(kPictureSet), std::end(kPictureSet));
    for (const auto firstSets : {stream.sets.end(), lowerSet}) { // the others stand between them
        const Bytes between(firstSets, stream.sets.end());
        const auto decoder = DecodingOrder::Open(
            {.codec = "h264", .extradata = Bytes(stream.sets.begin(), firstSets)});
        for (size_t frame = 0; frame < stream.frames.size(); ++frame) {
            const DecodedSample decoded = decoder->Decode(
                Join(Join(stream.fields[2 * frame], between), stream.fields[2 * frame + 1]));
            ASSERT_EQ(decoded.result, SampleResult::Picture) << frame;
            EXPECT_TRUE(decoded.picture.view.isInterlaced);
            EXPECT_TRUE(PlaneBytes(decoded.picture.view) == stream.frames[frame]) << frame;
        }
    }
}

// The picture after the gap comes whole; what is left of the broken one doesn't.
TEST(FieldPicturesTest, ALostFieldCostsItsOwnPictureOnly) {
    for (const LaterFields later : {LaterFields::Intra, LaterFields::IntraHalfDroppable}) {
        const FieldStream stream = MakeFieldStream(6, later);
        for (const size_t lost : {4u, 5u, 6u, 7u}) {
            const auto decoder = DecodingOrder::Open({.codec = "h264", .extradata = stream.sets});
            std::vector<size_t> given;
            for (size_t field = 0; field < stream.fields.size(); ++field) {
                if (field == lost)
                    continue;
                const DecodedSample decoded =
                    decoder->Decode(stream.fields[field], int64_t(field / 2));
                if (decoded.result != SampleResult::Picture)
                    continue;
                given.push_back(size_t(decoded.picture.time));
                EXPECT_FALSE(decoded.picture.isDamaged) << lost; // it refers to none
                EXPECT_TRUE(PlaneBytes(decoded.picture.view) == stream.frames[given.back()]);
            }
            std::vector<size_t> expected{0, 1, 2, 3, 4, 5};
            std::erase(expected, lost / 2);
            EXPECT_EQ(given, expected) << lost;
        }
    }
}

// The decoder itself puts together any two fields, and refers to what isn't there.
TEST(FieldPicturesTest, NoPictureIsGoodWithAnotherOnesField) {
    for (const LaterFields later : {LaterFields::IntraWithoutReferences, LaterFields::Repeats}) {
        const FieldStream stream = MakeFieldStream(6, later);
        for (const size_t lost : {4u, 5u, 99u}) {
            const auto decoder = DecodingOrder::Open({.codec = "h264", .extradata = stream.sets});
            size_t good = 0;
            for (size_t field = 0; field < stream.fields.size(); ++field) {
                if (field == lost)
                    continue;
                const DecodedSample decoded = decoder->Decode(stream.fields[field]);
                if (decoded.result != SampleResult::Picture || decoded.picture.isDamaged)
                    continue;
                ++good;
                EXPECT_TRUE(PlaneBytes(decoded.picture.view) == stream.frames[field / 2])
                    << field << " without " << lost;
            }
            EXPECT_GE(good, lost == 99 ? 6u : 2u) << lost;
        }
    }
}

// The first field takes the room of the lost frame that it refers to.
TEST(FieldPicturesTest, TheSecondFieldDoesNotHideWhatTheFirstOneLacks) {
    const FieldStream stream = MakeFieldStream(6, LaterFields::UpperRepeats);
    for (const size_t lost : {2u, 99u}) {
        const auto decoder = DecodingOrder::Open({.codec = "h264", .extradata = stream.sets});
        for (size_t frame = 0; frame < stream.frames.size(); ++frame) {
            if (frame == lost)
                continue;
            const DecodedSample decoded =
                decoder->Decode(Join(stream.fields[2 * frame], stream.fields[2 * frame + 1]));
            ASSERT_EQ(decoded.result, SampleResult::Picture) << frame;
            EXPECT_EQ(decoded.picture.isDamaged, frame == lost + 1) << frame;
            EXPECT_EQ(PlaneBytes(decoded.picture.view) == stream.frames[frame], frame != lost + 1);
        }
    }
}

// Without arithmetic coding its coefficients would show in the next picture.
TEST(FieldPicturesTest, ABrokenFieldHarmsNoOtherPicture) {
    const FieldStream stream = MakeFieldStream(3, LaterFields::GreyAndBroken);
    const auto decoder = DecodingOrder::Open({.codec = "h264", .extradata = stream.sets});
    for (const size_t field : {0, 1, 2, 4, 5}) {
        const DecodedSample decoded = decoder->Decode(stream.fields[field]);
        const bool isGood = decoded.result == SampleResult::Picture && !decoded.picture.isDamaged;
        EXPECT_EQ(isGood, field % 2 == 1) << field;
        EXPECT_TRUE(!isGood || PlaneBytes(decoded.picture.view) == stream.frames[0]) << field;
    }
}

// Runs count the answers: one too few or too many, and all later pictures land in wrong frames.
TEST(FieldPicturesTest, APictureWithABrokenFieldHasOneAnswer) {
    const FieldStream stream = MakeFieldStream(5);
    for (const size_t broken : {4, 5, 6, 7})
        for (const size_t left : {10, 12, 500}) { // 10: the slice's header alone
            const auto decoder = DecodingOrder::Open({.codec = "h264", .extradata = stream.sets});
            for (size_t field = 0; field < stream.fields.size(); ++field) {
                Bytes sample = stream.fields[field];
                if (field == broken)
                    sample.resize(left);
                const SampleResult result = decoder->Decode(sample).result;
                EXPECT_EQ(result == SampleResult::NoPicture, field % 2 == 0)
                    << field << " with " << left << " bytes of " << broken;
            }
        }
}

// The decoder takes a key picture's first field for the one that the field before lacks.
TEST(FieldPicturesTest, AKeyPictureIsWholeBehindALoneField) {
    const FieldStream stream = MakeFieldStream(1);
    const auto decoder = DecodingOrder::Open({.codec = "h264", .extradata = stream.sets});
    decoder->Decode(stream.fields[1]);
    decoder->Decode(stream.fields[0]);
    const DecodedSample decoded = decoder->Decode(stream.fields[1]);
    ASSERT_EQ(decoded.result, SampleResult::Picture);
    EXPECT_FALSE(decoded.picture.isDamaged);
    EXPECT_TRUE(PlaneBytes(decoded.picture.view) == stream.frames[0]);
}

} // namespace
