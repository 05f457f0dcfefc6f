// Everything that comes out of a file: the clip's two metadata buffers, the frame's, the frame,
// each with its length in two bytes, and the colour settings as they are. Before them stand the
// pixel format, width and height, in a byte each.
#include "CanonRaw/CanonRawCodec.h"
#include "Wendrix/CanonRaw.h"

#include <Samples/Picture.h>

#include <cstring>
#include <iterator>
#include <span>

using namespace Wendrix;
using namespace quonmediatypes;
using quoncore::allocator::RecycledMemory;

namespace {

constexpr PixelFormat kFormats[] = {kPixelFormat_Xrgb, kPixelFormat_bgrx, kPixelFormat_BGrx};

// Nothing lies behind it: a sanitizer sees what is read there.
std::shared_ptr<RecycledMemory> TakePart(std::span<const uint8_t>& input) {
    if (input.size() < 2)
        return nullptr;
    const size_t size = std::min<size_t>(input[0] + 256 * input[1], input.size() - 2);
    const auto bytes =
        std::make_shared<std::vector<uint8_t>>(input.begin() + 2, input.begin() + 2 + long(size));
    input = input.subspan(2 + size);
    auto memory = std::make_shared<RecycledMemory>();
    memory->AttachToExternalBuffer(bytes->data(), size, bytes);
    return memory;
}

} // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    if (size < 3)
        return 0;
    std::span<const uint8_t> input{data + 3, size - 3};
    const auto clip1 = TakePart(input), clip2 = TakePart(input), metadata = TakePart(input),
               frame = TakePart(input);
    if (!frame)
        return 0;
    const auto decompressor = std::make_shared<CanonRawDecompressor>();
    decompressor->BeginDecompression(0, 0, {}, {}, {});
    const CanonRawClipMetadata parts{&clip1, &clip2};
    const auto context = RecycledMemory::Create(sizeof(parts));
    std::memcpy(context->Data(), &parts, sizeof(parts));
    decompressor->SetSharedContext(context);

    const PixelFormat& format = kFormats[data[0] % std::size(kFormats)];
    const int width = std::max<int>(data[1], 1), height = std::max<int>(data[2], 1);
    const Samples::Picture picture(format, width, height);
    KPixHand pixels = picture.Handle();
    decompressor->DecompressPixels(
        frame->Data(), frame->Size(), width, height, format, pixels,
        {.data = input.data(), .size = uint32_t(input.size()), .metadata = &metadata});

    const auto bytes = [](const auto& part) { return reinterpret_cast<uint8_t*>(part->Data()); };
    CanonRawSettings::Prefs settings;
    GetCanonAsShotSettings(bytes(clip1), clip1->Size(), bytes(clip2), clip2->Size(),
                           bytes(metadata), metadata->Size(), settings);
    return 0;
}
