#include "Parsing/Segments.h"

#include "Core/Exceptions.h"
#include "Syntax/Zigzag.h"

#include <algorithm>
#include <numeric>

namespace JexJPEG::Impl {

namespace {

// Takes a payload apart; a read past its end throws the segment's own code.
class PayloadReader {
public:
    PayloadReader(SegmentPayload payload, JexJPEGError shortCode)
        : mRest(payload), mShortCode(shortCode) {}

    bool IsEmpty() const { return mRest.empty(); }

    SegmentPayload Take(size_t count) {
        if (mRest.size() < count)
            ThrowError(mShortCode);
        const SegmentPayload taken = mRest.first(count);
        mRest = mRest.subspan(count);
        return taken;
    }
    uint8_t TakeByte() { return Take(1)[0]; }
    uint16_t TakeU16() {
        const SegmentPayload bytes = Take(2);
        return uint16_t(bytes[0] << 8 | bytes[1]);
    }

private:
    SegmentPayload mRest;
    JexJPEGError mShortCode;
};

constexpr uint8_t High(uint8_t byte) {
    return byte >> 4;
}
constexpr uint8_t Low(uint8_t byte) {
    return byte & 15;
}

uint32_t ComponentNamed(uint8_t identifier, const FrameHeader& frame) {
    for (uint32_t c = 0; c < frame.componentCount; ++c)
        if (frame.components[c].identifier == identifier)
            return c;
    ThrowError(eJexJPEGErrorStartOfScan);
}

// Some encoders give several components one identifier. Then the first entry keeps the component
// that it names, and the others take the components that nobody names, in order.
void SeparateEqualComponents(ScanHeader& scan) {
    bool named[kMaxComponents] = {};
    for (uint32_t j = 0; j < scan.componentCount; ++j)
        named[scan.components[j].component] = true;
    bool claimed[kMaxComponents] = {};
    for (uint32_t j = 0; j < scan.componentCount; ++j) {
        uint8_t& component = scan.components[j].component;
        if (claimed[component]) {
            component = uint8_t(std::find(named, named + scan.componentCount, false) - named);
            named[component] = true;
        }
        claimed[component] = true;
    }
}

void BindQuantTable(uint8_t component, ParsedStream& stream) {
    QuantTableRecord& bound = stream.componentTables[component];
    if (!bound.defined)
        bound = stream.quantTables[stream.frame.components[component].quantTable];
    if (!bound.defined)
        ThrowError(eJexJPEGErrorQuantTableNumber);
}

} // namespace

ColorTransform ParsedStream::GetColorTransform() const {
    const bool isNamedRGB = frame.componentCount == 3 && frame.components[0].identifier == 'R' &&
                            frame.components[1].identifier == 'G' &&
                            frame.components[2].identifier == 'B';
    return colorTransform == ColorTransform::Unknown && isNamedRGB ? ColorTransform::NotConverted
                                                                   : colorTransform;
}

void ReadDQT(SegmentPayload payload, ParsedStream& stream, DecodeContentHandler& handler) {
    PayloadReader reader(payload, eJexJPEGErrorQuantTable);
    do {
        const uint8_t head = reader.TakeByte();
        const uint8_t precision = High(head);
        const uint8_t number = Low(head);
        if (number > 3)
            ThrowError(eJexJPEGErrorQuantTableNumber);
        if (precision > 1)
            ThrowError(eJexJPEGErrorQuantPrecision);
        PayloadReader values(reader.Take(precision ? 128 : 64), eJexJPEGErrorQuantTable);
        uint16_t natural[64];
        for (const uint8_t position : kZigzagToNatural)
            natural[position] = precision ? values.TakeU16() : values.TakeByte();
        stream.quantTables[number] = BuildQuantTableRecord(natural);
        handler.OnQuantTable(precision, natural, number);
    } while (!reader.IsEmpty());
    stream.hasQuantTable = true;
}

void ReadDHT(SegmentPayload payload, ParsedStream& stream, DecodeContentHandler& handler) {
    if (payload.empty())
        return;
    PayloadReader reader(payload, eJexJPEGErrorHuffmanTable);
    while (!reader.IsEmpty()) {
        const uint8_t head = reader.TakeByte();
        const bool isAC = High(head) == 1;
        const uint8_t number = Low(head);
        if (High(head) > 1 || number > 3)
            ThrowError(eJexJPEGErrorHuffmanTable);
        const std::span<const uint8_t, 16> counts(reader.Take(16));
        const uint32_t symbolCount = std::accumulate(counts.begin(), counts.end(), 0u);
        if (symbolCount > 256)
            ThrowError(eJexJPEGErrorHuffmanTable);
        const SegmentPayload symbols = reader.Take(symbolCount);
        for (const uint8_t symbol : symbols)
            if ((isAC ? Low(symbol) : symbol) > kMaxCoefficientSize)
                ThrowError(eJexJPEGErrorHuffmanSymbol);
        HuffmanTables& tables = stream.huffmanTables;
        HuffmanTable& table = isAC ? tables.ac[number] : tables.dc[number];
        if (!table.Build(counts, symbols))
            ThrowError(eJexJPEGErrorHuffmanTable);
        if (isAC)
            handler.OnACTable(table);
        else
            handler.OnDCTable(table);
    }
    stream.hasHuffmanTable = true;
}

void ReadSOF(SegmentPayload payload, FrameType type, ParsedStream& stream) {
    if (stream.HasFrame())
        ThrowError(eJexJPEGErrorStartOfFrame);
    PayloadReader reader(payload, eJexJPEGErrorStartOfFrame);
    FrameHeader frame;
    frame.type = type;
    const uint8_t precision = reader.TakeByte();
    frame.height = reader.TakeU16();
    frame.width = reader.TakeU16();
    frame.componentCount = reader.TakeByte();
    if (frame.componentCount < 1 || frame.componentCount > kMaxComponents)
        ThrowError(eJexJPEGErrorComponentCount);
    // Wrong precisions occur in 8-bit files and are harmless, but 12-bit samples would lose their
    // high bits.
    if (precision == 12)
        ThrowError(eJexJPEGErrorStartOfFrame);
    for (uint32_t c = 0; c < frame.componentCount; ++c) {
        FrameComponent& component = frame.components[c];
        component.identifier = reader.TakeByte();
        const uint8_t sampling = reader.TakeByte();
        component.horizontal = High(sampling);
        component.vertical = Low(sampling);
        component.quantTable = reader.TakeByte();
        const auto isFactor = [](uint8_t factor) { return factor >= 1 && factor <= 4; };
        if (!isFactor(component.horizontal) || !isFactor(component.vertical) ||
            component.quantTable > 3)
            ThrowError(eJexJPEGErrorStartOfFrame);
        if (frame.componentCount == 1)
            component.horizontal = component.vertical = 1; // factors only say something in relation
        frame.maxHorizontal = std::max(frame.maxHorizontal, component.horizontal);
        frame.maxVertical = std::max(frame.maxVertical, component.vertical);
    }
    for (uint32_t c = 0; c < frame.componentCount; ++c)
        if (frame.maxHorizontal % frame.components[c].horizontal != 0 ||
            frame.maxVertical % frame.components[c].vertical != 0)
            ThrowError(eJexJPEGErrorSamplingFactor);
    stream.frame = frame;
}

void ReadSOS(SegmentPayload payload, ParsedStream& stream) {
    if (!stream.HasFrame())
        ThrowError(eJexJPEGErrorScanBeforeFrame);
    if (!stream.hasQuantTable)
        ThrowError(eJexJPEGErrorScanBeforeQuantTable);
    if (!stream.hasHuffmanTable)
        ThrowError(eJexJPEGErrorScanBeforeHuffmanTable);
    const FrameHeader& frame = stream.frame;
    PayloadReader reader(payload, eJexJPEGErrorStartOfScan);
    ScanHeader scan;
    scan.componentCount = reader.TakeByte();
    if (scan.componentCount < 1 || scan.componentCount > frame.componentCount ||
        payload.size() != 4u + 2u * scan.componentCount)
        ThrowError(eJexJPEGErrorStartOfScan);
    for (uint32_t j = 0; j < scan.componentCount; ++j) {
        ScanComponent& entry = scan.components[j];
        entry.component = uint8_t(ComponentNamed(reader.TakeByte(), frame));
        const uint8_t tables = reader.TakeByte();
        entry.dcTable = High(tables);
        entry.acTable = Low(tables);
        if (entry.dcTable > 3 || entry.acTable > 3)
            ThrowError(eJexJPEGErrorStartOfScan);
    }
    SeparateEqualComponents(scan);
    for (uint32_t j = 0; j < scan.componentCount; ++j) {
        ScanComponent& entry = scan.components[j];
        BindQuantTable(entry.component, stream);
        if (scan.componentCount > 1) {
            entry.horizontal = frame.components[entry.component].horizontal;
            entry.vertical = frame.components[entry.component].vertical;
        }
    }

    scan.spectralStart = reader.TakeByte();
    scan.spectralEnd = std::min<uint8_t>(reader.TakeByte(), 63);
    if (scan.spectralStart > scan.spectralEnd)
        scan.spectralStart = 0;
    const uint8_t approximation = reader.TakeByte();
    scan.approximationHigh = High(approximation);
    scan.approximationLow = Low(approximation);
    if (scan.approximationHigh > 13 || scan.approximationLow > 13)
        ThrowError(eJexJPEGErrorStartOfScan);
    stream.scan = scan;
}

void ReadDRI(SegmentPayload payload, ParsedStream& stream) {
    stream.restartInterval = PayloadReader(payload, eJexJPEGErrorSkipFailed).TakeU16();
}

void ReadAPP14(SegmentPayload payload, ParsedStream& stream) {
    constexpr uint8_t kTag[] = {'Z', 'a', 'v', 'e', 'l'};
    constexpr size_t kTransform = 11;
    if (payload.size() <= kTransform)
        return;
    const SegmentPayload tag = payload.first(std::size(kTag));
    const uint8_t transform = payload[kTransform];
    // Other makers write the same segment under tags of their own. It is known by its size, a tag
    // of letters and a transform that exists; versions differ.
    const auto isLetter = [](uint8_t c) { return (c | 0x20) >= 'a' && (c | 0x20) <= 'z'; };
    const bool hasShape =
        payload.size() == kTransform + 1 && std::ranges::all_of(tag, isLetter) && transform <= 2;
    if (hasShape || std::ranges::equal(tag, kTag))
        stream.colorTransform =
            transform == 0 ? ColorTransform::NotConverted : ColorTransform::Converted;
}

} // namespace JexJPEG::Impl
