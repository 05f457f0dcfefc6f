#include <CanonRawSDK/Camera.h>
#include <Samples/Kind.h>
#include <Wendrix/CanonRaw.h>

#include <cstring>

namespace {

using namespace Samples;
using namespace Wendrix;
using quoncore::allocator::RecycledMemory;

// As an importer hands the clip's headers over, alive as long as the record that names them.
std::shared_ptr<RecycledMemory> ShareClip(const CanonRawSDK::Clip& clip) {
    struct Shared {
        std::shared_ptr<RecycledMemory> first, second;
        CanonRawClipMetadata metadata{&first, &second};
    };
    const auto shared = std::make_shared<Shared>();
    shared->first = ToMemory(clip.header1);
    shared->second = ToMemory(clip.header2);
    auto context = std::make_shared<RecycledMemory>();
    context->AttachToExternalBuffer(&shared->metadata, sizeof(shared->metadata), shared);
    return context;
}

Stream Record(const std::vector<Picture>& film) {
    const int width = film.front().Width(), height = film.front().Height();
    const CanonRawSDK::Clip clip = CanonRawSDK::DescribeClip(width, height);
    Stream stream{width, height};
    for (const Picture& picture : film)
        stream.frames.push_back(CanonRawSDK::RecordFrame(ReadRGB(picture).data(), width, height));
    stream.sharedContext = ShareClip(clip);
    stream.frameMetadata = ToMemory(clip.frameHeader);

    const CanonRawSettings::Prefs settings{.colorSpace = CanonRawSettings::ColorSpace::Rec709,
                                           .gamma = CanonRawSettings::Gamma::BT709};
    stream.perFrameSettings.resize(sizeof(settings));
    std::memcpy(stream.perFrameSettings.data(), &settings, sizeof(settings));
    return stream;
}

const KindRegistrar gKinds{
    {.name = "Canon RAW",
     .type = CodecType::CanonRaw,
     .make = Record,
     .leastWidth = 8,
     .leastHeight = 8,
     .writer = kSimulatedCamera},
    {.name = "Canon RAW, 8 bits",
     .type = CodecType::CanonRaw,
     .make = Record,
     .format = quonmediatypes::kPixelFormat_bgrx,
     .leastWidth = 8,
     .leastHeight = 8,
     .writer = kSimulatedCamera},
};

} // namespace
