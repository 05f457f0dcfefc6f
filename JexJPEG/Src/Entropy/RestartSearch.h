// Restart intervals: where they begin, and what is lost when data is damaged.
#pragma once

#include "Entropy/EntropyState.h"

namespace JexJPEG::Impl {

// Passes over data up to the next marker. A restart marker is consumed and its number returned;
// any other one stays in the stream: -1, as at the end of the data.
int FindRestartMarker(JPEGStreamReader& reader);

// Goes on with the next interval that has data; the MCUs of lost ones are to be skipped. False, and
// the state's error set, when the loss isn't tolerated.
bool StartNextInterval(const ScanContext& context, EntropyState& state);

enum class MCUStep { Decode, Skip, Fail };

// Counts the next MCU of the scan, and says whether there is data for it.
inline MCUStep EnterMCU(const ScanContext& context, EntropyState& state) {
    if (state.restartsToGo == 0 && state.mcusToSkip == 0 && state.mcusToGo > 0 &&
        !StartNextInterval(context, state))
        return MCUStep::Fail;
    if (state.mcusToGo == 0)
        return MCUStep::Skip;
    --state.mcusToGo;
    if (state.mcusToSkip > 0) {
        --state.mcusToSkip;
        return MCUStep::Skip;
    }
    --state.restartsToGo;
    return MCUStep::Decode;
}

enum class BlockFault : uint8_t {
    None,
    NoData,   // all of the block is missing, or others behind it are as well
    DataEnds, // its last bits are missing
    InvalidACCode,
    InvalidDCCode,
};

// After the faulty block, of which any rest stays zero. False, and the state's error set, when the
// fault isn't tolerated. Where it costs more than the block, the MCUs up to the next interval are
// to be skipped, and the rest of this one as well.
bool AcceptFault(BlockFault fault, const ScanContext& context, EntropyState& state);

} // namespace JexJPEG::Impl
