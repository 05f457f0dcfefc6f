// libavcodec, as the program that nobody here wrote: it makes the frames that the library only
// reads, and reads those that it only writes. Everything throws with the reason.
#pragma once

#include "Samples/Picture.h"

extern "C" {
#include <libavcodec/avcodec.h>
}

#include <cstdint>
#include <map>
#include <memory>
#include <string>
#include <vector>

namespace Samples {

using Frame = std::vector<uint8_t>; // compressed

struct FreeFFmpegFrame {
    void operator()(AVFrame* frame) const { av_frame_free(&frame); }
};
using FFmpegFrame = std::unique_ptr<AVFrame, FreeFFmpegFrame>;

// From and to 'bgra'. Y'CbCr is read as BT.709 in video range, or as JPEG stores it.
FFmpegFrame ToFFmpeg(const Picture& picture, AVPixelFormat format);
Picture FromFFmpeg(const AVFrame& frame);

// From and to the unpadded rows of one packed picture.
FFmpegFrame FrameFromRows(const std::vector<uint8_t>& rows, AVPixelFormat format, int width,
                          int height);
std::vector<uint8_t> RowsOfFrame(const AVFrame& frame);

// By their names in FFmpeg's manual, those of the codec as well as the general ones.
using FFmpegOptions = std::map<std::string, std::string>;

class FFmpegEncoder {
public:
    FFmpegEncoder(const char* codec, int width, int height, AVPixelFormat format,
                  const FFmpegOptions& options = {});
    Frame Encode(const AVFrame& frame);
    Frame Encode(const Picture& picture) { return Encode(*ToFFmpeg(picture, mContext->pix_fmt)); }

private:
    struct FreeContext {
        void operator()(AVCodecContext* context) const { avcodec_free_context(&context); }
    };
    std::unique_ptr<AVCodecContext, FreeContext> mContext;
};

std::vector<Frame> EncodeFilm(const std::vector<Picture>& film, const char* codec,
                              AVPixelFormat format, const FFmpegOptions& options = {});

// How a decoder is opened for one kind of frames.
struct FFmpegReader {
    const char* codec = nullptr;
    uint32_t tag = 0; // MKTAG(...), as the container has it
    int bitsPerSample = 0;
    int threads = 1;
};

class FFmpegDecoder {
public:
    FFmpegDecoder(const FFmpegReader& reader, int width, int height);
    // Refuses frames with errors.
    FFmpegFrame Decode(const Frame& frame);

private:
    struct FreeContext {
        void operator()(AVCodecContext* context) const { avcodec_free_context(&context); }
    };
    std::unique_ptr<AVCodecContext, FreeContext> mContext;
};

void WritePng(const std::string& path, const Picture& picture);

} // namespace Samples
