// Transforms of this library, by the platform that they run on.
#pragma once

#include <ArriImageSDK/Transform.h>

#include <functional>

namespace Wendrix::ArriRaw::TransformRegistry {

using InstancePointer = ArriImageSdk::SharedPtr<ArriImageSdk::Transform::ITransformInstance>;
using InstanceMaker = std::function<InstancePointer(
    const ArriImageSdk::SharedPtr<const ArriImageSdk::Metadata::IMetaElement>& metadata)>;

// Any thread may call. A later maker takes the place of an earlier one.
void Register(const ArriImageSdk::Types::UUID& platform, const ArriImageSdk::Types::UUID& transform,
              InstanceMaker maker);
bool Contains(const ArriImageSdk::Types::UUID& platform,
              const ArriImageSdk::Types::UUID& transform);
// Empty when there is none. Makers are called under the registry's lock.
InstancePointer
Create(const ArriImageSdk::Types::UUID& platform, const ArriImageSdk::Types::UUID& transform,
       const ArriImageSdk::SharedPtr<const ArriImageSdk::Metadata::IMetaElement>& metadata);

} // namespace Wendrix::ArriRaw::TransformRegistry
