#include "Vintrel/MainConceptDecoder.h"

#include "PictureSource.h"
#include "PictureWriter.h"

#include <algorithm>
#include <array>

using namespace FFmpegBridge;
using namespace Vintrel;

MainConceptDecoderPool MainConceptDecoder::sDecoderPool;

namespace {

// Rows that pad a picture to whole macroblocks, when its stream doesn't cut them off.
constexpr int kMostPadding = 15;

// Where one of MPEG-2's sequence headers begins.
bool HasSequenceCode(Sample sample) {
    constexpr std::array<uint8_t, 4> kSequenceCode{0, 0, 1, 0xB3};
    return std::search(sample.begin(), sample.end(), kSequenceCode.begin(), kSequenceCode.end()) !=
           sample.end();
}

Samples ChunksOf(const SegmentedMemoryBuffer& buffer) {
    Samples samples;
    int32_t offset = 0, size = 0;
    while (const uint8_t* const data = buffer.GetPointer(offset, &size)) {
        samples.emplace_back(data, size_t(size));
        offset += size;
    }
    return samples;
}

} // namespace

struct MainConceptDecoder::State {
    Samples CollectSamples() const;
    int PicturesAtOnce() const;
    bool OpenSource();
    void BeginBuffer();
    const Picture* NextPicture();
    int VisibleRows(const Picture& picture) const;

    std::shared_ptr<bufstream> instance;
    Parameters parameters;
    std::vector<uint8_t> parameterSets;

    const char* data = nullptr; // of a single sample
    size_t size = 0;
    const SegmentedMemoryBuffer* buffer = nullptr;

    std::unique_ptr<PictureSource> source;
    bool isAtStart = true; // of the buffer
    DecodedSample next;
    bool scalesHalfRows = false;

    Destination destination;
    PictureWriter writer;
};

Samples MainConceptDecoder::State::CollectSamples() const {
    if (buffer)
        return ChunksOf(*buffer);
    if (!data || size == 0)
        return {};
    return {Sample(reinterpret_cast<const uint8_t*>(data), size)};
}

// As DecodingOrder takes them. Threads only cost time where samples come one by one, and in small
// pictures.
int MainConceptDecoder::State::PicturesAtOnce() const {
    constexpr size_t kShortRun = 6;
    constexpr int64_t kFewPixels = 640 * 360;
    const bool isSmall = int64_t(parameters.width) * parameters.height < kFewPixels;
    return isSmall || CollectSamples().size() < kShortRun ? 1 : 0;
}

bool MainConceptDecoder::State::OpenSource() {
    if (source)
        return true;
    auto& decoders = static_cast<DecoderInstance&>(*instance);
    if (parameters.isIntraOnly) {
        if (Decoder* const decoder = decoders.SingleSamples())
            source = std::make_unique<SinglePictures>(decoders.Codec(), *decoder);
    } else if (DecodingOrder* const decoder = decoders.SamplesInOrder(PicturesAtOnce())) {
        source = std::make_unique<RunPictures>(CodecName(decoders.Codec()), *decoder);
    }
    if (source && !parameterSets.empty())
        source->TakeParameterSets(parameterSets);
    return source != nullptr;
}

void MainConceptDecoder::State::BeginBuffer() {
    if (!std::exchange(isAtStart, false))
        return;
    if (!parameters.isIntraOnly) // many hosts ask for a single picture first
        static_cast<DecoderInstance&>(*instance).SamplesInOrder(PicturesAtOnce());
    source->Begin(CollectSamples());
}

const Picture* MainConceptDecoder::State::NextPicture() {
    if (next.result == SampleResult::NoPicture && OpenSource()) {
        BeginBuffer();
        next = source->Next();
    }
    return next.result == SampleResult::Picture ? &next.picture : nullptr;
}

int MainConceptDecoder::State::VisibleRows(const Picture& picture) const {
    const int64_t padding = int64_t(picture.view.height) - parameters.height;
    return padding > 0 && padding <= kMostPadding ? parameters.height : picture.view.height;
}

std::shared_ptr<bufstream> MainConceptDecoder::CreateInstance(MainConceptCodec codec,
                                                              const Parameters& parameters) {
    if (Calls::Enter("MainConceptDecoder::CreateDecoder"))
        return nullptr;
    // HEVC's slices aren't counted by the rule that callers use.
    const int threads = codec == MainConceptCodec::H264 ? std::max(parameters.sliceCount, 0) : 0;
    return std::make_shared<DecoderInstance>(codec, threads);
}

MainConceptDecoder::MainConceptDecoder(std::shared_ptr<bufstream> instance,
                                       const Parameters& parameters)
    : mState(std::make_unique<State>()) {
    mState->instance = std::move(instance);
    mState->parameters = parameters;
    SetPixelFormat(parameters.pixelFormat);
}

MainConceptDecoder::~MainConceptDecoder() {
    mState->next = {};
    mState->source.reset();
    sDecoderPool.GiveBack(std::move(mState->instance));
}

void MainConceptDecoder::SetChromaFormat(int chromaFormat) {
    mState->parameters.chromaFormat = chromaFormat;
}

void MainConceptDecoder::SetPixelFormat(Plexar_PixelFormat format) {
    mState->destination.format = Plexar_PlexarPixelFormatToQUONPixelFormat(format);
}

void MainConceptDecoder::SetUseFrameSpoofing(bool) {}

void MainConceptDecoder::SetBitDepth(int) {
    (void)Calls::Enter("MainConceptDecoder::SetBitDepth");
}

void MainConceptDecoder::SetSPSData(const unsigned char* data, int size) {
    mState->parameterSets.clear();
    if (data && size > 0)
        mState->parameterSets.assign(data, data + size);
    if (mState->source && !mState->parameterSets.empty())
        mState->source->TakeParameterSets(mState->parameterSets);
}

void MainConceptDecoder::SetCompressedBuffer(const char* data) {
    SetCompressedBuffer(static_cast<SegmentedMemoryBuffer*>(nullptr));
    mState->data = data;
}

void MainConceptDecoder::SetInfo(unsigned long long size) {
    mState->size = size_t(size);
    RewindBuffer();
}

void MainConceptDecoder::SetCompressedBuffer(SegmentedMemoryBuffer* buffer) {
    if (mState->source) {
        mState->BeginBuffer(); // also when nobody asked for a picture
        mState->source->Finish();
    }
    mState->data = nullptr;
    mState->size = 0;
    mState->buffer = buffer;
    RewindBuffer();
}

void MainConceptDecoder::RewindBuffer() {
    mState->isAtStart = true;
    mState->next = {};
    mState->scalesHalfRows = false;
}

bool MainConceptDecoder::FindSequenceHeader() {
    if (Calls::Enter("MainConceptDecoder::FindSequenceHeader"))
        return false;
    const Samples samples = mState->CollectSamples();
    const MainConceptCodec codec = static_cast<DecoderInstance&>(*mState->instance).Codec();
    if (codec == MainConceptCodec::MPEG2)
        return std::ranges::any_of(samples, HasSequenceCode);
    const auto header = StreamHeader::Open(CodecName(codec));
    if (!mState->parameterSets.empty())
        header->Read(mState->parameterSets);
    for (size_t i = 0; i < samples.size() && !header->Format(); ++i)
        header->Read(samples[i]);
    return header->Format().has_value();
}

bool MainConceptDecoder::ProcessSequenceHeader() {
    return !Calls::Enter("MainConceptDecoder::ProcessSequenceHeader") && mState->OpenSource();
}

bool MainConceptDecoder::QueueNextPicture(int&, int&) {
    const Picture* const picture = mState->NextPicture();
    return picture && !picture->isDamaged;
}

bool MainConceptDecoder::TransferCurrentPicture() {
    State& state = *mState;
    const DecodedSample current = std::exchange(state.next, {});
    if (current.result != SampleResult::Picture)
        return false;
    if (!state.destination.planes[0])
        return true;
    Destination destination = state.destination;
    if (destination.width == 0) {
        const bool isScaled = state.scalesHalfRows;
        destination.width = isScaled ? state.parameters.width : current.picture.view.width;
        destination.height = isScaled ? state.parameters.height : current.picture.view.height;
    }
    const int code = state.parameters.chromaFormat;
    const MainConceptCodec codec = static_cast<DecoderInstance&>(*state.instance).Codec();
    const Levels levels{
        .toFullRange = code == kMainConcept420FullRange || code == kMainConcept422FullRange,
        .fromVideoRange = code == kMainConcept444FromLegalRange,
        .keepsVideoRange = state.parameters.isIntraOnly && codec == MainConceptCodec::H264};
    return state.writer.Write(current.picture, levels, destination);
}

bool MainConceptDecoder::GetNextPicture(int& reserved0, int& reserved1) {
    const bool isFailing = Calls::Enter("MainConceptDecoder::GetNextPicture").has_value();
    const bool isQueued = QueueNextPicture(reserved0, reserved1) && !isFailing;
    if (isQueued)
        return TransferCurrentPicture();
    // Pictures from before the samples that were given: there is nothing to drop.
    const bool isLeftOut = mState->next.result == SampleResult::HeldBack;
    mState->next = {};
    return isLeftOut && !isFailing && !mState->destination.planes[0];
}

void MainConceptDecoder::SetDestinationBuffer(uint8_t* const planes[3], const int32_t rowBytes[3]) {
    std::copy_n(planes, 3, mState->destination.planes.begin());
    std::copy_n(rowBytes, 3, mState->destination.rowBytes.begin());
}

void MainConceptDecoder::SetDestinationWidthHeight(int width, int height) {
    mState->destination.width = width;
    mState->destination.height = height;
}

int MainConceptDecoder::GetWidth() {
    const Picture* const picture = mState->NextPicture();
    return picture ? picture->view.width : 0;
}

int MainConceptDecoder::GetHeight() {
    const Picture* const picture = mState->NextPicture();
    return picture ? mState->VisibleRows(*picture) : 0;
}

int MainConceptDecoder::GetDecodeBufferHeight() {
    const Picture* const picture = mState->NextPicture();
    return picture ? picture->view.height : 0;
}

bool MainConceptDecoder::EnablePanasonicLTScaling() {
    constexpr int kHalfRows = 540;
    const Picture* const picture = mState->NextPicture();
    const MainConceptCodec codec = static_cast<DecoderInstance&>(*mState->instance).Codec();
    mState->scalesHalfRows = codec == MainConceptCodec::H264 && picture &&
                             picture->view.height == kHalfRows &&
                             mState->parameters.height == 2 * kHalfRows;
    return mState->scalesHalfRows;
}

void MainConceptDecoder::FlushCache() {
    mState->next = {};
    mState->isAtStart = false;
    if (mState->source)
        mState->source->Flush();
}
