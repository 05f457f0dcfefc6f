#pragma once

#include "MediaFoundation/LockedBuffer.h"
#include "Transform.h"

#include <RawCamera/WorkerTeam.h>

#include <optional>

namespace MediaFoundation {

// Transforms that write into the caller's samples, all of them of one size.
class RawTransform : public Transform {
protected:
    using Transform::Transform;

    virtual uint64_t BytesOf(const VideoType& type) const = 0;
    // The content of the next output sample, whose time and buffer are the caller's. Gets as many
    // bytes as the output type says.
    virtual HRESULT Process(IMFSample& input, std::span<uint8_t> bytes, IMFSample& output) = 0;

    OutputStreamInfo DescribeOutput() const final {
        return {.cbSize = OutputType() ? uint32_t(BytesOf(*OutputType())) : 0};
    }
    void TypesChanged() override;
    void EndStream() final { ReleaseResources(); }
    void Flush() final { mInput = {}; }
    void ReleaseResources() override;
    HRESULT TakeSample(COM::Ref<IMFSample> sample) final;
    HRESULT GiveSample(COM::Ref<IMFSample>& sample) final;

    // From the first call until the stream's end.
    RawCamera::WorkerTeam& Workers();

private:
    COM::Ref<IMFSample> mInput; // until its picture is fetched
    std::shared_ptr<void> mKeptMemory;
    std::optional<RawCamera::WorkerTeam> mWorkers;
};

} // namespace MediaFoundation
