// A film that FFmpeg's own program has coded, and the pictures that it decodes from it.
#pragma once

#include "StreamFile.h"

#include <gtest/gtest.h>

#include <map>
#include <vector>

using Bytes = std::vector<uint8_t>;

struct FilmSample {
    Bytes bytes;
    int64_t time = 0; // microseconds
};

struct Film {
    std::string codec;
    Bytes extradata;
    uint32_t codecTag = 0;
    int width = 0;
    int height = 0;
    std::vector<FilmSample> samples; // in decoding order
    std::map<int64_t, Bytes>
        pictures; // by time: all planes without padding, as the stream has them
};

inline constexpr char kFilmInput[] = "testsrc2=s=322x182:r=25:d=1.4";

// `coding` is what ffmpeg takes between its input and the file, such as "-c:v libx264 -bf 2";
// `change` a copying step behind it, such as "-bsf:v noise=drop='eq(mod(n,7),3)'". The container
// gives the form of the samples: "mp4" and "mkv" lengths, "ts" start codes.
Film MakeFilm(const std::string& coding, const std::string& container = "mp4",
              const std::string& change = "", const std::string& input = kFilmInput);

// All planes without padding, as FFmpeg orders them: green, blue, red.
Bytes PlaneBytes(const FFmpegBridge::PictureView& picture);
