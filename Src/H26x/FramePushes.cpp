// Frames and sound on their way to the encoders.
#include "H26x/Answers.h"
#include "H26x/AudioPipe.h"
#include "H26x/InlineMux.h"
#include "H26x/PixelFormatChoice.h"
#include "H26x/Rec2020Frames.h"
#include "H26x/Stopwatch.h"
#include "H26x/StreamSettings.h"

#include "Framework/PixelRows.h"
#include "Framework/Trace.h"

#include <Hessar/AudioEncoder.h>
#include <Kep/File.h>
#include <Pelmora/Pelmora.h>
#include <quoncore/allocator.h>
#include <Tarvel/KPix.h>

#include <limits>

using namespace quonmediatypes;

namespace Wendrix {

using namespace H26x;

// After the first failure nothing is encoded any more.
int32_t H26xCodec::Push(const std::function<int32_t()>& push) {
    if (mEncodeError)
        return kExport_EncodeError;
    if (mResult)
        return Fail(kExport_EncodeError, "the export has ended");
    const auto alive = weak_from_this().lock(); // the host's sink may drop the session
    mIsPushing = true;
    const int32_t result = AnswerExceptions(push, kExport_EncodeError);
    mIsPushing = false;
    if (result != kExport_Success && result != kExport_NotThisWay)
        mEncodeError = true;
    return result;
}

int32_t H26xCodec::PushVideoFrame(const char* pixels, int32_t rowBytes, int32_t width,
                                  int32_t height) {
    return Push([&] { return PushFrame(pixels, rowBytes, width, height); });
}

int32_t H26xCodec::PushFrame(const char* pixels, int32_t rowBytes, int32_t width, int32_t height) {
    if (!EncodingVideo())
        return kExport_NotThisWay;
    const PixelFormat format = Pelmora::SDKToMorlundPixelFormat(mPixelFormat);
    if (!pixels || width != mWidth || height != mHeight || !RowsFit(format, rowBytes, width))
        return Fail(kExport_EncodeError, "a frame of another size or format than the session's");
    if (!NeedsRec2020Conversion(format))
        return EncodeRows(pixels, rowBytes);

    const int32_t convertedRowBytes = UncompressedPixelFormatRowBytes(format, width);
    const auto memory =
        quoncore::allocator::RecycledMemory::Create(PixelFormatSize(format, width, height));
    const FrameRows from{const_cast<char*>(pixels), rowBytes, format};
    const FrameRows to{memory->Data(), convertedRowBytes, format};
    if (!to.pixels || !ConvertFrameForHDR(from, to, width, height, mHDR))
        return Fail(kExport_EncodeError, "no conversion to Rec. 2020 from ", format);
    return EncodeRows(to.pixels, convertedRowBytes);
}

int32_t H26xCodec::EncodeRows(const void* pixels, int32_t rowBytes) {
    if (mHWCodecHelper)
        return mHWCodecHelper->EncodeFrameBuffer(pixels, rowBytes, mWidth, mHeight)
                   ? kExport_Success
                   : kExport_EncodeError;
    if (!mPassStarted)
        return Fail(kExport_EncodeError, "a frame before the first pass");
    // Encoders read beyond the notes of the first pass.
    if (mPass > 0 && mPassFrames[1] == mPassFrames[0])
        return Fail(kExport_EncodeError, "more frames than the first pass had");
    const int32_t result = PutSoftwareFrame(pixels, rowBytes, SoftwarePictureCode(mPixelFormat));
    if (result != kExport_Success)
        return Fail(ExportResult(result), "the encoder refuses a frame: ", result);
    ++mPassFrames[size_t(mPass)];
    return result;
}

bool H26xCodec::NeedsRec2020Conversion(const PixelFormat& format) const {
    return mRec2020 && !mHostColorCodes && format.Matrix() != StreamMatrix(mHDR);
}

int32_t H26xCodec::PushVideoFrameKPix(KPixHand) {
    return kExport_NotThisWay;
}

int32_t H26xCodec::PushVideoFrameKPixWithRepeatCount(KPixHand, int32_t) {
    return kExport_NotThisWay;
}

int32_t H26xCodec::PushPixelBuffer(KPixHand frame, int32_t repeatCount) {
    return Push([&] {
        if (!mHWCodecHelper)
            return int32_t{kExport_NotThisWay};
        Rect bounds;
        kpixGetBounds(frame, &bounds);
        if (bounds.Width() != mWidth || bounds.Height() != mHeight)
            return Fail(kExport_EncodeError, "a pixel buffer of another size than the session's");
        const PixelFormat format = Tarvel::GetUnderlyingVideoFramePixelFormat(frame);
        if (NeedsRec2020Conversion(format))
            return EncodeRec2020PixelBuffer(frame, repeatCount);
        if (NeedsOwnFormat(format))
            return EncodeConvertedPixelBuffer(frame, repeatCount);
        return mHWCodecHelper->EncodeFrame(frame, repeatCount);
    });
}

bool H26xCodec::NeedsOwnFormat(const PixelFormat& format) const {
    if (mHWCodecHelper->GetVendor() != CodecVendor::Intel) // others take no pixel buffers at all
        return false;
    if (mHostColorCodes) // then the matrix is the codes' one, whatever the format is called
        return !format.IsYCbCr();
    return !mRec2020 && !CanStandFor(format, Pelmora::SDKToMorlundPixelFormat(mPixelFormat));
}

int32_t H26xCodec::EncodeConvertedPixelBuffer(KPixHand frame, int32_t repeatCount) {
    PixelFormat format = Pelmora::SDKToMorlundPixelFormat(mPixelFormat);
    if (mHostColorCodes)
        format = PackedFormat(mSEIColorCodes.matrix, format.Depth());
    const Rect picture{0, 0, mWidth, mHeight};
    const Tarvel::KPixOwner converted = Tarvel::CreateKPix(format, mWidth, mHeight);
    if (!converted ||
        kpixCopy(frame, converted.get(), &picture, &picture, 0) != Tarvel::kResult_Success)
        return Fail(kExport_EncodeError, "no conversion to the stream's colours from ",
                    Tarvel::GetUnderlyingVideoFramePixelFormat(frame));
    return mHWCodecHelper->EncodeFrame(converted.get(), repeatCount);
}

int32_t H26xCodec::EncodeRec2020PixelBuffer(KPixHand frame, int32_t repeatCount) {
    KPixHand created = nullptr;
    if (mPixCreatorSuite)
        mPixCreatorSuite->CreateKPix(&created, kKPixAccess_ReadWrite, mPixelFormat, mWidth, mHeight,
                                     false, 0, mPixelAspectRatio.GetNumerator(),
                                     mPixelAspectRatio.GetDenominator());
    const Tarvel::KPixOwner converted(created);
    const auto rowsOf = [&](KPixHand pixels) {
        const PixelFormat format = Tarvel::GetUnderlyingVideoFramePixelFormat(pixels);
        const auto rows = Framework::FindPixelRows(pixels, format, mWidth, mHeight);
        return rows ? FrameRows{rows->top, int32_t(rows->step), format} : FrameRows{};
    };
    const FrameRows from = rowsOf(frame), to = rowsOf(converted.get());
    if (!from.pixels || !to.pixels || !ConvertFrameForHDR(from, to, mWidth, mHeight, mHDR))
        return Fail(kExport_EncodeError, "no conversion to Rec. 2020 from ", from.format);
    return mHWCodecHelper->EncodeFrame(converted.get(), repeatCount);
}

int32_t H26xCodec::PushAudioBuffer(const char* data, uint64_t size) {
    const auto alive = weak_from_this().lock();
    const Stopwatch time(mAudioEncodeMilliseconds);
    return Push([&] { return EncodeAudio(data, size); });
}

int32_t H26xCodec::EncodeAudio(const char* data, uint64_t size) {
    if (!mAudioEncoder)
        return kExport_Success;
    AudioEncoder::Bytes encoded;
    if ((!data && size > 0) || size > std::numeric_limits<uint32_t>::max() ||
        mAudioEncoder->Encode(data, uint32_t(size), encoded) != 0)
        return Fail(kExport_AudioEncoderFailed, "the audio encoder refused a buffer of ", size);
    // Sound may come before the first pass; its times reach only a multiplexer that is there.
    if (mMuxesMeanwhile && !mInlineMux && !StartInlineMux())
        return Fail(kExport_AudioPipeFull, "the multiplexer doesn't start");
    return WriteAudioToPipe(encoded);
}

int32_t H26xCodec::WriteAudioToPipe(const std::vector<uint8_t>& encoded) {
    if (encoded.empty() || !mAudioPipe || mAudioPipe->Write(encoded))
        return kExport_Success;
    return Fail(kExport_AudioPipeFull, "nobody takes the sound, or the disk is full");
}

uint32_t H26xCodec::NumAudioChannelsWanted(uint32_t offered) const {
    return mAudioEncoder ? mAudioEncoder->GetChannelCountFor(offered) : 0;
}

bool H26xCodec::WantsCustomAudioChannelLayout(std::vector<AudioChannelDescription>& layout) const {
    return mAudioEncoder && mAudioEncoder->WantsCustomChannelLayout(layout);
}

void H26xCodec::SetHWFrameCompletionCallback(const TickTime& start, const TickTime& end,
                                             const KrSDKKPixCreatorSuite* creator) {
    mFrameCompletion = [weak = std::weak_ptr<H26xCodec>(shared_from_this())](
                           bool succeeded, int64_t time, int64_t unitsPerSecond,
                           std::shared_ptr<const exporter::EncodedBuffer> buffer) {
        if (const auto session = weak.lock())
            session->OnHWFrameCompleted(succeeded, {time, unitsPerSecond}, buffer.get());
    };
    mHWCodecHelper->SetFrameCompletionCallback(start, end, creator, &mFrameCompletion);
}

void H26xCodec::OnHWFrameCompleted(bool succeeded, const TickTime& time,
                                   const exporter::EncodedBuffer* buffer) {
    const std::scoped_lock lock(mCompletionMutex);
    if (!succeeded || !buffer || !buffer->data || buffer->size == 0 || mEncodeError) {
        if (!mEncodeError.exchange(true))
            WENDRIX_TRACE(1, "H26xCodec",
                          "HWFrameCompletionCallback received an error from the HW encoder, "
                          "exiting the export");
    } else if (mInlineMux) {
        if (!mInlineMux->WriteAccessUnit(*buffer, time))
            FailSession(mEncodeError, "the multiplexer takes no more pictures");
    } else {
        const size_t written = mHWOutputFile ? mHWOutputFile->Write(buffer->data, buffer->size) : 0;
        if (written != buffer->size) {
            WENDRIX_TRACE(1, "H26xCodec",
                          "Bytes written is not the same as the buffer size, this is an "
                          "unrecoverable error. Bytes written = "
                              << written << "; BufferSize = " << buffer->size);
            mEncodeError = true;
        }
    }
}

} // namespace Wendrix
