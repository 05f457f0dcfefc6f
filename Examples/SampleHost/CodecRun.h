#pragma once

#include "Picture.h"

#include <Wendrix/CodecTypes.h>

#include <optional>
#include <string>
#include <vector>

// One codec as the factory offers it.
struct Offer {
    Wendrix::CodecType type;
    Wendrix::CodecVendor vendor;
    bool compresses;
    bool decompresses;
};

std::vector<Offer> ListOffers();

struct RunResult {
    double compressedPerSecond = 0; // frames; 0: not compressed by the library
    double decompressedPerSecond = 0;
    size_t bytesPerFrame = 0;
    double psnr = 0;
    std::string remark;
    std::optional<Picture> firstPicture;
};

// Carries the pictures through the codec. Throws with the reason when a frame is lost.
RunResult Run(const Offer& offer, const std::vector<Picture>& pictures);
