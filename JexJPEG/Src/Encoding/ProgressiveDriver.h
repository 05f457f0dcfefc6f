#pragma once

#include "Encoding/StoredImage.h"

namespace JexJPEG::Impl {

// An image in several scans, each of which makes the whole of it finer.
class ProgressiveDriver final : public StoredImage {
public:
    using StoredImage::StoredImage;

private:
    void WriteScans() override;
};

} // namespace JexJPEG::Impl
