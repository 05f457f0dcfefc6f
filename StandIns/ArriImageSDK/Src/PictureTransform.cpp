#include "PictureTransform.h"

#include "CudaTask.h"

#include <algorithm>
#include <array>
#include <exception>
#include <utility>

namespace ArriImageSdk::Transform {

namespace {

using Platform::ICudaCommandQueueProvider;
using Platform::TaskStatus;

struct Platforms {
    UUID input, processing, output;
};

const std::array<UUID, 3>& ListPlatforms() {
    static const std::array<UUID, 3> platforms{
        Platform::Cpu::platformId(), Platform::Cuda::platformId(), Platform::OpenCl::platformId()};
    return platforms;
}

class PictureInstance final : public Object<ITransformInstance> {
public:
    PictureInstance(const Platforms& platforms, std::shared_ptr<const PictureWork> work,
                    SharedPtr<const IMetaElement> output)
        : Object("ARRI transform instance"), mPlatforms(platforms), mWork(std::move(work)),
          mOutput(std::move(output)) {}

    UUID inputPlatform() const override { return mPlatforms.input; }
    UUID outputPlatform() const override { return mPlatforms.output; }
    UUID processingPlatform() const override { return mPlatforms.processing; }

    Result push(const SharedPtr<IAsyncSample>& input, const SharedPtr<ICommandQueueProvider>& queue,
                const SharedPtr<IMemoryAllocator>& outputAllocator,
                const SharedPtr<IMemoryAllocator>&, SharedPtr<IAsyncSample>& output) override {
        ARRI_IMAGE_ENTER("ITransformInstance.push");
        if (!input || !queue || !outputAllocator)
            return {ErrorCode::NullPointer, "Sample, queue or allocator is null"};
        const SharedPtr<ITaskFuture> future = input->future();
        if (future && future->wait() != TaskStatus::Complete)
            return Result("The input was not completed");
        if (const Result checked = mWork->check(*input); !checked)
            return checked;
        SharedPtr<IMemoryBlock> memory;
        if (const Result allocated = outputAllocator->allocate(mWork->outputBytes, memory);
            !allocated)
            return allocated;

        const bool isCuda = queue->interfaceId() == ICudaCommandQueueProvider::kInterfaceId;
        if (mPlatforms.processing != Platform::Cuda::platformId()) {
            try {
                mWork->run(*input, memory->data());
            } catch (const std::exception& exception) {
                return Result(exception.what());
            }
            return makeSample(input->index(), input->time(), mOutput, memory, output);
        }
        if (!isCuda)
            return {ErrorCode::InvalidArgument, "The queue isn't of the CUDA platform"};
        const auto task =
            StartOnStream(static_cast<const ICudaCommandQueueProvider&>(*queue),
                          [input, memory, work = mWork] { work->run(*input, memory->data()); });
        if (!task)
            return Result("The CUDA stream refused the work");
        return makeAsyncSample(input->index(), input->time(), mOutput, memory, task, output);
    }

    Result precharge(SharedPtr<ITaskFuture>) override {
        return {ErrorCode::Unsupported, "Frames don't depend on one another"};
    }

private:
    const Platforms mPlatforms;
    const std::shared_ptr<const PictureWork> mWork;
    const SharedPtr<const IMetaElement> mOutput;
};

class PictureAbstraction final : public Object<ITransformAbstraction> {
public:
    PictureAbstraction(const UUID& transformId, std::shared_ptr<const PictureWork> work,
                       SharedPtr<const IMetaElement> output)
        : Object("ARRI transform abstraction"), mTransformId(transformId), mWork(std::move(work)),
          mOutput(std::move(output)) {}

    UUID transformId() const override { return mTransformId; }
    size_t platformCount() const override { return ListPlatforms().size(); }
    UUID platform(size_t index) const override { return ListPlatforms()[index]; }
    bool supportsPlatform(const UUID& platform) const override {
        return std::ranges::find(ListPlatforms(), platform) != ListPlatforms().end();
    }
    bool supportsTransfer(const UUID& from, const UUID& to) const override {
        return supportsPlatform(from) && supportsPlatform(to);
    }

    Result makeInstance(const UUID& input, const UUID& processing, const UUID& output, int32_t,
                        SharedPtr<ITransformInstance>& instance) override {
        ARRI_IMAGE_ENTER("ITransformAbstraction.makeInstance");
        for (const UUID& platform : {input, processing, output})
            if (!supportsPlatform(platform))
                return {ErrorCode::Unsupported, "The transform doesn't run there"};
        instance =
            makeShared<PictureInstance>(Platforms{input, processing, output}, mWork, mOutput);
        return Result::success();
    }
    Result makeInstance(const UUID& input, const UUID& processing, const UUID& output, int32_t,
                        int32_t, SharedPtr<ITransformInstance>& instance) override {
        return makeInstance(input, processing, output, 0, instance);
    }

private:
    const UUID mTransformId;
    const std::shared_ptr<const PictureWork> mWork;
    const SharedPtr<const IMetaElement> mOutput;
};

} // namespace

Result PictureFactory::setInputMetadata(const SharedPtr<const IMetaElement>& metadata) {
    ARRI_IMAGE_ENTER("ITransformFactory.setInputMetadata");
    if (!metadata)
        return {ErrorCode::NullPointer, "Metadata are null"};
    return Update(metadata, mParameters);
}

Result PictureFactory::setParameters(const SharedPtr<const IMetaElement>& parameters) {
    ARRI_IMAGE_ENTER("ITransformFactory.setParameters");
    return Update(mInput, parameters);
}

Result PictureFactory::Update(const SharedPtr<const IMetaElement>& input,
                              const SharedPtr<const IMetaElement>& parameters) {
    try {
        Outputs outputs;
        if (input)
            outputs = Configure(*input, parameters.get());
        mOutputs = std::move(outputs);
        mInput = input;
        mParameters = parameters;
        return Result::success();
    } catch (const Result& refusal) {
        return refusal;
    }
}

Result PictureFactory::validate() const {
    return mInput ? Result::success() : Result(ErrorCode::InvalidState, "Missing Metadata");
}

Result PictureFactory::outputMetadata(size_t configuration,
                                      SharedPtr<const IMetaElement>& metadata) const {
    ARRI_IMAGE_ENTER("ITransformFactory.outputMetadata");
    if (configuration >= mOutputs.size())
        return {ErrorCode::InvalidArgument, "No such configuration"};
    metadata = mOutputs[configuration];
    return Result::success();
}

Result PictureFactory::makeAbstraction(const SharedPtr<const IMetaElement>& outputMetadata,
                                       SharedPtr<ITransformAbstraction>& abstraction) {
    ARRI_IMAGE_ENTER("ITransformFactory.makeAbstraction");
    if (!outputMetadata || !mInput)
        return {ErrorCode::InvalidState, "Missing Metadata"};
    try {
        auto work = std::make_shared<const PictureWork>(
            MakeWork(*mInput, mParameters.get(), *outputMetadata));
        abstraction = makeShared<PictureAbstraction>(mTransformId, std::move(work), outputMetadata);
        return Result::success();
    } catch (const Result& refusal) {
        return refusal;
    }
}

} // namespace ArriImageSdk::Transform
