#pragma once

#include "JPEG/PixelOrder.h"

#include <JexJPEG/Classes.h>

#include <vector>

namespace Wendrix::JPEG {

// Takes an image to a picture that is smaller: its top left part. The image comes in stripes, so
// that the memory follows what is decoded, not the size that a header claims.
class CroppingWriter final : public JexJPEG::TiledContentWriter {
public:
    CroppingWriter(const PixelOrder& order, const Framework::PixelRows& picture, int width,
                   int height)
        : mOrder(order), mPicture(picture), mWidth(width), mHeight(height) {}

    bool Start(uint32_t rows, uint32_t width, uint8_t dcOnly) override;
    bool Tile(JexJPEGStripe stripe, JexJPEGPlaneLayout* layout) override;
    bool TileDone(JexJPEGStripe stripe, JexJPEGPlaneLayout layout) override;
    void Finish() override {}

private:
    const PixelOrder& mOrder;
    const Framework::PixelRows mPicture;
    const int mWidth;
    const int mHeight;
    std::vector<uint8_t> mStripe;
};

} // namespace Wendrix::JPEG
