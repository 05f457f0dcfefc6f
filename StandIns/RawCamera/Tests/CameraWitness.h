// The makers' published colours, as another program has them.
#pragma once

#include <OpenColorIO/OpenColorIO.h>

#include <array>
#include <cmath>

class CameraWitness {
public:
    // The name of OpenColorIO's own transform.
    explicit CameraWitness(const char* cameraToACES) {
        using namespace OCIO_NAMESPACE;
        // The transforms run in the order they are appended: camera to ACES2065-1, on to ACEScg by
        // an inverse, then to linear BT.709. The middle step is needed because the last one starts
        // from AP1 primaries.
        const auto group = GroupTransform::Create();
        const auto append = [&](const char* style, TransformDirection direction) {
            const auto transform = BuiltinTransform::Create();
            transform->setStyle(style);
            transform->setDirection(direction);
            group->appendTransform(transform);
        };
        append(cameraToACES, TRANSFORM_DIR_FORWARD);
        append("ACEScg_to_ACES2065-1", TRANSFORM_DIR_INVERSE);
        append("UTILITY - ACES-AP1_to_LINEAR-REC709_BFD", TRANSFORM_DIR_FORWARD);
        mProcessor = Config::CreateRaw()->getProcessor(group)->getDefaultCPUProcessor();
    }

    // Works on its own copy, since applyRGB changes the values in place.
    std::array<float, 3> LinearRec709(std::array<float, 3> codes) const {
        mProcessor->applyRGB(codes.data());
        return codes;
    }
    std::array<float, 3> Rec709(const std::array<float, 3>& codes) const {
        std::array<float, 3> rgb = LinearRec709(codes);
        for (float& light : rgb)
            light = EncodeRec709(light);
        return rgb;
    }

    static float EncodeRec709(float light) {
        // Both parts meet at about 0.0812. Negative light, which colours outside BT.709 have,
        // takes the straight part; pow would give NaN.
        return light < 0.018054f ? 4.5f * light : 1.099297f * std::pow(light, 0.45f) - 0.099297f;
    }

private:
    OCIO_NAMESPACE::ConstCPUProcessorRcPtr mProcessor;
};
