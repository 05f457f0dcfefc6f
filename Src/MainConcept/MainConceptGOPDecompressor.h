#pragma once

#include "Hardware/HWDecoderSlot.h"
#include "MainConcept/MainConceptIntraDecompressor.h"

#include <quoncore/threads.h>

#include <atomic>
#include <mutex>

namespace Wendrix {

// Decodes runs of H.264 and HEVC samples that refer to each other. Requests may come from several
// threads: each has the decoder for itself. Completions come one at a time on a thread of their
// own, until EndDecompression has returned; a decompressor serves one run.
class MainConceptGOPDecompressor : public MainConceptIntraDecompressor {
public:
    explicit MainConceptGOPDecompressor(CodecType type);
    ~MainConceptGOPDecompressor() override;

    CodecErrorType
    BeginDecompression(int width, int height, quonmediatypes::PixelFormat format,
                       const CodecParameters& parameters,
                       const quoncore::proplist::PropList& decoderParameters) override;

    // A run of one sample; done when it returns.
    CodecErrorType DecompressPixels(const void* data, size_t size, int width, int height,
                                    quonmediatypes::PixelFormat format, KPixHand& output,
                                    PerFrameSettings settings) override;

    // The samples' pictures go to the outputs in display order; an empty output drops its picture.
    // BackEndFailed when one of them failed, the others are there. Cancelled for all outputs behind
    // the last one that the completion hears of.
    CodecErrorType DecompressPixelsMultipleSamplesAsync(const Completion& completion,
                                                        const CompressedSamples& samples, int width,
                                                        int height,
                                                        quonmediatypes::PixelFormat format,
                                                        const std::vector<KPixHand>& outputs,
                                                        PerFrameSettings settings) override;

    // Doesn't wait for a request.
    CodecErrorType GetSupportedOutputs(DecompressorOutputs& outputs) override;
    void EndDecompression() override;
    bool RequestCancel() override;

private:
    CodecErrorType PrepareDecoder(const CompressedSamples& samples,
                                  const quonmediatypes::PixelFormat& format);
    CodecErrorType DecodePictures(const Completion& completion, int width, int height,
                                  const quonmediatypes::PixelFormat& format,
                                  const std::vector<KPixHand>& outputs);
    bool DecodeMPEGFrameIntoKPix(int width, int height, const quonmediatypes::PixelFormat& format,
                                 KPixHand output);
    // False when nobody will hear of it: the run has ended.
    bool Complete(const Completion& completion, CodecErrorType answer, KPixHand output);

    std::atomic<bool> mIsCancelled{false};
    quoncore::threads::RecursiveMutex mLock;
    std::mutex mSizeLock; // a beginning changes the size while others ask for it
    const std::shared_ptr<quoncore::threads::AsyncThreadedSubExecutor> mCompletions;
    Hardware::HWDecoderSlot mSlot;
};

namespace MainConcept {

// Slices of an H.264 sample: so many parts can be decoded side by side.
int CountSliceNALUnits(const quoncore::allocator::RecycledMemory& sample);

} // namespace MainConcept

} // namespace Wendrix
