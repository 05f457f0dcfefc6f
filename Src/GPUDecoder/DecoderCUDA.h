// H.264 decoded by the vendor's library, in the memory of a CUDA device.
#pragma once

#include "GPUDecoder/DecoderBase.h"
#include "GPUDecoder/DecoderLibrary.h"
#include "GPUDecoder/DecodeSurfaces.h"
#include "GPUDecoder/SurfaceCopy.h"

#include <list>
#include <optional>

namespace Wendrix {

// Two threads, while there is work: one feeds a group of pictures to the driver's parser and
// decodes them, the other copies them into frames, in display order.
class DecoderCUDA final : public DecoderBase {
public:
    // The device needs to be a CUDA device, and the library to be there.
    explicit DecoderCUDA(const std::shared_ptr<Dravik::Device>& device,
                         std::shared_ptr<const GPUDecoder::DecoderLibrary> library =
                             GPUDecoder::GetDecoderLibrary());
    ~DecoderCUDA() override;

    static bool IsAvailable(const std::shared_ptr<Dravik::Device>& device);
    static bool CanDecode(const std::shared_ptr<Dravik::Device>& device,
                          const quonmediatypes::Rect& frame, int64_t frameDuration, uint32_t codec);
    static bool LoadCuvid(); // whether the library is there

    void TerminateAndFlush() override;
    bool IsStopped() const { return IsExecutorStopping(); }

    // Of a picture that is shown so long after its group's first one, by a clock of 27 MHz. Without
    // a rate 30 pictures a second count.
    static int64_t FrameNumberFromTimestamp(int64_t timestamp, const CUVIDEOFORMAT::Rate& rate,
                                            int64_t firstFrameNumber);

    static constexpr size_t kMostDecoders = 6;

protected:
    std::shared_ptr<Dravik::Event> GetCompletionEvent() override;
    quonmediatypes::PixelFormat GetOutputPixelFormat(const Tarvel::VideoFrameRef& source,
                                                     quonmediatypes::FieldType fieldType) override;
    uint64_t GetFrameMemorySize(uint64_t width, uint64_t height) override;
    void ProcessDecodeRequest(const std::shared_ptr<const DecodeRequest>& request) override {
        DecodeGOP(request);
    }

private:
    // The driver's objects hold the library, and decoders their lock.
    template<typename Handle>
    using Owner = std::shared_ptr<std::remove_pointer_t<Handle>>;

    struct PictureCopy;
    struct CachedDecoder {
        quoncore::utility::Guid key;
        Owner<CUvideodecoder> decoder;
    };

    // A group that lacked the requested picture. Who plays a file that was cut short asks for all
    // that is lost, and the group needn't be decoded each time.
    struct ShortGroup {
        quoncore::utility::Guid content;
        uint64_t pictures;
    };

    void DecodeGOP(const std::shared_ptr<const DecodeRequest>& request);
    Owner<CUvideoparser> CreateParser();

    // The parser's callbacks, inside DecodeGOP. 0 ends the group.
    static int SequenceCallback(void* decoder, CUVIDEOFORMAT* format);
    static int DecodePictureCallback(void* decoder, CUVIDPICPARAMS* picture);
    static int DisplayPictureCallback(void* decoder, CUVIDPARSERDISPINFO* picture);
    bool HandlePictureDecode(CUVIDPICPARAMS& picture);
    void QueueCopySurface(const CUVIDPARSERDISPINFO& picture);

    // For the current sequence and the request's frame; empty when the driver refuses.
    Owner<CUvideodecoder> EnsureDecoder();
    bool EnsureContextLock();
    CUVIDDECODECREATEINFO MakeDecoderCreateInfo() const;

    void CopyNV12(PictureCopy& copy) const;

    template<typename Handle>
    Owner<Handle> Own(Handle handle, std::shared_ptr<void> needed = nullptr) const;

    const std::shared_ptr<const GPUDecoder::DecoderLibrary> mLibrary;
    std::shared_ptr<quoncore::threads::AsyncThreadedSubExecutor> mCopyExecutor;
    GPUDecoder::DecodeSurfaces mSurfaces;

    // Of the thread that decodes.
    std::shared_ptr<const DecodeRequest> mCurrentRequest; // empty between two groups
    uint64_t mShownPictures = 0;                          // of the group, up to the last one
    bool mIsWhole = false;                                // no callback has ended the group
    std::optional<ShortGroup> mShortGroup;                // the last one
    CUVIDEOFORMAT mVideoFormat{};
    Owner<CUvideoctxlock> mContextLock;
    std::list<CachedDecoder> mDecoderCache; // the latest use first
};

} // namespace Wendrix
