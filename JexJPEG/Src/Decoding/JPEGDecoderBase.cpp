#include "Decoding/JPEGDecoderBase.h"

#include <algorithm>

namespace JexJPEG::Impl {

// Puts every stripe where it belongs in the image.
void JPEGDecoderBase::DecodeInto(uint32_t colorType, const JexJPEGPlaneLayout& image) {
    JexJPEGPlaneLayout copy = image;
    JexJPEGTiledContentWriter writer = {};
    writer.context = &copy;
    writer.tile = [](void* context, JexJPEGStripe stripe, JexJPEGPlaneLayout* layout) {
        *layout = *static_cast<const JexJPEGPlaneLayout*>(context);
        const int64_t offset =
            int64_t{stripe.firstColumn} * layout->columnStep + stripe.firstRow * layout->rowStep;
        for (uint8_t*& plane : layout->planes)
            plane += plane ? offset : 0;
        return true;
    };
    Decode(colorType, writer);
}

} // namespace JexJPEG::Impl
