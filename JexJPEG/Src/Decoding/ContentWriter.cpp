#include "Decoding/ContentWriter.h"

#include "Core/Exceptions.h"

#include <iterator>

namespace JexJPEG::Impl {

namespace {

void ThrowIfRefused(bool accepted) {
    if (!accepted)
        ThrowError(eJexJPEGErrorContentWriter);
}

} // namespace

void ContentWriter::Start(uint32_t rows, uint32_t width, bool dcOnly) const {
    if (mRecord.start)
        ThrowIfRefused(mRecord.start(mRecord.context, rows, width, dcOnly));
}

void ContentWriter::Tile(const JexJPEGStripe& stripe, JexJPEGPlaneLayout& layout) const {
    if (mRecord.tile)
        ThrowIfRefused(mRecord.tile(mRecord.context, stripe, &layout));
}

void ContentWriter::TileDone(const JexJPEGStripe& stripe, JexJPEGPlaneLayout& layout) const {
    if (mRecord.tileDone) {
        const JexJPEGPlaneLayout copy = layout;
        ThrowIfRefused(mRecord.tileDone(mRecord.context, stripe, &copy));
        return;
    }
    for (uint32_t i = 0; i < layout.planeCount && i < std::size(layout.planes); ++i) {
        uint8_t*& plane = layout.planes[i];
        plane += plane ? stripe.rowCount * layout.rowStep : 0;
    }
}

void ContentWriter::Finish() const noexcept {
    try {
        if (mRecord.finish)
            mRecord.finish(mRecord.context);
    } catch (...) { // nothing is left that it could end
    }
}

} // namespace JexJPEG::Impl
