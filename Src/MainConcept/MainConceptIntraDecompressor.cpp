#include "MainConcept/MainConceptIntraDecompressor.h"

#include "Framework/Failure.h"
#include "Framework/PixelFormats.h"
#include "MainConcept/AVCIntraTable.h"
#include "Wendrix/MainConcept.h"

#include <Plexar/Copy.h>
#include <quonmediatypes/ChromaRows.h>

#include <algorithm>
#include <cstring>
#include <iterator>
#include <utility>

namespace Wendrix {

using Framework::Fail;
using quoncore::allocator::RecycledMemory;
using quonmediatypes::kPixelFormat_v211;
using quonmediatypes::PixelFormat;
using namespace MainConcept;

namespace {

constexpr char kTraceCategory[] = "MainConceptIntraDecompressor";

// Bytes of a plane's row that belong to the picture.
int32_t UsedRowBytes(const PixelFormat& format, const FramePlanes& frame, size_t plane, int width) {
    if (!format.IsPlanar())
        return quonmediatypes::UncompressedPixelFormatRowBytes(format, width);
    const int sampleBytes = format.Depth() == quonmediatypes::SampleDepth::Bits8 ? 1 : 2;
    const int chromaPlanes = frame.planes[2] ? 2 : 1;
    return sampleBytes * (plane == 0 ? width : (width + 1) / 2 * (2 / chromaPlanes));
}

// Rows of a higher picture, from this one on.
void CopyRows(const FramePlanes& from, int firstRow, const FramePlanes& to,
              const PixelFormat& format, int width, int height) {
    const bool hasHalfRows = format.Chroma() == quonmediatypes::ChromaSampling::Quarter420;
    for (size_t plane = 0; plane < to.planes.size() && to.planes[plane]; ++plane) {
        const int shift = plane > 0 && hasHalfRows ? 1 : 0;
        const int row = plane > 0 ? quonmediatypes::ChromaRowOf(format, firstRow) : firstRow;
        const uint8_t* const first = from.planes[plane] + ptrdiff_t(from.rowBytes[plane]) * row;
        Plexar_CopyPlane(first, from.rowBytes[plane], to.planes[plane], to.rowBytes[plane],
                         UsedRowBytes(format, to, plane, width), (height + shift) >> shift);
    }
}

// False where MPEG-2's headers name another width, or thousands of rows more. A damaged one may ask
// for a picture that takes hundreds of times as long.
bool MayHaveSize(const uint8_t* frame, size_t size, int width, int height) {
    constexpr uint8_t kSequenceCode[] = {0, 0, 1, 0xB3}, kExtensionCode[] = {0, 0, 1, 0xB5};
    constexpr size_t kLongestHeaders = 150; // with both matrices
    const uint8_t* const end = frame + std::min(size, kLongestHeaders);
    if (size < 6 || std::memcmp(frame, kSequenceCode, sizeof(kSequenceCode)) != 0)
        return true;
    int highWidth = 0, highHeight = 0; // above the lower 12 bits
    const uint8_t* const extension =
        std::search(frame, end, std::begin(kExtensionCode), std::end(kExtensionCode));
    if (end - extension > 6) {
        highWidth = (extension[5] & 1) << 1 | extension[6] >> 7;
        highHeight = extension[6] >> 5 & 3;
    }
    return (highWidth << 12 | frame[4] << 4 | frame[5] >> 4) == width && highHeight == height >> 12;
}

} // namespace

CodecParameters MakeMainConceptIntraCodecParams(int value) {
    CodecParameters parameters(sizeof(int32_t));
    const auto stored = int32_t(value);
    std::memcpy(parameters.data(), &stored, sizeof(stored));
    return parameters;
}

void MainConceptIntraDecompressor::TakeRun(int width, int height,
                                           const quoncore::proplist::PropList& decoderParameters) {
    mWidth = width;
    mHeight = height;
    const int32_t formerIndex = std::exchange(mSPSTableIndex, -1);
    decoderParameters.GetValue("DecoderParameter_MainConceptSPSTableIndex", mSPSTableIndex);
    mHasNewSets |= mSPSTableIndex != formerIndex;
    decoderParameters.GetValue("DecoderParameter_DecodeToFullRange", mDecodesToFullRange);
}

CodecErrorType MainConceptIntraDecompressor::BeginDecompression(
    int width, int height, PixelFormat, const CodecParameters& parameters,
    const quoncore::proplist::PropList& decoderParameters) {
    int32_t key = 0;
    if (parameters.size() < sizeof(key))
        return Fail(kTraceCategory, CodecErrorType::InvalidArgument, "codec parameters of ",
                    parameters.size(), " bytes");
    std::memcpy(&key, parameters.data(), sizeof(key));
    const bool isOtherClip = mPoolKey != 0 && mPoolKey != key;
    if (isOtherClip || width != mWidth || height != mHeight) // the decoder knows the clip's size
        mDecoder.reset();
    mPoolKey = key;
    mDecodesToFullRange = false;
    TakeRun(width, height, decoderParameters);
    mInterpretsAsLegalRange = false;
    decoderParameters.GetValue("DecodeParameter_InterpretClipAsLegalRange",
                               mInterpretsAsLegalRange);
    return CodecErrorType::None;
}

CodecErrorType MainConceptIntraDecompressor::SetSharedContext(
    std::shared_ptr<quoncore::utility::detail::SharedAsVirtualBase> context) {
    auto sets = std::dynamic_pointer_cast<RecycledMemory>(context);
    if (context && !sets)
        return Fail(kTraceCategory, CodecErrorType::InvalidArgument,
                    "a shared context without parameter sets");
    mParameterSets = std::move(sets);
    mHasNewSets = true;
    return CodecErrorType::None;
}

CodecErrorType MainConceptIntraDecompressor::GetSupportedOutputs(DecompressorOutputs& outputs) {
    outputs.push_back({mWidth, mHeight, kPixelFormat_v211});
    return CodecErrorType::None;
}

CodecErrorType MainConceptIntraDecompressor::GetSupportedPixelFormats(PixelFormats& formats) {
    formats.push_back(kPixelFormat_v211);
    return CodecErrorType::None;
}

int32_t MainConceptIntraDecompressor::ChooseChromaFormat(const PixelFormat& format) const {
    using enum quonmediatypes::ChromaSampling;
    if (format.Chroma() == Quarter420)
        return mDecodesToFullRange ? kMainConcept420FullRange : kMainConcept420;
    if (format.Chroma() == Full)
        return mInterpretsAsLegalRange ? kMainConcept444FromLegalRange : kMainConcept444;
    return mDecodesToFullRange ? kMainConcept422FullRange : kMainConcept422;
}

void MainConceptIntraDecompressor::SupplyParameterSets() {
    if (mSPSTableIndex < 0)
        return;
    if (mParameterSets) {
        const auto* const sets = reinterpret_cast<const uint8_t*>(mParameterSets->Data());
        mDecoder->SetSPSData(sets, sets ? int(mParameterSets->Size()) : 0);
        return;
    }
    if (mSPSTableIndex == kNoSPSTableEntry)
        return;
    const uint8_t* entry = nullptr;
    int size = 0;
    GetSPSTableEntry(mSPSTableIndex, entry, size);
    mDecoder->SetSPSData(entry, size);
}

bool MainConceptIntraDecompressor::PrepareDecoder(const StreamKind& kind,
                                                  const OutputFormat& output) {
    const bool isNew = !mDecoder;
    if (isNew) {
        mDecoder = kind.acquire({mPoolKey, output.chromaFormat, 3, mWidth, mHeight, kind.sliceCount,
                                 output.pixelFormat, true, kind.isIntraOnly});
        mKnowsSequence = false;
    }
    if (!mDecoder)
        return false;
    if (isNew || output != mOutput) {
        mDecoder->SetPixelFormat(output.pixelFormat);
        mDecoder->SetChromaFormat(output.chromaFormat);
        if (output.bitDepth > 0)
            mDecoder->SetBitDepth(output.bitDepth);
        mOutput = output;
    }
    if (kind.takesParameterSets && (isNew || mHasNewSets)) {
        SupplyParameterSets();
        mKnowsSequence = false;
    }
    mHasNewSets = false;
    return true;
}

bool MainConceptIntraDecompressor::KnowsSequence() {
    if (!mKnowsSequence)
        mKnowsSequence = mDecoder->FindSequenceHeader() && mDecoder->ProcessSequenceHeader();
    return mKnowsSequence;
}

CodecErrorType MainConceptIntraDecompressor::PrepareDecoder(const PixelFormat& format) {
    StreamKind kind{AcquireH264Decoder, true, true, 0};
    OutputFormat output{Plexar_QUONPixelFormatToPlexarPixelFormat(format),
                        ChooseChromaFormat(format), GetPixelFormatBitDepth(format)};
    switch (mType) {
    case CodecType::AVCIntra:
        if (format.Chroma() == quonmediatypes::ChromaSampling::Half422)
            output.bitDepth = 0;
        break;
    case CodecType::HEVCIntra:
        if (!mDecoder && !HasHEVCModule<MainConceptIntraDecompressor>())
            return Fail(kTraceCategory, CodecErrorType::ModuleUnavailable,
                        "the HEVC decoder isn't installed");
        kind = {AcquireHEVCDecoder, false, true, 0};
        break;
    case CodecType::MPEG2Intra:
        kind = {AcquireMPEG2Decoder, false, true, 0};
        output.bitDepth = 0;
        break;
    default:
        return Fail(kTraceCategory, CodecErrorType::Failed, "no decoder for codec type ",
                    uint32_t(mType));
    }
    return PrepareDecoder(kind, output)
               ? CodecErrorType::None
               : Fail(kTraceCategory, CodecErrorType::Failed, "no decoder could be had");
}

CodecErrorType MainConceptIntraDecompressor::DecompressPixels(const void* data, size_t size,
                                                              int width, int height,
                                                              PixelFormat format, KPixHand& output,
                                                              PerFrameSettings settings) {
    if (!data || size == 0)
        return Fail(kTraceCategory, CodecErrorType::InvalidArgument, "no frame");
    const auto frame = FindPlanes(output, format, width, height);
    if (!frame)
        return Fail(kTraceCategory, CodecErrorType::InvalidArgument,
                    "no room in the pixel buffer for ", width, " x ", height, " pixels of ",
                    format);
    if (mType == CodecType::MPEG2Intra && !settings.outputAtFrameSize &&
        !MayHaveSize(static_cast<const uint8_t*>(data), size, width, height))
        return Fail(kTraceCategory, CodecErrorType::Failed, "the frame isn't one of ", width, " x ",
                    height, " pixels");
    if (const CodecErrorType answer = PrepareDecoder(format); answer != CodecErrorType::None)
        return answer;

    mDecoder->SetCompressedBuffer(static_cast<const char*>(data));
    mDecoder->SetInfo(size);
    if (!KnowsSequence())
        return Fail(kTraceCategory, CodecErrorType::Failed, "no parameter sets in the first ", size,
                    " bytes, and none given");
    const CodecErrorType answer = settings.outputAtFrameSize
                                      ? DecodeScaled(*frame, width, height)
                                      : DecodeWhole(*frame, format, width, height);
    if (answer == CodecErrorType::None)
        PutBottomRowFirst(*frame, format, width, height);
    return answer;
}

CodecErrorType MainConceptIntraDecompressor::DecodeInto(const FramePlanes& frame) {
    mDecoder->SetDestinationBuffer(frame.planes.data(), frame.rowBytes.data());
    int unused = 0;
    if (!mDecoder->GetNextPicture(unused, unused))
        return Fail(kTraceCategory, CodecErrorType::Failed, "the frame can't be decoded");
    mDecoder->FlushCache();
    return CodecErrorType::None;
}

CodecErrorType MainConceptIntraDecompressor::DecodeScaled(const FramePlanes& frame, int width,
                                                          int height) {
    mDecoder->SetDestinationWidthHeight(width, height);
    return DecodeInto(frame);
}

// The decoder writes the picture in its own size, which has to be the frame's. Only tape formats
// have more rows: 608 for 576, say. Those above the picture hold time code and subtitles.
CodecErrorType MainConceptIntraDecompressor::DecodeWhole(const FramePlanes& frame,
                                                         const PixelFormat& format, int width,
                                                         int height) {
    mDecoder->SetDestinationWidthHeight(0, 0);
    const int decodedHeight = mDecoder->GetDecodeBufferHeight();
    if (decodedHeight == 0)
        return Fail(kTraceCategory, CodecErrorType::Failed, "the frame can't be decoded");
    const int pictureWidth = mDecoder->GetWidth(), pictureHeight = mDecoder->GetHeight();
    const int rowsAbove = pictureHeight - height;
    if (pictureWidth == width && rowsAbove >= 0 && (rowsAbove == 0 || height == mHeight))
        return decodedHeight == height
                   ? DecodeInto(frame)
                   : DecodePadded(frame, format, width, height, decodedHeight, rowsAbove);
    if (width == mWidth && height == mHeight && height == 2 * pictureHeight &&
        mDecoder->EnablePanasonicLTScaling())
        return DecodeInto(frame);
    return Fail(kTraceCategory, CodecErrorType::Failed, "a picture of ", pictureWidth, " x ",
                pictureHeight, " for a frame of ", width, " x ", height);
}

// Some streams keep the rows that pad their last blocks, too.
CodecErrorType MainConceptIntraDecompressor::DecodePadded(const FramePlanes& frame,
                                                          const PixelFormat& format, int width,
                                                          int height, int decodedHeight,
                                                          int rowsAbove) {
    const auto memory =
        RecycledMemory::Create(quonmediatypes::PixelFormatSize(format, width, decodedHeight));
    auto* const pixels = reinterpret_cast<uint8_t*>(memory->Data());
    if (!pixels)
        return Fail(kTraceCategory, CodecErrorType::LimitReached, "no memory for ", decodedHeight,
                    " rows");
    FramePlanes whole{{pixels}, {quonmediatypes::UncompressedPixelFormatRowBytes(format, width)}};
    if (format.IsPlanar())
        Plexar_GetPlanarBuffers(pixels, Plexar_QUONPixelFormatToPlexarPixelFormat(format), width,
                                decodedHeight, whole.planes.data(), whole.rowBytes.data());
    const CodecErrorType answer = DecodeInto(whole);
    if (answer == CodecErrorType::None)
        CopyRows(whole, rowsAbove, frame, format, width, height);
    return answer;
}

} // namespace Wendrix
