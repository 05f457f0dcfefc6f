#include "Kakadu/KakaduCompressor.h"

#include "Framework/Failure.h"
#include "Framework/PixelRows.h"

#include <Plexar/Convert.h>
#include <quoncore/utility.h>

#include <algorithm>
#include <cstddef>
#include <cstdlib>
#include <cstring>
#include <string>

namespace Wendrix {

using namespace Kakadu;
using Framework::Fail;
using quoncore::allocator::RecycledMemory;
using quonmediatypes::PixelFormat;

namespace {

constexpr int kMostBits = 16; // of a sample

} // namespace

CodecParameters MakeKakaduCompressorParams(const KakaduCompressorParams& parameters) {
    CodecParameters bytes(sizeof(parameters));
    std::memcpy(bytes.data(), &parameters, sizeof(parameters));
    return bytes;
}

void KakaduCompressor::FrameCompressor::Begin(std::shared_ptr<RecycledMemory> output) {
    mOutput = std::move(output);
    mSize = 0;
    mRewritePosition.reset();
}

std::shared_ptr<RecycledMemory> KakaduCompressor::FrameCompressor::End(size_t& size) {
    size = mSize;
    return std::move(mOutput);
}

bool KakaduCompressor::FrameCompressor::Reserve(size_t size) {
    if (size <= mOutput->Size())
        return true;
    const auto larger = RecycledMemory::Create(std::max(size, 2 * mOutput->Size()));
    if (!larger || !larger->Data())
        return false;
    std::memcpy(larger->Data(), mOutput->Data(), mSize);
    mOutput = larger;
    return true;
}

bool KakaduCompressor::FrameCompressor::write(const uint8_t* bytes, int count) {
    const size_t position = mRewritePosition.value_or(mSize), end = position + size_t(count);
    if (!Reserve(end))
        return false;
    std::memcpy(mOutput->Data() + position, bytes, size_t(count));
    if (mRewritePosition)
        mRewritePosition = end;
    mSize = std::max(mSize, end);
    return true;
}

bool KakaduCompressor::FrameCompressor::start_rewrite(int64_t backtrack) {
    if (mRewritePosition || backtrack < 0 || uint64_t(backtrack) > mSize)
        return false;
    mRewritePosition = mSize - size_t(backtrack);
    return true;
}

bool KakaduCompressor::FrameCompressor::end_rewrite() {
    const bool wasRewriting = mRewritePosition.has_value();
    mRewritePosition.reset();
    return wasRewriting;
}

KakaduCompressor::KakaduCompressor() {
    InstallMessageHandlers();
}

CodecErrorType KakaduCompressor::GetSupportedPixelFormats(PixelFormats& formats) {
    for (const FrameFormat& format : kFrameFormats)
        formats.push_back(format.format);
    return CodecErrorType::None;
}

// Without parameters the ones before stay, but for the precision.
bool KakaduCompressor::ReadParameters(const CodecParameters& parameters) {
    mParameters.precision = 8;
    if (parameters.empty())
        return true;
    if (parameters.size() < sizeof(mParameters))
        return false;
    CodecParameters bytes = parameters;
    for (const size_t flag : {offsetof(KakaduCompressorParams, isReversible),
                              offsetof(KakaduCompressorParams, secondBroadcastFlag),
                              offsetof(KakaduCompressorParams, hasByteBudget)})
        bytes[flag] = bytes[flag] != 0;
    std::memcpy(&mParameters, bytes.data(), sizeof(mParameters));
    if (mParameters.isReversible) {
        mParameters.broadcastLevel = 7;
        mParameters.secondBroadcastFlag = true;
    }
    return true;
}

CodecErrorType KakaduCompressor::BeginCompression(int width, int height, bool, int,
                                                  PixelFormat format,
                                                  const CodecParameters& parameters) {
    mStripes.reset();
    mCodestream = {};
    mFormat = FindFrameFormat(format);
    if (!mFormat)
        return Fail(kEncoding, CodecErrorType::Failed, "unsupported pixel format ", format);
    if (width < 1 || height < 1)
        return Fail(kEncoding, CodecErrorType::Failed, "no frame has ", width, " x ", height,
                    " pixels");
    if (!ReadParameters(parameters))
        return Fail(kEncoding, CodecErrorType::Failed, "parameters of only ", parameters.size(),
                    " bytes");
    if (mFormat->precision == 0 && (mParameters.precision < 1 || mParameters.precision > kMostBits))
        return Fail(kEncoding, CodecErrorType::Failed, "no samples of ",
                    uint32_t(mParameters.precision), " bits");
    mWidth = width;
    mHeight = height;
    return Framework::AnswerExceptions(kEncoding, [&] {
        CreateCodestream();
        return CodecErrorType::None;
    });
}

void KakaduCompressor::CreateCodestream() {
    StartThreadGroup(mThreads, int(quoncore::utility::CPUCount() / 2));

    kdu_core::siz_params size;
    size.set("Sprofile", 0, 0, 6);
    size.set("Sbroadcast", 0, 0, mParameters.broadcastLevel);
    size.set("Sbroadcast", 0, 1, mParameters.secondBroadcastFlag);
    size.set("Sbroadcast", 0, 2, mParameters.isReversible);
    size.set("Scomponents", 0, 0, mFormat->components);
    size.set("Sdims", 0, 0, mHeight);
    size.set("Sdims", 0, 1, mWidth);
    if (mFormat->IsYCbCr()) {
        size.set("Sdims", 1, 0, mHeight);
        size.set("Sdims", 1, 1, ChromaColumns(mWidth));
    }
    size.set("Sprecision", 0, 0, mFormat->precision ? mFormat->precision : mParameters.precision);
    size.set("Ssigned", 0, 0, false);
    size.finalize_all();
    CodestreamOwner codestream;
    codestream->create(size, mTarget, &mThreads);
    codestream->enable_restart();

    kdu_core::siz_params& coding = *codestream->access_siz();
    if (mFormat->IsYCbCr() && coding.access_cluster("COD"))
        coding.parse_string("CRGoffset={0,0},{0,0.25},{0,0.25}");
    coding.parse_string("Clayers=1");
    coding.parse_string("Cprecincts={256,256},{256,256},{256,256},{256,256},{256,256},{128,128}");
    coding.parse_string("Corder=CPRL");
    coding.parse_string(mParameters.isReversible ? "Ckernels=W5X3" : "Ckernels=W9X7");
    coding.parse_string(mParameters.isReversible ? "Creversible=yes" : "Creversible=no");
    if (!mParameters.isReversible && mParameters.hasByteBudget)
        coding.parse_string("Creslengths=" + std::to_string(mParameters.byteBudget));
    coding.finalize_all();
    mCodestream = std::move(codestream);
}

CodecErrorType KakaduCompressor::CompressPixels(const void* pixels, size_t pixelBytes, int rowBytes,
                                                std::shared_ptr<RecycledMemory>& output,
                                                size_t& outputSize) {
    outputSize = 0;
    if (!mCodestream->exists())
        return Fail(kEncoding, CodecErrorType::Failed, "no compression has begun");
    std::optional<Source> source = FindSource(pixels, pixelBytes, rowBytes);
    if (!source)
        return Fail(kEncoding, CodecErrorType::InvalidArgument, pixelBytes, " bytes in rows of ",
                    rowBytes, " hold no ", mWidth, " x ", mHeight, " pixels of ", mFormat->format);
    if (mFormat->sample == SampleKind::Word)
        source = UnpackWords(*source);
    std::shared_ptr<RecycledMemory> buffer = output;
    if (!buffer || !buffer->Data() || buffer->Size() < pixelBytes)
        buffer = RecycledMemory::Create(pixelBytes);
    if (!source || !buffer || !buffer->Data())
        return Fail(kEncoding, CodecErrorType::Failed, "no memory for a frame of ", pixelBytes,
                    " bytes");

    return Framework::AnswerExceptions(kEncoding, [&] {
        mTarget.Begin(std::move(buffer));
        mThreads.change_group_owner_thread(); // hosts may send frames from different threads
        mCodestream->restart(mTarget, &mThreads);
        if (mParameters.hasByteBudget)
            mCodestream->set_max_bytes(mParameters.byteBudget);
        mStripes.start(mCodestream.Get(), &mThreads);
        PushFrame(*source);
        mStripes.finish();
        output = mTarget.End(outputSize);
        return CodecErrorType::None;
    });
}

std::optional<KakaduCompressor::Source>
KakaduCompressor::FindSource(const void* pixels, size_t pixelBytes, int rowBytes) const {
    const bool staysAligned =
        mFormat->sample != SampleKind::Float || rowBytes % int(sizeof(float)) == 0;
    if (!staysAligned ||
        !Framework::HoldsPicture(pixels, pixelBytes, rowBytes, mFormat->format, mWidth, mHeight))
        return std::nullopt;
    const auto* const first = static_cast<const uint8_t*>(pixels);
    // Some hosts name the first row in memory, whatever the order of the rows.
    if (mFormat->format.IsBottomRowFirst() && rowBytes > 0)
        return Source{first + ptrdiff_t(rowBytes) * (mHeight - 1), -ptrdiff_t(rowBytes)};
    return Source{first, rowBytes};
}

std::optional<KakaduCompressor::Source> KakaduCompressor::UnpackWords(const Source& source) {
    const int rowBytes = mFormat->IsYCbCr() ? 8 * ChromaColumns(mWidth) : 6 * mWidth;
    const size_t size = size_t(rowBytes) * size_t(mHeight);
    if (!mWords || mWords->Size() < size)
        mWords = RecycledMemory::Create(size);
    if (!mWords || !mWords->Data())
        return std::nullopt;
    const auto convert = mFormat->IsYCbCr()
                             ? Plexar_Convert_j2k_V210_To_10_Bits_Within_UYVY16u
                             : Plexar_Convert_j2k_RGB_444_10u_To_10_Bits_Within_BGR16u;
    if (convert(source.top, int32_t(source.step), mWords->Data(), rowBytes, mWidth, mHeight) !=
        kPlexar_Success)
        return std::nullopt;
    return Source{reinterpret_cast<const uint8_t*>(mWords->Data()), rowBytes};
}

// The whole image as one stripe.
void KakaduCompressor::PushFrame(const Source& source) {
    constexpr int kColorOffsets[4] = {2, 1, 0, 3};
    const int pixelSamples = mFormat->sample == SampleKind::Word ? 3 : 4;
    const int colorGaps[4] = {pixelSamples, pixelSamples, pixelSamples, pixelSamples};
    const int sampleBytes[] = {1, 2, 4}; // of the kinds
    const int rowGap = int(source.step / sampleBytes[int(mFormat->sample)]);
    const int heights[4] = {mHeight, mHeight, mHeight, mHeight};
    const int rowGaps[4] = {rowGap, rowGap, rowGap, rowGap};
    const kdu_supp::kdu_stripe stripe{heights, mFormat->IsYCbCr() ? kYCbCrOffsets : kColorOffsets,
                                      mFormat->IsYCbCr() ? kYCbCrGaps : colorGaps, rowGaps};

    switch (mFormat->sample) {
    case SampleKind::Byte:
        mStripes.push_stripe(source.top, stripe);
        break;
    case SampleKind::Word: {
        const int precisions[4] = {10, 10, 10, 10};
        mStripes.push_stripe(reinterpret_cast<const uint16_t*>(source.top), stripe, precisions);
        break;
    }
    case SampleKind::Float: {
        const bool hasSign[4] = {false, mFormat->IsYCbCr(), mFormat->IsYCbCr(), false};
        mStripes.push_stripe(reinterpret_cast<const float*>(source.top), stripe, hasSign);
        break;
    }
    }
}

void KakaduCompressor::EndCompression() {
    mStripes.reset();
    mCodestream = {};
    mThreads.terminate();
    mThreads.destroy();
    mWords.reset();
}

} // namespace Wendrix
