// How an encode begins, and what it gives back in the end.
#include "IntelVPL/Encoder/EncodingPipeline.h"

#include "Framework/DebugSwitches.h"
#include "Framework/Trace.h"
#include "IntelVPL/ConsolePrint.h"
#include "IntelVPL/Encoder/EncodeDefaults.h"
#include "IntelVPL/Encoder/PipelineTrace.h"
#include "IntelVPL/IntelPlatform.h"
#include "IntelVPL/ReturnOnError.h"

#include <quoncore/config.h>

#include <algorithm>

namespace Wendrix {

using namespace IntelVPL;

namespace {

constexpr char kCategory[] = "IntelEncoder";

// Pictures that the runtime may work on at a time.
constexpr uint16_t kAsyncDepth = 6;

// Either setting counts as look-ahead, just as SetRates picks MFX_RATECONTROL_LA for both.
ApiFeatures FindFeatures(const EncodeParams& params) {
    return {.multiView = (params.MvcFlags & EncodeParams::kMultiView) != 0,
            .viewOutput = (params.MvcFlags & EncodeParams::kFileForEachView) != 0,
            .jpegEncoding = params.CodecId == MFX_CODEC_JPEG,
            .lookAhead = params.LookAheadBrc || params.LookAheadDepth};
}

// With a warning the hardware would leave a part of the work to the processor.
mfxStatus CheckStart(mfxStatus status) {
    // Errors are negative and warnings positive. The minimum with MFX_ERR_NONE, which is 0, keeps
    // errors and turns other warnings into success, so callers can take any nonzero status for a
    // failure.
    if (status != MFX_WRN_PARTIAL_ACCELERATION)
        return std::min(ReturnOnError(status), MFX_ERR_NONE);
    SamplePrintW(L"WARNING: partial acceleration\n");
    return MFX_ERR_UNSUPPORTED;
}

} // namespace

// The switch is read once for each object. The member is const, so a later change doesn't affect
// an encode that has begun.
CEncodingPipeline::CEncodingPipeline()
    : m_UseCLFrameCopy(IsDebugSwitchEnabled(quoncore::debug::DebugDatabase::Instance(),
                                            "IntelEncoder.UseCLFrameCopy", true)) {
    WENDRIX_TRACE(7, kCategory,
                  "CEncodingPipeline Constructor: Start, size = " << sizeof(CEncodingPipeline));
    TracePipelineEncode("CEncodingPipeline Constructor: End");
}

// Runs Close even if the owner has called it already, so each step of Close has to bear a second
// run.
CEncodingPipeline::~CEncodingPipeline() {
    TracePipelineEncode("CEncodingPipeline Destructor: Start");
    quoncore::config::ExecuteTopLevelFunction([this] { Close(); });
    TracePipelineEncode("CEncodingPipeline Destructor: End");
}

// Goes from cheap checks to costly steps: formats, writers, memory type, session, allocator,
// parameters, components. A failure returns at once and leaves what was built so far to Close.
mfxStatus CEncodingPipeline::Init(const EncodeParams* parameters) {
    TracePipelineEncode("CEncodingPipeline Init: Start");
    if (!parameters)
        return MFX_ERR_NULL_PTR;
    const EncodeParams& params = *parameters;
    if (params.InputFourCC != MFX_FOURCC_NV12 && params.InputFourCC != MFX_FOURCC_P010 &&
        params.InputFourCC != MFX_FOURCC_RGB4)
        return ReturnOnError(MFX_ERR_UNSUPPORTED);
    if (const mfxStatus status =
            m_Writers.Init(params.DstFiles, params.MvcFlags & EncodeParams::kFileForEachView))
        return status;
    m_MemType = params.MemType;
    if (params.ImplType != MFX_IMPL_HARDWARE ||
        (m_MemType != D3D9_MEMORY && m_MemType != D3D11_MEMORY))
        return ReturnOnError(MFX_ERR_UNSUPPORTED);

    // OpenSession fills this in. InitMfxEncParams needs it to tell whether the runtime can write
    // colours.
    mfxVersion version{};
    if (const mfxStatus status = OpenSession(GetMinimalApiVersion(FindFeatures(params)), version))
        return status;
    m_IsMultiView = params.MvcFlags & EncodeParams::kMultiView;
    // Needs the open session and its Direct3D context. The surfaces allocated in
    // ResetMFXComponents come from this allocator.
    if (const mfxStatus status = CreateAllocator(params.InputFourCC))
        return status;
    if (const mfxStatus status =
            ReturnOnError(m_Params.InitMfxEncParams(params, version, QueryPlatformCodeName())))
        return status;
    m_Params.InitMfxVppParams(params);
    // m_NumViews is 0 unless the owner set it, and fewer than two views are refused.
    if (m_IsMultiView)
        if (const mfxStatus status = ReturnOnError(m_Params.AllocAndInitMVCSeqDesc(m_NumViews)))
            return status;

    m_EncComponent = std::make_unique<MFXVideoENCODE>(m_Session.Get());
    // From here on the presence of this component stands for scaling: it decides which surfaces
    // the host's frames go into and how many are allocated.
    if (params.Width != params.DstWidth || params.Height != params.DstHeight)
        m_VppComponent = std::make_unique<MFXVideoVPP>(m_Session.Get());
    // The first start takes the same path as a later restart. Both parameter blocks have to be
    // complete by now.
    if (const mfxStatus status = ResetMFXComponents()) {
        if (status == MFX_ERR_MEMORY_ALLOC)
            WENDRIX_TRACE(5, kCategory, "Failed to allocate memory");
        return status;
    }
    TracePipelineEncode("CEncodingPipeline Init: End");
    return MFX_ERR_NONE;
}

// The context has to exist first, because the session is loaded with a plain pointer to it. That
// is also why Close drops the context only after closing the session.
mfxStatus CEncodingPipeline::OpenSession(const mfxVersion& needed, mfxVersion& version) {
    constexpr uint32_t kThreads = 8;
    m_D3D11Context = std::make_shared<IntelD3D11Context>();
    if (!m_D3D11Context->Valid()) {
        WENDRIX_TRACE(6, "IVFA", "No D3D11 Context found, aborting HW encoder init");
        return MFX_ERR_UNSUPPORTED;
    }
    if (const mfxStatus status = m_Session.Load(kThreads, m_D3D11Context.get()))
        return status;
    if (const mfxStatus status = m_Session.Open())
        return status;
    const mfxStatus status = MFXQueryVersion(m_Session.Get(), &version);
    WENDRIX_TRACE(6, kCategory,
                  "Initialized using minimum VPL API Version "
                      << needed.Major << "." << needed.Minor << ", runtime version is "
                      << version.Major << "." << version.Minor);
    return ReturnOnError(status);
}

uint16_t CEncodingPipeline::QueryPlatformCodeName() const {
    const uint16_t codeName = IntelVPL::QueryPlatformCodeName(m_Session.Get(), kCategory);
    WENDRIX_TRACE(6, kCategory, "GetPlatformName = " << PlatformCodeNameToString(codeName));
    return codeName;
}

mfxStatus CEncodingPipeline::CreateAllocator(uint32_t fourCC) {
    TracePipelineEncode("CreateAllocator: Start");
    // Sought before the allocator, which is told at its creation whether there is a copier.
    // Finding none isn't a failure.
    m_IVFA = m_UseCLFrameCopy ? FindFrameCopier(fourCC) : nullptr;
    m_Allocator = m_D3D11Context->CreateAllocator(m_IVFA != nullptr);
    if (!m_Allocator)
        return ReturnOnError(MFX_ERR_MEMORY_ALLOC);
    return ReturnOnError(MFXVideoCORE_SetFrameAllocator(m_Session.Get(), m_Allocator.get()));
}

std::shared_ptr<IVFA> CEncodingPipeline::FindFrameCopier(uint32_t fourCC) const {
    if (!IVFA::CheckMinimumDriverVersion())
        return nullptr;
    std::shared_ptr<IVFA> copier =
        IVFA::GetInstance(QueryPlatformCodeName() == kIceLake ? IVFA::IceLake : IVFA::None);
    // The null check has to come first, as the others call the copier. RGB4 passes neither format
    // test, so such frames get no copier, and P010 gets one only where the copier supports it.
    const bool canCopy =
        copier && copier->IsInitialized() && copier->IsDeviceReady() &&
        (fourCC == MFX_FOURCC_NV12 || (fourCC == MFX_FOURCC_P010 && copier->SupportsP010()));
    if (!canCopy)
        copier.reset();
    WENDRIX_TRACE(6, "IVFA", "IVFA instance for use by encoder: " << copier.get());
    return copier;
}

// Tears down, then builds up again from the same parameters. Components are closed before their
// surfaces are freed, since they may still be working on them. Pictures on their way are lost with
// the task pool. A failure in between leaves the pipeline only partly started.
mfxStatus CEncodingPipeline::ResetMFXComponents() {
    TracePipelineEncode("ResetMFXComponents(): Start");
    if (!m_EncComponent)
        return MFX_ERR_NOT_INITIALIZED;
    const auto close = [](auto& component) {
        // On the first start nothing has been initialized yet, so that answer counts as success.
        const mfxStatus status = component.Close();
        return status == MFX_ERR_NOT_INITIALIZED ? MFX_ERR_NONE : ReturnOnError(status);
    };
    if (const mfxStatus status = close(*m_EncComponent); status < MFX_ERR_NONE)
        return status;
    if (m_VppComponent)
        if (const mfxStatus status = close(*m_VppComponent); status < MFX_ERR_NONE)
            return status;
    DeleteFrames();
    m_TaskPool.Close();

    // Before the allocation, so that a size that can't be encoded costs no video memory.
    if (const mfxStatus status = CheckSize())
        return status;
    // Has to precede both Init calls, because it also sets the AsyncDepth that they read from the
    // parameter blocks.
    if (const mfxStatus status = AllocFrames())
        return status;
    if (const mfxStatus status = CheckStart(m_EncComponent->Init(&m_Params.encoder)))
        return status;
    if (m_VppComponent)
        if (const mfxStatus status = CheckStart(m_VppComponent->Init(&m_Params.processing)))
            return status;
    constexpr uint32_t kBytesPerPixel = 4; // hardly a picture needs more
    const mfxFrameInfo& frames = m_Params.encoder.mfx.FrameInfo;
    // Twelve tasks, twice the depth. The buffer size follows from the padded picture: 1920x1088
    // gives 8355840 bytes. The pool gets plain pointers to the writers, so they have to outlive
    // it.
    if (const mfxStatus status = ReturnOnError(m_TaskPool.Init(
            m_Session.Get(), m_Writers.First(), 2 * kAsyncDepth,
            uint32_t(frames.Width) * frames.Height * kBytesPerPixel, m_Writers.Second())))
        return status;
    TracePipelineEncode("ResetMFXComponents(): End");
    return MFX_ERR_NONE;
}

// The limit holds for each side alone and for the padded size too. H.264 at 4096x2160 passes,
// while 5120x2880 is refused. HEVC is exempt from Cannon Lake on, a test that relies on code names
// growing with the generations.
mfxStatus CEncodingPipeline::CheckSize() const {
    constexpr int kLargest = 4096;
    const mfxInfoMFX& mfx = m_Params.encoder.mfx;
    const mfxFrameInfo& frames = mfx.FrameInfo;
    const uint16_t platform = QueryPlatformCodeName();
    if ((mfx.CodecId == MFX_CODEC_HEVC && platform >= kCannonLake) ||
        std::max({frames.Width, frames.Height, frames.CropW, frames.CropH}) <= kLargest)
        return MFX_ERR_NONE;
    WENDRIX_TRACE(6, kCategory,
                  "Hardware encode for > 4096 not supported on "
                      << PlatformCodeNameToString(platform) << " for "
                      << CodecIdToString(m_Params.encoder));
    return MFX_ERR_UNSUPPORTED;
}

// Surfaces for the pictures that the runtime asks for, and for those that are on their way besides.
mfxStatus CEncodingPipeline::AllocFrames() {
    // Set before the queries, because the number of surfaces that the runtime suggests depends on
    // it.
    m_Params.encoder.AsyncDepth = m_Params.processing.AsyncDepth = kAsyncDepth;
    mfxFrameAllocRequest encoder{}, processing[2]{}; // of the latter, input and output
    mfxStatus status = ReturnOnError(m_EncComponent->QueryIOSurf(&m_Params.encoder, &encoder));
    if (status >= MFX_ERR_NONE && m_VppComponent)
        status = ReturnOnError(m_VppComponent->QueryIOSurf(&m_Params.processing, processing));
    if (status < MFX_ERR_NONE)
        return status;

    // A count of 10 becomes 10 + 6 - 1 = 15 surfaces. Minimum and suggestion are set to the same
    // number, so the request names one definite amount.
    const auto allocate = [this](mfxFrameAllocRequest& request, int count,
                                 const mfxFrameInfo& frames, EncodingSurfaces& surfaces) {
        request.Info = frames;
        request.NumFrameMin = request.NumFrameSuggested = mfxU16(count + kAsyncDepth - 1);
        return surfaces.Allocate(*m_Allocator, request);
    };
    // With scaling, the processing writes its output straight into the encoder's surfaces, and
    // they have to be allocated for that use as well.
    if (m_VppComponent)
        encoder.Type |= MFX_MEMTYPE_FROM_VPPOUT;
    // One surface is counted on both sides, as output of the processing and as input of the
    // encoder, hence the 1 taken off. If the encoder suggests 10 and the processing 4 for its
    // output, 10 + 3 + 5 = 18 are allocated. Without scaling the zeroed request gives max(0, 1) -
    // 1 = 0.
    const int shared = std::max<int>(processing[1].NumFrameSuggested, 1) - 1;
    status = allocate(encoder, encoder.NumFrameSuggested + shared, m_Params.encoder.mfx.FrameInfo,
                      m_EncSurfaces);
    if (status == MFX_ERR_NONE && m_VppComponent)
        status = allocate(processing[0], processing[0].NumFrameSuggested,
                          m_Params.processing.vpp.In, m_VppSurfaces);
    // Last, since the images are made from surfaces that have to exist.
    if (status == MFX_ERR_NONE && m_UseCLFrameCopy)
        MapSurfaces();
    return status;
}

// Those that the host's frames go into.
void CEncodingPipeline::MapSurfaces() {
    if (m_IVFA) {
        m_SurfaceCLImages = std::make_unique<SurfaceImages>(m_IVFA);
        // The encoder's format also fits the input surfaces of the processing, because
        // InitMfxVppParams copies it from there.
        m_SurfaceCLImages->Add(*m_Allocator, LoadedSurfaces().Ids(),
                               m_Params.encoder.mfx.FrameInfo.FourCC);
    }
    WENDRIX_TRACE(7, kCategory,
                  "Mapped " << (m_SurfaceCLImages ? m_SurfaceCLImages->Count() : 0)
                            << " D3D11 Surfaces to CL images");
}

void CEncodingPipeline::DeleteFrames() {
    TracePipelineEncode("DeleteFrames(): Start");
    if (m_SurfaceCLImages)
        WENDRIX_TRACE(7, kCategory,
                      "Releasing " << m_SurfaceCLImages->Count()
                                   << " D3D11 Surface to CL image mappings");
    // The images map the surfaces, so they go before the surfaces are freed.
    m_SurfaceCLImages.reset();
    // There is no allocator if Init failed early, and then there are no surfaces either.
    if (m_Allocator) {
        m_EncSurfaces.Free(*m_Allocator);
        m_VppSurfaces.Free(*m_Allocator);
    }
    TracePipelineEncode("DeleteFrames(): End");
}

// Takes things down in the reverse order of their dependence. It also runs after a failed Init, so
// any of the members may still be empty.
void CEncodingPipeline::Close() {
    TracePipelineEncode("Close(): Start");
    if (const CSmplBitstreamWriter* const writer = m_Writers.First())
        SamplePrintW(L"Frame number: %u\r", writer->GetFrameCount());
    m_EncComponent.reset(); // from here on nobody touches surfaces and buffers
    m_VppComponent.reset();
    DeleteFrames();
    m_TaskPool.Close();
    // After the components, which were created on this session, and before the allocator and the
    // context, to which the session was given plain pointers.
    m_Session.Close();
    m_Allocator.reset();
    m_IVFA.reset();
    m_D3D11Context.reset();
    // After the task pool, which was given pointers to the writers.
    m_Writers.Close();
    TracePipelineEncode("Close(): End");
}

// Reads the parameter blocks and asks the session, so it makes sense only after a successful Init.
// Sizes are printed with their padding, and the crop shows the true picture.
void CEncodingPipeline::PrintInfo() const {
    const mfxInfoMFX& mfx = m_Params.encoder.mfx;
    const auto printFrames = [](const mfxFrameInfo& frames) {
        SamplePrintW(L"\tResolution\t%dx%d\n", frames.Width, frames.Height);
        SamplePrintW(L"\tCrop X,Y,W,H\t%d,%d,%d,%d\n", frames.CropX, frames.CropY, frames.CropW,
                     frames.CropH);
    };
    SamplePrintW(L"Intel(R) VPL Encoding Sample Version PRE %ls\n", L"5.0.491.98875");
    // A codec id is itself a FourCC, so the same conversion gives a readable name.
    SamplePrintW(L"Output video\t\t%ls\n", FourCCToWideString(mfx.CodecId).c_str());
    SamplePrintW(L"Source picture:\n");
    printFrames(m_Params.processing.vpp.In);
    SamplePrintW(L"Destination picture:\n");
    printFrames(mfx.FrameInfo);
    SamplePrintW(L"Frame rate\t%.2f\n",
                 double(mfx.FrameInfo.FrameRateExtN) / mfx.FrameInfo.FrameRateExtD);
    // Undoes the scaling of SetRates: 50000 with a multiplier of 2 prints 100000. A stored 0 means
    // 1.
    SamplePrintW(L"Bit rate(Kbps)\t%d\n",
                 mfx.TargetKbps * std::max<int>(mfx.BRCParamMultiplier, 1));
    SamplePrintW(L"Target usage\t%ls\n", TargetUsageToString(mfx.TargetUsage));
    SamplePrintW(L"Memory type\t%ls\n", m_MemType == D3D9_MEMORY ? L"d3d" : L"d3d11");

    mfxIMPL implementation = 0;
    mfxVersion version{};
    MFXQueryIMPL(m_Session.Get(), &implementation);
    MFXQueryVersion(m_Session.Get(), &version);
    // The bits under the mask hold a number and not flags. MFX_IMPL_VIA_D3D9 is 0x200 and
    // MFX_IMPL_VIA_D3D11 is 0x300, so testing for a common bit would confuse them.
    const bool isD3D11 = (implementation & 0xF00) == MFX_IMPL_VIA_D3D11;
    const bool isHardware = implementation & MFX_IMPL_HARDWARE;
    SamplePrintW(L"VPL impl\t\t%ls\n", isD3D11 ? L"hw_d3d11" : isHardware ? L"hw" : L"sw");
    SamplePrintW(L"VPL version\t%d.%d\n", version.Major, version.Minor);
    SamplePrintW(L"\n");
}

} // namespace Wendrix
