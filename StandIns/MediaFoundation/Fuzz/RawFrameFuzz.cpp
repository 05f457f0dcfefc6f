// A frame of 32 x 24 pixels behind two bytes: how often its sides are halved, and the color code.
#include "MediaFoundation/LockedBuffer.h"
#include "MediaFoundation/ProResRaw.h"
#include "MediaFoundation/Transforms.h"

#include <algorithm>

using namespace MediaFoundation;
using namespace MediaFoundation::ProResRaw;

namespace {

// Both sides can be halved three times without a remainder: 32 x 24 goes to 16 x 12, 8 x 6 and 4 x
// 3.
constexpr uint32_t kWidth = 32, kHeight = 24;

COM::Ref<IMFSample> MakeSample(uint32_t size) {
    COM::Ref<IMFSample> sample;
    COM::Ref<IMFMediaBuffer> buffer;
    MFCreateSample(sample.Receive());
    MFCreateMemoryBuffer(size, buffer.Receive());
    sample->AddBuffer(buffer.Get());
    // A buffer's current length is kept apart from its capacity, so it is set to cover all bytes
    // that the caller will write.
    buffer->SetCurrentLength(size);
    return sample;
}

COM::Ref<IMFTransform> OpenTransform(const GUID& classId, const GUID& input, uint32_t inputShift,
                                     const GUID& output, uint32_t outputShift) {
    void* object = nullptr;
    CoCreateInstance(classId, nullptr, CLSCTX_INPROC_SERVER, IMFTransform::kId, &object);
    auto transform = COM::Ref<IMFTransform>::Adopt(static_cast<IMFTransform*>(object));
    const auto type = [](const GUID& subtype, uint32_t shift) {
        COM::Ref<IMFMediaType> made = MakeMediaType();
        made->SetGUID(MF_MT_MAJOR_TYPE, MFMediaType_Video);
        made->SetGUID(MF_MT_SUBTYPE, subtype);
        // The cast comes first, since a 32-bit width can't be shifted by 32. With shift 1 this
        // packs 16 above 12.
        made->SetUINT64(MF_MT_FRAME_SIZE, uint64_t(kWidth >> shift) << 32 | kHeight >> shift);
        return made;
    };
    transform->SetInputType(0, type(input, inputShift).Get(), 0);
    transform->SetOutputType(0, type(output, outputShift).Get(), 0);
    return transform;
}

// The transform itself says how large the output buffer has to be. The answer is empty when no
// picture came out.
COM::Ref<IMFSample> Process(IMFTransform& transform, IMFSample& input) {
    OutputStreamInfo info;
    transform.GetOutputStreamInfo(0, &info);
    COM::Ref<IMFSample> output = MakeSample(info.cbSize);
    OutputBuffer buffer{.sample = output.Get()};
    transform.ProcessInput(0, &input, 0);
    return SUCCEEDED(transform.ProcessOutput(0, 1, &buffer, nullptr)) ? output : nullptr;
}

struct Road {
    // The decoder's output type and the debayer's input type have to agree in subtype and size, so
    // both follow from the same shift.
    explicit Road(uint32_t shift)
        : decoder(OpenTransform(kDecoder, kAprh, 0, shift == 0 ? kBp16 : kBp64, shift)),
          debayer(OpenTransform(kDebayer, shift == 0 ? kBp16 : kBp64, shift, kDeveloped, shift)) {}

    COM::Ref<IMFTransform> decoder, debayer;
};

} // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    static const bool isStarted = [] {
        InstallTransforms();
        return SUCCEEDED(CoInitializeEx(nullptr, COINIT_MULTITHREADED)) &&
               SUCCEEDED(MFStartup(MF_VERSION, MFSTARTUP_LITE));
    }();
    if (!isStarted || size < 2)
        return 0;
    const uint32_t shift = data[0] % 4;
    // Opened at the first input that gets here, after the start above, which creating objects
    // needs. They are then kept, so one input's frame meets transforms that earlier inputs have
    // used.
    static const Road roads[] = {Road(0), Road(1), Road(2), Road(3)};
    const COM::Ref<IMFSample> frame = MakeSample(uint32_t(size - 2));
    COM::Ref<IMFMediaBuffer> buffer;
    frame->GetBufferByIndex(0, buffer.Receive());
    // The temporary lock lasts to the end of this statement, so the buffer is unlocked again
    // before the decoder gets it.
    std::copy_n(data + 2, size - 2, LockedBuffer(buffer).Room().data());
    const COM::Ref<IMFSample> decoded = Process(*roads[shift].decoder, *frame);
    if (!decoded)
        return 0;
    // Gives 0 to 9, and so also 1 and 9, which lie outside the documented codes.
    decoded->SetUINT32(kColorPrimaries, data[1] % 10);
    Process(*roads[shift].debayer, *decoded);
    return 0;
}
