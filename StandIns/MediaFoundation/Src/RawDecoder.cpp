#include "Quads.h"
#include "RawFrame.h"
#include "RawTransform.h"
#include "RawTransforms.h"

#include <RawCamera/MosaicCoder.h>

#include <algorithm>
#include <atomic>

namespace MediaFoundation {

using namespace ProResRaw;

namespace {

PixelSize SizeOf(const VideoType& type) {
    return {int32_t(type.width), int32_t(type.height)};
}

class RawDecoder final : public RawTransform {
public:
    RawDecoder() : RawTransform("RawDecoder") {}

private:
    bool TakesInputType(const VideoType& type) const override {
        return (type.subtype == kAprh || type.subtype == kAprn) &&
               std::min(type.width, type.height) >= 2;
    }
    std::optional<VideoType> OfferOutputType(uint32_t index) const override {
        constexpr uint32_t kSizes = 4;
        if (index >= kSizes)
            return std::nullopt;
        return VideoType{index == 0 ? kBp16 : kBp64, std::max(InputType()->width >> index, 1u),
                         std::max(InputType()->height >> index, 1u)};
    }
    bool TakesOutputType(const VideoType& type) const override {
        const PixelSize whole = SizeOf(*InputType());
        if (type.subtype == kBp16)
            return type.width == InputType()->width && type.height == InputType()->height;
        return type.subtype == kBp64 && FindHalvings(whole, SizeOf(type));
    }
    uint64_t BytesOf(const VideoType& type) const override {
        return uint64_t(type.width) * type.height * (type.subtype == kBp16 ? 2 : 8);
    }

    void ReleaseResources() override {
        RawTransform::ReleaseResources();
        mSensor = {};
    }

    HRESULT Process(IMFSample& input, std::span<uint8_t> bytes, IMFSample& output) override;
    bool DecodeStrips(const RawFrame& frame, uint16_t* samples);
    void WriteQuads(const RawCamera::MosaicRows& whole, uint16_t* quads);

    std::vector<uint16_t> mSensor; // where smaller pictures come from
};

HRESULT RawDecoder::Process(IMFSample& input, std::span<uint8_t> bytes, IMFSample& output) {
    COM::Ref<IMFMediaBuffer> buffer;
    if (const HRESULT result = input.ConvertToContiguousBuffer(buffer.Receive()); FAILED(result))
        return result;
    const LockedBuffer locked(buffer);
    if (FAILED(locked.Result()))
        return locked.Result();
    const std::optional<RawFrame> frame = ReadRawFrame(locked.Content());
    if (!frame || uint32_t(frame->width) != InputType()->width ||
        uint32_t(frame->height) != InputType()->height)
        return kBadData;

    auto* const samples = reinterpret_cast<uint16_t*>(bytes.data());
    if (OutputType()->subtype == kBp16) {
        if (!DecodeStrips(*frame, samples))
            return kBadData;
    } else {
        mSensor.resize(size_t(frame->width) * size_t(frame->height));
        if (!DecodeStrips(*frame, mSensor.data()))
            return kBadData;
        WriteQuads({mSensor.data(), frame->width, frame->width, frame->height}, samples);
    }
    return output.SetBlob(kFrameMetadata, reinterpret_cast<const uint8_t*>(&frame->metadata),
                          sizeof(frame->metadata));
}

bool RawDecoder::DecodeStrips(const RawFrame& frame, uint16_t* samples) {
    std::atomic<bool> isWhole{true};
    Workers().Run(int32_t(frame.strips.size()), [&](int32_t strip, size_t) {
        const int32_t top = strip * kStripRows, rows = std::min(kStripRows, frame.height - top);
        uint16_t* const first = samples + size_t(top) * size_t(frame.width);
        if (!RawCamera::DecodeMosaic(frame.strips[size_t(strip)], kSensorBits, first, frame.width,
                                     frame.width, rows))
            isWhole = false;
        for (size_t i = 0; i < size_t(rows) * size_t(frame.width); ++i)
            first[i] = uint16_t(first[i] << kFinerBits);
    });
    return isWhole;
}

void RawDecoder::WriteQuads(const RawCamera::MosaicRows& whole, uint16_t* quads) {
    constexpr int32_t kRowsOfJob = 16;
    const PixelSize size = SizeOf(*OutputType());
    const int32_t halvings = *FindHalvings(SizeOf(*InputType()), size);
    RawCamera::Mosaic smaller;
    if (halvings > 1)
        smaller = HalveDownTo(whole, size, halvings);
    const QuadWriter writer(halvings > 1 ? smaller : whole, size);
    Workers().Run((size.height + kRowsOfJob - 1) / kRowsOfJob, [&](int32_t job, size_t) {
        const int32_t top = job * kRowsOfJob;
        writer.WriteRows(top, std::min(kRowsOfJob, size.height - top),
                         quads + 4 * size_t(top) * size_t(size.width));
    });
}

} // namespace

COM::Ref<IMFTransform> MakeRawDecoder() {
    return COM::Make<RawDecoder>();
}

} // namespace MediaFoundation
