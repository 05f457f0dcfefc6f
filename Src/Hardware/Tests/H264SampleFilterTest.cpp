#include "Hardware/H264SampleFilter.h"

#include <TestFilms/FieldStream.h>

#include <gtest/gtest.h>

#include <random>
#include <vector>

using namespace TestFilms;
using Wendrix::Hardware::H264SampleFilter;

namespace {

using Bytes = std::vector<uint8_t>;

bool IsDroppable(H264SampleFilter& filter, const Bytes& sample) {
    return filter.IsDroppable(sample.data(), sample.size());
}

} // namespace

// Their headers tell nothing without the parameter sets: one bit makes a field.
TEST(H264SampleFilter, SingleFieldsAreNeeded) {
    const FieldStream film = MakeFieldStream(8, LaterFields::IntraHalfDroppable);
    H264SampleFilter filter;
    EXPECT_FALSE(IsDroppable(filter, film.fields[2]));
    EXPECT_FALSE(filter.IsSingleField()) << "nobody knows yet";
    filter.ReadSets(film.sets.data(), film.sets.size());
    for (const Bytes& field : film.fields) {
        EXPECT_FALSE(IsDroppable(filter, field));
        EXPECT_TRUE(filter.IsSingleField());
    }
    for (size_t frame = 0; frame < film.frames.size(); ++frame) {
        Bytes both = film.fields[frame * 2];
        both.insert(both.end(), film.fields[frame * 2 + 1].begin(),
                    film.fields[frame * 2 + 1].end());
        EXPECT_EQ(IsDroppable(filter, both), frame % 2 == 1);
        EXPECT_FALSE(filter.IsSingleField());
    }
}

TEST(H264SampleFilter, DamageIsNoReasonToStop) {
    const FieldStream film = MakeFieldStream(2, LaterFields::IntraHalfDroppable);
    Bytes whole = film.sets;
    whole.insert(whole.end(), film.fields[2].begin(), film.fields[2].end());
    std::mt19937 random;
    H264SampleFilter filter;
    for (int i = 0; i < 20000; ++i) {
        Bytes damaged(whole.begin(), whole.begin() + long(random() % 120));
        for (int j = 0; j < 4 && !damaged.empty(); ++j)
            damaged[random() % damaged.size()] = uint8_t(random());
        IsDroppable(filter, damaged);
    }
}
