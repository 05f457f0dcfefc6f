#include "Decoding/RowSearch.h"

#include "Core/Exceptions.h"
#include "Entropy/CodedValues.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <thread>

namespace JexJPEG::Impl {

namespace {

constexpr uint32_t kPieceSize = 1 << 13; // bytes, of long data; each joint costs some MCUs
constexpr uint32_t kFewestPieces = 16;
constexpr int kMostFaults = 100;      // before a piece falls into step
constexpr uint32_t kMcusAtOnce = 256; // that a piece counts, so that threads seldom meet

// Codes in a row, as far as the lookahead holds them; of the last one's value it may lack a part.
struct CodeRow {
    uint8_t length = 0;    // bits; 0 when the first code is too long
    uint8_t positions = 0; // that they fill in a block
    bool endsBlock = false;
};
using CodeRows = std::array<CodeRow, 1 << HuffmanTable::kLookaheadBits>;
constexpr int kLongestRow = HuffmanTable::kLookaheadBits + 15;
constexpr int kRowsPerRefill = kRefilledBits / kLongestRow;

CodeRow FindCodeRow(const HuffmanTable& table, uint64_t bits) {
    CodeRow row;
    while (row.length < HuffmanTable::kLookaheadBits && !row.endsBlock) {
        const HuffmanTable::Symbol next = table.FindSymbol(bits << row.length);
        const int positions = next.symbol == 0 ? 0 : (next.symbol >> 4) + 1;
        if (row.length + next.length > HuffmanTable::kLookaheadBits ||
            row.positions + positions >= 64)
            break;
        row.length += next.length + (next.symbol & 15);
        row.positions += positions;
        row.endsBlock = next.symbol == 0;
    }
    return row;
}

// Goes through the data MCU by MCU, and only keeps the DC values.
class McuWalk {
public:
    McuWalk(const ScanContext& context, const CodeRows* codeRows, const InputBuffer& data)
        : mContext(context), mCodeRows(codeRows), mData(data) {}
    McuWalk(const McuWalk&) = delete;
    McuWalk& operator=(const McuWalk&) = delete;

    void MoveTo(const McuStart& start) { StartAt(start, 0, mData, mView, mState); }

    BlockFault PassMcu() {
        BitWindow window = OpenWindow(mState);
        const BlockFault fault = PassBlocks(window);
        CloseWindow(window, mState);
        return fault;
    }

    McuStart Place() const {
        const auto bytes = mView.Window().data() - mData.Window().data();
        McuStart place = {uint64_t(8 * bytes - mState.bitsHeld), {}};
        std::ranges::copy(mState.predictions, place.predictions);
        return place;
    }

private:
    [[gnu::always_inline]] BlockFault PassBlocks(BitWindow& window) {
        for (uint32_t j = 0; j < mContext.scan.componentCount; ++j) {
            const ScanComponent& component = mContext.scan.components[j];
            for (int i = component.horizontal * component.vertical; i > 0; --i) {
                const CodedValue dc = TakeValue<true>(window, mContext.tables.dc[component.dcTable],
                                                      BlockFault::InvalidDCCode, mState);
                if (dc.fault != BlockFault::None)
                    return dc.fault;
                mState.predictions[j] = int16_t(mState.predictions[j] + dc.value);
                if (const BlockFault fault = PassCoefficients(window, component.acTable);
                    fault != BlockFault::None)
                    return fault;
            }
        }
        return BlockFault::None;
    }

    [[gnu::always_inline]] BlockFault PassCoefficients(BitWindow& window, uint8_t table) {
        uint32_t k = 1;
        while (k < 64) {
            window = Refill<true>(window, mState);
            if (window.held >= kRefilledBits) {
                const CodeRow row = PassCodeRows(window, mCodeRows[table], k);
                if (row.endsBlock)
                    return BlockFault::None;
                if (row.length > 0)
                    continue;
            }
            const CodedValue ac = TakeValue<true>(window, mContext.tables.ac[table],
                                                  BlockFault::InvalidACCode, mState);
            if (ac.fault != BlockFault::None || (ac.value == 0 && ac.run == 0))
                return ac.fault;
            k += ac.run + 1;
        }
        return BlockFault::None;
    }

    // The answer is the last one, empty when something else comes or the block may be full.
    [[gnu::always_inline]] static CodeRow PassCodeRows(BitWindow& window, const CodeRows& codeRows,
                                                       uint32_t& k) {
        CodeRow row;
        for (int i = 0; i < kRowsPerRefill && !row.endsBlock; ++i) {
            row = codeRows[window.bits >> (64 - HuffmanTable::kLookaheadBits)];
            if (k + row.positions >= 64)
                return {};
            window.Consume(row.length);
            k += row.positions;
        }
        return row;
    }

    const ScanContext& mContext;
    const CodeRows* mCodeRows;
    const InputBuffer& mData;
    InputBuffer mView;
    EntropyState mState;
};

using McuStarts = std::vector<McuStart, DataAllocator<McuStart>>;

// Where a part of the data has its MCUs; the last one is where the next part goes on.
struct Piece {
    uint64_t first, end; // bits
    McuStarts mcus;
};

struct Search {
    Search(const ScanContext& scan, const InputBuffer& bytes) : context(scan), data(bytes) {
        const uint64_t size = data.Window().size();
        const uint64_t count = std::max<uint64_t>(size / kPieceSize, kFewestPieces);
        for (uint64_t i = 0; i < count; ++i)
            pieces.push_back({8 * (size * i / count), 8 * (size * (i + 1) / count), {}});
        for (uint32_t j = 0; j < scan.scan.componentCount; ++j) {
            const uint8_t table = scan.scan.components[j].acTable;
            for (uint64_t i = 0; i < codeRows[table].size(); ++i)
                codeRows[table][i] =
                    FindCodeRow(scan.tables.ac[table], i << (64 - HuffmanTable::kLookaheadBits));
        }
    }

    uint32_t McuCount() const { return context.McusPerRow() * context.McuRows(); }
    McuStarts FindMcus(const Piece& piece);
    void GiveUp() { mcusToPass = -1; }
    bool HasGivenUp() const { return mcusToPass < 0; }

    const ScanContext& context;
    const InputBuffer& data;
    CodeRows codeRows[4]; // by AC table
    std::vector<Piece> pieces;
    std::atomic<size_t> nextPiece{0};
    // By all pieces together: the image's, and as many again for pieces that aren't in step or lie
    // behind its end. Data can hold far more.
    std::atomic<int64_t> mcusToPass{2 * int64_t{McuCount()}};

    // So that the first worker finds out whether there are other threads.
    std::thread::id caller = std::this_thread::get_id();
    bool isScheduling = false; // these two are for the calling thread alone
    bool isInline = false;
};

McuStarts Search::FindMcus(const Piece& piece) {
    McuWalk walk(context, codeRows, data);
    walk.MoveTo({piece.first, {}});
    McuStarts mcus;
    int faults = 0;
    for (uint32_t passed = 1; !HasGivenUp(); ++passed) {
        if (passed % kMcusAtOnce == 0)
            mcusToPass -= kMcusAtOnce;
        mcus.push_back(walk.Place());
        const uint64_t bit = mcus.back().bit;
        if (bit >= piece.end)
            break;
        const BlockFault fault = walk.PassMcu();
        if (fault == BlockFault::None)
            continue;
        // Before the data's very end it means that the piece wasn't in step.
        if (fault == BlockFault::DataEnds || piece.first == 0 || ++faults > kMostFaults)
            break;
        mcus.clear();
        walk.MoveTo({(bit / 8 + 1) * 8, {}});
    }
    return mcus;
}

struct SearchWorker final : WorkItem {
    explicit SearchWorker(Search& owner) : search(owner) {}

    void Run() override {
        if (std::this_thread::get_id() == search.caller && search.isScheduling) {
            search.isInline = true;
            return;
        }
        try {
            for (size_t i = 0; (i = search.nextPiece++) < search.pieces.size();)
                search.pieces[i].mcus = search.FindMcus(search.pieces[i]);
        } catch (const Exception&) { // without a search, the memory may do
            search.GiveUp();
        }
    }

    Search& search;
};

McuStart Shift(McuStart start, const McuStart& from, const McuStart& to) {
    for (int j = 0; j < kMaxComponents; ++j)
        start.predictions[j] += to.predictions[j] - from.predictions[j];
    return start;
}

// Goes through the scan in order, by the pieces as far as they are proved.
std::vector<McuStart> JoinPieces(const Search& search) {
    const uint32_t mcusPerRow = search.context.McusPerRow(), rowCount = search.context.McuRows();
    std::vector<McuStart> rows;
    rows.reserve(rowCount);
    McuWalk walk(search.context, search.codeRows, search.data);
    McuStart place;
    size_t mcu = 0;
    uint32_t overlap = 0; // MCUs for which no piece was in step
    for (const Piece& piece : search.pieces) {
        auto found = std::ranges::lower_bound(piece.mcus, place.bit, {}, &McuStart::bit);
        walk.MoveTo(place);
        while (found == piece.mcus.end() || found->bit != place.bit) {
            if (mcu % mcusPerRow == 0)
                rows.push_back(place);
            if (rows.size() == rowCount)
                return rows;
            if (++overlap > search.McuCount() / 4 || walk.PassMcu() != BlockFault::None)
                return {};
            place = walk.Place();
            ++mcu;
            while (found != piece.mcus.end() && found->bit < place.bit)
                ++found;
        }
        const size_t count = size_t(piece.mcus.end() - found) - 1;
        for (size_t i = (mcusPerRow - mcu % mcusPerRow) % mcusPerRow; i < count; i += mcusPerRow) {
            rows.push_back(Shift(found[ptrdiff_t(i)], *found, place));
            if (rows.size() == rowCount)
                return rows;
        }
        place = Shift(piece.mcus.back(), *found, place);
        mcu += count;
    }
    return {};
}

// Equal MCUs in a row also make sense to a piece that is out of step.
bool IsMostlyBlank(const ScanContext& context, size_t dataSize) {
    return dataSize < size_t{context.BlocksPerMcu()} * context.McusPerRow() * context.McuRows();
}

// Whether one place in an MCU can be told from another.
bool HasDifferentTables(std::span<const ScanComponent> components) {
    return components.size() == 1 ||
           std::ranges::any_of(components, [&](const ScanComponent& component) {
               return component.dcTable != components[0].dcTable ||
                      component.acTable != components[0].acTable;
           });
}

} // namespace

bool CanSearchRows(const ScanContext& context) {
    const std::span components(context.scan.components, context.scan.componentCount);
    // Codes of a table that was never built have no bits.
    const auto hasCodes = [&](const ScanComponent& component) {
        return context.tables.dc[component.dcTable].FindSymbol(0).length > 0 &&
               context.tables.ac[component.acTable].FindSymbol(0).length > 0;
    };
    return std::ranges::all_of(components, hasCodes) && HasDifferentTables(components);
}

std::vector<McuStart> FindRowStarts(const ScanContext& context, const InputBuffer& data,
                                    uint32_t threadCount, TaskScheduler& scheduler) {
    if (IsMostlyBlank(context, data.Window().size()))
        return {};
    Search search(context, data);
    std::vector<SearchWorker> workers(std::min<size_t>(threadCount, search.pieces.size()),
                                      SearchWorker(search));
    const TaskScheduler::WaitOnExit wait(scheduler);
    for (size_t i = 1; i < workers.size(); ++i) {
        search.isScheduling = true;
        scheduler.Schedule(workers[i], "JpegDecSearch");
        search.isScheduling = false;
        if (search.isInline)
            return {};
    }
    scheduler.RunHere(workers[0]);
    scheduler.Wait();
    if (search.HasGivenUp())
        return {};
    return JoinPieces(search);
}

void StartAt(const McuStart& start, uint32_t mcusToGo, const InputBuffer& data, InputBuffer& view,
             EntropyState& state) {
    view.Borrow(data, start.bit / 8);
    state = {};
    state.reader = &view;
    state.band = &view;
    state.mcusToGo = state.restartsToGo = mcusToGo;
    std::ranges::copy(start.predictions, state.predictions);
    if (const int32_t passed = int32_t(start.bit % 8)) {
        state.bits = uint64_t{view.ReadByte()} << (56 + passed);
        state.bitsHeld = 8 - passed;
    }
}

} // namespace JexJPEG::Impl
