#pragma once

#include "Wendrix/CodecTypes.h"
#include "Wendrix/Export.h"

#include <quoncore/allocator.h>
#include <quoncore/sharedas.h>

#include <cstddef>
#include <cstdint>
#include <memory>
#include <vector>

namespace Wendrix {

using CodecParameters = std::vector<uint8_t, quoncore::allocator::STLAllocator<uint8_t>>;
using PixelFormats = std::vector<quonmediatypes::PixelFormat,
                                 quoncore::allocator::STLAllocator<quonmediatypes::PixelFormat>>;

// A compressor is made by the factory, always as a shared object, and used by one thread at a time:
// BeginCompression, any number of CompressPixels, EndCompression; then it may begin again.
// Different compressors may work at the same time. Codecs.md says what each codec expects.
//
// Answers: None; Failed for what a codec doesn't implement or can't do, such as no memory;
// InvalidArgument for pixels, sizes, formats or parameters that it doesn't take. After a failure
// `outputSize` is 0. A compressor may throw std::bad_alloc and nothing else.
//
// The operations stand in the order of their slots: hosts are built against it.
class WENDRIX_API CompressorBase : public quoncore::utility::EnableSharedAs {
public:
    // Names the input formats, the best one first. Ask again after BeginCompression: some codecs
    // prefer another one once they know the picture's size (ProRes: another matrix in HD), and a
    // host that goes on with the first gets wrong colours. To change, begin again.
    virtual CodecErrorType GetSupportedPixelFormats(PixelFormats& formats);

    virtual CodecErrorType Reserved1();
    virtual CodecErrorType Reserved2();
    virtual CodecErrorType Reserved3();

    // Each codec defines its parameters and what flag and quality mean. Some formats are only
    // refused by the first CompressPixels.
    virtual CodecErrorType BeginCompression(int width, int height, bool flag, int quality,
                                            quonmediatypes::PixelFormat format,
                                            const CodecParameters& parameters);

    // `pixels` is the frame's top row and `rowBytes` the step to the row below it, negative for
    // frames that store their bottom row first; `pixelBytes` is the size of the whole frame.
    // `outputSize` tells how much of the output is the compressed frame. Some compressors write
    // into the buffer that comes in when it is large enough: to keep a frame, pass an empty pointer
    // for the next one.
    virtual CodecErrorType
    CompressPixels(const void* pixels, size_t pixelBytes, int rowBytes,
                   std::shared_ptr<quoncore::allocator::RecycledMemory>& output,
                   size_t& outputSize);

    virtual void EndCompression();
};

} // namespace Wendrix
