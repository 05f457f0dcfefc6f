#pragma once

#include <Samples/DirectDecoder.h>
#include <Wendrix/Encoder.h>

#include <string>
#include <vector>

struct RunResult {
    double compressedPerSecond = 0; // frames; 0: not by the library, or not worth a number
    double decompressedPerSecond = 0;
    size_t bytesPerFrame = 0;
    double psnr = 0; // of the worst frame
    std::string remark;
    Samples::Picture firstPicture;
};

// Carry the film through a codec, through a GPU as frames that stay compressed until then, through
// a decoder that the factory doesn't offer, or through a hardware encoder. Throw with the reason
// when a frame is lost.
RunResult Run(const Samples::Kind& kind, const std::vector<Samples::Picture>& film);
RunResult RunResident(const Samples::Kind& kind, const std::vector<Samples::Picture>& film);
RunResult Run(const Samples::DirectDecoder& decoder, const std::vector<Samples::Picture>& film);
RunResult Run(Wendrix::Encoder& encoder, const std::vector<Samples::Picture>& film);
