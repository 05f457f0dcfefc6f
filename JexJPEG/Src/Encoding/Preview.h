#pragma once

#include "Core/Allocation.h"
#include "Encoding/EncodeSetup.h"
#include "Encoding/SourceBlocks.h"

#include <memory>

namespace JexJPEG::Impl {

class JPEGDecoder;

// Shows an image as decoders will see it, while it is being encoded.
class EncodePreviewGenerator final : public JPEGAllocator {
public:
    EncodePreviewGenerator(const EncodeSetup& setup, const EncoderParameters& parameters);

    // The planes are for the image from this row on. Without any, nothing is shown.
    void SetPlanes(const JexJPEGPlaneLayout& planes, uint32_t firstRow);
    void SetTaskScheduler(const JexJPEGTaskScheduler& scheduler);
    // Quantised blocks of the MCU row that begins with an image row. From any thread.
    void Show(const BlockPointers& blocks, uint32_t imageRow, const McuRange& mcus) const;

private:
    struct Deleter {
        void operator()(JPEGDecoder* decoder) const;
    };

    const FrameHeader& mFrame;
    std::unique_ptr<JPEGDecoder, Deleter> mDecoder;
    uint32_t mFirstRow = 0;
};

} // namespace JexJPEG::Impl
