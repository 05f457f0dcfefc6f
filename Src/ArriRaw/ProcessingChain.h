// The transforms that turn a recorded frame into a picture.
#pragma once

#include "ArriRaw/DecoderParameters.h"

#include <quoncore/threads.h>

#include <optional>
#include <string>
#include <tuple>
#include <vector>

namespace Wendrix::ArriRaw {

using Chain = std::vector<ArriImageSdk::SharedPtr<ArriImageSdk::Transform::ITransformInstance>>;

// Keeps the chain of the last frame for those like it. Any thread may call.
class ArriRawInitialize {
public:
    // In processing order: the HDE decoder for compressed frames, the ARRIRAW decoder, and the
    // conversion to Rec. 709 if the settings want it. Empty, after a trace, when a part of it can't
    // be made. Throws ArriImageSdk::Result for metadata that lack what they must have.
    Chain SetupProcessingChain(const MetadataPointer& metadata,
                               const ArriRawChainSettings& settings, uint32_t width,
                               uint32_t height, const ArriImageSdk::Types::UUID& platform);

private:
    // All that a chain was built from.
    struct Origin {
        std::tuple<int32_t, uint32_t, double, double> settings;
        std::tuple<uint32_t, uint32_t, ArriImageSdk::Types::UUID> target;
        std::vector<std::optional<ArriImageSdk::Metadata::PropertyValue>> recording;
        bool hasGrain;

        bool operator==(const Origin&) const = default;
    };
    static Origin GetOrigin(const ArriImageSdk::Metadata::IMetaElement& metadata,
                            const ArriRawChainSettings& settings, uint32_t width, uint32_t height,
                            const ArriImageSdk::Types::UUID& platform);

    quoncore::threads::RecursiveMutex mMutex;
    std::optional<Origin> mOrigin;
    Chain mChain;
};

} // namespace Wendrix::ArriRaw
