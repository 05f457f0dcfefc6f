#pragma once

#include "quonmediatypes/PixelFormat.h"

#include <cstdint>

namespace Plexar {

// Turns colours, range and depth of a row of integer planes into those of another format, in fixed
// point.
class IntegerMatrix {
public:
    IntegerMatrix(const quonmediatypes::PixelFormat& from, int fromSampleBytes,
                  const quonmediatypes::PixelFormat& to, int toSampleBytes);

    bool IsIdentity() const { return mKind == Kind::Identity; }
    // The first three planes. Both rows may be the same when their samples have one size.
    void Apply(const uint8_t* from, uint8_t* to, int width) const;

private:
    enum class Kind { Identity, Widen, Narrow, Mix }; // by two bits

    template<typename From, typename To>
    void Mix(const uint8_t* from, uint8_t* to, int width) const;

    Kind mKind;
    int mFromSampleBytes;
    int mToSampleBytes;
    int mFractionBits;
    int16_t mHigh;
    int16_t mFactors[3][3];
    int32_t mBiases[3];
};

} // namespace Plexar
