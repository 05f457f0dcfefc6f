#include "Encoding/ImageEncode.h"

#include "Core/Exceptions.h"
#include "Core/PlaneLayout.h"
#include "Encoding/SegmentWriter.h"

namespace JexJPEG::Impl {

namespace {

struct TablesInUse {
    bool dc[4] = {};
    bool ac[4] = {};
};

TablesInUse FindTablesInUse(std::span<const ScanHeader> scans) {
    TablesInUse used;
    for (const ScanHeader& scan : scans)
        for (uint32_t i = 0; i < scan.componentCount; ++i) {
            // The later bits of DC values stand in the stream as they are.
            if (scan.spectralStart == 0 && scan.approximationHigh == 0)
                used.dc[scan.components[i].dcTable] = true;
            if (scan.spectralEnd > 0)
                used.ac[scan.components[i].acTable] = true;
        }
    return used;
}

} // namespace

ImageEncode::ImageEncode(const EncoderOptions& encoderOptions,
                         const EncoderParameters& encoderParameters, const EncodeSetup& encodeSetup,
                         const EncodeResults& wanted, JPEGOutputStream& stream)
    : options(encoderOptions), parameters(encoderParameters), setup(encodeSetup), results(wanted),
      blocks(setup, parameters, wanted.takesBlocks), output(stream) {
    if (results.showsPreview)
        preview = std::make_unique<EncodePreviewGenerator>(setup, parameters);
}

uint32_t ImageEncode::SourceHeight() const {
    return SourceRowCount(Frame().height);
}

uint32_t ImageEncode::SourceRowCount(uint32_t rowCount) const {
    const uint32_t mcuRows = (rowCount + McuRowHeight() - 1) / McuRowHeight();
    return results.takesBlocks ? mcuRows * McuRowHeight() : rowCount;
}

uint32_t ImageEncode::SourceBytesPerRow() const {
    const uint32_t coefficients = 8u * Frame().maxHorizontal * Frame().McusPerRow();
    return results.takesBlocks ? coefficients * uint32_t(sizeof(int16_t)) : Frame().width;
}

SourceRows ImageEncode::Locate(const JexJPEGPlaneLayout& layout, uint32_t firstRow,
                               uint32_t rowCount) const {
    if (!HasPlanes(layout, Frame().componentCount))
        ThrowInvalidArgument();
    SourceRows rows = {layout, firstRow, rowCount};
    if (results.takesBlocks) {
        rows.layout.columnStep = 1;
        rows.layout.rowStep = SourceBytesPerRow();
    }
    return rows;
}

void ImageEncode::MakeBlocks(const SourceRows& rows, uint32_t imageRow, const McuRange& mcus,
                             const BlockPointers& to) const {
    blocks.Make(rows, imageRow, mcus, to);
    if (preview)
        preview->Show(to, imageRow, mcus);
}

std::unique_ptr<CodeTables>
ImageEncode::WriteHuffmanTables(const SymbolStatistics& statistics) const {
    auto codes = std::make_unique<CodeTables>();
    std::vector<NumberedLists> written;
    const auto choose = [&](CodeClass codeClass, const bool(&used)[4], CodeTable(&tables)[4]) {
        uint32_t order = 0;
        for (uint8_t t = 0; t < 4; ++t)
            if (used[t]) {
                const CodeLists lists = ChooseCodeLists(options, setup.coding.tables, codeClass, t,
                                                        order++, statistics);
                tables[t] = CodeTable(lists);
                written.push_back({codeClass, t, lists});
            }
    };
    const TablesInUse used = FindTablesInUse(setup.scans);
    choose(CodeClass::DC, used.dc, codes->dc);
    choose(CodeClass::AC, used.ac, codes->ac);
    if (results.writesTables)
        WriteDHT(output, written);
    return codes;
}

void ImageEncode::WriteQuantTables() const {
    if (results.writesTables)
        WriteDQT(output, {setup.quantization.tables, setup.quantization.tableCount});
}

IntervalComponents::IntervalComponents(const ScanHeader& scan) : mCount(scan.componentCount) {
    for (uint32_t c = 0; c < mCount; ++c) {
        const ScanComponent& component = scan.components[c];
        mComponents[c].blocksPerMcu = uint8_t(component.horizontal * component.vertical);
        mComponents[c].dcTable = component.dcTable;
        mComponents[c].acTable = component.acTable;
    }
}

std::span<ScanBlocks> IntervalComponents::At(const BlockPointers& blocks) {
    for (uint32_t c = 0; c < mCount; ++c)
        mComponents[c].blocks = blocks.components[c];
    return {mComponents, mCount};
}

} // namespace JexJPEG::Impl
