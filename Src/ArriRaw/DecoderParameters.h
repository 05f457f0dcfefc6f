// What the SDK's ARRIRAW decoder is told of a frame.
#pragma once

#include "Wendrix/ArriRaw.h"

namespace Wendrix::ArriRaw {

using MetadataPointer = ArriImageSdk::SharedPtr<const ArriImageSdk::Metadata::IMetaElement>;
using FactoryPointer = ArriImageSdk::SharedPtr<ArriImageSdk::Transform::ITransformFactory>;

// Ready to make a decoder for pictures of this size; empty, after a trace, when the SDK refuses.
// Throws ArriImageSdk::Result for metadata that lack what they must have.
FactoryPointer ConfigureDecoderFactory(const MetadataPointer& metadata, uint32_t width,
                                       uint32_t height, const ArriRawChainSettings& settings);

// Turns a picture round that was recorded as the sensor saw it, unless the parameters say no.
void ApplyDeflip(ArriImageSdk::Metadata::IMetaElement& parameters,
                 const ArriImageSdk::Metadata::IMetaElement& metadata);

// Pictures with grain of their own get no noise reduction.
void SetTextureAndNoiseReduction(ArriImageSdk::Metadata::IMetaElement& parameters,
                                 const ArriImageSdk::Metadata::IMetaElement& metadata);

} // namespace Wendrix::ArriRaw
