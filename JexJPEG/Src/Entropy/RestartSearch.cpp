#include "Entropy/RestartSearch.h"

#include <algorithm>
#include <cstring>

namespace JexJPEG::Impl {

namespace {

void SkipInterval(EntropyState& state) {
    state.mcusToSkip = state.restartsToGo;
    state.restartsToGo = 0;
}

// Some encoders drop an interval's last bits, and nobody notices.
bool IsLastBeforeMarker(const EntropyState& state) {
    const bool markerFollows =
        state.band ? state.band->CurrentInterval() == InputBuffer::Interval::Complete
                   : state.reader->Ensure(2);
    return state.restartsToGo == 0 && markerFollows;
}

// The answer is the number of intervals without data before it.
uint32_t OpenBandInterval(InputBuffer& band, uint32_t intervalsToGo) {
    uint32_t missing = 0;
    while (missing < intervalsToGo && band.OpenNextInterval() == InputBuffer::Interval::Missing)
        ++missing;
    return missing;
}

} // namespace

int FindRestartMarker(JPEGStreamReader& reader) {
    while (reader.Ensure(2)) {
        const std::span<const uint8_t> window = reader.Window();
        const void* found = std::memchr(window.data(), 0xFF, window.size() - 1);
        if (!found) {
            reader.Advance(window.size() - 1);
            continue;
        }
        reader.Advance(static_cast<const uint8_t*>(found) - window.data());
        const uint8_t code = reader.PeekSecondByte();
        if (code >= 0xD0 && code <= 0xD7) {
            reader.DropTwoBytes();
            return code & 7;
        }
        if (code != 0x00 && code != 0xFF)
            return -1;
        reader.DropByte();
    }
    return -1;
}

bool StartNextInterval(const ScanContext& context, EntropyState& state) {
    state.bits = 0;
    state.bitsHeld = 0;
    state.endOfBandRun = 0;
    std::fill(std::begin(state.predictions), std::end(state.predictions), int16_t{0});

    const uint32_t interval = context.restartInterval;
    const uint32_t intervalsToGo = (state.mcusToGo + interval - 1) / interval;
    uint32_t missing = 0;
    if (state.band) {
        missing = OpenBandInterval(*state.band, intervalsToGo); // the splitter reported them
    } else if (const int number = FindRestartMarker(*state.reader); number >= 0) {
        missing = (number - state.lastRestart - 1) & 7;
        state.lastRestart = uint8_t(number);
        state.error = missing > 0 ? context.recovery.JudgeLostIntervals() : eJexJPEGErrorNone;
    } else {
        missing = intervalsToGo;
        ReportRecoverable(eJexJPEGErrorDataEndsEarly, context, state);
    }
    state.mcusToSkip = std::min(missing * interval, state.mcusToGo);
    state.restartsToGo = std::min(interval, state.mcusToGo - state.mcusToSkip);
    return state.error == eJexJPEGErrorNone;
}

bool AcceptFault(BlockFault fault, const ScanContext& context, EntropyState& state) {
    switch (fault) {
    case BlockFault::None:
        return true;
    case BlockFault::InvalidACCode:
        return ReportRecoverable(eJexJPEGErrorHuffmanSymbol, context, state);
    case BlockFault::InvalidDCCode:
        // Every later block of the interval builds on this one.
        if (context.recovery.IsStrict() || context.restartInterval == 0) {
            state.error = eJexJPEGErrorHuffmanTable;
            return false;
        }
        SkipInterval(state);
        return ReportRecoverable(eJexJPEGErrorHuffmanSymbol, context, state);
    case BlockFault::DataEnds:
        if (IsLastBeforeMarker(state))
            return true;
        [[fallthrough]];
    case BlockFault::NoData:
        SkipInterval(state);
        return ReportRecoverable(eJexJPEGErrorDataEndsEarly, context, state);
    }
    return false;
}

} // namespace JexJPEG::Impl
