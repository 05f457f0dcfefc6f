/*
 * Does for every transform what doesn't depend on its kind: checks arguments, keeps the two types
 * and guards the order of calls. The input type must be set before the output type, and both
 * before samples go in or out. The public methods first pass Enter, then hand the real decisions
 * to the virtual methods of the derived class. Types change only after all checks have passed, so
 * a refused call leaves the earlier choice in force.
 */
#include "Transform.h"

#include <new>

namespace MediaFoundation {

namespace {

// Exceptions stay inside, as a platform's objects keep them.
template<class Operation>
HRESULT TellMemory(const Operation& operation) {
    // Memory that runs out in TakeSample or GiveSample becomes a result here and doesn't unwind
    // into the program.
    try {
        return operation();
    } catch (const std::bad_alloc&) {
        return E_OUTOFMEMORY;
    }
}

} // namespace

HRESULT Transform::Enter(const char* operation, uint32_t stream) const {
    // Comes before the check of the stream, so calls with a wrong stream are counted as well, and
    // a failure asked for wins over E_INVALIDARG.
    if (const auto failure = Calls::Enter(mName + '.' + operation, E_FAIL))
        return HRESULT(*failure);
    return stream == 0 ? S_OK : E_INVALIDARG;
}

HRESULT Transform::GetStreamCount(uint32_t* inputs, uint32_t* outputs) {
    const HRESULT result = Enter("GetStreamCount");
    if (SUCCEEDED(result))
        *inputs = *outputs = 1;
    return result;
}

HRESULT Transform::GetInputStreamInfo(uint32_t stream, InputStreamInfo* info) {
    const HRESULT result = Enter("GetInputStreamInfo", stream);
    if (SUCCEEDED(result))
        *info = {.cbSize = LeastInputBytes()};
    return result;
}

HRESULT Transform::GetOutputStreamInfo(uint32_t stream, OutputStreamInfo* info) {
    const HRESULT result = Enter("GetOutputStreamInfo", stream);
    if (SUCCEEDED(result))
        *info = DescribeOutput();
    return result;
}

HRESULT Transform::GetAttributes(IMFAttributes** attributes) {
    const HRESULT result = Enter("GetAttributes");
    // Detaching a copy gives the caller a reference of its own, while the member keeps its one.
    if (SUCCEEDED(result))
        *attributes = COM::Ref(mAttributes).Detach();
    return result;
}

HRESULT Transform::GetOutputAvailableType(uint32_t stream, uint32_t index, IMFMediaType** type) {
    if (const HRESULT result = Enter("GetOutputAvailableType", stream); FAILED(result))
        return result;
    // OfferOutputType relies on an input type being set.
    if (!mInputType)
        return kTypeNotSet;
    const std::optional<VideoType> offered = OfferOutputType(index);
    if (!offered)
        return kNoMoreTypes;
    *type = DescribeVideo(*offered).Detach();
    return S_OK;
}

HRESULT Transform::GetOutputCurrentType(uint32_t stream, IMFMediaType** type) {
    if (const HRESULT result = Enter("GetOutputCurrentType", stream); FAILED(result))
        return result;
    if (!mWholeOutputType)
        return kTypeNotSet;
    // The program gets a copy, so that changing it doesn't change the type in force.
    COM::Ref<IMFMediaType> copy = MakeMediaType();
    const HRESULT result = mWholeOutputType->CopyAllItems(copy.Get());
    if (SUCCEEDED(result))
        *type = copy.Detach();
    return result;
}

// A new input type takes the output's away: they are one choice.
HRESULT Transform::SetInputType(uint32_t stream, IMFMediaType* type, uint32_t) {
    if (const HRESULT result = Enter("SetInputType", stream); FAILED(result))
        return result;
    // A null type isn't read as a wish to clear the type; it is refused like one that can't be
    // read.
    const std::optional<VideoType> video = type ? ReadVideoType(*type) : std::nullopt;
    if (!video || !TakesInputType(*video))
        return kRefusedType;
    mInputType = video;
    // Must be empty before TypesChanged, since a derived class can tell by it that the input type
    // has changed and not the output's.
    mOutputType.reset();
    mWholeOutputType = {};
    // Samples taken under the old type go, as they would be processed under the new one.
    Flush();
    TypesChanged();
    return S_OK;
}

HRESULT Transform::SetOutputType(uint32_t stream, IMFMediaType* type, uint32_t) {
    if (const HRESULT result = Enter("SetOutputType", stream); FAILED(result))
        return result;
    if (!mInputType)
        return kTypeNotSet;
    const std::optional<VideoType> video = type ? ReadVideoType(*type) : std::nullopt;
    if (!video || !TakesOutputType(*video))
        return kRefusedType;
    // Copied before anything is stored, so that a failure leaves both members as they were and
    // they can't disagree. Later changes by the program to its own object have no effect either.
    COM::Ref<IMFMediaType> copy = MakeMediaType();
    if (const HRESULT result = type->CopyAllItems(copy.Get()); FAILED(result))
        return result;
    mOutputType = video;
    mWholeOutputType = std::move(copy);
    // No Flush here, unlike for the input type: a sample that waits stays and can come out in the
    // new type.
    TypesChanged();
    return S_OK;
}

HRESULT Transform::ProcessMessage(MFTMessage message, uintptr_t parameter) {
    if (const HRESULT result = Enter("ProcessMessage"); FAILED(result))
        return result;
    switch (message) {
    case MFT_MESSAGE_COMMAND_FLUSH:
        Flush();
        return S_OK;
    case MFT_MESSAGE_SET_D3D_MANAGER:
        // The parameter is the manager's address; zero arrives as a null manager.
        return SetDeviceManager(reinterpret_cast<IMFDXGIDeviceManager*>(parameter));
    case MFT_MESSAGE_NOTIFY_RELEASE_RESOURCES:
        ReleaseResources();
        return S_OK;
    case MFT_MESSAGE_NOTIFY_END_OF_STREAM:
        EndStream();
        return S_OK;
    case MFT_MESSAGE_NOTIFY_START_OF_STREAM:
    // Nothing to prepare, as these notices change no state here.
    case MFT_MESSAGE_NOTIFY_BEGIN_STREAMING:
        return S_OK;
    }
    return E_NOTIMPL;
}

HRESULT Transform::ProcessInput(uint32_t stream, IMFSample* sample, uint32_t) {
    if (const HRESULT result = Enter("ProcessInput", stream); FAILED(result))
        return result;
    if (!sample)
        return E_POINTER;
    if (!mInputType || !mOutputType)
        return kTypeNotSet;
    // Share adds a reference, so the sample stays alive after the program has released its own.
    return TellMemory([&] { return TakeSample(COM::Ref<IMFSample>::Share(sample)); });
}

HRESULT Transform::ProcessOutput(uint32_t, uint32_t count, OutputBuffer* outputs,
                                 uint32_t* status) {
    if (const HRESULT result = Enter("ProcessOutput"); FAILED(result))
        return result;
    if (count != 1 || !outputs || outputs->stream != 0)
        return E_INVALIDARG;
    if (status)
        *status = 0;
    if (!mInputType || !mOutputType)
        return kTypeNotSet;
    // Noted before GiveSample, which may fill an empty reference, so that afterwards the two cases
    // can still be told apart.
    const bool isProvided = outputs->sample;
    COM::Ref<IMFSample> sample = COM::Ref<IMFSample>::Share(outputs->sample);
    const HRESULT result = TellMemory([&] { return GiveSample(sample); });
    // A sample made here passes to the caller with its reference. For one that the caller brought,
    // the pointer stays and only the local reference ends.
    if (SUCCEEDED(result) && !isProvided)
        outputs->sample = sample.Detach();
    return result;
}

} // namespace MediaFoundation
