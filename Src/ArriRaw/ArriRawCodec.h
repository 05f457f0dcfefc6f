/*
 * Declares the software decompressor, whose BeginDecompression obtains the allocators and the
 * queue with which each later DecompressPixels wraps a frame as a sample, pushes it through a
 * chain and copies the picture out.
 */
#pragma once

#include "ArriRaw/ProcessingChain.h"
#include "Wendrix/DecompressorBase.h"

namespace Wendrix {

// Decodes on the processors. The settings of a frame are an ArriRawFrameDescription.
class ArriRawDecompressor : public DecompressorBase {
public:
    CodecErrorType
    BeginDecompression(int width, int height, quonmediatypes::PixelFormat format,
                       const CodecParameters& parameters,
                       const quoncore::proplist::PropList& decoderParameters) override;
    CodecErrorType GetSupportedPixelFormats(PixelFormats& formats) override; // 'BGrx'
    CodecErrorType DecompressPixels(const void* data, size_t size, int width, int height,
                                    quonmediatypes::PixelFormat format, KPixHand& output,
                                    PerFrameSettings settings) override;

private:
    using SamplePointer = ArriImageSdk::SharedPtr<ArriImageSdk::Transform::IAsyncSample>;

    ArriImageSdk::Result MakeSample(const ArriRawFrameDescription& frame, const void* data,
                                    size_t size, SamplePointer& sample);
    ArriImageSdk::Result PushThroughChain(const ArriRaw::Chain& chain, SamplePointer& sample);

    // Holds the compressed frame, and is also offered to a transform whose output leaves the CPU.
    ArriImageSdk::SharedPtr<ArriImageSdk::Platform::IMemoryAllocator> mInputAllocator;
    ArriImageSdk::SharedPtr<ArriImageSdk::Platform::IMemoryAllocator> mOutputAllocator;
    // Null until BeginDecompression succeeds, and reset whenever it starts again; DecompressPixels
    // refuses to work without it.
    ArriImageSdk::SharedPtr<ArriImageSdk::Platform::ICommandQueueProvider> mCommandQueue;
    // Asked for a chain anew with each frame, from that frame's metadata and settings.
    ArriRaw::ArriRawInitialize mInitializer;
};

} // namespace Wendrix
