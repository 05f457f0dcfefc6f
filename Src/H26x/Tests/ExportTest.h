// Whole exports, and what other programs find in the files.
#pragma once

#include "CodecTest.h"

#include "Wendrix/H264Codec.h"
#include "Wendrix/HEVCCodec.h"

#include <Hessar/AudioEncoder.h>
#include <Samples/Exporting.h>

#include <map>
#include <string>

enum class Codec { H264, HEVC };

// A folder of its own for each test: what stays behind in it is noticed.
class ExportTest : public CodecTest {
protected:
    static constexpr int kSampleRate = 48000;

    ExportTest();
    ~ExportTest() override;

    std::filesystem::path File(const std::string& name) const { return mFolder / name; }
    // By name.
    std::vector<std::string> FilesLeft() const;

    // A small film without sound, into "film.mp4".
    Wendrix::H26xSettings Settings(Codec codec) const;
    // With sound, whose buffers are as long as a frame, or nearly.
    static void AddSound(Wendrix::H26xSettings& settings, uint32_t audioCodec);

    static std::shared_ptr<Wendrix::H26xCodec> MakeSession(Codec codec);
    static int32_t Export(Codec codec, const Wendrix::H26xSettings& settings,
                          const Samples::FilmSource& film);

    const std::filesystem::path mFolder;
};

quonmediatypes::FrameRate FramesPerSecond(int numerator, int denominator = 1);

// Moving, with some noise, so that an encoder has something to spend its bits on.
Samples::FilmSource NoisyFilm(int frames, int width, int height);

// What ffprobe says of a stream, such as "v:0"; empty for none.
std::map<std::string, std::string> Probe(const std::filesystem::path& file,
                                         const std::string& stream);
// A line of mediainfo, which has readers of its own.
std::string MediaInfo(const std::filesystem::path& file, const std::string& what);

// The pictures of a file as FFmpeg decodes them, in a format by FFmpeg's name.
Bytes DecodePictures(const std::filesystem::path& file, const std::string& pixelFormat);
Samples::Sound DecodeSound(const std::filesystem::path& file); // mono, 48 kHz
