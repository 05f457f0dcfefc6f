// Rows from linear light to Rec. 709's curve and back.
#pragma once

namespace Plexar {

struct LightRows {
    // Pixels of four floats, also in place. The fourth stays as it is, or becomes 1.
    using Change = void(const float* from, int width, bool keepsFourth, float* to);

    Change* encodeRec709;
    Change* decodeRec709;
};

extern const LightRows kLightRowsSSE2;
extern const LightRows kLightRowsAVX2;

// The widest that may run.
const LightRows& GetLightRows();

} // namespace Plexar
