#include "Kakadu/KakaduRegionDecompressor.h"

#include "Framework/Failure.h"
#include "Kakadu/FieldCodestreams.h"
#include "Kakadu/KakaduCodec.h"

#include <algorithm>
#include <span>
#include <vector>

namespace Wendrix {

using namespace Kakadu;
using Framework::Fail;
using kdu_core::kdu_dims;

namespace {

using Bytes = std::span<const uint8_t>;

class MemorySource : public kdu_core::kdu_compressed_source {
public:
    explicit MemorySource(Bytes bytes) : mRemaining(bytes) {}
    int read(uint8_t* buffer, int count) override {
        const size_t size = std::min(size_t(count), mRemaining.size());
        std::copy_n(mRemaining.data(), size, buffer);
        mRemaining = mRemaining.subspan(size);
        return int(size);
    }

private:
    Bytes mRemaining;
};

// Each level halves the size, rounding up.
int CountHalvings(int full, int reduced) {
    int levels = 0;
    for (; full > 1 && full / 2 + full % 2 >= reduced; ++levels)
        full = full / 2 + full % 2;
    return levels;
}

struct Request {
    const FrameFormat& format;
    int width;
    int height;
    int discardLevels = 0;
};

// What the format can take. Components that are larger than the first would only cost memory, and
// only chroma is smaller than its neighbour: as green and blue it would give false colours.
bool HasFittingComponents(const CodestreamOwner& codestream, const FrameFormat& format) {
    const int count = codestream->get_num_components();
    const int most = format.IsYCbCr() || format.sample == SampleKind::Word ? 3 : 4;
    if (count > most || (format.IsYCbCr() && count < 3))
        return false;
    const kdu_dims first = codestream->get_dims(0);
    for (int i = 1; i < count; ++i) {
        const kdu_dims size = codestream->get_dims(i);
        if (size.width > first.width || size.height > first.height)
            return false;
        const int columns = format.IsYCbCr() ? ChromaColumns(first.width) : first.width;
        const bool isColor = i < 3 && count >= 3;
        if (isColor && (size.width != columns || size.height != first.height))
            return false;
    }
    return true;
}

// The codestreams of one frame, on their way into the picture.
class FrameDecoder {
public:
    FrameDecoder(const Request& request, kdu_core::kdu_thread_env& threads)
        : mRequest(request), mThreads(threads) {}

    // The codestreams of a progressive frame or of its two fields, in the order of the frame.
    CodecErrorType OpenFrame(Bytes frame, int fullHeight, uint32_t fieldType);
    CodecErrorType Decode(PictureTarget& target, const ColorSettings& colors);

private:
    CodecErrorType Open(Bytes bytes, FieldRows place);
    CodecErrorType FailSize(const kdu_dims& size) const;

    const Request& mRequest;
    kdu_core::kdu_thread_env& mThreads;
    std::vector<CodestreamOwner> mCodestreams;
    std::vector<FieldRows> mFields;
};

CodecErrorType FrameDecoder::FailSize(const kdu_dims& size) const {
    return Fail(kDecoding, CodecErrorType::FrameTooShort, "JPEG 2000 decode size mismatch: (",
                size.width, ", ", size.height, ") vs. (", mRequest.width, ", ", mRequest.height,
                ")");
}

CodecErrorType FrameDecoder::Open(Bytes bytes, FieldRows place) {
    MemorySource source(bytes);
    CodestreamOwner& codestream = mCodestreams.emplace_back();
    codestream->create(source, &mThreads);
    codestream->set_fussy();
    if (mRequest.discardLevels > 0)
        codestream->apply_input_restrictions(mRequest.discardLevels);
    if (!HasFittingComponents(codestream, mRequest.format))
        return Fail(kDecoding, CodecErrorType::FrameTooShort, "the components don't fit ",
                    mRequest.format.format);

    // Reduced pictures of odd sizes may have a column and a row more than half: they are left out.
    const int excess = mRequest.discardLevels > 0;
    const int rows = (mRequest.height - place.firstRow + place.distance - 1) / place.distance;
    const kdu_dims size = codestream->get_dims(0);
    const bool hasSize = size.width > 0 && size.height > 0; // sides have 32 bits in a codestream
    if (!hasSize || size.width > mRequest.width + excess || size.height > rows + excess)
        return FailSize({size.width, size.height * place.distance});
    place.codestream = codestream.Get();
    place.size = {std::min(size.width, mRequest.width), std::min(size.height, rows)};
    place.threads = &mThreads;
    mFields.push_back(place);
    return CodecErrorType::None;
}

CodecErrorType FrameDecoder::OpenFrame(Bytes frame, int fullHeight, uint32_t fieldType) {
    if (fieldType == 0 || !HoldsFields(frame, fullHeight))
        return Open(frame, {});
    if (fieldType > 2)
        return Fail(kDecoding, CodecErrorType::InvalidArgument, "no field type ", fieldType);
    const Bytes second = FindSecondCodestream(frame);
    if (second.empty())
        return Fail(kDecoding, CodecErrorType::Failed,
                    "Could not find the second field of an interlaced JPEG 2000 decode.");

    const int firstRow = fieldType == 1 ? 0 : 1;
    const CodecErrorType answer =
        Open(frame.first(frame.size() - second.size()), {.firstRow = firstRow, .distance = 2});
    return answer == CodecErrorType::None ? Open(second, {.firstRow = 1 - firstRow, .distance = 2})
                                          : answer;
}

CodecErrorType FrameDecoder::Decode(PictureTarget& target, const ColorSettings& colors) {
    kdu_dims size = mFields.front().size;
    if (mFields.size() == 2) {
        const auto& [upper, lower] =
            std::minmax(mFields[0], mFields[1],
                        [](const auto& a, const auto& b) { return a.firstRow < b.firstRow; });
        const int difference = upper.size.height - lower.size.height;
        if (upper.size.width != lower.size.width || difference < 0 || difference > 1)
            return FailSize({lower.size.width, 2 * lower.size.height});
        size.height = upper.size.height + lower.size.height;
    }

    // Nothing is written before all codestreams are known to be sound.
    for (const FieldRows& field : mFields)
        kdu_supp::kdu_region_decompressor().start(field.codestream, 0, &mThreads);
    if (!target.Prepare(size))
        return Fail(kDecoding, CodecErrorType::Failed, "no memory for ", size.width, " x ",
                    size.height, " pixels");
    for (const FieldRows& field : mFields)
        target.Write(field);
    target.Finish(colors);
    return CodecErrorType::None;
}

} // namespace

void KakaduRegionDecompressor::Configure(const Settings& settings) {
    const std::scoped_lock lock(mMutex);
    mSettings = settings;
    StartThreadGroup(mThreads, 1);
}

void KakaduRegionDecompressor::Finish() {
    const std::scoped_lock lock(mMutex);
    mThreads.change_group_owner_thread();
    mThreads.terminate();
    mThreads.destroy();
}

CodecErrorType KakaduRegionDecompressor::Decode(const void* data, size_t size, int width,
                                                int height, quonmediatypes::PixelFormat format,
                                                KPixHand pixels) {
    const FrameFormat* const frameFormat = FindFrameFormat(format);
    if (!frameFormat)
        return Fail(kDecoding, CodecErrorType::Failed, "unsupported pixel format ", format);
    const std::scoped_lock lock(mMutex);
    if (!mSettings)
        return Fail(kDecoding, CodecErrorType::InvalidArgument, "no decompression has begun");
    const auto offsets = FindChannelOffsets(*frameFormat, mSettings->componentOrder);
    if (!offsets)
        return Fail(kDecoding, CodecErrorType::InvalidArgument, "component order ",
                    mSettings->componentOrder, " is none of ", format);
    const auto rows = Framework::FindPixelRows(pixels, format, width, height);
    if (!data || !rows)
        return Fail(kDecoding, CodecErrorType::InvalidArgument,
                    "no frame, or no room in the pixel buffer for ", width, " x ", height,
                    " pixels of ", format);
    mThreads.change_group_owner_thread();

    const int levels = CountHalvings(mSettings->width, width);
    const bool keepsShape = levels == CountHalvings(mSettings->height, height);
    const Request request{*frameFormat, width, height, keepsShape ? levels : 0};
    const int fullHeight = request.discardLevels > 0 ? mSettings->height : height;
    FrameDecoder decoder(request, mThreads);
    const CodecErrorType answer = decoder.OpenFrame({static_cast<const uint8_t*>(data), size},
                                                    fullHeight, mSettings->fieldType);
    if (answer != CodecErrorType::None)
        return answer;
    PictureTarget target(*frameFormat, *rows, *offsets);
    return decoder.Decode(target, mSettings->colors);
}

} // namespace Wendrix
