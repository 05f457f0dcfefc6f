/*
 * Decodes a PNG image held in memory into a newly created host video frame with 8 or 16 bits a
 * sample. The header is read first, so that the claimed size can be weighed against the amount of
 * data before a frame is allocated. The rows are then decoded straight into the frame's memory.
 * ReadHeader has to come before ReadPixels, since both move the same read position through the
 * data.
 */
#include "Tarvel/Png.h"

#include "Pelmora/Pelmora.h"
#include "Tarvel/Interfaces.h"

#include <algorithm>
#include <csetjmp>
#include <cstring>
#include <vector>

#include <png.h>

namespace Tarvel {

namespace {

struct Header {
    uint32_t width;
    uint32_t height;
    bool deep; // 16 bits a sample
    // Bytes of the whole picture as the file stores its samples, before ReadPixels asks for any
    // conversion.
    uint64_t codedBytes;
};

// libpng leaves a failing call with a jump. The functions that make such calls hold nothing that
// would have to be destroyed.
class PngReader {
public:
    PngReader(const std::byte* data, size_t size) : mNext(data), mLeft(size) {
        mPng = png_create_read_struct(PNG_LIBPNG_VER_STRING, nullptr, Fail, IgnoreWarning);
        mInfo = mPng ? png_create_info_struct(mPng) : nullptr;
        if (mInfo)
            png_set_read_fn(mPng, this, ReadBytes);
    }
    ~PngReader() { png_destroy_read_struct(&mPng, &mInfo, nullptr); }
    // libpng keeps the address of this object for ReadBytes, and a copy would destroy the same
    // structures twice.
    PngReader(const PngReader&) = delete;
    PngReader& operator=(const PngReader&) = delete;

    bool ReadHeader(Header& header) {
        if (!mInfo || setjmp(png_jmpbuf(mPng)))
            return false;
        png_read_info(mPng, mInfo);
        header = {png_get_image_width(mPng, mInfo), png_get_image_height(mPng, mInfo),
                  png_get_bit_depth(mPng, mInfo) == 16,
                  uint64_t(png_get_rowbytes(mPng, mInfo)) * png_get_image_height(mPng, mInfo)};
        return true;
    }

    // Any kind of image becomes B, G, R, A, with 16-bit samples in the processor's byte order.
    bool ReadPixels(png_bytepp rows) {
        // The jump target set in ReadHeader died when that method returned, so this one needs its
        // own.
        if (setjmp(png_jmpbuf(mPng)))
            return false;
        png_set_expand(mPng);
        png_set_gray_to_rgb(mPng);
        // Only images without transparency get this value, which makes them opaque.
        png_set_add_alpha(mPng, 0xFFFF, PNG_FILLER_AFTER);
        png_set_bgr(mPng);
        png_set_swap(mPng);
        png_set_interlace_handling(mPng);
        png_read_image(mPng, rows);
        // Reads up to the end mark, so a file cut off after its last pixel fails as well.
        png_read_end(mPng, nullptr);
        return true;
    }

private:
    [[noreturn]] static void Fail(png_structp png, png_const_charp) { png_longjmp(png, 1); }
    static void IgnoreWarning(png_structp, png_const_charp) {}

    static void ReadBytes(png_structp png, png_bytep to, size_t size) {
        auto& reader = *static_cast<PngReader*>(png_get_io_ptr(png));
        // png_error does not return: it reaches Fail, which jumps back into the method that is
        // reading.
        if (size > reader.mLeft)
            png_error(png, "The image is cut off");
        std::memcpy(to, reader.mNext, size);
        reader.mNext += size;
        reader.mLeft -= size;
    }

    // The data is not copied, so it must outlive the reader.
    const std::byte* mNext;
    size_t mLeft;
    png_structp mPng;
    png_infop mInfo;
};

// Deflate never shrinks data further. A header that claims more lies.
constexpr uint64_t kMaxCompression = 1032;

} // namespace

VideoFrameRef
DecompressPNG(const std::shared_ptr<const quoncore::allocator::RecycledMemory>& image) {
    if (!image || !image->Data())
        return {};
    PngReader reader(image->Data(), image->Size());
    Header header;
    // For a file of 1000 bytes, a claim of 1,033,031 bytes still divides to 1000 and passes, while
    // 1,033,032 gives 1001 and is refused.
    if (!reader.ReadHeader(header) || header.codedBytes / kMaxCompression > image->Size())
        return {};

    VideoFrameRef frame;
    CreateVideoFrame(
        frame, header.deep ? quonmediatypes::kPixelFormat_BgrA : quonmediatypes::kPixelFormat_bgra,
        int32_t(header.width), int32_t(header.height), quonmediatypes::kPixelAspectRatio_Square,
        Pelmora::ColorSpaces::OR709, false, false);
    if (!frame)
        return {};
    const auto memory = quoncore::classref::Query<IVideoFrameMemoryAccess>(frame);
    const auto rowBytes =
        ptrdiff_t(quoncore::classref::Query<IVideoFrame2DPixelMemoryAccess>(frame)->GetRowBytes());
    // The list lives here and not in ReadPixels, because a jump would pass over its destructor.
    std::vector<png_bytep> rows(header.height);
    // With three rows, row 0 of the image goes to offset 2 * rowBytes and row 2 to offset 0.
    for (size_t y = 0; y < rows.size(); ++y) // the bottom row comes first in memory
        rows[y] = static_cast<png_bytep>(memory->GetAddress()) +
                  ptrdiff_t(rows.size() - 1 - y) * rowBytes;
    // A failure halfway drops the partly filled frame.
    return reader.ReadPixels(rows.data()) ? frame : VideoFrameRef();
}

} // namespace Tarvel
