// How HDE-compressed frames come into the SDK's chain: a transform of this library in front of the
// SDK's decoder.
#pragma once

#include <ArriImageSDK/Transform.h>

namespace Wendrix::ArriRaw::HdeDecoder {

using ArriImageSdk::SharedPtr;
using ArriImageSdk::Metadata::IMetaElement;

inline constexpr ArriImageSdk::Types::UUID kTransformId("d7c49835-c6c6-41d1-9f8f-fedeea6311a0");

inline constexpr std::string_view kCoding12Bit = "ARRIRAW HDE Compressed Picture Coding 12bit",
                                  kCoding12BitReverse =
                                      "ARRIRAW HDE Compressed Picture Coding 12bit Reverse",
                                  kCoding13Bit = "ARRIRAW HDE Compressed Picture Coding 13bit";

bool IsHdeCoded(const IMetaElement& metadata);

// For frames like this one; empty when the SDK's side refuses. The first call registers the
// decoders.
SharedPtr<ArriImageSdk::Transform::ITransformFactory>
MakeFactory(const SharedPtr<const IMetaElement>& metadata);

// Whether a frame is decoded on the processors: when the platform has no decoder, or the debug
// switch "ArriRaw.HdeDecoder.UseCpuDecoding" is on.
bool UseCpuHdeDecoding(bool isHdeCoded, bool hasGPUDecoder);

} // namespace Wendrix::ArriRaw::HdeDecoder
