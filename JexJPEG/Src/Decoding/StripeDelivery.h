#pragma once

#include "Decoding/ChunkOutput.h"
#include "Decoding/ContentWriter.h"

#include <cstdint>

namespace JexJPEG::Impl {

// Takes an image to its caller from top to bottom, one stripe of whole MCU rows after the other.
struct StripeDelivery {
    ImageOutput output;
    ConverterRequest request; // what the row converter of each stripe is chosen by
    ContentWriter writer;
    uint32_t rowsDelivered = 0; // of the coded image

    bool HasMoreRows() const { return rowsDelivered < output.frame->height; }
    // So many MCU rows from a row of the coded image on, or as many as are left, in delivered
    // samples.
    JexJPEGStripe StripeAt(uint32_t firstRow, uint32_t mcuRows) const;
    JexJPEGStripe NextStripe(uint32_t mcuRows) const { return StripeAt(rowsDelivered, mcuRows); }

    // Throws -102 when the caller's planes can't take the image.
    void UsePlanes(const JexJPEGPlaneLayout& planes);

    // Between the two calls the output's planes are those of the stripe.
    void Begin(const JexJPEGStripe& stripe);
    void End(const JexJPEGStripe& stripe, uint32_t mcuRows);
    // Where the planes have a row of the stripe.
    uint32_t RowInPlanes(uint32_t row) const { return row - rowsDelivered; }
};

} // namespace JexJPEG::Impl
