/*
 * Answers a program's decoding calls against the state of its session. Reading the header keeps
 * the stream's start in the session, and both the surface request and Init refuse without it. Init
 * opens the decoder from that start, samples then go to it, and Close takes it out of the session.
 * The start outlives Close, so a further Init needs no second header.
 */
#include "Entries.h"
#include "Session.h"

using namespace VPLRuntime;

EXPORTED mfxStatus MFXVideoDECODE_DecodeHeader(mfxSession session, mfxBitstream* stream,
                                               mfxVideoParam* parameters) {
    return Enter(
        "MFXVideoDECODE_DecodeHeader", session && stream && stream->Data && parameters, [&] {
            StreamStart start;
            // The bytes are only read: offset and length stay as they were, so the program can
            // hand the same data to the decoder afterwards.
            const mfxStatus result =
                ReadStreamStart(parameters->mfx.CodecId,
                                {stream->Data + stream->DataOffset, stream->DataLength}, start);
            if (result != MFX_ERR_NONE)
                return result;
            // Session and parameters change only after success; a failed read leaves an earlier
            // start in place.
            parameters->mfx.FrameInfo = DescribeFrames(start);
            session->stream = std::move(start);
            return result;
        });
}

EXPORTED mfxStatus MFXVideoDECODE_QueryIOSurf(mfxSession session, mfxVideoParam* parameters,
                                              mfxFrameAllocRequest* request) {
    return Enter("MFXVideoDECODE_QueryIOSurf", session && parameters && request, [&] {
        if (!session->stream)
            return MFX_ERR_INVALID_VIDEO_PARAM;
        *request = RequestSurfaces(*session->stream, *parameters);
        return MFX_ERR_NONE;
    });
}

EXPORTED mfxStatus MFXVideoDECODE_Init(mfxSession session, mfxVideoParam* parameters) {
    return Enter("MFXVideoDECODE_Init", session && parameters, [&] {
        // A second Init without a Close between is refused, so a running decoder isn't replaced.
        if (session->decoding)
            return MFX_ERR_UNDEFINED_BEHAVIOR;
        if (!session->stream)
            return MFX_ERR_INVALID_VIDEO_PARAM;
        return Decoding::Open(*session->stream, *parameters, session->threads, session->allocator,
                              session->syncPoints, session->decoding);
    });
}

EXPORTED mfxStatus MFXVideoDECODE_Close(mfxSession session) {
    return EnterEnd("MFXVideoDECODE_Close", session, [&] {
        return std::exchange(session->decoding, nullptr) ? MFX_ERR_NONE : MFX_ERR_NOT_INITIALIZED;
    });
}

EXPORTED mfxStatus MFXVideoDECODE_DecodeFrameAsync(mfxSession session, mfxBitstream* sample,
                                                   mfxFrameSurface1* surface,
                                                   mfxFrameSurface1** output, mfxSyncPoint* point) {
    return Enter("MFXVideoDECODE_DecodeFrameAsync", session && output && point, [&] {
        *output = nullptr;
        *point = nullptr;
        if (!session->decoding)
            return MFX_ERR_NOT_INITIALIZED;
        if (!sample) // the end, where nothing waits
            return MFX_ERR_MORE_DATA;
        // An empty sample may come without data, but a surface is needed even then.
        if (!surface || (sample->DataLength > 0 && !sample->Data))
            return MFX_ERR_NULL_PTR;
        const mfxStatus result = session->decoding->DecodeFrame(*sample, *surface, *point);
        // Any other answer leaves the output null, as set above.
        if (result == MFX_ERR_NONE)
            *output = surface;
        return result;
    });
}
