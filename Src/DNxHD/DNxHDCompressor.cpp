/*
 * Turns pictures from the host into DNxHD and DNxHR frames with the SDK's encoder.
 * BeginCompression has to succeed first: it makes the encoder and stores the size, format, columns
 * and row bytes that later CompressPixels calls read. CompressPixels checks the host's buffer,
 * finds the top row, then hands the rows to the encoder as they lie or converts them into a
 * temporary picture first. mEncoder doubles as the sign that a compression has begun.
 */
#include "DNxHD/DNxHDCompressor.h"

#include "Framework/ConvertInPieces.h"
#include "Framework/Failure.h"
#include "Framework/PixelRows.h"

#include <Plexar/Copy.h>
#include <quoncore/debug.h>

#include <cstdlib>
#include <cstring>
#include <vector>

namespace Wendrix {

using namespace quonmediatypes;
using Framework::Fail;
using quoncore::allocator::RecycledMemory;
using namespace DNxHD;

namespace {

// File and function are fixed text and the callers pass literal line numbers, so moving code about
// doesn't change what is reported.
void Assert(int line, const char* expression) {
    quoncore::debug::DoSimpleAssert("Src/DNxHD/DNxHDCodec", line,
                                    "Wendrix::DNxHDCompressor::CompressPixels", expression, "");
}

// The depth is derived from the layout in the parameters, so BeginCompression puts the host's
// layout there before it calls this.
DNX_CompressedFormat DescribeFrame(const Parameters& parameters, const PixelFormat& format,
                                   int width, int height) {
    const bool isPremultiplied = format.HasAlpha() && format.Alpha() == AlphaType::Premultiplied;
    DNX_CompressedFormat frame;
    frame.width = CodedWidth(parameters.compressionID, width);
    frame.height = height;
    frame.compressionID = parameters.compressionID;
    frame.alphaKind = isPremultiplied ? DNX_ALPHA_PREMULTIPLIED : DNX_ALPHA_STRAIGHT;
    frame.pictureColorFormat = frame.colorFormat = format.IsYCbCr() ? DNX_COLOR_YUV : DNX_COLOR_RGB;
    // The depth follows the samples, not the id: packed 10 bit samples give 10, 16 bit ones give
    // 12, and any other type gives 8.
    frame.depth = parameters.layout.compType == DNX_10_BITS_PACKED ? 10
                  : parameters.layout.compType == DNX_16_BITS      ? 12
                                                                   : 8;
    frame.isEncoded[0] = frame.isEncoded[1] = 1;
    frame.alphaPresence = format.HasAlpha();
    frame.isPremultiplied = isPremultiplied;
    return frame;
}

// Frames of 10 bits are made from deep samples, those of full chroma from deep RGB.
bool Suits(const HostFormat& host, DNX_CompressionID_t id) {
    // Tested first, so an id that is both RGB and deep is judged by this rule alone: 16 bit BGRA
    // and nothing else.
    if (IsRGBFlavor(id))
        return host.layout == PixelLayout{DNX_16_BITS, DNX_BGRA};
    if (IsDeepDNxHDFlavor(id))
        return host.format.IsYCbCr() && host.layout.compType != DNX_8_BITS;
    return !host.format.IsFloat();
}

// The last pixel once more at the end of each row.
std::vector<uint8_t> AddColumn(const uint8_t* from, ptrdiff_t step, size_t pixelBytes, int width,
                               int height) {
    // With 5 pixels of 4 bytes, 20 bytes are copied and bytes 16 to 19 are repeated at 20 to 23,
    // so each new row has 24 bytes and no padding. The step may be negative; the new rows keep the
    // order in which they are read.
    const size_t used = pixelBytes * size_t(width);
    std::vector<uint8_t> rows((used + pixelBytes) * size_t(height));
    uint8_t* to = rows.data();
    for (int y = 0; y < height; ++y, from += step, to += used + pixelBytes) {
        std::memcpy(to, from, used);
        std::memcpy(to + used, from + used - pixelBytes, pixelBytes);
    }
    return rows;
}

} // namespace

CodecErrorType DNxHDCompressor::GetSupportedPixelFormats(PixelFormats& formats) {
    formats.push_back(kPixelFormat_bgra);
    formats.push_back(kPixelFormat_argb);
    return CodecErrorType::None;
}

// Members are set only after the encoder has been made, so a failed call leaves them as they were.
CodecErrorType DNxHDCompressor::BeginCompression(int width, int height, bool, int,
                                                 PixelFormat format,
                                                 const CodecParameters& parameterBytes) {
    Parameters parameters;
    if (parameterBytes.size() < sizeof(parameters))
        return Fail(kTraceCategory, CodecErrorType::Failed, "codec parameters of ",
                    parameterBytes.size(), " bytes");
    if (mEncoder)
        return Fail(kTraceCategory, CodecErrorType::Failed, "a compression has begun before");
    if (!IsFrameSize(width, height))
        return Fail(kTraceCategory, CodecErrorType::Failed, "no frame has ", width, " x ", height,
                    " pixels");
    std::memcpy(&parameters, parameterBytes.data(), sizeof(parameters));
    // Parameters that were made for another format would describe samples that aren't there.
    if (const HostFormat* const host = FindHostFormat(format))
        parameters.layout = host->layout;

    // A format without a HostFormat keeps the layout from the bytes. Even if an encoder comes of
    // that, CompressPixels refuses each frame, because FindSource finds no host format either.
    const auto& [compType, compOrder] = parameters.layout;
    const DNX_CompressedFormat frame = DescribeFrame(parameters, format, width, height);
    const int columns = CountColumns(parameters.layout, frame.width);
    DNX_RawFormat picture;
    picture.compType = compType;
    picture.compOrder = compOrder;
    picture.colorFormat = frame.pictureColorFormat;
    if (IsDNxHR(parameters.compressionID))
        picture.alphaKind = frame.alphaKind;
    picture.fieldLayout = parameters.signalStandard == 2 ? DNX_PROGRESSIVE : DNX_INTERLACED;
    // Based on the columns that the encoder reads, not on the host's width. A converted picture
    // must be laid out with exactly this step.
    picture.rowBytes = GetDNxUncompressedRowBytes(columns, height, compType, compOrder);
    DNX_EncodeOptions options;
    options.threadCount = CountThreads(parameters.threadCount);

    DNX_Encoder* encoder = nullptr;
    if (const int32_t result = DNX_CreateEncoder(&frame, &picture, &options, &encoder);
        result != DNX_NO_ERROR)
        return Fail(kTraceCategory, CodecErrorType::Failed, "no encoder of id ",
                    parameters.compressionID, " for ", width, " x ", height, " pixels of ", format,
                    ": result ", result);
    mEncoder.reset(encoder);
    mWidth = width;
    mHeight = height;
    mFormat = format;
    mParameters = parameters;
    mCompressedFormat = frame;
    mColumns = columns;
    mPictureRowBytes = picture.rowBytes;
    return CodecErrorType::None;
}

// Null, and an assertion, for a format that the id can't hold.
const HostFormat* DNxHDCompressor::FindSource() const {
    const HostFormat* const host = FindHostFormat(mFormat);
    if (host && Suits(*host, mParameters.compressionID))
        return host;
    Assert(IsRGBFlavor(mParameters.compressionID) ? 703 : 740, "false");
    return nullptr;
}

// True only where the host's memory already matches the encoder's picture: samples that need no
// conversion, the same step and no column to add. Rows stored bottom first have a negative step
// and therefore get copied.
bool DNxHDCompressor::IsReadInPlace(const HostFormat& host, const Source& source) const {
    return !host.toSDK && source.step == mPictureRowBytes && mColumns == mWidth;
}

bool DNxHDCompressor::Convert(const HostFormat& host, const Source& source,
                              uint8_t* picture) const {
    // Each piece derives its addresses from its own first row, so it doesn't depend on the pieces
    // before it. With a step of -400, a piece that starts at row 10 reads from 4000 bytes before
    // the top row.
    const auto convertPiece = [&](int first, int rows) {
        const uint8_t* from = source.top + ptrdiff_t(source.step) * first;
        uint8_t* const to = picture + ptrdiff_t(mPictureRowBytes) * first;
        int32_t step = source.step;
        // Declared outside the branch because from points into it until the conversion is done.
        std::vector<uint8_t> wider;
        if (mColumns != mWidth) {
            const size_t pixelBytes = GetBytesPerPixel(mFormat);
            wider = AddColumn(from, step, pixelBytes, mWidth, rows);
            from = wider.data();
            // AddColumn makes rows of mWidth + 1 pixels, so this step relies on mColumns being
            // just one more than mWidth.
            step = int32_t(pixelBytes) * mColumns;
        }
        const int32_t result =
            host.toSDK ? host.toSDK(from, step, to, mPictureRowBytes, mColumns, rows)
                       : Plexar_CopyPlane(from, step, to, mPictureRowBytes, mPictureRowBytes, rows);
        return result == kPlexar_Success;
    };
    return Framework::ConvertInPieces(size_t(mPictureRowBytes), mHeight, convertPiece);
}

CodecErrorType DNxHDCompressor::CompressPixels(const void* pixels, size_t pixelBytes, int rowBytes,
                                               std::shared_ptr<RecycledMemory>& output,
                                               size_t& outputSize) {
    // Stays zero on each failure below, even where output already holds a buffer.
    outputSize = 0;
    if (!mEncoder)
        return Fail(kTraceCategory, CodecErrorType::Failed, "no compression has begun");
    if (!Framework::HoldsPicture(pixels, pixelBytes, rowBytes, mFormat, mWidth, mHeight))
        return Fail(kTraceCategory, CodecErrorType::InvalidArgument, pixelBytes,
                    " bytes in rows of ", rowBytes, " don't hold ", mWidth, " x ", mHeight,
                    " pixels of ", mFormat);
    const HostFormat* const host = FindSource();
    if (!host)
        return Fail(kTraceCategory, CodecErrorType::Failed, "id ", mParameters.compressionID,
                    " isn't made from ", mFormat);

    // Positive row bytes start at the first row in memory, which isn't always the top one.
    Source source{static_cast<const uint8_t*>(pixels), rowBytes};
    // With 100 rows of 400 bytes stored bottom first, the top row starts 39600 bytes in and the
    // step becomes -400. Negative row bytes are taken as they are, with pixels as the top row.
    if (rowBytes > 0 && mFormat.IsBottomRowFirst())
        source = {source.top + ptrdiff_t(rowBytes) * (mHeight - 1), -rowBytes};
    const uint32_t pictureBytes = uint32_t(mPictureRowBytes) * uint32_t(mHeight);
    const uint8_t* picture = source.top;
    // Kept until the encoder has returned, since picture may point into it.
    std::shared_ptr<RecycledMemory> converted;
    if (!IsReadInPlace(*host, source)) {
        converted = RecycledMemory::Create(pictureBytes);
        picture = BytesOf(converted);
        if (!picture)
            return Fail(kTraceCategory, CodecErrorType::LimitReached, "no memory for ",
                        pictureBytes, " bytes of samples");
        if (!Convert(*host, source, BytesOf(converted)))
            return Fail(kTraceCategory, CodecErrorType::Failed, "no conversion from ", mFormat);
    }

    // This is the room that the SDK asks for such a frame; outputSize later tells how many bytes
    // the encoder reported.
    const uint32_t capacity = DNX_GetCompressedBufferSize(&mCompressedFormat);
    output = RecycledMemory::Create(capacity);
    if (!BytesOf(output))
        return Fail(kTraceCategory, CodecErrorType::Failed, "no memory for a frame of ", capacity,
                    " bytes");
    uint32_t frameBytes = 0;
    const int32_t result = DNX_EncodeFrame(mEncoder.get(), picture, output->Data(), pictureBytes,
                                           uint32_t(output->Size()), &frameBytes);
    if (result != DNX_NO_ERROR) {
        Assert(824, "result == DNX_NO_ERROR");
        return Fail(kTraceCategory, CodecErrorType::Failed, "the encoder answered ", result);
    }
    outputSize = frameBytes;
    return CodecErrorType::None;
}

} // namespace Wendrix
