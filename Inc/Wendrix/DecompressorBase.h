#pragma once

#include "Wendrix/CodecTypes.h"
#include "Wendrix/CompressorBase.h"
#include "Wendrix/Export.h"

#include <KrSDK/KrSDK.h>
#include <Pelmora/IVideoFrame.h>
#include <quoncore/classref.h>
#include <quoncore/proplist.h>

#include <cstddef>
#include <cstdint>
#include <functional>
#include <memory>
#include <vector>

namespace Wendrix {

using DecompressorOutputs =
    std::vector<DecompressorOutput, quoncore::allocator::STLAllocator<DecompressorOutput>>;
using CompressedSamples = std::vector<std::shared_ptr<quoncore::allocator::RecycledMemory>>;

// A decompressor is made by the factory, always as a shared object: BeginDecompression, any number
// of frames, EndDecompression. It is used by one thread at a time; different ones may work at the
// same time. The queries may come at any time. Codecs.md says what each codec expects.
//
// Answers: None, and the picture is there; InvalidArgument for data, sizes, formats or buffers that
// can't serve; Failed or BackEndFailed for a frame that can't be decoded, and Failed for what a
// codec doesn't implement; Exception where a library below threw. Hardware decoders have more, see
// CodecErrorType. After a failure the picture is as it was, or holds the rows before the damage. A
// codec writes nothing outside the requested width and height.
//
// The operations stand in the order of their slots: hosts are built against it.
class WENDRIX_API DecompressorBase : public quoncore::utility::EnableSharedAs {
public:
    // Called once a frame, on the calling thread or, by hardware decoders, on threads of their own.
    // It may submit the next frame, but not wait for it: on the calling thread that one's
    // completion comes when this one has returned. Only that of another decompressor comes at once,
    // so that a chain through thousands of new ones runs out of stack.
    using Completion = std::function<void(CodecErrorType, KPixHand)>;

    // Whether SetSharedContext keeps the object that it is given.
    virtual bool SupportsSharedContext();

    // False makes the factory drop the object.
    virtual bool Initialize();

    // Each codec defines its parameters; the property list tells what the host's importer knows of
    // the stream.
    virtual CodecErrorType
    BeginDecompression(int width, int height, quonmediatypes::PixelFormat format,
                       const CodecParameters& parameters,
                       const quoncore::proplist::PropList& decoderParameters);

    // An object of the host that several decompressors share.
    virtual CodecErrorType
    SetSharedContext(std::shared_ptr<quoncore::utility::detail::SharedAsVirtualBase> context);

    virtual CodecErrorType GetSupportedOutputs(DecompressorOutputs& outputs);
    virtual CodecErrorType GetSupportedPixelFormats(PixelFormats& formats);

    // Decodes into a buffer made by the creator's first function; empty when there is no frame.
    virtual quoncore::classref::InterfaceRef<Pelmora::IVideoFrame>
    DecompressToVideoFrame(const KrSDKKPixCreatorSuite* creator, const void* data, size_t size,
                           PerFrameSettings settings);

    // Decodes one frame into the pixel buffer of the handle, which has this format and at least
    // this size. A picture that is smaller than its buffer lies in the first rows in memory, which
    // are the lowest ones of formats that store the bottom row first; only PNG puts it at the top.
    virtual CodecErrorType DecompressPixels(const void* data, size_t size, int width, int height,
                                            quonmediatypes::PixelFormat format, KPixHand& output,
                                            PerFrameSettings settings);

    // The same; an exception becomes the answer CodecErrorType::Exception.
    virtual CodecErrorType DecompressPixelsWithSettings(const void* data, size_t size, int width,
                                                        int height,
                                                        quonmediatypes::PixelFormat format,
                                                        KPixHand& output,
                                                        PerFrameSettings settings);

    // The completion hears of every frame that is taken. InvalidArgument, and nothing is decoded,
    // without one.
    virtual CodecErrorType DecompressPixelsAsync(const Completion& completion, const void* data,
                                                 size_t size, int width, int height,
                                                 quonmediatypes::PixelFormat format,
                                                 KPixHand& output, PerFrameSettings settings);

    // One output for each sample.
    virtual CodecErrorType DecompressPixelsMultipleSamplesAsync(
        const Completion& completion, const CompressedSamples& samples, int width, int height,
        quonmediatypes::PixelFormat format, const std::vector<KPixHand>& outputs,
        PerFrameSettings settings);

    virtual void EndDecompression();

    virtual bool Reserved12();
    virtual bool Reserved13();

    // Asks to abandon pending work; true when the request was taken.
    virtual bool RequestCancel();

    // Decoders pass the low half on as the number of their trace-recorder blocks.
    virtual void SetTraceIdentifier(int64_t identifier);

    virtual int Reserved16();

    virtual CodecVendor GetCodecVendor();

protected:
    int64_t TraceIdentifier() const { return mTraceIdentifier; }

private:
    int64_t mTraceIdentifier = -1;
};

} // namespace Wendrix
