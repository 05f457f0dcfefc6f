#include "Wendrix/CodecFactory.h"

#include "Framework/BuiltInCodec.h"
#include "Framework/Failure.h"

#include <quoncore/neverdestroyed.h>

#include <cctype>
#include <mutex>
#include <string>
#include <unordered_map>
#include <utility>

namespace Wendrix::CodecFactory {

namespace {

// Registrars of other files may come before this file's statics, and a host may ask while the
// process ends: registries are made on first use and never destroyed.
template<typename Key, typename Maker, typename Hash = std::hash<Key>>
class Registry {
public:
    void Register(const Key& key, Maker maker) {
        const std::scoped_lock lock(mMutex);
        mMakers.try_emplace(key, std::move(maker));
    }

    bool Has(const Key& key) {
        const std::scoped_lock lock(mMutex);
        return mMakers.contains(key);
    }

    // A copy, to be called without the lock: a codec's constructor may ask the factory again.
    Maker Find(const Key& key) {
        const std::scoped_lock lock(mMutex);
        const auto found = mMakers.find(key);
        return found == mMakers.end() ? Maker() : found->second;
    }

    // Of a codec that isn't there: all of them register themselves when the host's session starts.
    const char* FindReason() {
        const std::scoped_lock lock(mMutex);
        return mMakers.empty() ? ": the host's session hasn't started" : "";
    }

private:
    std::mutex mMutex;
    std::unordered_map<Key, Maker, Hash> mMakers;
};

struct DecompressorKey {
    CodecVendor vendor;
    CodecType type;
    bool operator==(const DecompressorKey&) const = default;
};

struct DecompressorKeyHash {
    size_t operator()(const DecompressorKey& key) const {
        return std::hash<uint64_t>()(uint64_t(key.vendor) << 32 | uint64_t(key.type));
    }
};

auto& Compressors() {
    static quoncore::NeverDestroyed<Registry<CodecType, CompressorMaker>> registry;
    return *registry;
}

auto& Decompressors() {
    static quoncore::NeverDestroyed<
        Registry<DecompressorKey, DecompressorMaker, DecompressorKeyHash>>
        registry;
    return *registry;
}

// Apart from the others, because the host doesn't find these available.
auto& BuiltInCompressors() {
    static quoncore::NeverDestroyed<Registry<CodecType, CompressorMaker>> registry;
    return *registry;
}

auto& BuiltInDecompressors() {
    static quoncore::NeverDestroyed<Registry<CodecType, DecompressorMaker>> registry;
    return *registry;
}

// Empty where there is no maker, or where it makes nothing.
template<typename Maker>
auto Make(const Maker& maker) {
    return maker ? maker() : nullptr;
}

std::string NameOf(CodecType type) {
    std::string name;
    for (int shift = 24; shift >= 0; shift -= 8) {
        const auto character = uint8_t(uint32_t(type) >> shift);
        name.push_back(std::isprint(character) ? char(character) : '?');
    }
    return "'" + name + "'";
}

// A codec that was made and can't be initialised has told why itself.
template<typename... Parts>
CodecErrorType FailToMake(const Parts&... parts) {
    return Framework::Fail("CodecFactory", CodecErrorType::Failed, parts...);
}

} // namespace

BuiltInCodec::BuiltInCodec(CodecType type, CompressorMaker compressor,
                           DecompressorMaker decompressor) {
    BuiltInCompressors().Register(type, std::move(compressor));
    BuiltInDecompressors().Register(type, std::move(decompressor));
}

void RegisterCompressor(CodecType type, CompressorMaker maker) {
    Compressors().Register(type, std::move(maker));
}

void RegisterDecompressor(CodecType type, DecompressorMaker maker, CodecVendor vendor) {
    Decompressors().Register({vendor, type}, std::move(maker));
}

bool IsCompressorAvailable(CodecType type) {
    return Compressors().Has(type);
}

bool IsDecompressorAvailable(CodecType type, CodecVendor vendor) {
    return Decompressors().Has({vendor, type});
}

CodecErrorType MakeCompressor(CodecType type, std::shared_ptr<CompressorBase>& output) {
    output.reset();
    output = Make(Compressors().Find(type));
    if (!output)
        output = Make(BuiltInCompressors().Find(type));
    return output ? CodecErrorType::None
                  : FailToMake("no compressor of type ", NameOf(type), Compressors().FindReason());
}

CodecErrorType MakeDecompressor(CodecType type, std::shared_ptr<DecompressorBase>& output,
                                CodecVendor vendor) {
    output.reset();
    std::shared_ptr<DecompressorBase> made = Make(Decompressors().Find({vendor, type}));
    if (!made)
        made = Make(BuiltInDecompressors().Find(type));
    if (!made)
        return FailToMake("no decompressor of type ", NameOf(type), " by vendor ", uint32_t(vendor),
                          Decompressors().FindReason());
    if (!made->Initialize())
        return CodecErrorType::Failed;
    output = std::move(made);
    return CodecErrorType::None;
}

} // namespace Wendrix::CodecFactory
