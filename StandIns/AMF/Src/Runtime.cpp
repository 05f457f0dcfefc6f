// The library's entry, and the factory behind it.
#include "AMFRuntime/Installation.h"
#include "Context.h"
#include "ConverterComponent.h"
#include "DecoderComponent.h"
#include "EncoderComponent.h"

#include "AMF/ComponentNames.h"
#include "AMF/Factory.h"

#include <quoncore/modules.h>
#include <quoncore/neverdestroyed.h>

#include <mutex>

namespace AMFRuntime {
namespace {

using FFmpegBridge::VideoCodec;

// Ties a component's public name to the function that makes it.
struct ComponentMaker {
    std::u16string_view name;
    AMFRef<AMFComponent> (*make)(AMFRef<AMFContext> context);
};

// Moves the kind into the template argument, so that each decoder gets a plain function with the
// signature that ComponentMaker::make wants.
template<DecoderKind kind>
AMFRef<AMFComponent> MakeDecoder(AMFRef<AMFContext> context) {
    return MakeDecoderComponent(std::move(context), kind);
}

template<VideoCodec codec>
AMFRef<AMFComponent> MakeEncoder(AMFRef<AMFContext> context) {
    return MakeEncoderComponent(std::move(context), codec);
}

// CreateComponent searches this list for an exact name. A new component needs a line here to be
// reachable.
constexpr ComponentMaker kComponents[] = {
    {kH264Decoder, MakeDecoder<DecoderKind::H264>},
    {kHEVCDecoder, MakeDecoder<DecoderKind::HEVC>},
    {kHEVCMain10Decoder, MakeDecoder<DecoderKind::HEVCMain10>},
    {kMPEG4Decoder, MakeDecoder<DecoderKind::MPEG4>},
    {kVideoConverter, MakeConverterComponent},
    {kH264Encoder, MakeEncoder<VideoCodec::H264>},
    {kHEVCEncoder, MakeEncoder<VideoCodec::HEVC>},
};

// One object behind both the debug and the trace interface. The host writes through these,
// GetDiagnostics reads, and the mutex lets that happen on different threads.
class DiagnosticSettings final : public AMFDebug, public AMFTrace {
public:
    void AssertsEnable(bool enable) override {
        const std::lock_guard lock(mMutex);
        mValues.asserts = enable;
    }
    void SetGlobalLevel(int32_t level) override {
        const std::lock_guard lock(mMutex);
        mValues.traceLevel = level;
    }
    void EnableWriter(std::u16string_view writer, bool enable) override {
        const std::lock_guard lock(mMutex);
        // The name is copied because the view may not outlive the call. A later setting for the
        // same writer replaces the earlier one.
        mValues.writers[std::u16string(writer)] = enable;
    }
    // Returns a copy made under the lock, so the reader gets a consistent set that later calls
    // don't alter.
    Diagnostics Values() const {
        const std::lock_guard lock(mMutex);
        return mValues;
    }

private:
    mutable std::mutex mMutex;
    Diagnostics mValues;
};

class Factory final : public AMFFactory {
public:
    AMFResult CreateContext(AMFContext** context) override {
        *context = nullptr;
        if (const auto answer = Calls::Enter("Factory.CreateContext", AMF_FAILED))
            return AMFResult(*answer);
        return HandOut(MakeContext(), context);
    }

    AMFResult CreateComponent(AMFContext* context, std::u16string_view name,
                              AMFComponent** component) override {
        *component = nullptr;
        if (const auto answer = Calls::Enter("Factory.CreateComponent", AMF_FAILED))
            return AMFResult(*answer);
        if (!context)
            return AMF_INVALID_ARGUMENT;
        // Checked before the name, so a context without a device gets AMF_NO_DEVICE even for a
        // component that doesn't exist.
        if (!HasDevice(*context))
            return AMF_NO_DEVICE;
        for (const ComponentMaker& maker : kComponents)
            if (maker.name == name)
                return HandOut(maker.make(AMFRef<AMFContext>(context)), component);
        return AMF_NOT_SUPPORTED;
    }

    // Both interfaces belong to the factory itself and are handed out without a reference to
    // release.
    AMFDebug* GetDebug() override { return &diagnostics; }
    AMFTrace* GetTrace() override { return &diagnostics; }

    DiagnosticSettings diagnostics;
};

// Made at the first call, by the host or by GetDiagnostics, and kept until the process ends, so
// pointers that a host still holds during shutdown stay valid.
Factory& TheFactory() {
    static quoncore::NeverDestroyed<Factory> factory;
    return *factory;
}

AMFResult GetFactory(AMFFactory** factory) {
    *factory = nullptr;
    if (const auto answer = Calls::Enter("GetFactory", AMF_FAILED))
        return AMFResult(*answer);
    *factory = &TheFactory();
    return AMF_OK;
}

} // namespace

Installation::Installation(std::string_view libraryName) : mLibraryName(libraryName) {
    // The typed variable makes the compiler check GetFactory's signature before the cast to void*
    // discards it.
    const amf::AMFGetFactory entry = GetFactory;
    quoncore::utility::InstallModule(mLibraryName,
                                     {{amf::kFactoryEntry, reinterpret_cast<void*>(entry)}});
}

// Uses the name kept from the constructor, so that the same module is restored that was installed.
Installation::~Installation() {
    quoncore::utility::RestoreModule(mLibraryName);
}

// Works before a host has asked for the factory, and then returns the default values.
Diagnostics GetDiagnostics() {
    return TheFactory().diagnostics.Values();
}

} // namespace AMFRuntime
