// An image that OpenJPEG decodes.
#pragma once

#include "Kakadu/Codestream.h"
#include "OpenJPEG.h"

namespace kdu_core {

class ImageReader {
public:
    // Reads the main header.
    ImageReader(std::vector<uint8_t> codestream, int threads);

    void RefuseCutFrames();
    void DiscardLevels(int levels);

    int CountComponents() const { return int(mImage->numcomps); }
    kdu_dims SizeOf(int component) const;

    // Decodes at the first call.
    const opj_image_t& Decode();

private:
    const std::vector<uint8_t> mBytes;
    std::span<const uint8_t> mUnread = mBytes;
    CodecErrors mErrors;
    StreamOwner mStream;
    CodecOwner mCodec;
    ImageOwner mImage;
    int mDiscardedLevels = 0;
    bool mIsDecoded = false;
};

} // namespace kdu_core
