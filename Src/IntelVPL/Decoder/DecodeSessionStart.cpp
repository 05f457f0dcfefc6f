// How a session begins, and what it gives back in the end.
#include "Framework/Trace.h"
#include "IntelVPL/Decoder/DecodeSession.h"
#include "IntelVPL/IntelPlatform.h"
#include "IntelVPL/ReturnOnError.h"

#include <Pelmora/Pelmora.h>

#include <algorithm>
#include <array>
#include <utility>

namespace Wendrix::IntelVPL {

using quonmediatypes::SampleLayout;

namespace {

constexpr char kCategory[] = "IntelVPLDecoder";

// Takes 00 00 00 01 or its last three bytes, 00 00 01. The size is tested first because first(4)
// on a shorter span is undefined, so a bare three-byte code is refused too.
bool BeginsWithStartCode(std::span<const std::byte> bytes) {
    constexpr std::array kStartCode{std::byte(0), std::byte(0), std::byte(0), std::byte(1)};
    return bytes.size() >= 4 && (std::ranges::equal(bytes.first(4), kStartCode) ||
                                 std::ranges::equal(bytes.first(3), std::span(kStartCode).last(3)));
}

// Partial acceleration is the one warning that counts as success; other positive statuses are
// refused like errors.
bool IsGood(mfxStatus status) {
    return status == MFX_ERR_NONE || status == MFX_WRN_PARTIAL_ACCELERATION;
}

// The one line that gives the reason of a refused start.
template<typename... Parts>
mfxStatus Refuse(mfxStatus status, const Parts&... reason) {
    Framework::TraceIn(kCategory, 5, reason...);
    return status;
}

} // namespace

mfxStatus DecodeSession::Start(std::span<const std::byte> parameterSets) {
    // A lambda, so that a failure at any step comes out at one place, where End() is called.
    // MFX_ERR_NONE is 0, so each test stops at warnings as well as errors. The order counts:
    // OpenSession makes the decoder that ReadHeader needs, and ReadHeader fills mParameters, on
    // which the stream check, the choice of a copier, the surfaces and the decoder's start all
    // rest.
    const auto start = [&] {
        if (const mfxStatus status = OpenSession())
            return status;
        // HEVC has oldest platforms, so a runtime that can't name its platform is refused before
        // the code name is asked for.
        if (mSettings.isHEVC)
            if (const mfxStatus status = CheckVersionForHEVC())
                return status;
        if (const mfxStatus status = ReadHeader(parameterSets))
            return status;
        const uint16_t codeName = QueryPlatformCodeName(mSession.Get(), kCategory);
        WENDRIX_TRACE(6, kCategory, "GetPlatformName = " << codeName);
        if (mSettings.isHEVC)
            if (const mfxStatus status = CheckPlatformForHEVC(codeName))
                return status;
        if (const mfxStatus status = CheckStream())
            return status;
        if (const mfxStatus status = CreateSurfaces(FindFrameCopier(codeName)))
            return status;
        return InitializeDecoder();
    };
    mFilter.ReadSets(parameterSets.data(), parameterSets.size());
    const mfxStatus status = start();
    if (status != MFX_ERR_NONE)
        End();
    return status;
}

mfxStatus DecodeSession::OpenSession() {
    constexpr uint32_t kThreads = 8;
    if (const mfxStatus status = mSession.Load(kThreads, mDevice.get()))
        return status;
    if (const mfxStatus status = mSession.Open())
        return status;
    // The decoder works on the handle of the open session, so it is made last here and destroyed
    // before the session closes in Release.
    mDecoder = std::make_unique<MFXVideoDECODE>(mSession.Get());
    return MFX_ERR_NONE;
}

mfxStatus DecodeSession::CheckVersionForHEVC() const {
    mfxVersion version{};
    const mfxStatus status = ReturnOnError(MFXQueryVersion(mSession.Get(), &version));
    if (status < MFX_ERR_NONE)
        return Refuse(status, "MFXQueryVersion failed, sts = ", int32_t(status));
    if (!KnowsPlatforms(version))
        return Refuse(MFX_ERR_UNSUPPORTED, "VPL version ", version.Major, ".", version.Minor,
                      " does not support QueryPlatform as needed for HEVC. "
                      "Update graphics driver to get version 1.19 or greater.");
    WENDRIX_TRACE(6, kCategory, "MFXQueryVersion " << version.Major << "." << version.Minor);
    return MFX_ERR_NONE;
}

mfxStatus DecodeSession::ReadHeader(std::span<const std::byte> parameterSets) {
    if (!BeginsWithStartCode(parameterSets))
        return Refuse(MFX_ERR_UNSUPPORTED, "Parameter sets that don't begin with a start code");
    mfxBitstream header{};
    // mfxBitstream has only a mutable pointer, hence the const_cast. The header borrows the host's
    // bytes and lives no longer than this call.
    header.Data = reinterpret_cast<mfxU8*>(const_cast<std::byte*>(parameterSets.data()));
    header.DataLength = header.MaxLength = mfxU32(parameterSets.size());
    header.DataFlag = MFX_BITSTREAM_COMPLETE_FRAME;
    // DecodeHeader must be told the codec; it writes the stream's description into the same
    // structure.
    mParameters.mfx.CodecId = mSettings.isHEVC ? MFX_CODEC_HEVC : MFX_CODEC_AVC;
    if (!IsGood(mDecoder->DecodeHeader(&header, &mParameters)))
        return Refuse(MFX_ERR_UNSUPPORTED, "Decode header of Intel VPL decoder failed");
    // Set after DecodeHeader, which fills mParameters, and before QueryIOSurf and Init, which read
    // it.
    mParameters.mfx.DecodedOrder = 1; // each picture right after its sample
    mParameters.mfx.MaxDecFrameBuffering = 0;
    return MFX_ERR_NONE;
}

mfxStatus DecodeSession::CheckPlatformForHEVC(uint16_t codeName) const {
    const SampleLayout layout = LayoutForPictures(mSettings.format);
    const bool is422 = layout == SampleLayout::YUYV10;
    const bool is10Bit = is422 || layout == SampleLayout::P010;
    // 4:2:2 is tested first because it counts as 10-bit too: YUYV10 needs Tiger Lake, P010 Apollo
    // Lake, and the rest Skylake. The comparison below relies on newer platforms having larger
    // numbers.
    const uint16_t oldest = is422 ? kTigerLake : is10Bit ? kApolloLake : kSkylake;
    if (codeName >= oldest)
        return MFX_ERR_NONE;
    return Refuse(MFX_ERR_UNSUPPORTED, "Disabling hardware decode, HEVC ", is10Bit ? "10" : "8",
                  "-bit, ", is422 ? "422" : "420", " not supported on platform CodeName ",
                  codeName);
}

// The host says how large the pictures are. Some count the rows and columns that the stream cuts
// off; more than that would be another stream, or a header that wants more memory than it deserves.
mfxStatus DecodeSession::CheckStream() const {
    constexpr int kMostCutOff = 31; // of two rows of macroblocks
    const mfxFrameInfo& stream = mParameters.mfx.FrameInfo;
    // The host's size may lie between the cropped size less 31 and the full coded size. For a
    // stream coded with 1088 rows and cropped to 1080, heights from 1049 to 1088 pass, 1048 and
    // 1089 don't. The 16-bit crop values widen to int, so a crop below 31 gives a negative bound
    // instead of wrapping round.
    const bool isSize = mSettings.width <= stream.Width && mSettings.height <= stream.Height &&
                        mSettings.width >= stream.CropW - kMostCutOff &&
                        mSettings.height >= stream.CropH - kMostCutOff;
    const SampleLayout layout = LayoutOfSurface(stream);
    // Only 4:2:2 against the rest is compared, not the bit depth. An unknown layout is refused in
    // either case.
    const bool isWanted422 = LayoutForPictures(mSettings.format) == SampleLayout::YUYV10;
    const bool isChroma =
        layout != SampleLayout::Unknown && (layout == SampleLayout::YUYV10) == isWanted422;
    if (isSize && isChroma)
        return MFX_ERR_NONE;
    return Refuse(MFX_ERR_UNSUPPORTED, "The stream has ", stream.CropW, " x ", stream.CropH,
                  " pixels, ", layout == SampleLayout::YUYV10 ? "4:2:2" : "4:2:0", ", not ",
                  mSettings.width, " x ", mSettings.height, " for ", mSettings.format);
}

// Empty: the processor copies.
std::shared_ptr<IVFA> DecodeSession::FindFrameCopier(uint16_t codeName) const {
    // CreateSurfaces relies on the first test: a copier comes only with surfaces in video memory,
    // where there are an allocator and memory ids to map.
    if (mSettings.useSystemMemory || !Pelmora::IsGPUAccelerationAvailable() ||
        !IVFA::CheckMinimumDriverVersion())
        return nullptr;
    std::shared_ptr<IVFA> copier =
        IVFA::GetInstance(codeName == kIceLake ? IVFA::IceLake : IVFA::None);
    if (!copier || !copier->IsInitialized() || !copier->IsDeviceReady())
        return nullptr;
    const uint32_t fourCC = mParameters.mfx.FrameInfo.FourCC;
    if (fourCC == MFX_FOURCC_P010 && !copier->SupportsP010()) {
        WENDRIX_TRACE(5, kCategory, "Disabled IVFA since P010 sharing is not supported");
        return nullptr;
    }
    if (fourCC == MFX_FOURCC_Y210 && !copier->SupportsY210()) {
        WENDRIX_TRACE(5, kCategory, "Disabled IVFA since Y210 sharing is not supported");
        return nullptr;
    }
    return copier;
}

mfxStatus DecodeSession::CreateSurfaces(const std::shared_ptr<IVFA>& copier) {
    // QueryIOSurf and Init both read IOPattern, so it is settled before them.
    mParameters.IOPattern = MFX_IOPATTERN_OUT_SYSTEM_MEMORY;
    if (!mSettings.useSystemMemory) {
        mParameters.IOPattern = MFX_IOPATTERN_OUT_VIDEO_MEMORY;
        mAllocator = mDevice->CreateAllocator(copier != nullptr);
        if (!mAllocator)
            return Refuse(MFX_ERR_MEMORY_ALLOC, "No allocator for surfaces");
        // The runtime must have the allocator before Init, as it reaches video surfaces by their
        // memory ids through it.
        if (MFXVideoCORE_SetFrameAllocator(mSession.Get(), mAllocator.get()) != MFX_ERR_NONE)
            return Refuse(MFX_ERR_UNSUPPORTED, "The runtime refuses the allocator for surfaces");
    }
    mfxFrameAllocRequest request{};
    const mfxStatus status = mDecoder->QueryIOSurf(&mParameters, &request);
    if (!IsGood(status))
        return Refuse(MFX_ERR_UNSUPPORTED,
                      "Decoder QueryIOSurf failed, decoding not supported sts = ", int32_t(status));
    const mfxStatus allocated =
        mSettings.useSystemMemory ? AllocateInSystemMemory(request) : AllocateOnGPU(request);
    // Whatever the reason, this becomes MFX_ERR_MEMORY_ALLOC, which BeginDecompression reports as
    // LimitReached; other statuses become InvalidArgument there.
    if (allocated != MFX_ERR_NONE)
        return Refuse(MFX_ERR_MEMORY_ALLOC, "Allocating required surfaces failed");
    if (copier) {
        mImages = std::make_unique<SurfaceImages>(copier);
        mImages->Add(*mAllocator, {mAllocated.mids, mAllocated.NumFrameActual},
                     mParameters.mfx.FrameInfo.FourCC);
        WENDRIX_TRACE(7, kCategory,
                      "Mapped " << mImages->Count() << " D3D11 Surfaces to CL images");
    }
    return MFX_ERR_NONE;
}

mfxStatus DecodeSession::AllocateOnGPU(mfxFrameAllocRequest& request) {
    if (const mfxStatus status = mAllocator->AllocFrames(&request, &mAllocated))
        return status;
    mfxFrameSurface1 surface{};
    surface.Info = mParameters.mfx.FrameInfo;
    // Goes by the count that the allocator reports, not the one requested. The surfaces share the
    // stream's frame info and differ in the memory id.
    for (const mfxMemId id : std::span(mAllocated.mids, mAllocated.NumFrameActual)) {
        surface.Data.MemId = id;
        mSurfaces.Add(surface);
    }
    return MFX_ERR_NONE;
}

mfxStatus DecodeSession::AllocateInSystemMemory(const mfxFrameAllocRequest& request) {
    mSystemMemory.emplace(request);
    mfxFrameSurface1 surface{};
    surface.Info = mParameters.mfx.FrameInfo;
    // No allocator takes part here, so the suggested count is used directly, and a buffer that
    // can't be described fails the start.
    for (uint32_t i = 0; i < request.NumFrameSuggested; ++i) {
        if (!mSystemMemory->Describe(i, surface.Data))
            return MFX_ERR_MEMORY_ALLOC;
        mSurfaces.Add(surface);
    }
    return MFX_ERR_NONE;
}

mfxStatus DecodeSession::InitializeDecoder() {
    const mfxStatus status = mDecoder->Init(&mParameters);
    // Stricter than IsGood: MFX_WRN_PARTIAL_ACCELERATION passes in ReadHeader and CreateSurfaces,
    // but here it is refused like other warnings and ends the start.
    if (status == MFX_ERR_NONE)
        return status;
    return Refuse(status,
                  "Wendrix::IntelVPLDecoder::InitializeSession: Initialization of VPL decoder "
                  "failed with mfxStatus=",
                  int32_t(status));
}

// Takes things down against the order of their making: the decoder before its session, then the
// images before the surfaces they map, and the surfaces before the allocator that frees them. It
// copes with a start that stopped halfway, since members not yet made are empty and are passed
// over.
void DecodeSession::Release() {
    mSlot.Release();
    // Loading is the first step of a start, so without it there is nothing but the slot to give
    // back.
    if (!mSession.IsLoaded())
        return;
    mDecoder.reset();
    mSession.Close();
    if (mImages)
        WENDRIX_TRACE(7, kCategory,
                      "Releasing " << mImages->Count() << " CL images mapped to D3D11 Surfaces");
    mImages.reset();
    if (mAllocated.NumFrameActual > 0)
        mAllocator->FreeFrames(&mAllocated);
    mAllocator.reset();
    mSystemMemory.reset();
    WENDRIX_TRACE(7, kCategory, "Decoder closed, deallocated " << mSurfaces.Size());
}

} // namespace Wendrix::IntelVPL
