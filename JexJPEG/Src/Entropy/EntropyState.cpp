#include "Entropy/EntropyState.h"

#include <algorithm>

namespace JexJPEG::Impl {

uint32_t ScanContext::McusPerRow() const {
    const FrameComponent& first = frame.components[scan.components[0].component];
    return IsInterleaved() ? frame.McusPerRow() : frame.OwnBlocksPerRow(first);
}

uint32_t ScanContext::McuRows() const {
    const FrameComponent& first = frame.components[scan.components[0].component];
    return IsInterleaved() ? frame.McuRows() : frame.OwnBlockRows(first);
}

uint32_t ScanContext::BlocksPerMcu() const {
    uint32_t count = 0;
    for (uint32_t j = 0; j < scan.componentCount; ++j)
        count += scan.components[j].horizontal * scan.components[j].vertical;
    return count;
}

void StartScan(const ScanContext& context, JPEGStreamReader& reader, EntropyState& state) {
    state = {};
    state.reader = &reader;
    state.mcusToGo = context.McusPerRow() * context.McuRows();
    state.restartsToGo = context.restartInterval > 0
                             ? std::min(context.restartInterval, state.mcusToGo)
                             : state.mcusToGo;
}

void StartBand(InputBuffer& band, uint32_t mcuCount, EntropyState& state) {
    state = {};
    state.reader = &band;
    state.band = &band;
    state.mcusToGo = mcuCount; // the first MCU opens the first interval
}

bool ReportRecoverable(int32_t code, const ScanContext& context, EntropyState& state) {
    if (!context.recovery.Accepts(code))
        state.error = code;
    return state.error == eJexJPEGErrorNone;
}

} // namespace JexJPEG::Impl
