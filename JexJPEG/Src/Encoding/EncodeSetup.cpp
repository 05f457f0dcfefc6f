#include "Encoding/EncodeSetup.h"

#include "Coding/PresetCodes.h"
#include "Coding/ProgressiveCoder.h"
#include "Core/Exceptions.h"
#include "Quantization/QualityTables.h"
#include "Quantization/ScaledTables.h"

#include <algorithm>

namespace JexJPEG::Impl {

namespace {

bool ChoosesQuantization(const EncoderOptions& options) {
    return options.method == kOptimizedTables401 || options.method == kOptimizedTables402 ||
           options.method == kOptimizedTables403;
}

uint8_t CountComponents(const JexJPEGImageInfo& info) {
    switch (info.colorType) {
    case eJexJPEGColorRGB:
        return 3;
    case eJexJPEGColorGrey:
        return 1;
    case eJexJPEGColorFourComponents:
    case eJexJPEGColorInvertedCMYK:
        return 4;
    case eJexJPEGColorNative:
        if (info.componentCount >= 1 && info.componentCount <= kMaxComponents)
            return info.componentCount;
    }
    ThrowInvalidArgument();
}

CodeLists MakeCodeLists(const uint8_t (&counts)[16], const uint8_t (&symbols)[256]) {
    CodeLists lists;
    std::ranges::copy(counts, lists.counts.begin());
    std::ranges::copy(symbols, lists.symbols.begin());
    return lists;
}

QuantSettings ChooseQuantization(const EncoderOptions& options, const EncoderParameters& parameters,
                                 const JexJPEGImageInfo& info, uint32_t componentCount) {
    if (ChoosesQuantization(options))
        return BuildUnitSettings(componentCount);
    if (options.method == kCustomTables)
        return BuildCustomSettings(options, componentCount);
    if (options.method == kScaledTables)
        return BuildScaledSettings(options.scaledTables, componentCount);
    if (options.method > kFinestQuality)
        ThrowInvalidArgument();
    return BuildQualitySettings(options.method, componentCount, info.outputWidth, info.outputHeight,
                                parameters.deadZone != 0);
}

// An MCU has 10 blocks at most, and every component's samples cover whole numbers of the finest
// ones.
void CheckSampling(const FrameHeader& frame) {
    constexpr uint32_t kMaxFactor = 4;
    constexpr uint32_t kMaxBlocks = 10;
    uint32_t blocks = 0;
    for (uint32_t c = 0; c < frame.componentCount; ++c) {
        const uint32_t horizontal = frame.components[c].horizontal;
        const uint32_t vertical = frame.components[c].vertical;
        if (horizontal == 0 || vertical == 0 || horizontal > kMaxFactor || vertical > kMaxFactor ||
            frame.maxHorizontal % horizontal != 0 || frame.maxVertical % vertical != 0)
            ThrowInvalidArgument();
        blocks += horizontal * vertical;
    }
    if (blocks > kMaxBlocks)
        ThrowInvalidArgument();
}

FrameHeader MakeFrame(const JexJPEGImageInfo& info, FrameType type, uint8_t componentCount,
                      const QuantSettings& quantization) {
    FrameHeader frame;
    frame.type = type;
    frame.width = info.outputWidth;
    frame.height = info.outputHeight;
    frame.componentCount = componentCount;
    std::copy_n(quantization.components, componentCount, frame.components);
    if (componentCount == 1)
        frame.components[0].horizontal = frame.components[0].vertical = 1;
    for (uint32_t c = 0; c < componentCount; ++c) {
        frame.maxHorizontal = std::max(frame.maxHorizontal, frame.components[c].horizontal);
        frame.maxVertical = std::max(frame.maxVertical, frame.components[c].vertical);
    }
    CheckSampling(frame);
    return frame;
}

// Component c of a baseline image with custom tables uses the lists that the caller chose for it.
uint8_t SelectCustomTable(CodeClass codeClass, const uint8_t (&selectors)[4], uint32_t component,
                          const uint8_t (&counts)[4][16], const uint8_t (&symbols)[4][256],
                          uint8_t tableCount) {
    constexpr uint8_t kBaselineTables = 2;
    const uint8_t number = selectors[component];
    if (number >= kBaselineTables)
        ThrowError(eJexJPEGErrorForeignException);
    if (number >= tableCount || !MakeCodeLists(counts[number], symbols[number]).AreValid(codeClass))
        ThrowInvalidArgument();
    return number;
}

ScanHeader MakeSequentialScan(const EncoderOptions& options, const CodingChoice& coding,
                              const FrameHeader& frame) {
    ScanHeader scan;
    scan.componentCount = frame.componentCount;
    for (uint8_t c = 0; c < frame.componentCount; ++c) {
        const FrameComponent& component = frame.components[c];
        const uint8_t table = coding.frameType == FrameType::Extended ? c : std::min<uint8_t>(c, 1);
        scan.components[c] = {c, component.horizontal, component.vertical, table, table};
        if (coding.tables == TableOrigin::Custom) {
            scan.components[c].dcTable =
                SelectCustomTable(CodeClass::DC, options.dcSelector, c, options.dcCounts,
                                  options.dcSymbols, options.dcTableCount);
            scan.components[c].acTable =
                SelectCustomTable(CodeClass::AC, options.acSelector, c, options.acCounts,
                                  options.acSymbols, options.acTableCount);
        }
    }
    return scan;
}

} // namespace

CodingChoice ChooseCoding(const EncoderOptions& options, uint32_t variant) {
    // By CodingMode, and by HuffmanMode.
    constexpr CodingChoice kFrames[] = {
        {FrameType::Baseline},       {FrameType::Baseline},       {FrameType::Extended},
        {FrameType::Progressive, 0}, {FrameType::Progressive, 0}, {FrameType::Progressive, 2},
        {FrameType::Progressive, 1}, {FrameType::Progressive, 3},
    };
    constexpr TableOrigin kTables[] = {TableOrigin::Sampled, TableOrigin::Sampled,
                                       TableOrigin::Optimized, TableOrigin::Preset,
                                       TableOrigin::Custom};
    CodingChoice coding =
        kFrames[options.codingMode < std::size(kFrames) ? options.codingMode : kBaseline];
    if (coding.frameType == FrameType::Progressive)
        coding.tables = TableOrigin::Optimized;
    else if (options.huffmanMode < std::size(kTables))
        coding.tables = kTables[options.huffmanMode];

    if (coding.tables == TableOrigin::Custom && coding.frameType != FrameType::Baseline)
        ThrowInvalidArgument();
    const bool takesBlocks = variant == kEncodeBlocks || variant == kEncodeBlocksWithoutTables;
    if (takesBlocks && (options.method != kCustomTables || options.huffmanMode != kCustomHuffman ||
                        options.codingMode != kBaseline))
        ThrowInvalidArgument();
    return coding;
}

EncodeSetup SetUpEncode(const EncoderOptions& options, const EncoderParameters& parameters,
                        const CodingChoice& coding, const JexJPEGImageInfo& info) {
    if (ChoosesQuantization(options) && coding.tables != TableOrigin::Optimized)
        ThrowError(eJexJPEGErrorForeignException);
    EncodeSetup setup =
        SetUpEncode(options, ChooseQuantization(options, parameters, info, CountComponents(info)),
                    coding, info);
    setup.choosesQuantization = ChoosesQuantization(options);
    return setup;
}

EncodeSetup SetUpEncode(const EncoderOptions& options, const QuantSettings& quantization,
                        const CodingChoice& coding, const JexJPEGImageInfo& info) {
    const uint8_t componentCount = CountComponents(info);
    if (info.outputWidth == 0 || info.outputHeight == 0)
        ThrowInvalidArgument();
    EncodeSetup setup;
    setup.frame = MakeFrame(info, coding.frameType, componentCount, quantization);
    setup.colorType = info.colorType;
    setup.coding = coding;
    setup.quantization = quantization;
    if (coding.frameType == FrameType::Progressive)
        setup.scans = ProgressiveScript(coding.progressiveMode, setup.frame);
    else
        setup.scans = {MakeSequentialScan(options, coding, setup.frame)};
    return setup;
}

CodeLists ChooseCodeLists(const EncoderOptions& options, TableOrigin tables, CodeClass codeClass,
                          uint32_t number, uint32_t order, const SymbolStatistics& statistics) {
    const bool isDC = codeClass == CodeClass::DC;
    switch (tables) {
    case TableOrigin::Preset:
        return PresetLists(codeClass, options.method, order > 0);
    case TableOrigin::Custom:
        return isDC ? MakeCodeLists(options.dcCounts[number], options.dcSymbols[number])
                    : MakeCodeLists(options.acCounts[number], options.acSymbols[number]);
    default:
        return BuildOptimalLists(isDC ? statistics.dc[number] : statistics.ac[number], codeClass);
    }
}

} // namespace JexJPEG::Impl
