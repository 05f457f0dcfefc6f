#include "Encoding/BandDriver.h"

#include "Encoding/ParallelDriver.h"
#include "Encoding/ProgressiveDriver.h"
#include "Encoding/SampledDriver.h"
#include "Encoding/TwoPassDriver.h"

namespace JexJPEG::Impl {

std::unique_ptr<BandDriver> MakeDriver(ImageEncode& image) {
    if (image.Frame().IsProgressive())
        return std::make_unique<ProgressiveDriver>(image);
    switch (image.setup.coding.tables) {
    case TableOrigin::Sampled:
        return std::make_unique<SampledDriver>(image);
    case TableOrigin::Optimized:
        return std::make_unique<TwoPassDriver>(image);
    default:
        return std::make_unique<ParallelDriver>(image);
    }
}

std::unique_ptr<StoredImage> MakeStoredImage(ImageEncode& image) {
    if (image.Frame().IsProgressive())
        return std::make_unique<ProgressiveDriver>(image);
    return std::make_unique<TwoPassDriver>(image);
}

} // namespace JexJPEG::Impl
