#include "Vintrel/MainConceptCallbacks.h"

struct mc_callbacks {
    int32_t kind;
};

const mc_callbacks* GetMCCallbacks(int32_t kind) {
    static constexpr mc_callbacks working{0}, checking{1};
    return kind == checking.kind ? &checking : &working;
}

const mc_callbacks* GetMCCallbacks_MuxMp4() {
    static constexpr mc_callbacks muxing{2};
    return &muxing;
}
