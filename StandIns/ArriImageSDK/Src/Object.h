// What all objects of this library share.
#pragma once

#include "ArriImageSDK/Types.h"

#include <Calls/Calls.h>

namespace ArriImageSdk {

template<typename Interface>
class Object : public Interface {
public:
    void release() const override { delete this; }
    Types::UUID interfaceId() const override {
        return Types::UUID("5a1d7a5e-9c0b-4b62-8a37-2f0f6f6e1c11");
    }

protected:
    explicit Object(const char* kind) : mAlive(kind) {}

private:
    const Calls::Alive mAlive;
};

// The first statement of an entry: tests may make it fail.
#define ARRI_IMAGE_ENTER(entry)                                                                    \
    if (Calls::Enter(entry))                                                                       \
    return Result(entry " failed")

} // namespace ArriImageSdk
