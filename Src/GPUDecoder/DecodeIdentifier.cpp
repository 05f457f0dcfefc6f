#include "GPUDecoder/DecodeIdentifier.h"

#include <quoncore/hash.h>

#include <span>
#include <string_view>

namespace Wendrix::GPUDecoder {

using quoncore::utility::Guid;

namespace {

class Hash {
public:
    void Add(std::string_view text) { UpdateHashState(mState, text.data(), text.size()); }
    void Add(const Guid& guid) { UpdateHashState(mState, guid.GuidToBytes().data(), sizeof(Guid)); }
    void Add(const quonmediatypes::color::ColorSpace& colors) {
        Add(colors.primaries);
        Add(colors.transfer);
        Add(colors.matrix);
        Add(colors.fullRange);
    }
    template<typename Number>
    requires(std::is_arithmetic_v<Number> || std::is_enum_v<Number>) void Add(Number number) {
        UpdateHashState(mState, &number, sizeof(number));
    }

    Guid GetResult() const { return GetHashResult(mState); }

private:
    quoncore::utility::HashValueMixerState mState;
};

} // namespace

Guid MakeSourceIdentifier(const DecodeSource& source, const OutputPicture& output) {
    Hash hash;
    hash.Add("HWDecoderFrame");
    const DecodeSourceHeader& header = source.header;
    hash.Add(header.source);
    hash.Add(header.firstFrameNumber);
    hash.Add(header.payloadSize); // a file may grow: its last group lacked what others refer to
    hash.Add(header.isVideoRange & 1);
    hash.Add(header.isBT709 & 1);
    const quonmediatypes::Rect bounds = source.frame->GetBounds();
    hash.Add(bounds.Width());
    hash.Add(bounds.Height());
    hash.Add(source.frame->GetPixelAspectRatio().ToDouble());
    hash.Add(source.frame->GetFieldType());
    hash.Add(source.frame->GetColorSpace());
    hash.Add(output.width);
    hash.Add(output.height);
    hash.Add(output.ratio.ToDouble());
    hash.Add(output.fieldType);
    hash.Add(output.origin.x);
    hash.Add(output.origin.y);
    return hash.GetResult();
}

Guid MakeDecodeIdentifier(int64_t frameNumber, const Guid& sourceIdentifier) {
    Hash hash;
    hash.Add("DecodeIdentifier");
    hash.Add(sourceIdentifier);
    hash.Add(frameNumber);
    return hash.GetResult();
}

int64_t RoundRationalToInt64(int64_t numerator, int64_t denominator) {
    // Wider: an absurd position must not overflow.
    return int64_t((__int128(numerator) + denominator / 2) / denominator);
}

} // namespace Wendrix::GPUDecoder
