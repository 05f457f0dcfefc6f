// The body of the level decoder. Each form includes it once and compiles it for its processors, so
// everything here has internal linkage, and what it needs is included before it.

namespace {

using namespace ProResCodec;
using namespace ProResDecoder;

// The lowest set bit of the window marks how far it has been read.
class PartReader {
public:
    PartReader() = default;
    explicit PartReader(const uint8_t* data) : mWindow(Load(data)), mNext(data) {}

    // At least 56 bits are there afterwards.
    [[gnu::always_inline]] void Refill() {
        const uint32_t taken = uint32_t(__builtin_ctzll(mWindow));
        mNext += taken >> 3;
        mWindow = Load(mNext) << (taken & 7);
    }

    [[gnu::always_inline]] uint64_t Window() const { return mWindow; }
    [[gnu::always_inline]] void Drop(uint32_t bits) { mWindow <<= bits; }

    // After a refill. False when no code stands there.
    [[gnu::always_inline]] bool Read(const CodeTable& table, uint32_t& value) {
        if (IsAtEnd()) [[unlikely]]
            return false;
        const CodeEntry code = table[size_t(__builtin_clzll(mWindow))];
        if (code.length == kNoCode) [[unlikely]]
            return false;
        value = uint32_t(mWindow >> (64 - code.length)) + code.addend;
        Drop(code.length);
        return true;
    }

    // After a refill. No code starts with 32 zeros.
    [[gnu::always_inline]] bool IsAtEnd() const { return mWindow >> 32 == 0; }

    bool HasReadBehind(const uint8_t* end) const {
        return mNext + (uint32_t(__builtin_ctzll(mWindow)) + 7) / 8 > end;
    }

private:
    [[gnu::always_inline]] static uint64_t Load(const uint8_t* data) {
        uint64_t bytes;
        std::memcpy(&bytes, data, sizeof(bytes));
        return __builtin_bswap64(bytes) | 1;
    }

    uint64_t mWindow = 1;
    const uint8_t* mNext = nullptr;
};

// ---- DC ----

// The first level, then the differences between neighbouring blocks.
struct DcPosition {
    PartReader reader;
    const CodeTable* table = &kCodeTables[kFirstDcBook];
    uint32_t level = 0;      // its low 16 bits count
    uint32_t isNegative = 0; // the last difference

    // False when no code stands there.
    [[gnu::always_inline]] bool Decode(int16_t& coefficient) {
        uint32_t code;
        if (!reader.Read(*table, code)) [[unlikely]]
            return false;
        const uint32_t magnitude = (code + 1) >> 1;
        isNegative = magnitude != 0 ? isNegative ^ (code & 1) : 0;
        level += (magnitude ^ -isNegative) + isNegative;
        coefficient = int16_t(level);
        table = &kDcTables[std::min(magnitude, 3u)];
        return true;
    }

    bool DecodeFirst(int16_t& coefficient) {
        const bool isDecoded = Decode(coefficient);
        table = &kDcTables[kInitialDcDifference];
        isNegative = 0;
        return isDecoded;
    }
};

// Blocks `begin` to `end` of several parts side by side. False when one of them is damaged.
template<size_t... I>
bool DecodeDcTogether(DcPosition (&positions)[3], const SlicePart (&parts)[3], uint32_t begin,
                      uint32_t end, std::index_sequence<I...>) {
    DcPosition at[] = {positions[0], positions[1], positions[2]}; // stays in registers
    bool isIntact = true;
    for (uint32_t block = begin; block < end && isIntact; ++block) {
        (at[I].reader.Refill(), ...);
        isIntact =
            (int(at[I].Decode(parts[I].coefficients[parts[I].places->offsets[block]])) & ...);
    }
    ((positions[I] = at[I]), ...);
    return isIntact;
}

// Luma has as many blocks as chroma, or more.
bool DecodeAllDc(DcPosition (&positions)[3], const SlicePart (&parts)[3]) {
    const uint32_t lumaBlocks = parts[0].places->blockCount;
    const uint32_t chromaBlocks = parts[1].places->blockCount;
    for (size_t i = 0; i < 3; ++i) {
        positions[i] = {PartReader(parts[i].data)};
        if (!positions[i].DecodeFirst(parts[i].coefficients[0]))
            return false;
    }
    return DecodeDcTogether(positions, parts, 1, chromaBlocks, std::make_index_sequence<3>()) &&
           DecodeDcTogether(positions, parts, chromaBlocks, lumaBlocks, std::index_sequence<0>());
}

enum class PartState { Open, Done, Damaged };

template<size_t I>
PartState DecodeDcAlone(DcPosition (&positions)[3], const SlicePart (&parts)[3]) {
    positions[I] = {PartReader(parts[I].data)};
    if (parts[I].size == 0)
        return PartState::Done;
    const bool isIntact = positions[I].DecodeFirst(parts[I].coefficients[0]) &&
                          DecodeDcTogether(positions, parts, 1, parts[I].places->blockCount,
                                           std::index_sequence<I>());
    return isIntact ? PartState::Open : PartState::Damaged;
}

// ---- AC ----

constexpr const PairEntry* FindTable(uint32_t index) {
    return kPairTables[0].data() + (size_t{index} << kPairIndexBits);
}

// So many steps with a table, each with a sign behind its codes, fit into a refilled window.
constexpr uint32_t kStepsPerRefill = 4;
static_assert(kStepsPerRefill * (kPairIndexBits + 1) <= 56);
static_assert(kStepsPerRefill <= CoefficientPlaces::kStepsUnchecked);

// Where a part is being decoded. Handed on by value, so that it stays in registers.
struct PartPosition {
    PartReader reader;
    const PairEntry* table;
    const uint16_t* place;

    // The sign is the highest bit of `signBits`.
    [[gnu::always_inline]] void Store(uint32_t step, uint32_t level, uint64_t signBits,
                                      int16_t* coefficients) {
        const uint32_t negation = uint32_t(int64_t(signBits) >> 63);
        place += step;
        coefficients[place[-1]] = int16_t((level ^ negation) - negation);
    }

    // Decodes a run, a level or both. False, and nothing done, when that takes DecodeLongRun.
    [[gnu::always_inline]] bool DecodeShortCodes(int16_t* coefficients) {
        const PairEntry& entry = table[reader.Window() >> (64 - kPairIndexBits)];
        if (entry.length == 0) [[unlikely]]
            return entry.step != 0 && DecodeLongLevel(entry, coefficients);
        Store(entry.step, entry.level, reader.Window() << (entry.length - 1), coefficients);
        reader.Drop(entry.length);
        table = FindTable(entry.next);
        return true;
    }

    // The sharper a picture, the more of its levels are long.
    [[gnu::always_inline]] bool DecodeLongLevel(const PairEntry& entry, int16_t* coefficients) {
        PartReader rest = reader;
        rest.Refill();
        uint32_t level;
        if (!rest.Read(kCodeTables[kLevelBooksInUse[entry.next]], level) ||
            level >= uint32_t(kMaxLevel)) [[unlikely]]
            return false;
        Store(0, level + 1, rest.Window(), coefficients);
        rest.Drop(1);
        rest.Refill();
        reader = rest;
        table = FindTable(entry.level + kTableSummands.ByLevel(level + 1));
        return true;
    }
};

struct PartDecoder {
    PartPosition position;
    const uint16_t* end;
    int16_t* coefficients;
    bool isReduced;
    PartState state;

    void Start(const SlicePart& part, const PartReader& behindDc, PartState start) {
        const CoefficientPlaces& places = *part.places;
        position = {behindDc, FindTable(SelectPairTable(kInitialRun, kInitialMagnitude)),
                    places.offsets + places.blockCount};
        end = places.offsets + places.count;
        coefficients = part.coefficients;
        isReduced = places.isReduced;
        state = start;
    }

    // Takes what DecodeShortCodes leaves: a long run, the end, or damage.
    [[gnu::always_inline]] PartPosition DecodeLongRun(PartPosition from) {
        PartReader& reader = from.reader;
        reader.Refill();
        const uint32_t index = uint32_t((from.table - FindTable(0)) >> kPairIndexBits);
        const bool isLevelDue = index >= kPairTableCount;
        uint32_t run;
        if (!isLevelDue && reader.IsAtEnd()) {
            state = PartState::Done;
        } else if (isLevelDue ||
                   !reader.Read(kCodeTables[kRunBooksInUse[index / kBooksInUse]], run)) {
            state = PartState::Damaged;
        } else if (run >= uint32_t(end - from.place)) {
            from.place = end + 1;
        } else {
            from.place += run + 1;
            from.table = FindTable(SelectLevelTable(run, index % kBooksInUse));
        }
        return from;
    }

    // After some steps; the last one may have failed. False when the part is finished.
    [[gnu::always_inline]] bool GoOn(PartPosition& at, bool isDecoded) {
        if (at.place <= end && !isDecoded) [[unlikely]]
            at = DecodeLongRun(at);
        if (at.place > end) [[unlikely]]
            state = isReduced ? PartState::Done : PartState::Damaged;
        return state == PartState::Open;
    }

    // Only a reduced part may have levels behind its last place; they aren't read to their end.
    bool IsIntact(const SlicePart& part) const {
        return state == PartState::Done &&
               (position.place > end || !position.reader.HasReadBehind(part.data + part.size));
    }
};

// Side by side, until one of them is finished.
template<size_t... I>
void DecodeTogether(PartDecoder* const (&parts)[sizeof...(I)], std::index_sequence<I...>) {
    PartPosition positions[] = {parts[I]->position...};
    int16_t* const coefficients[] = {parts[I]->coefficients...};
    bool areOpen = true;
    while (areOpen) {
        (positions[I].reader.Refill(), ...);
        bool isDecoded[sizeof...(I)];
        for (uint32_t i = 0; i < kStepsPerRefill; ++i) {
            ((isDecoded[I] = positions[I].DecodeShortCodes(coefficients[I])), ...);
            if (!(isDecoded[I] && ...)) [[unlikely]]
                break;
        }
        areOpen = (int(parts[I]->GoOn(positions[I], isDecoded[I])) & ...);
    }
    ((parts[I]->position = positions[I]), ...);
}

// Decodes the DC levels of a slice. Its part of each component stands `distance` decoders behind
// that of the former one.
void StartParts(PartDecoder* decoder, uint32_t distance, const SlicePart (&parts)[3]) {
    DcPosition positions[3];
    PartState states[3] = {PartState::Open, PartState::Open, PartState::Open};
    if (!DecodeAllDc(positions, parts)) { // then each goes as far as it can
        states[0] = DecodeDcAlone<0>(positions, parts);
        states[1] = DecodeDcAlone<1>(positions, parts);
        states[2] = DecodeDcAlone<2>(positions, parts);
    }
    for (size_t i = 0; i < 3; ++i, decoder += distance)
        decoder->Start(parts[i], positions[i].reader, states[i]);
}

// A finished part makes room for the next one that waits.
void FinishParts(PartDecoder* waiting, const PartDecoder* end) {
    const auto isFinished = [](const PartDecoder* part) { return part->state != PartState::Open; };
    PartDecoder* open[3];
    for (size_t count = 0;;) {
        count = size_t(std::remove_if(open, open + count, isFinished) - open);
        for (; count < 3 && waiting != end; ++waiting)
            if (!isFinished(waiting))
                open[count++] = waiting;
        if (count == 3)
            DecodeTogether({open[0], open[1], open[2]}, std::make_index_sequence<3>());
        else if (count == 2)
            DecodeTogether({open[0], open[1]}, std::make_index_sequence<2>());
        else if (count == 1)
            DecodeTogether({open[0]}, std::make_index_sequence<1>());
        else
            return;
    }
}

void DecodeSlices(SliceParts* slices, uint32_t count) {
    // All luma comes first: the longest parts shouldn't be the last.
    PartDecoder decoders[3 * kSlicesTogether];
    for (uint32_t i = 0; i < count; ++i)
        StartParts(decoders + i, count, slices[i].parts);
    FinishParts(decoders, decoders + 3 * count);
    for (uint32_t i = 0; i < count; ++i) {
        slices[i].isIntact = true;
        for (uint32_t part = 0; part < 3; ++part)
            slices[i].isIntact &= decoders[part * count + i].IsIntact(slices[i].parts[part]);
    }
}

} // namespace
