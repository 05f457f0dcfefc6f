// Damaged frames into every layout. Each piece of the frame and the target picture lie in memory of
// just their size, so that an access outside them is seen.
#include "FuzzChoices.h"
#include "Syntax/PixelFormats.h"

#include "ProResEngine/ProResDecoder.h"

#include <Require.h>

#include <algorithm>
#include <cstddef>
#include <iterator>
#include <vector>

using namespace ProResDecoder;

namespace {

// Cuts the input into linked pieces, each in an allocation of its own. Ten bytes in pieces of 4
// become 4, 4 and 2. A piece size of 0 is allowed only for an empty frame, since the loop would
// never use up anything else.
class ChunkedFrame {
public:
    ChunkedFrame(const uint8_t* data, size_t size, size_t chunkBytes) {
        do { // an empty frame is one empty piece
            const size_t bytes = std::min(size, chunkBytes);
            mPieces.emplace_back(data, data + bytes);
            data += bytes;
            size -= bytes;
        } while (size > 0);
        const BufferChunk* next = nullptr;
        // Sized before linking, so that the addresses of the chunks stay put. Linking runs from
        // the last to the first, because each needs the address of the one behind it.
        mChunks.resize(mPieces.size());
        for (size_t i = mPieces.size(); i-- > 0; next = &mChunks[i])
            mChunks[i] = {mPieces[i].data(), mPieces[i].size(), next};
    }
    const BufferChunk* First() const { return mChunks.data(); }

private:
    std::vector<std::vector<uint8_t>> mPieces;
    std::vector<BufferChunk> mChunks;
};

// Touches both ends of every row.
void InvertRowEnds(const PostProcessRequest& request) {
    const int64_t bytes = ProResPixelFormat::MinRowBytes(request.param, uint32_t(request.width));
    for (int32_t row = 0; row < request.rows; ++row) {
        // The stride is negative for a bottom-up picture, hence the signed arithmetic.
        uint8_t* pixels = request.target + int64_t{row} * request.targetStride;
        // Inverting shows repetition: a row handled twice looks like one never handled, and
        // neither equals a row handled once.
        pixels[0] ^= 0xFF;
        pixels[bytes - 1] ^= 0xFF;
    }
}

struct Size {
    uint32_t width;
    uint32_t height;
};

// As the frame claims, if that isn't too much to try. Any other size is refused.
Size ClaimedSize(const uint8_t* frame, size_t size) {
    constexpr size_t frameStart = 8;
    // As many as 512 by 512. The product is taken in 64 bits, so that large claims can't wrap to a
    // small number.
    constexpr uint64_t maxPixels = 1 << 18;
    FrameHeaderInfo header;
    const BufferChunk chunk = {frame + frameStart, size - frameStart, nullptr};
    if (size <= frameStart || ParseFrameHeader(&header, &chunk) == 0 ||
        uint64_t{header.width} * header.height > maxPixels)
        return {16, 16};
    return {header.width, header.height};
}

struct DecodedPicture {
    int32_t result;
    std::vector<uint8_t> pixels;
    bool operator==(const DecodedPicture&) const = default;
};

DecodedPicture Decode(ProResDecoderHandle* decoder, const ChunkedFrame& frame, Size size,
                      const FuzzChoices& choices, uint8_t background) {
    static const std::vector<uint8_t> table(4096, 0x5A);
    const uint32_t format =
        ProResPixelFormat::kDescriptions[choices.layout %
                                         std::size(ProResPixelFormat::kDescriptions)]
            .format;
    // The remainder binds tighter than the shift and keeps it below 8, whatever byte came in. The
    // target still gets the unreduced value, so the decoder has to refuse 4 and above itself.
    const uint32_t width = size.width >> choices.reduction % 8;
    const uint32_t height = size.height >> choices.reduction % 8;
    const size_t rowBytes = size_t(ProResPixelFormat::MinRowBytes(format, width));
    // At least 1 even when the reduction leaves no width, as the loop below divides by it.
    const size_t stride = std::max<size_t>(rowBytes, 1) + (choices.road & kPaddedRows ? 16 : 0);
    // The last row has no padding behind it. Rows of 64 bytes with a stride of 80 and a height of
    // 3 take 2 * 80 + 64 = 224 bytes.
    std::vector<uint8_t> memory(height ? stride * (height - 1) + rowBytes : 1, background);
    const bool bottomUp = (choices.road & kBottomUp) && height > 0;

    // A bottom-up picture starts at the last row in memory and steps backwards.
    const TargetPicture target = {
        .pixels = memory.data() + (bottomUp ? stride * (height - 1) : 0),
        .rowBytes = bottomUp ? -int32_t(stride) : int32_t(stride),
        .width = width,
        .height = height,
        .reduction = choices.reduction,
        .skipAlpha = uint8_t(choices.road & kSkipAlpha),
        .table = choices.road & kWithTable ? table.data() : nullptr,
        .output = {format, format, choices.road & kPostProcess ? InvertRowEnds : nullptr}};
    const int32_t result = DecodeFrame(decoder, frame.First(), &target, nullptr);

    DecodedPicture picture = {result, {}};
    // Keeps only the rows' bytes, in the order of memory, and checks the padding on the way.
    for (size_t i = 0; i < memory.size(); ++i)
        if (i % stride < rowBytes)
            picture.pixels.push_back(memory[i]);
        else
            Require(memory[i] == background, "bytes between the rows changed");
    return picture;
}

} // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    // Both live on from input to input, so whatever a damaged frame leaves in a decoder meets the
    // next frame.
    static ProResDecoderHandle* const single = Create(1, nullptr);
    static ProResDecoderHandle* const several = Create(3, nullptr);
    if (size < sizeof(FuzzChoices))
        return 0;
    const FuzzChoices choices = {data[0], data[1], data[2], data[3]};
    data += sizeof(FuzzChoices);
    size -= sizeof(FuzzChoices);

    const Size claimed = ClaimedSize(data, size);
    const DecodedPicture picture =
        Decode(single, ChunkedFrame(data, size, size), claimed, choices, 0);
    Require(picture.result == kSuccess || picture.result == kDamagedData ||
                picture.result == kBadArgument,
            "not a result code");
    // The target began as zeros, so any other value is a write that a refusal must not make.
    if (picture.result == kBadArgument)
        Require(std::ranges::count(picture.pixels, 0) == std::ssize(picture.pixels),
                "a refused picture changed");

    // Success means that every pixel was written: what was there before makes no difference. Pieces
    // and threads never do.
    const uint8_t background = picture.result == kSuccess ? 0xFF : 0;
    // After damage, unwritten pixels are allowed, so that run starts from the same zeros as the
    // first. A chunkBytes of 0 becomes the whole size, which the loop in ChunkedFrame needs to
    // come to an end.
    const ChunkedFrame pieces(data, size, choices.chunkBytes ? choices.chunkBytes : size);
    Require(Decode(several, pieces, claimed, choices, background) == picture,
            "the same frame gave another picture");
    return 0;
}
