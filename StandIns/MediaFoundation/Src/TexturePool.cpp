/*
 * Hands out samples whose pictures are slices of texture arrays, and takes a slice back when its
 * buffer is destroyed. A picture isn't written when its sample is made: the buffer keeps the
 * writer and runs it when somebody first asks for the texture, the rows or the view. Buffers share
 * ownership of their array, so pictures that are still open outlive the pool and its trimming.
 * Each array's bit mask of used slices is what the pool and the buffers have in common.
 */
#include "TexturePool.h"

#include "MediaFoundation/Transforms.h"

#include <Calls/Calls.h>
#include <COM/Object.h>
#include <Direct3D11/Machine.h>

#include <algorithm>
#include <atomic>
#include <bit>
#include <mutex>
#include <new>
#include <random>

namespace MediaFoundation {

using namespace FFmpegBridge;

namespace {

constexpr uint32_t kSlices = 4; // of an array
// One bit for each slice: (1 << 4) - 1 = 15, all four in use.
constexpr uint32_t kAllSlices = (1u << kSlices) - 1;

std::atomic<bool> gSpoils{false};

DXGI_FORMAT FormatOf(const VideoType& type) {
    return type.subtype == MFVideoFormat_P010 ? DXGI_FORMAT_P010 : DXGI_FORMAT_NV12;
}

void FillWithNoise(const PictureTarget& picture) {
    // Seeded alike each time, so the noise is the same in every run.
    std::minstd_rand random;
    for (int plane = 0; plane < 2; ++plane) {
        // The loop goes row by row, as rowSteps may be larger than rowBytes; the padding between
        // rows keeps its content.
        const PlaneSize size = SizeOfPlane(picture.format, picture.width, picture.height, plane);
        for (int y = 0; y < size.rows; ++y)
            std::generate_n(picture.planes[size_t(plane)] + y * picture.rowSteps[size_t(plane)],
                            size.rowBytes, [&] { return uint8_t(random() >> 8); });
    }
}

} // namespace

// One texture with kSlices pictures and the record of which are in use. The pool and each buffer
// made from it hold it together.
struct TexturePool::Array {
    Array(COM::Ref<ID3D11Texture2D> made, const VideoType& videoType)
        : texture(std::move(made)), type(videoType) {}

    // The number of slices when all are in use.
    uint32_t Take() {
        // The lowest clear bit is the first free slice: used = 0b0101 has one set bit at its low
        // end, which gives slice 1. Between this look and the setting of the bit other threads may
        // only clear bits, so the slice stays free; two threads taking at once would break that.
        const auto slice = uint32_t(std::countr_one(used.load()));
        if (slice < kSlices)
            used |= 1u << slice;
        return slice;
    }
    // May run on whichever thread lets go of the last reference, hence the atomic mask.
    void Release(uint32_t slice) { used &= ~(1u << slice); }

    PictureTarget PictureAt(uint32_t slice) const {
        // The second plane begins after all the rows of the first, counted as the texture's memory
        // has them: a pitch of 2048 and 1088 rows put it 2048 * 1088 = 2228224 bytes behind the
        // first. Both planes have the same pitch.
        const auto [address, pitch, rows] = Direct3D::TextureMemory(texture.Get(), slice);
        auto* const luma = static_cast<uint8_t*>(address);
        return {.format = type.subtype == MFVideoFormat_P010 ? kP010 : kNV12,
                .width = int(type.width),
                .height = int(type.height),
                .planes = {luma, luma + size_t(pitch) * rows},
                .rowSteps = {ptrdiff_t(pitch), ptrdiff_t(pitch)}};
    }

    const COM::Ref<ID3D11Texture2D> texture;
    const VideoType type;
    std::atomic<uint32_t> used{0}; // a bit for each slice
};

namespace {

// The buffer that stands for one slice. Whatever shows the picture's content goes through Finish
// first; index, type and lengths are known without it.
class TextureBuffer final : public COM::Object<IMFMediaBuffer, IMF2DBuffer, IMFDXGIBuffer> {
public:
    TextureBuffer(std::shared_ptr<TexturePool::Array> array, uint32_t slice, PictureWriter writer)
        : mArray(std::move(array)), mSlice(slice), mWriter(std::move(writer)) {}

    HRESULT GetResource(const GUID& interfaceId, void** resource) override {
        if (const auto failure = Calls::Enter("IMFDXGIBuffer.GetResource", E_FAIL))
            return HRESULT(*failure);
        // The texture is given out only with its picture in it, since nothing here would notice a
        // later read by the device.
        return Finish() ? mArray->texture->QueryInterface(interfaceId, resource) : E_FAIL;
    }
    HRESULT GetSubresourceIndex(uint32_t* index) override {
        if (const auto failure = Calls::Enter("IMFDXGIBuffer.GetSubresourceIndex", E_FAIL))
            return HRESULT(*failure);
        *index = mSlice;
        return S_OK;
    }

    HRESULT LockRows(uint8_t** topRow, int32_t* pitch) override {
        if (!Finish())
            return E_FAIL;
        const PictureTarget picture = mArray->PictureAt(mSlice);
        *topRow = picture.planes[0];
        *pitch = int32_t(picture.rowSteps[0]);
        return S_OK;
    }
    HRESULT UnlockRows() override { return S_OK; }
    HRESULT GetContiguousLength(uint32_t* length) override {
        const PictureTarget picture = mArray->PictureAt(mSlice);
        *length = uint32_t(PictureBytes(picture.format, picture.width, picture.height));
        return S_OK;
    }

    // Rows have padding here: LockRows.
    HRESULT Lock(uint8_t**, uint32_t*, uint32_t*) override { return E_NOTIMPL; }
    HRESULT Unlock() override { return E_NOTIMPL; }
    HRESULT SetCurrentLength(uint32_t) override { return E_NOTIMPL; }
    HRESULT GetCurrentLength(uint32_t* length) override { return GetContiguousLength(length); }
    HRESULT GetMaxLength(uint32_t* length) override { return GetContiguousLength(length); }

    const VideoType& GetType() const { return mArray->type; }
    std::optional<PictureView> GetPicture() {
        return Finish() ? std::optional<PictureView>(mArray->PictureAt(mSlice)) : std::nullopt;
    }

private:
    // The noise must come before the release: afterwards the slice may already belong to another
    // sample. If nobody has asked for the picture, its writer is dropped without having run.
    ~TextureBuffer() override {
        if (gSpoils)
            FillWithNoise(mArray->PictureAt(mSlice));
        mArray->Release(mSlice);
    }

    bool Finish() {
        // Held while writing, so that a second thread waits for the finished picture instead of
        // seeing half of it.
        const std::scoped_lock lock(mMutex);
        try {
            // Taking the writer out before the call makes it run once at most, even if it throws,
            // and lets go of what it has captured. Later calls return the remembered result, which
            // stays false after a failure.
            if (const PictureWriter writer = std::exchange(mWriter, nullptr))
                mIsGood = writer(mArray->PictureAt(mSlice));
        } catch (const std::bad_alloc&) { // not through the program
        }
        return mIsGood;
    }

    const Calls::Alive mAlive{"IMFDXGIBuffer"};
    const std::shared_ptr<TexturePool::Array> mArray;
    const uint32_t mSlice;
    std::mutex mMutex;
    PictureWriter mWriter; // until it has written
    bool mIsGood = false;
};

COM::Ref<IMFMediaBuffer> FirstBuffer(IMFSample& sample) {
    COM::Ref<IMFMediaBuffer> buffer;
    (void)sample.GetBufferByIndex(0, buffer.Receive());
    return buffer;
}

} // namespace

void SpoilReleasedPictures(bool isWanted) {
    // With this on, whoever reads a picture after releasing its sample finds noise instead of
    // content that happens to be still right.
    gSpoils = isWanted;
}

TexturePool::TexturePool(COM::Ref<ID3D11Device> device, const VideoType& type)
    : mDevice(std::move(device)), mType(type) {}

HRESULT TexturePool::AddArray() {
    const D3D11_TEXTURE2D_DESC description{.Width = mType.width,
                                           .Height = mType.height,
                                           .MipLevels = 1,
                                           .ArraySize = kSlices,
                                           .Format = FormatOf(mType),
                                           .SampleDesc = {1, 0},
                                           .Usage = D3D11_USAGE_DEFAULT,
                                           .BindFlags = D3D11_BIND_DECODER};
    COM::Ref<ID3D11Texture2D> texture;
    // A failure leaves the list of arrays as it was.
    const HRESULT result = mDevice->CreateTexture2D(&description, nullptr, texture.Receive());
    if (SUCCEEDED(result))
        mArrays.push_back(std::make_shared<Array>(std::move(texture), mType));
    return result;
}

HRESULT TexturePool::MakeSample(PictureWriter writer, COM::Ref<IMFSample>& sample) {
    const auto hasRoom = [](const auto& array) { return array->used != kAllSlices; };
    // The first array with room is taken, so that pictures gather at the front and those at the
    // back can empty.
    auto array = std::ranges::find_if(mArrays, hasRoom);
    if (array == mArrays.end()) {
        if (const HRESULT result = AddArray(); FAILED(result))
            return result;
        // Looked up anew, as adding to the vector may have moved its elements.
        array = mArrays.end() - 1;
    } else { // what stands behind was for a time when the program had more pictures open
        // If the first of four arrays is full, the second has room, the third is empty and the
        // fourth in use, the second is taken and only the third goes. Erasing begins behind the
        // chosen array, so its iterator stays valid.
        mArrays.erase(std::remove_if(array + 1, mArrays.end(),
                                     [](const auto& spare) { return spare->used == 0; }),
                      mArrays.end());
    }
    // Take surely finds a slice: the array had room, and only this thread takes any. From here the
    // buffer owns the slice, and if it can't be added to the sample, its destruction frees the
    // slice again.
    const COM::Ref<TextureBuffer> buffer =
        COM::Make<TextureBuffer>(*array, (*array)->Take(), std::move(writer));
    COM::Ref<IMFSample> made = MediaFoundation::MakeSample();
    const HRESULT result = made->AddBuffer(buffer.Get());
    if (SUCCEEDED(result))
        sample = std::move(made);
    return result;
}

std::optional<VideoType> FindType(IMFSample& sample) {
    const COM::Ref<IMFMediaBuffer> buffer = FirstBuffer(sample);
    // The cast gives null for buffers of other kinds and for a missing one, so both end as empty.
    const auto* const own = dynamic_cast<const TextureBuffer*>(buffer.Get());
    return own ? std::optional(own->GetType()) : std::nullopt;
}

std::optional<PictureView> FindPicture(IMFSample& sample) {
    const COM::Ref<IMFMediaBuffer> buffer = FirstBuffer(sample);
    auto* const own = dynamic_cast<TextureBuffer*>(buffer.Get());
    // The view points into the slice, so the caller must keep the sample while using it.
    return own ? own->GetPicture() : std::nullopt;
}

} // namespace MediaFoundation
