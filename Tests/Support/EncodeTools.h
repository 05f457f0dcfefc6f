// For tests of hardware encoders, whoever their vendor is: a host's settings and pictures, and what
// other programs read from the stream.
#pragma once

#include "CodecTest.h"
#include "Wendrix/Encoder.h"
#include "Wendrix/EncodeSettings.h"

#include <TestFilms/MovingPicture.h>

#include <map>

namespace EncodeTools {

constexpr int kWidth = 320, kHeight = 180;

std::shared_ptr<Wendrix::EncodeSettings> MakeSettings(Wendrix::HwAccCodecType codec,
                                                      const std::string& path);

Wendrix::HEVCEncodeSettings& HEVC(Wendrix::EncodeSettings& settings); // throws for H.264's

bool Is10Bit(const Wendrix::EncodeSettings& settings); // from the profile

// Of the film that these settings suit.
FFmpegBridge::Picture DrawPicture(const Wendrix::EncodeSettings& settings, int number,
                                  int noise = 0);

// The same picture in the host's memory: 'nv12' or 'p010', rows of chroma behind those of luma.
Samples::Picture ToFrame(const FFmpegBridge::PictureView& picture);

int32_t Push(Wendrix::Encoder& encoder, const FFmpegBridge::Picture& picture);

// The whole film from PutSettings to FinishEncode; the first answer that isn't 0.
int32_t Encode(Wendrix::Encoder& encoder, const std::shared_ptr<Wendrix::EncodeSettings>& settings,
               int pictures, int noise = 0);

// What ffprobe says of the stream, or of each frame.
std::map<std::string, std::string> Probe(const std::string& path, const std::string& entries);
std::vector<std::string> ProbeFrames(const std::string& path, const std::string& entry);

// So many pictures, every so many a key picture, and these fields as ffprobe reads them.
void ExpectStream(const std::string& path, const std::map<std::string, std::string>& fields,
                  int pictures, int keyDistance);

// The film as FFmpeg decodes it, in the layout of DrawPicture, one picture after the other.
Bytes Decode(const std::string& path, bool is10Bit);

// Decibels over all samples; both of one size.
double Likeness(const Bytes& film, const Bytes& other, bool is10Bit);

Bytes DrawFilm(const Wendrix::EncodeSettings& settings, int pictures, int noise = 0);

// Two exports have got the same encoder while it was free, and start at once. It has its settings.
void ExpectOneOfTwoStarts(Wendrix::Encoder& encoder);

// The library ends in the midst of an export: the stream has every picture that was taken. The
// encoder is the manager's.
void ExpectEndDuringExport(Wendrix::Encoder& encoder,
                           const std::shared_ptr<Wendrix::EncodeSettings>& settings);

} // namespace EncodeTools
