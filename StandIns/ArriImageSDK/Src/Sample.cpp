#include "ArriImageSDK/Transform.h"

#include "Object.h"

namespace ArriImageSdk::Transform {

namespace {

class Sample final : public Object<IAsyncSample> {
public:
    Sample(int64_t index, const Types::Rational& time, SharedPtr<const IMetaElement> metadata,
           SharedPtr<IMemoryBlock> memory, SharedPtr<ITaskFuture> future)
        : Object("ARRI sample"), mIndex(index), mTime(time), mMetadata(std::move(metadata)),
          mMemory(std::move(memory)), mFuture(std::move(future)) {}

    int64_t index() const override { return mIndex; }
    Types::Rational time() const override { return mTime; }
    SharedPtr<const IMetaElement> metadata() const override { return mMetadata; }
    SharedPtr<IMemoryBlock> memory() const override { return mMemory; }
    SharedPtr<ITaskFuture> future() const override { return mFuture; }

private:
    const int64_t mIndex;
    const Types::Rational mTime;
    const SharedPtr<const IMetaElement> mMetadata;
    const SharedPtr<IMemoryBlock> mMemory;
    const SharedPtr<ITaskFuture> mFuture; // released first: it may still use the memory
};

} // namespace

Result makeSample(int64_t index, const Types::Rational& time,
                  const SharedPtr<const IMetaElement>& metadata,
                  const SharedPtr<IMemoryBlock>& memory, SharedPtr<IAsyncSample>& sample) {
    ARRI_IMAGE_ENTER("makeSample");
    return makeAsyncSample(index, time, metadata, memory, nullptr, sample);
}

Result makeAsyncSample(int64_t index, const Types::Rational& time,
                       const SharedPtr<const IMetaElement>& metadata,
                       const SharedPtr<IMemoryBlock>& memory, const SharedPtr<ITaskFuture>& future,
                       SharedPtr<IAsyncSample>& sample) {
    ARRI_IMAGE_ENTER("makeAsyncSample");
    if (!metadata || !memory)
        return {ErrorCode::InvalidArgument, "A sample needs metadata and memory"};
    sample = makeShared<Sample>(index, time, metadata, memory, future);
    return Result::success();
}

} // namespace ArriImageSdk::Transform
