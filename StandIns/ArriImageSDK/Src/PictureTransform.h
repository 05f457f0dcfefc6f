// The shell of both transforms: factory, abstraction and instance around a piece of work that turns
// one picture into another.
#pragma once

#include "ArriImageSDK/Transform.h"
#include "Object.h"

#include <functional>
#include <memory>
#include <vector>

namespace ArriImageSdk::Transform {

// One configuration of a transform, ready to work. Any number of threads may use it.
struct PictureWork {
    size_t outputBytes = 0;
    // Whether a sample is what the configuration is for, before its pixels are read.
    std::function<Result(const IAsyncSample& input)> check;
    std::function<void(const IAsyncSample& input, void* output)> run;
};

class PictureFactory : public Object<ITransformFactory> {
public:
    const IMetaElement* inputMetadata() const override { return mInput.get(); }
    Result setInputMetadata(const SharedPtr<const IMetaElement>& metadata) override;
    Result setParameters(const SharedPtr<const IMetaElement>& parameters) override;
    Result validate() const override;
    size_t outputConfigurationCount() const override { return mOutputs.size(); }
    Result outputMetadata(size_t configuration,
                          SharedPtr<const IMetaElement>& metadata) const override;
    Result makeAbstraction(const SharedPtr<const IMetaElement>& outputMetadata,
                           SharedPtr<ITransformAbstraction>& abstraction) override;

protected:
    explicit PictureFactory(const UUID& transformId)
        : Object("ARRI transform factory"), mTransformId(transformId) {}

    // What comes out; throws Result for input and parameters that don't fit. Parameters may be
    // null.
    using Outputs = std::vector<SharedPtr<const IMetaElement>>;
    virtual Outputs Configure(const IMetaElement& input, const IMetaElement* parameters) const = 0;
    virtual PictureWork MakeWork(const IMetaElement& input, const IMetaElement* parameters,
                                 const IMetaElement& output) const = 0;

private:
    Result Update(const SharedPtr<const IMetaElement>& input,
                  const SharedPtr<const IMetaElement>& parameters);

    const UUID mTransformId;
    SharedPtr<const IMetaElement> mInput, mParameters;
    Outputs mOutputs;
};

// A property that must be there. Throws Result.
template<typename T>
T GetProperty(const IMetaElement& element, std::string_view name) {
    if (const std::optional<T> value = Metadata::readProperty<T>(element, name))
        return *value;
    throw Result(ErrorCode::InvalidArgument,
                 "'" + element.name() + "' has no '" + std::string(name) + "'");
}

} // namespace ArriImageSdk::Transform
