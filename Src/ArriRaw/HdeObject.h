#pragma once

#include <ArriImageSDK/Types.h>

#include <string_view>

namespace Wendrix::ArriRaw::HdeDecoder {

// An object of this library that the SDK gets.
template<typename Interface>
class HdeObject : public Interface {
public:
    void release() const override { delete this; }
    ArriImageSdk::Types::UUID interfaceId() const override {
        return ArriImageSdk::Types::UUID("fffa5b46-3f06-4411-b4de-73e24992917a");
    }
};

} // namespace Wendrix::ArriRaw::HdeDecoder
