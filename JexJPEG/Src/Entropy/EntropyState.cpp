#include "Entropy/EntropyState.h"

#include <algorithm>

namespace JexJPEG::Impl {

namespace {

// Blocks of a component that stands alone, in one direction: padding that only whole MCUs have
// isn't coded.
uint32_t OwnBlocks(uint32_t imageSize, uint32_t maxFactor, uint32_t factor) {
    const uint32_t pixelsPerBlock = 8 * maxFactor / factor;
    return (imageSize + pixelsPerBlock - 1) / pixelsPerBlock;
}

} // namespace

uint32_t ScanContext::McusPerRow() const {
    const FrameComponent& first = frame.components[scan.components[0].component];
    return IsInterleaved() ? frame.McusPerRow()
                           : OwnBlocks(frame.width, frame.maxHorizontal, first.horizontal);
}

uint32_t ScanContext::McuRows() const {
    const FrameComponent& first = frame.components[scan.components[0].component];
    return IsInterleaved() ? frame.McuRows()
                           : OwnBlocks(frame.height, frame.maxVertical, first.vertical);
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
