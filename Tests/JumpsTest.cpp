// Hosts jump in a stream, ask for a group twice and lose samples, without a word. Whatever comes
// with a good answer is right, and what can be decoded comes.
#include "DecodeTools.h"
#include "KindTest.h"

#include <Samples/Coding.h>
#include <Samples/MovingPicture.h>

using namespace DecodeTools;
using namespace quonmediatypes;
using FFmpegBridge::VideoCodec;
using FFmpegBridge::VideoSettings;
using Wendrix::CodecErrorType;
using Wendrix::CodecType;

namespace {

class Jumps : public KindTest {
protected:
    bool IsDeep() const { return GetParam().format == kPixelFormat_p010; }

    std::vector<GroupedFilm> MakeFilms() const {
        const bool isH264 = GetParam().type == CodecType::H264;
        const VideoSettings settings =
            ReorderedFilm(isH264 ? VideoCodec::H264 : VideoCodec::HEVC, IsDeep() ? 10 : 8);
        std::vector<GroupedFilm> films{MakeGroupedFilm(settings)};
        // NVIDIA's cards make one picture of two fields.
        if (isH264 && GetParam().vendor != Wendrix::CodecVendor::NVIDIA)
            films.push_back(MakeGroupedFilm(WithFields(settings)));
        return films;
    }

    void Begin(const GroupedFilm& film) {
        Samples::Kind kind = GetParam();
        // Software arranges chroma rows as the format's name says, cards as the stream has them.
        const bool hasFieldRows =
            film.settings.fieldOrder != FFmpegBridge::FieldOrder::Progressive &&
            kind.vendor == Wendrix::CodecVendor::MainConcept;
        kind.format = IsDeep()       ? kPixelFormat_p010
                      : hasFieldRows ? kPixelFormat_nvi2
                                     : kPixelFormat_nv12;
        Samples::Stream stream =
            kind.make(Samples::DrawFilm(1, film.settings.width, film.settings.height));
        const Bytes& sets = film.stream.parameterSets;
        stream.parameters.assign(sets.begin(), sets.end());
        mDecoder.emplace(kind, stream);
    }

    // Whether the sample's picture came. A wrong one fails the test.
    bool Decode(const GroupedFilm& film, size_t at) {
        const TestFilms::VideoSample& sample = film.stream.samples[at];
        const Samples::Picture picture(mDecoder->Format(), film.settings.width,
                                       film.settings.height);
        if (mDecoder->Decode(sample.data, picture) != CodecErrorType::None)
            return false;
        EXPECT_TRUE(PlanesOf(picture) == film.pictures[size_t(sample.displayNumber)]) << at;
        return true;
    }

private:
    std::optional<Samples::BegunDecompressor> mDecoder;
};

std::vector<Samples::Kind> KindsOfRuns() {
    std::vector<Samples::Kind> kinds = Samples::Kinds();
    std::erase_if(kinds, [](const Samples::Kind& kind) {
        return kind.road != Samples::Road::RunsOfSamples ||
               (kind.type != CodecType::H264 && kind.type != CodecType::HEVC);
    });
    return kinds;
}

} // namespace

TEST_P(Jumps, GroupsInAnyOrder) {
    for (const GroupedFilm& film : MakeFilms()) {
        Begin(film);
        size_t former = 0;
        for (const size_t group : kGroupOrder) {
            for (size_t at = film.groups[group]; at < film.groups[group + 1]; ++at) {
                const bool isDue = group == former + 1 || !film.NeedsFormerGroup(group, at);
                ASSERT_EQ(Decode(film, at), isDue) << former << " to " << group << ", " << at;
            }
            former = group;
        }
    }
}

TEST_P(Jumps, ALostSample) {
    for (const GroupedFilm& film : MakeFilms())
        for (size_t lost = film.groups[1]; lost < film.groups[2]; ++lost) {
            Begin(film);
            for (size_t at = 0; at < film.groups[3]; ++at) {
                if (at == lost)
                    continue;
                const bool isDue =
                    at < lost || (at >= film.groups[2] && !film.NeedsFormerGroup(2, at));
                ASSERT_TRUE(Decode(film, at) || !isDue) << at << " without " << lost;
            }
        }
}

INSTANTIATE_TEST_SUITE_P(Of, Jumps, testing::ValuesIn(KindsOfRuns()), KindTestName);
