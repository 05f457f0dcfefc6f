#include "Entropy/BitWindow.h"

namespace JexJPEG::Impl {

namespace {

// The next byte of entropy-coded data, stuffing removed; -1 in front of a marker and at the end.
int NextEntropyByte(EntropyState& state) {
    JPEGStreamReader& reader = *state.reader;
    if (reader.Window().empty() && !reader.Ensure(1))
        return -1;
    const uint8_t byte = reader.Window()[0];
    if (byte != 0xFF || state.band) {
        reader.Advance(1);
        return byte;
    }
    while (reader.Ensure(2)) {
        const uint8_t second = reader.PeekSecondByte();
        if (second == 0x00) {
            reader.DropTwoBytes();
            return 0xFF;
        }
        if (second != 0xFF)
            return -1;
        reader.DropByte(); // a fill byte
    }
    return -1;
}

} // namespace

BitWindow RefillBytewise(BitWindow window, EntropyState& state) {
    CloseWindow(window, state);
    while (state.bitsHeld < kRefilledBits) {
        const int byte = NextEntropyByte(state);
        if (byte < 0)
            break;
        state.bits |= uint64_t(byte) << (56 - state.bitsHeld);
        state.bitsHeld += 8;
    }
    return OpenWindow(state);
}

} // namespace JexJPEG::Impl
