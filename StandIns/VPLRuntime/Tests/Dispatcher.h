// A session of the runtime, through libvpl's dispatcher, in the order in which codecs open theirs.
#pragma once

#include <vpl/mfx.h>

#include <memory>

struct ID3D11Device;

struct DispatchedSession {
    struct Close {
        void operator()(mfxSession open) const { MFXClose(open); }
    };
    struct Unload {
        void operator()(mfxLoader open) const { MFXUnload(open); }
    };
    std::unique_ptr<_mfxLoader, Unload> loader;
    std::unique_ptr<_mfxSession, Close> session; // goes first
    mfxStatus status = MFX_ERR_NONE;

    operator mfxSession() const { return session.get(); }
};

DispatchedSession OpenSession(ID3D11Device* device);
