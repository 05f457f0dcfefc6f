// FFmpeg's frames as pictures.
#pragma once

#include "FFmpeg/FFmpegObjects.h"
#include "FFmpegBridge/Picture.h"

namespace FFmpegBridge {

PictureType TypeOf(int type); // of AVPictureType

// The whole frame, without its edges; order Unknown where our record can't describe the format.
PictureView ViewFrame(const AVFrame& frame);

// Whether chroma rows belong to one field each. HEVC's frames are fields themselves when they say
// so.
bool HasFieldRows(const AVCodecContext& codec, const AVFrame& frame);

// The same size, beginning further right and down.
PictureView CropPicture(PictureView picture, int left, int top);

// A new frame with memory for a picture; empty when FFmpeg has no such format or size.
FrameOwner MakeFrame(AVPixelFormat format, int width, int height);
PictureTarget TargetFrame(AVFrame& frame);

// Takes the frame over. Formats that our record can't describe are converted: to RGB what is made
// of red, green and blue, else to Y'CbCr, with 16 bits where they had more than 8. An empty view
// when that can't be done.
Picture TakeFrame(FrameOwner frame);

} // namespace FFmpegBridge
