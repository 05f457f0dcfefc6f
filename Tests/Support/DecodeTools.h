// For tests of decoders that take runs of samples, whoever their vendor is: small films, samples in
// the host's memory, and what FFmpeg alone makes of them.
#pragma once

#include "CodecTest.h"

#include <Samples/Kind.h>
#include <TestFilms/VideoSamples.h>

#include <span>

namespace DecodeTools {

constexpr int kWidth = 162, kHeight = 90; // with odd halves

// Lossless.
FFmpegBridge::VideoSettings SmallFilm(FFmpegBridge::VideoCodec codec);
// With B-pictures, for which x264 loses a little.
FFmpegBridge::VideoSettings ReorderedFilm(FFmpegBridge::VideoCodec codec, int bits = 8);
FFmpegBridge::VideoSettings WithOpenGroups(FFmpegBridge::VideoSettings film); // and a pyramid
FFmpegBridge::VideoSettings WithFields(FFmpegBridge::VideoSettings film);

Wendrix::CodecType TypeOf(FFmpegBridge::VideoCodec codec);

using Samples::ToMemory;
Wendrix::CompressedSamples ToSamples(std::span<const TestFilms::VideoSample> samples);

// A host's frame as the bridge sees it.
FFmpegBridge::PictureTarget ViewOf(const Samples::Picture& frame);

// The samples without padding, in another layout of the same colours.
Bytes SamplesOf(const FFmpegBridge::PictureView& picture,
                const FFmpegBridge::PictureFormat& format);
// In a plane for each component. 0 bits: as many as the picture has.
Bytes PlanesOf(const FFmpegBridge::PictureView& picture, int bits = 0);
Bytes PlanesOf(const Samples::Picture& frame);

// In decibels, of samples with 8 bits.
double PSNR(const Bytes& a, const Bytes& b);

// Every picture in display order, in such planes, by a program that knows nothing of runs.
std::vector<Bytes> DecodeAlone(std::span<const TestFilms::VideoSample> samples, const char* codec,
                               int bits = 0);
std::vector<Bytes> DecodeAlone(const TestFilms::VideoSamples& stream,
                               FFmpegBridge::VideoCodec codec, int bits = 0);

// A film whose pictures refer to other groups.
struct GroupedFilm {
    FFmpegBridge::VideoSettings settings;
    TestFilms::VideoSamples stream;
    std::vector<Bytes> pictures; // in display order, by a program that got all samples
    std::vector<size_t> groups;  // where they begin, and the end

    // Whether the sample stands behind its group's key picture, but is shown before it: then it
    // refers to the group before.
    bool NeedsFormerGroup(size_t group, size_t sample) const;
};
GroupedFilm MakeGroupedFilm(FFmpegBridge::VideoSettings settings); // of three groups

// How hosts jump between them.
constexpr size_t kGroupOrder[] = {0, 1, 2, 2, 0, 2};

} // namespace DecodeTools
