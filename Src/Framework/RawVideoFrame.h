// What the frames of RAW codecs have in common that stay compressed until a host wants their
// pixels: the parameters that the host decodes them with.
#pragma once

#include "Framework/Trace.h"

#include <Tarvel/HardwareResident.h>

#include <any>
#include <memory>
#include <string_view>

namespace Wendrix::Framework {

// `Frame` is the codec's own class: it has its name in kInterfaceName, and converts. `Params` has
// the compressedSample.
template<typename Frame, typename Params>
class RawVideoFrame : public Tarvel::HardwareResidentVideoFrame {
public:
    void* QueryInterface(std::string_view name) override {
        return name == Frame::kInterfaceName ? static_cast<Frame*>(this)
                                             : HardwareResidentVideoFrame::QueryInterface(name);
    }

    // A std::shared_ptr<Params>.
    int32_t SetDecodeParams(std::any params) override {
        const auto* const given = std::any_cast<std::shared_ptr<Params>>(&params);
        mParams = given ? *given : nullptr;
        if (!mParams) {
            TraceIn("Wendrix", 5, "no parameters of a ", Frame::kInterfaceName);
            return Tarvel::kResult_Failed;
        }
        const auto& sample = mParams->compressedSample;
        mSampleSize = sample && sample->Data() ? int32_t(sample->Size()) : 0;
        return Tarvel::kResult_Success;
    }
    int64_t GetSampleSize() const override { return mSampleSize; }

    // With the same parameters.
    Tarvel::VideoFrameRef CloneFrame() override {
        const quonmediatypes::Rect bounds = GetBounds();
        const quonmediatypes::Point origin = GetOrigin();
        const Tarvel::VideoFrameRef clone =
            MakeSimilarFrame(uint32_t(bounds.right - origin.x), uint32_t(bounds.bottom - origin.y));
        if (const auto frame = quoncore::classref::Query<Frame>(clone))
            frame->mParams = mParams;
        return clone;
    }

protected:
    using HardwareResidentVideoFrame::HardwareResidentVideoFrame;

    // Of this frame's format, shape of pixels and colours, without parameters.
    virtual Tarvel::VideoFrameRef MakeSimilarFrame(uint32_t width, uint32_t height) const = 0;

    const Params* GetParams() const { return mParams.get(); } // or null

private:
    std::shared_ptr<Params> mParams;
    int32_t mSampleSize = 0; // the low 32 bits
};

} // namespace Wendrix::Framework
