/*
 * Presents the HDE decoders to the SDK through its three levels: a factory describes the output,
 * an abstraction tells where decoding can run, and an instance does the work. MakeFactory
 * registers the CPU and CUDA decoders once in the TransformRegistry and gives the factory its
 * input metadata. The factory derives the metadata of the uncompressed frame from it and later
 * hands the compressed description to the abstraction. The abstraction looks up the registry by
 * processing platform to make the instance. IsHdeCoded and UseCpuHdeDecoding help the caller
 * decide whether this step is needed and where it runs.
 */
#include "ArriRaw/HdeDecoderFactory.h"

#include "ArriRaw/HdeDecoder.h"
#include "ArriRaw/HdeDecoderCuda.h"
#include "ArriRaw/HdeObject.h"
#include "ArriRaw/TransformRegistry.h"
#include "Framework/DebugSwitches.h"
#include "Framework/Trace.h"

#include <algorithm>
#include <mutex>
#include <utility>
#include <vector>

namespace Wendrix::ArriRaw::HdeDecoder {

using namespace ArriImageSdk;
using Types::UUID;
namespace Coding = Metadata::PictureEssenceCoding;
namespace Properties = Metadata::Structural::Properties;

namespace {

using MetadataPointer = SharedPtr<const IMetaElement>;
using InstancePointer = SharedPtr<Transform::ITransformInstance>;

std::string ReadCoding(const IMetaElement& metadata) {
    return Metadata::readProperty<std::string>(metadata, Properties::pictureEssenceCoding())
        .value_or("");
}

// Holds the metadata of the compressed frame and the platforms found in the registry when it was
// made. A decoder registered later doesn't show up in an existing abstraction.
class HdeDecoderAbstraction final : public HdeObject<Transform::ITransformAbstraction> {
public:
    explicit HdeDecoderAbstraction(MetadataPointer metadata) : mMetadata(std::move(metadata)) {
        // RegisterDecoders adds Cpu and Cuda. Metal is listed if some other code has registered a
        // decoder for it under the same transform id.
        for (const UUID& platform : {Platform::Cpu::platformId(), Platform::Cuda::platformId(),
                                     Platform::Metal::platformId()})
            if (TransformRegistry::Contains(platform, kTransformId))
                mPlatforms.push_back(platform);
    }

    UUID transformId() const override { return kTransformId; }
    size_t platformCount() const override { return mPlatforms.size(); }
    // The index must be below platformCount(); it isn't checked.
    UUID platform(size_t index) const override { return mPlatforms[index]; }
    bool supportsPlatform(const UUID& platform) const override {
        return std::ranges::find(mPlatforms, platform) != mPlatforms.end();
    }
    // Compressed frames come from the host; nothing goes back.
    bool supportsTransfer(const UUID& from, const UUID& to) const override {
        const UUID& cpu = Platform::Cpu::platformId();
        // Cpu to Cuda gives true, Cuda to Cpu false. Cpu to Cpu is false as well, since nothing
        // has to be transferred.
        return from == cpu && to != cpu;
    }

    // The processing platform alone picks the decoder. Success is returned whatever the registry
    // gives, so the caller has to test the instance too, as MakeInstances does.
    Result makeInstance(const UUID&, const UUID& processing, const UUID&, int32_t,
                        InstancePointer& instance) override {
        instance = TransformRegistry::Create(processing, kTransformId, mMetadata);
        return Result::success();
    }
    Result makeInstance(const UUID& input, const UUID& processing, const UUID& output, int32_t,
                        int32_t, InstancePointer& instance) override {
        return makeInstance(input, processing, output, 0, instance);
    }

private:
    const MetadataPointer mMetadata;
    std::vector<UUID> mPlatforms;
};

// Must have its input metadata before it is of use: until then there are no output configurations
// and validate() fails.
class HdeDecoderFactory final : public HdeObject<Transform::ITransformFactory> {
public:
    const IMetaElement* inputMetadata() const override { return mInput.get(); }
    // The samples come out unpacked.
    Result setInputMetadata(const MetadataPointer& metadata) override {
        if (!metadata)
            return {ErrorCode::NullPointer, "Missing Metadata"};
        // The changes go to a clone, and both members are set at the end. A refused property thus
        // leaves the former input and output as a matching pair.
        const SharedPtr<IMetaElement> output = metadata->clone();
        const Result packing = output->setProperty(
            Properties::bitPackingType(),
            Metadata::makePropertyValue(Metadata::BitPackingType::unpacked_LSB_16bit()));
        if (!packing)
            return packing;
        // The next decoder reads the coding to know what it gets. The 13bit HDE coding becomes
        // uncompressed 13bit; both 12bit codings, plain and reverse, become uncompressed 12bit
        // reverse.
        const Result coding = output->setProperty(
            Properties::pictureEssenceCoding(),
            Metadata::makePropertyValue(ReadCoding(*metadata) == kCoding13Bit
                                            ? Coding::arriraw_uncompressed_13bit()
                                            : Coding::arriraw_uncompressed_12bit_reverse()));
        if (!coding)
            return coding;
        mInput = metadata;
        mOutput = output;
        return Result::success();
    }
    Result setParameters(const MetadataPointer&) override { return Result::success(); }
    Result validate() const override {
        return mInput ? Result::success() : Result(ErrorCode::InvalidState, "Missing Metadata");
    }
    size_t outputConfigurationCount() const override { return mOutput ? 1 : 0; }
    // There is one configuration at most, so the index is ignored. Before setInputMetadata the
    // answer is a null pointer with success, which is why AddStage tests the pointer as well.
    Result outputMetadata(size_t, MetadataPointer& metadata) const override {
        metadata = mOutput;
        return Result::success();
    }
    Result makeAbstraction(const MetadataPointer&,
                           SharedPtr<Transform::ITransformAbstraction>& abstraction) override {
        // The argument is ignored in favour of mInput: MakeInstances passes the stage's output
        // metadata, but the decoders are built from the description of the compressed frame.
        abstraction = makeShared<HdeDecoderAbstraction>(mInput);
        return Result::success();
    }

private:
    MetadataPointer mInput, mOutput;
};

// Both makers dereference the metadata, so it must not be null. Factories from MakeFactory ensure
// that, as setInputMetadata refuses null.
void RegisterDecoders() {
    TransformRegistry::Register(Platform::Cpu::platformId(), kTransformId,
                                [](const MetadataPointer& metadata) -> InstancePointer {
                                    return makeShared<HdeDecoder>(*metadata);
                                });
    TransformRegistry::Register(Platform::Cuda::platformId(), kTransformId,
                                [](const MetadataPointer& metadata) -> InstancePointer {
                                    return makeShared<HdeDecoderCuda>(*metadata);
                                });
}

} // namespace

bool IsHdeCoded(const IMetaElement& metadata) {
    // The coding is looked at on the picture track descriptor alone; another element is never
    // taken as HDE, whatever it contains.
    if (metadata.name() != Metadata::Structural::Elements::arriRawPictureTrackDescriptor())
        return false;
    const std::string coding = ReadCoding(metadata);
    return coding == kCoding12Bit || coding == kCoding12BitReverse || coding == kCoding13Bit;
}

SharedPtr<Transform::ITransformFactory> MakeFactory(const SharedPtr<const IMetaElement>& metadata) {
    static std::once_flag registered;
    // Registration must come before an abstraction is made, since its constructor asks the
    // registry. call_once lets several threads arrive here together, and the later ones wait until
    // the decoders are in.
    std::call_once(registered, RegisterDecoders);
    const auto factory = makeShared<HdeDecoderFactory>();
    if (!factory->setInputMetadata(metadata))
        return {};
    return factory;
}

bool UseCpuHdeDecoding(bool isHdeCoded, bool hasGPUDecoder) {
    constexpr int kTraceLevel = 6;
    // The switch wins over both arguments, even for frames that aren't HDE, so the caller has to
    // check the coding itself. With it off, an HDE frame gives false on Cuda and true on Cpu.
    if (IsDebugSwitchEnabled(quoncore::debug::DebugDatabase::Instance(),
                             "ArriRaw.HdeDecoder.UseCpuDecoding", false)) {
        WENDRIX_TRACE(kTraceLevel, "ArriRawDecode", "HDE CPU decoding forced via debug flag");
        return true;
    }
    return isHdeCoded && !hasGPUDecoder;
}

} // namespace Wendrix::ArriRaw::HdeDecoder
