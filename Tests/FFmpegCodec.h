// libavcodec, as the program that nobody here wrote.
#pragma once

#include "CodecTest.h"

extern "C" {
#include <libavcodec/avcodec.h>
}

#include <map>

using FFmpegFrame = std::unique_ptr<AVFrame, void (*)(AVFrame*)>;

// Unpadded rows of one packed picture.
struct PackedPicture {
    int width;
    int height;
    AVPixelFormat format;
    Bytes pixels;
};

class FFmpegEncoder {
public:
    FFmpegEncoder(const char* codec, int width, int height, AVPixelFormat format,
                  int keyFrameInterval = 1);
    ~FFmpegEncoder();
    Bytes Encode(const PackedPicture& picture);

private:
    AVCodecContext* mContext;
};

class FFmpegDecoder {
public:
    FFmpegDecoder(const char* codec, int width, int height, int bitsPerSample = 0,
                  uint32_t tag = 0);
    ~FFmpegDecoder();
    // Fails the test when the frame is refused or has errors.
    FFmpegFrame Decode(const Bytes& frame);
    PackedPicture DecodePacked(const Bytes& frame);

private:
    AVCodecContext* mContext;
};
