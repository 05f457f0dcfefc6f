// Encoding, and the video processing before it.
#include "Entries.h"
#include "Session.h"

using namespace VPLRuntime;

namespace {

// Makes the queue at first need. Encoder and video processing keep references to this same one, so
// it must not be made anew while either lives.
FrameQueue& FramesOf(_mfxSession& session) {
    return session.frames ? *session.frames : session.frames.emplace();
}

} // namespace

// Works from the parameters alone, so it may come before Init.
EXPORTED mfxStatus MFXVideoENCODE_QueryIOSurf(mfxSession session, mfxVideoParam* parameters,
                                              mfxFrameAllocRequest* request) {
    return Enter("MFXVideoENCODE_QueryIOSurf", session && parameters && request, [&] {
        *request = RequestEncoderSurfaces(*parameters);
        return MFX_ERR_NONE;
    });
}

EXPORTED mfxStatus MFXVideoENCODE_Init(mfxSession session, mfxVideoParam* parameters) {
    return Enter("MFXVideoENCODE_Init", session && parameters, [&] {
        // A running encoder must be closed first; replacing it here would drop its open promises.
        if (session->encoding)
            return MFX_ERR_UNDEFINED_BEHAVIOR;
        // The queue is made only once there is a plan. Parameters that can't be planned and a plan
        // that the encoder refuses get the same answer.
        const std::optional<EncodingPlan> plan = PlanEncoding(*parameters, session->threads);
        if (plan)
            session->encoding =
                Encoding::Open(*plan, session->allocator, session->syncPoints, FramesOf(*session));
        return session->encoding ? MFX_ERR_NONE : MFX_ERR_INVALID_VIDEO_PARAM;
    });
}

EXPORTED mfxStatus MFXVideoENCODE_Close(mfxSession session) {
    return EnterEnd("MFXVideoENCODE_Close", session, [&] {
        // The session's pointer is null before the old encoder is destroyed, which happens within
        // this statement. Its destructor calls Finish on the queue that video processing shares.
        return std::exchange(session->encoding, nullptr) ? MFX_ERR_NONE : MFX_ERR_NOT_INITIALIZED;
    });
}

EXPORTED mfxStatus MFXVideoENCODE_GetVideoParam(mfxSession session, mfxVideoParam* parameters) {
    return Enter("MFXVideoENCODE_GetVideoParam", session && parameters, [&] {
        if (!session->encoding)
            return MFX_ERR_NOT_INITIALIZED;
        // Tells what was settled rather than what was asked for: the level may have lowered the
        // buffer size, and a program sizes its output buffers by it. Only fields of `mfx` are
        // written.
        DescribeEncoding(session->encoding->Plan(), parameters->mfx);
        return MFX_ERR_NONE;
    });
}

EXPORTED mfxStatus MFXVideoENCODE_EncodeFrameAsync(mfxSession session, mfxEncodeCtrl*,
                                                   mfxFrameSurface1* surface, mfxBitstream* output,
                                                   mfxSyncPoint* point) {
    return Enter("MFXVideoENCODE_EncodeFrameAsync", session && output && point, [&] {
        *point = nullptr;
        // The surface may be null, which ends the stream, so it isn't among the checks above. The
        // encode control isn't read.
        return session->encoding ? session->encoding->EncodeFrame(surface, *output, *point)
                                 : MFX_ERR_NOT_INITIALIZED;
    });
}

EXPORTED mfxStatus MFXVideoVPP_QueryIOSurf(mfxSession session, mfxVideoParam* parameters,
                                           mfxFrameAllocRequest requests[2]) {
    return Enter("MFXVideoVPP_QueryIOSurf", session && parameters && requests, [&] {
        const auto wanted = RequestProcessingSurfaces(*parameters);
        // The caller's array has room for two requests, in VPL's order: input, then output.
        std::copy(wanted.begin(), wanted.end(), requests);
        return MFX_ERR_NONE;
    });
}

EXPORTED mfxStatus MFXVideoVPP_Init(mfxSession session, mfxVideoParam* parameters) {
    return Enter("MFXVideoVPP_Init", session && parameters, [&] {
        if (session->processing)
            return MFX_ERR_UNDEFINED_BEHAVIOR;
        // Here the queue is made even when the parameters are then refused, as the argument is
        // evaluated before Open runs.
        session->processing = VideoProcessing::Open(*parameters, session->allocator,
                                                    session->syncPoints, FramesOf(*session));
        return session->processing ? MFX_ERR_NONE : MFX_ERR_INVALID_VIDEO_PARAM;
    });
}

EXPORTED mfxStatus MFXVideoVPP_Close(mfxSession session) {
    return EnterEnd("MFXVideoVPP_Close", session, [&] {
        // As with the encoder, the pointer is cleared first and the object destroyed within the
        // statement; without one the answer is MFX_ERR_NOT_INITIALIZED.
        return std::exchange(session->processing, nullptr) ? MFX_ERR_NONE : MFX_ERR_NOT_INITIALIZED;
    });
}

EXPORTED mfxStatus MFXVideoVPP_RunFrameVPPAsync(mfxSession session, mfxFrameSurface1* input,
                                                mfxFrameSurface1* output, mfxExtVppAuxData*,
                                                mfxSyncPoint* point) {
    return Enter("MFXVideoVPP_RunFrameVPPAsync", session && output && point, [&] {
        *point = nullptr;
        if (!session->processing)
            return MFX_ERR_NOT_INITIALIZED;
        // Unlike the encoder, processing has no pictures to fetch at the end, so a missing input
        // never reaches RunFrame.
        if (!input) // the end, where nothing waits
            return MFX_ERR_MORE_DATA;
        return session->processing->RunFrame(*input, *output, *point);
    });
}
