// Decoders that decode nothing: their pictures are plain colours.
#pragma once

#include "GPUDecoder/DecoderBase.h"

#include <Dravik/CommandQueue.h>
#include <Tarvel/GPUFrames.h>

#include <array>
#include <atomic>
#include <functional>
#include <memory>

namespace Wendrix {

using Color = std::array<float, 4>; // R, G, B, alpha
inline constexpr Color kRed{1, 0, 0, 1}, kGreen{0, 1, 0, 1}, kBlue{0, 0, 1, 1};

// A test says what happens to a request.
class ScriptedDecoder : public DecoderBase {
public:
    using Request = std::shared_ptr<const DecodeRequest>;
    using Process = std::function<void(ScriptedDecoder&, const Request&)>;

    explicit ScriptedDecoder(
        const std::shared_ptr<Dravik::Device>& device, Process process = {},
        const quonmediatypes::PixelFormat& format = quonmediatypes::kPixelFormat_BGra)
        : DecoderBase(device), mProcess(std::move(process)), mFormat(format) {}
    ~ScriptedDecoder() override { ScriptedDecoder::TerminateAndFlush(); }

    void TerminateAndFlush() override {
        DecoderBase::TerminateAndFlush();
        mCopies->Terminate();
        mCopies->Flush();
    }

    // Brings a picture now, or later and in order on a thread of its own.
    void Deliver(const Request& request, int64_t number, const Color& color) {
        PictureDelivery picture(*this, request, number);
        Deliver(picture, request->device, color);
    }
    void QueueCopy(const Request& request, int64_t number, const Color& color) {
        auto picture = std::make_unique<PictureDelivery>(*this, request, number);
        mCopies->CallAsync([this, picture = std::move(picture), device = request->device, color] {
            Deliver(*picture, device, color);
        });
    }

    void FailCopy(const Request& request, int64_t number) {
        const PictureDelivery picture(*this, request, number);
    }

    // Returns when the group is done whose picture has come.
    void FinishGroup() {
        mIsDecoding.wait(true);
        mCopies->Flush();
    }
    int CountDecodes() const { return mDecodes; }

    using DecoderBase::IsExecutorStopping;

protected:
    void ProcessDecodeRequest(const Request& request) override {
        ++mDecodes;
        mIsDecoding = true;
        if (mProcess)
            mProcess(*this, request);
        mIsDecoding = false;
        mIsDecoding.notify_all();
    }
    std::shared_ptr<Dravik::Event> GetCompletionEvent() override {
        return mDevice.lock()->GetCommandQueue().RecordEvent();
    }
    quonmediatypes::PixelFormat GetOutputPixelFormat(const Tarvel::VideoFrameRef&,
                                                     quonmediatypes::FieldType) override {
        return mFormat;
    }

private:
    void Deliver(PictureDelivery& picture, const std::shared_ptr<Dravik::Device>& device,
                 const Color& color) {
        const Tarvel::VideoFrameRef frame = picture.AcquireOutputFrame();
        if (!frame)
            return;
        const Dravik::ScopedExclusiveAccess access(device, "DecoderBase");
        FillFrameOnFailure(frame, &color);
        picture.DeliverDecodedFrame(GetCompletionEvent());
    }

    const Process mProcess;
    const quonmediatypes::PixelFormat mFormat;
    std::atomic<int> mDecodes{0};
    std::atomic<bool> mIsDecoding{false};
    const std::shared_ptr<quoncore::threads::AsyncThreadedSubExecutor> mCopies =
        quoncore::threads::CreateSubExecutor(quoncore::threads::CreateIOBoundExecutor(), 1);
};

// The requested picture is red, and the three after it are green.
class DecoderBaseTest final : public ScriptedDecoder {
public:
    explicit DecoderBaseTest(const std::shared_ptr<Dravik::Device>& device)
        : ScriptedDecoder(device, [](ScriptedDecoder& decoder, const Request& request) {
              for (int64_t k = 0; k < 4; ++k)
                  decoder.Deliver(request, request->frameNumber + k, k == 0 ? kRed : kGreen);
          }) {}
    ~DecoderBaseTest() override { TerminateAndFlush(); }
};

inline Color GetNumberedColor(int64_t number) {
    return {float(number) / 256, 0, 0, 1};
}

// A group whose pictures are copied on a thread of their own, as a card's decoder does it.
struct GroupDecoder final : ScriptedDecoder {
    GroupDecoder(const std::shared_ptr<Dravik::Device>& device, int64_t first, int64_t count)
        : ScriptedDecoder(device, [=](ScriptedDecoder& decoder, const Request& request) {
              for (int64_t number = first; number < first + count; ++number)
                  decoder.QueueCopy(request, number, GetNumberedColor(number));
          }) {
        Initialize();
    }
    ~GroupDecoder() override { TerminateAndFlush(); }
};

} // namespace Wendrix
