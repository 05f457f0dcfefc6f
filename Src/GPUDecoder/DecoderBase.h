#pragma once

#include "GPUDecoder/DecodeIdentifier.h"
#include "GPUDecoder/DecodeSource.h"
#include "GPUDecoder/PendingFrameMap.h"
#include "Wendrix/Decoder.h"

#include <Dravik/Event.h>
#include <quoncore/threads.h>
#include <quonmediatypes/PixelFormat.h>

#include <array>
#include <cstdint>
#include <list>
#include <memory>
#include <mutex>

namespace Wendrix {

// Requests, frames and their completion; a derived class decodes. The last one derived has to call
// TerminateAndFlush in its destructor: requests that are still queued use its operations.
class DecoderBase : public Decoder {
public:
    struct DecodeRequest {
        GPUDecoder::DecodeSource source;
        Tarvel::VideoFrameRef frame; // that the caller got
        int64_t timeNumerator;
        int64_t timeDenominator;
        int64_t frameNumber;
        quoncore::utility::Guid key;
        quoncore::utility::Guid decodeIdentifier;
        quoncore::utility::Guid sourceIdentifier;
        quoncore::utility::Guid requestGuid;
        std::shared_ptr<Dravik::Device> device; // stays until the request has ended
    };

    int32_t Decode(const Tarvel::VideoFrameRef& source, Tarvel::VideoFrameRef& output,
                   const quoncore::utility::Guid& key, int64_t timeNumerator,
                   int64_t timeDenominator, int32_t width, int32_t height,
                   const quonmediatypes::PixelAspectRatio& ratio,
                   quonmediatypes::FieldType fieldType,
                   const quonmediatypes::Point& origin) override;
    void TerminateAndFlush() override;
    int32_t Initialize() override;

protected:
    explicit DecoderBase(const std::shared_ptr<Dravik::Device>& device);
    ~DecoderBase() override;

    // A picture of a request's group on its way: to those who wait for it, else into the device's
    // cache. From when this is made on no request decodes the group again for it, so make it before
    // the copy is queued. When it is destroyed without DeliverDecodedFrame, whoever waits gets the
    // fill. One thread at a time; the decoder has to stay.
    class PictureDelivery {
    public:
        PictureDelivery(DecoderBase& decoder, std::shared_ptr<const DecodeRequest> request,
                        int64_t frameNumber);
        ~PictureDelivery();
        PictureDelivery(const PictureDelivery&) = delete;
        PictureDelivery& operator=(const PictureDelivery&) = delete;

        // The frame to write the picture into. Empty when nobody needs it.
        Tarvel::VideoFrameRef AcquireOutputFrame();
        // The event of the work that writes it.
        void DeliverDecodedFrame(const std::shared_ptr<Dravik::Event>& event);

    private:
        bool IsWorthCaching(Tarvel::FrameCache& cache) const;
        Tarvel::VideoFrameRef MakeSimilarFrame() const; // empty without memory

        DecoderBase& mDecoder;
        const std::shared_ptr<const DecodeRequest> mRequest;
        const Dravik::ScopedReservation mReservation;
        const int64_t mFrameNumber;
        const quoncore::utility::Guid mIdentifier;
        bool mIsExpected; // from this one: whoever waits relies on it
        GPUDecoder::PendingFrame mFrame;
        bool mGoesIntoCache = false;
    };

    // Decodes the request's group, on the decoder's one thread for requests. A picture that nobody
    // delivers is filled after it has returned or thrown.
    virtual void ProcessDecodeRequest(const std::shared_ptr<const DecodeRequest>& request) = 0;
    // Of the work queued so far on the device.
    virtual std::shared_ptr<Dravik::Event> GetCompletionEvent() = 0;
    virtual quonmediatypes::PixelFormat
    GetOutputPixelFormat(const Tarvel::VideoFrameRef& source,
                         quonmediatypes::FieldType fieldType) = 0;
    virtual uint64_t GetFrameMemorySize(uint64_t width, uint64_t height); // 0: as the format needs
    // R, G, B and alpha; null means blue. 0 or a negative value.
    virtual int32_t FillFrameOnFailure(const Tarvel::VideoFrameRef& frame,
                                       const std::array<float, 4>* color);

    bool IsExecutorStopping() const; // false when there is none

private:
    // A request on the executor. However it ends, somebody answers for its frame.
    class QueuedRequest {
    public:
        QueuedRequest(DecoderBase& decoder, DecodeRequest request);
        ~QueuedRequest();
        QueuedRequest(const QueuedRequest&) = delete;
        QueuedRequest& operator=(const QueuedRequest&) = delete;

        bool IsAbandoned() const; // nobody waits for its frame any more
        void Run();
        void LeaveOut(); // runs where somebody waits after all

    private:
        DecoderBase& mDecoder;
        const std::shared_ptr<const DecodeRequest> mRequest;
        const Dravik::ScopedReservation mReservation;
    };
    using Requests = std::list<QueuedRequest>;

    int32_t CreateOutputFrame(const Tarvel::VideoFrameRef& source,
                              const GPUDecoder::OutputPicture& picture,
                              const std::shared_ptr<Dravik::Device>& device,
                              GPUDecoder::PendingFrame& frame);
    bool Enqueue(Requests request); // whether the executor takes it
    void RunNextRequest();
    // Completes it with the fill, or at least completes it.
    void FailFrame(const GPUDecoder::PendingFrame& frame,
                   const std::shared_ptr<Dravik::Device>& device);

    GPUDecoder::PendingFrameMap mPendingFrames;
    std::mutex mRequestsMutex;
    Requests mRequests; // each has a task on the executor, which takes the most urgent one
    std::shared_ptr<quoncore::threads::AsyncThreadedSubExecutor> mExecutor;
};

} // namespace Wendrix
