#include "MediaFoundation/Samples.h"

#include "AttributeStore.h"
#include "BufferMemory.h"
#include "MediaFoundation/LockedBuffer.h"
#include "MediaFoundation/Machine.h"
#include "Starts.h"

namespace MediaFoundation {

namespace {

class Attributes final : public WithAttributes<IMFAttributes> {
    const Calls::Alive mAlive{"IMFAttributes"};
};

class MediaType final : public WithAttributes<IMFMediaType> {
    const Calls::Alive mAlive{"IMFMediaType"};
};

class MemoryBuffer final : public COM::Object<IMFMediaBuffer> {
public:
    explicit MemoryBuffer(uint32_t size) : mMemory(size) {}

    bool HasMemory() const { return mMemory.Address(); }

    HRESULT Lock(uint8_t** data, uint32_t* maxLength, uint32_t* currentLength) override {
        if (const auto failure = Calls::Enter("IMFMediaBuffer.Lock", E_FAIL))
            return HRESULT(*failure);
        *data = mMemory.Address();
        if (maxLength)
            *maxLength = mMemory.Size();
        if (currentLength)
            *currentLength = mLength;
        ++mLocks;
        return S_OK;
    }
    HRESULT Unlock() override {
        if (const auto failure = Calls::Enter("IMFMediaBuffer.Unlock", E_FAIL))
            return HRESULT(*failure);
        if (mLocks == 0)
            return E_UNEXPECTED;
        --mLocks;
        return S_OK;
    }
    HRESULT GetCurrentLength(uint32_t* length) override {
        if (const auto failure = Calls::Enter("IMFMediaBuffer.GetCurrentLength", E_FAIL))
            return HRESULT(*failure);
        *length = mLength;
        return S_OK;
    }
    HRESULT SetCurrentLength(uint32_t length) override {
        if (const auto failure = Calls::Enter("IMFMediaBuffer.SetCurrentLength", E_FAIL))
            return HRESULT(*failure);
        if (length > mMemory.Size())
            return E_INVALIDARG;
        mLength = length;
        return S_OK;
    }
    HRESULT GetMaxLength(uint32_t* length) override {
        *length = mMemory.Size();
        return S_OK;
    }

private:
    const Calls::Alive mAlive{"IMFMediaBuffer"};
    const BufferMemory mMemory;
    uint32_t mLength = 0;
    uint32_t mLocks = 0;
};

HRESULT MakeMemoryBuffer(uint32_t size, COM::Ref<IMFMediaBuffer>& buffer) {
    COM::Ref<MemoryBuffer> made = COM::Make<MemoryBuffer>(size);
    if (!made->HasMemory())
        return E_OUTOFMEMORY;
    buffer = std::move(made);
    return S_OK;
}

class Sample final : public WithAttributes<IMFSample> {
public:
    HRESULT GetTime(int64_t* time) override {
        if (!mTime)
            return kNoSuchValue;
        *time = *mTime;
        return S_OK;
    }
    HRESULT SetTime(int64_t time) override {
        if (const auto failure = Calls::Enter("IMFSample.SetTime", E_FAIL))
            return HRESULT(*failure);
        mTime = time;
        return S_OK;
    }
    HRESULT GetBufferCount(uint32_t* count) override {
        if (const auto failure = Calls::Enter("IMFSample.GetBufferCount", E_FAIL))
            return HRESULT(*failure);
        *count = uint32_t(mBuffers.size());
        return S_OK;
    }
    HRESULT GetBufferByIndex(uint32_t index, IMFMediaBuffer** buffer) override {
        if (const auto failure = Calls::Enter("IMFSample.GetBufferByIndex", E_FAIL))
            return HRESULT(*failure);
        if (index >= mBuffers.size())
            return E_INVALIDARG;
        *buffer = COM::Ref(mBuffers[index]).Detach();
        return S_OK;
    }
    HRESULT AddBuffer(IMFMediaBuffer* buffer) override {
        if (const auto failure = Calls::Enter("IMFSample.AddBuffer", E_FAIL))
            return HRESULT(*failure);
        if (!buffer)
            return E_POINTER;
        mBuffers.push_back(COM::Ref<IMFMediaBuffer>::Share(buffer));
        return S_OK;
    }
    HRESULT ConvertToContiguousBuffer(IMFMediaBuffer** buffer) override {
        if (const auto failure = Calls::Enter("IMFSample.ConvertToContiguousBuffer", E_FAIL))
            return HRESULT(*failure);
        if (mBuffers.empty())
            return E_UNEXPECTED;
        if (mBuffers.size() > 1)
            if (const HRESULT result = Join(); FAILED(result))
                return result;
        *buffer = COM::Ref(mBuffers.front()).Detach();
        return S_OK;
    }

private:
    HRESULT Join() {
        std::vector<uint8_t> bytes;
        for (const COM::Ref<IMFMediaBuffer>& buffer : mBuffers) {
            const LockedBuffer locked(buffer);
            if (FAILED(locked.Result()))
                return locked.Result();
            bytes.insert(bytes.end(), locked.Content().begin(), locked.Content().end());
        }
        if (bytes.size() > UINT32_MAX)
            return E_OUTOFMEMORY;
        COM::Ref<IMFMediaBuffer> joined;
        if (const HRESULT result = MakeMemoryBuffer(uint32_t(bytes.size()), joined); FAILED(result))
            return result;
        const LockedBuffer locked(joined);
        if (FAILED(locked.Result()))
            return locked.Result();
        std::ranges::copy(bytes, locked.Room().begin());
        if (const HRESULT result = joined->SetCurrentLength(uint32_t(bytes.size())); FAILED(result))
            return result;
        mBuffers = {joined};
        return S_OK;
    }

    const Calls::Alive mAlive{"IMFSample"};
    std::optional<int64_t> mTime;
    std::vector<COM::Ref<IMFMediaBuffer>> mBuffers;
};

} // namespace

COM::Ref<IMFAttributes> MakeAttributes() {
    return COM::Make<Attributes>();
}

COM::Ref<IMFMediaType> MakeMediaType() {
    return COM::Make<MediaType>();
}

COM::Ref<IMFSample> MakeSample() {
    return COM::Make<Sample>();
}

} // namespace MediaFoundation

using namespace MediaFoundation;

HRESULT MFCreateMediaType(IMFMediaType** type) {
    const HRESULT result = EnterStarted("MFCreateMediaType");
    if (SUCCEEDED(result))
        *type = MakeMediaType().Detach();
    return result;
}

HRESULT MFCreateSample(IMFSample** sample) {
    const HRESULT result = EnterStarted("MFCreateSample");
    if (SUCCEEDED(result))
        *sample = MakeSample().Detach();
    return result;
}

HRESULT MFCreateMemoryBuffer(uint32_t size, IMFMediaBuffer** buffer) {
    COM::Ref<IMFMediaBuffer> made;
    HRESULT result = EnterStarted("MFCreateMemoryBuffer");
    if (SUCCEEDED(result))
        result = MakeMemoryBuffer(size, made);
    if (SUCCEEDED(result))
        *buffer = made.Detach();
    return result;
}
