#include "MicrosoftMF/ProResRawFrames.h"

#include "Framework/ConvertInPieces.h"
#include "Framework/Trace.h"
#include "MicrosoftMF/ProResRawTransform.h"

#include <Pelmora/Pelmora.h>
#include <Plexar/Convert.h>
#include <Tarvel/CustomMemoryFrame.h>
#include <Tarvel/KPix.h>

#include <memory>

namespace Wendrix::ProResRaw {

using Dravik::ProResRawBayeredHeader;

namespace {

constexpr KrPixelFormat kBayeredFormat = quonmediatypes::FourCharacterCode("@PRB");

// Empty on failure.
COM::Ref<IMFMediaBuffer> GetWholeBuffer(IMFSample& sample) {
    uint32_t count = 0;
    if (FAILED(sample.GetBufferCount(&count)))
        WENDRIX_TRACE(6, kProResRawTrace, "PopulateKPix: GetBufferCount failed ");
    else if (count == 0)
        WENDRIX_TRACE(6, kProResRawTrace, "PopulateKPix: OutputBuffer count is zero ");
    COM::Ref<IMFMediaBuffer> buffer;
    if (FAILED(sample.ConvertToContiguousBuffer(buffer.Receive())))
        WENDRIX_TRACE(6, kProResRawTrace, "PopulateKPix: ConvertToContiguousBuffer() failed ");
    if (!buffer)
        WENDRIX_TRACE(6, kProResRawTrace, " Decoder: MediaBuffer is NULL nothing to populateKPix");
    return buffer;
}

// 0 on failure.
uint32_t GetLength(const COM::Ref<IMFMediaBuffer>& buffer) {
    uint32_t length = 0;
    const COM::Ref<IMF2DBuffer> inRows = buffer.Query<IMF2DBuffer>();
    if (FAILED(inRows ? inRows->GetContiguousLength(&length) : buffer->GetCurrentLength(&length))) {
        WENDRIX_TRACE(6, kProResRawTrace, "PopulateKPix: GetCurrentLength() failed ");
        return 0;
    }
    return length;
}

// A picture in a buffer, while this lives.
class LockedRows {
public:
    LockedRows(const COM::Ref<IMFMediaBuffer>& buffer, int32_t rowBytes)
        : mInRows(buffer.Query<IMF2DBuffer>()), mBuffer(buffer), mRowBytes(rowBytes) {
        const HRESULT result =
            mInRows ? mInRows->LockRows(&mTop, &mRowBytes) : mBuffer->Lock(&mTop, nullptr, nullptr);
        mIsLocked = SUCCEEDED(result);
        if (!mIsLocked)
            WENDRIX_TRACE(6, "MFDecoder", "PopulateKPix: Lock failed ");
    }
    ~LockedRows() {
        if (mIsLocked && mInRows)
            mInRows->UnlockRows();
        else if (mIsLocked)
            mBuffer->Unlock();
    }
    LockedRows(const LockedRows&) = delete;
    LockedRows& operator=(const LockedRows&) = delete;

    bool IsLocked() const { return mIsLocked; }
    const uint8_t* Row(int32_t y) const { return mTop + ptrdiff_t(mRowBytes) * y; }
    int32_t RowBytes() const { return mRowBytes; }

private:
    const COM::Ref<IMF2DBuffer> mInRows;
    const COM::Ref<IMFMediaBuffer> mBuffer;
    uint8_t* mTop = nullptr;
    int32_t mRowBytes;
    bool mIsLocked = false;
};

void SafeRelease(IUnknown* object) {
    if (!object)
        return;
    const uint32_t left = object->Release();
    WENDRIX_TRACE(10, kProResRawTrace, "SafeRelease ref count " << left);
}

std::shared_ptr<ProResRawBayeredHeader> AllocateHeaderWithCustomDeleter() {
    return {new ProResRawBayeredHeader, [](ProResRawBayeredHeader* header) {
                SafeRelease(header->sample);
                delete header;
            }};
}

} // namespace

bool WriteDeveloped(IMFSample& developed, bool needsCurve, int32_t width, int32_t height,
                    const Framework::PixelRows& rows) {
    constexpr int32_t kPixelBytes = 4 * sizeof(float);
    const COM::Ref<IMFMediaBuffer> buffer = GetWholeBuffer(developed);
    if (!buffer || GetLength(buffer) != uint64_t(kPixelBytes) * uint32_t(width) * uint32_t(height))
        return false;
    const LockedRows source(buffer, kPixelBytes * width);
    if (!source.IsLocked())
        return false;

    using namespace quonmediatypes;
    const auto linear = Plexar_QUONPixelFormatToPlexarPixelFormat(kPixelFormat_BGxL);
    const auto target =
        needsCurve ? Plexar_QUONPixelFormatToPlexarPixelFormat(kPixelFormat_BGrx) : linear;
    return Framework::ConvertInPieces(size_t(source.RowBytes()), height, [&](int first, int count) {
        return Plexar_Convert(source.Row(first), source.RowBytes(), linear, rows.Row(first),
                              int32_t(rows.step), target, width, count, 4) == kPlexar_Success;
    });
}

KPixHand NewBayeredFrame(const SensorPicture& picture) {
    const COM::Ref<IMFMediaBuffer> buffer = GetWholeBuffer(*picture.sample);
    const uint32_t length = buffer ? GetLength(buffer) : 0;
    if (length == 0)
        return nullptr;
    const auto header = AllocateHeaderWithCustomDeleter();
    header->pixelFormat = picture.format;
    header->width = picture.width;
    header->height = picture.height;
    header->byteCount = length;
    header->isReducedSize = picture.isReducedSize;
    header->settings = picture.settings;
    header->sample = COM::Ref(picture.sample).Detach();
    return Tarvel::NewKPixFromVideoFrame(Tarvel::CreateCustomMemoryVideoFrame(
        Pelmora::SDKToMorlundPixelFormat(kBayeredFormat), header, length, int32_t(picture.width),
        int32_t(picture.height), length, {1, 1}, Pelmora::ColorSpaces::OR709));
}

} // namespace Wendrix::ProResRaw
