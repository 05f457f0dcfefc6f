#include "JexJPEG/Classes.h"

#include "Core/Exceptions.h"

namespace JexJPEG {

namespace {

void ThrowIfFailed(int32_t result) {
    if (result != eJexJPEGErrorNone)
        throw Exception(result);
}

// The record of a null object is null.
template<typename T>
const T* Record(const BaseRef<T>* object) {
    return object ? &object->Get() : nullptr;
}

} // namespace

const char* Exception::what() const noexcept {
    return Impl::ErrorName(mCode);
}

// A record's function gets the object as its context and calls the virtual operation of that name.

Reader::Reader()
    : BaseRef({this,
               [](void* self, uint32_t count) { return static_cast<Reader*>(self)->Skip(count); },
               [](void* self, void* buffer, uint32_t count, uint32_t* bytesRead) {
                   return static_cast<Reader*>(self)->Read(buffer, count, bytesRead);
               },
               [](void* self) { static_cast<Reader*>(self)->Release(); }}) {}

Writer::Writer()
    : BaseRef({this,
               [](void* self, const void* data, uint32_t size, uint8_t flag) {
                   return static_cast<Writer*>(self)->Write(data, size, flag);
               },
               [](void* self) { static_cast<Writer*>(self)->Finish(); }}) {}

WarningHandler::WarningHandler()
    : BaseRef({this, [](void* self, int32_t code) {
                   return static_cast<WarningHandler*>(self)->Notify(code);
               }}) {}

MetaDataHandler::MetaDataHandler()
    : BaseRef({this,
               [](void* self, uint32_t appNumber, uint32_t length, JexJPEGSegmentRequest* request) {
                   static_cast<MetaDataHandler*>(self)->Begin(appNumber, length, request);
               },
               [](void* self, uint32_t appNumber, uint32_t length, void* buffer, uint8_t read) {
                   static_cast<MetaDataHandler*>(self)->Data(appNumber, length, buffer, read);
               }}) {}

TiledContentReader::TiledContentReader()
    : BaseRef({this,
               [](void* self, uint32_t bandRows, uint32_t width) {
                   return static_cast<TiledContentReader*>(self)->Begin(bandRows, width);
               },
               [](void* self, JexJPEGStripe band, JexJPEGPlaneLayout* layout) {
                   return static_cast<TiledContentReader*>(self)->Read(band, layout);
               },
               [](void* self) { static_cast<TiledContentReader*>(self)->End(); }}) {}

TiledContentWriter::TiledContentWriter()
    : BaseRef({this,
               [](void* self, uint32_t rows, uint32_t width, uint8_t dcOnly) {
                   return static_cast<TiledContentWriter*>(self)->Start(rows, width, dcOnly);
               },
               [](void* self, JexJPEGStripe stripe, JexJPEGPlaneLayout* layout) {
                   return static_cast<TiledContentWriter*>(self)->Tile(stripe, layout);
               },
               [](void* self, JexJPEGStripe stripe, const JexJPEGPlaneLayout* layout) {
                   return static_cast<TiledContentWriter*>(self)->TileDone(stripe, *layout);
               },
               [](void* self) { static_cast<TiledContentWriter*>(self)->Finish(); }}) {}

Decoder::Decoder(const JexJPEGMemorySource& source, const JexJPEGDecoderOptions& options,
                 uint8_t tolerant, const WarningHandler* warningHandler)
    : BaseRef(nullptr) {
    ThrowIfFailed(JexJPEGDecoderCreateFromMemory(&source, &options, tolerant,
                                                 Record(warningHandler), &mValue));
}

Decoder::Decoder(const Reader& source, const JexJPEGDecoderOptions& options, uint8_t tolerant,
                 const WarningHandler* warningHandler)
    : BaseRef(nullptr) {
    ThrowIfFailed(JexJPEGDecoderCreate(&source.Get(), &options, tolerant, Record(warningHandler),
                                       &mValue, 0));
}

Decoder::~Decoder() {
    JexJPEGDecoderDestroy(mValue);
}

JexJPEGImageInfo& Decoder::ReadHeader(JexJPEGImageInfo& info, const MetaDataHandler* handler) {
    ThrowIfFailed(JexJPEGDecoderReadHeader(mValue, Record(handler), &info));
    return info;
}

JexJPEGImageInfo& Decoder::ReadHeaderAndTables(JexJPEGImageInfo& info,
                                               const MetaDataHandler* handler,
                                               JexJPEGTables* tables) {
    ThrowIfFailed(JexJPEGDecoderReadHeaderAndTables(mValue, Record(handler), &info, tables));
    return info;
}

void Decoder::SetColorType(uint32_t colorType) {
    ThrowIfFailed(JexJPEGDecoderSetColorType(mValue, colorType));
}

void Decoder::Decode(uint32_t colorType, const JexJPEGPlaneLayout& layout) {
    ThrowIfFailed(JexJPEGDecoderDecode(mValue, colorType, &layout));
}

void Decoder::DecodeToWriter(uint32_t colorType, const TiledContentWriter& writer) {
    ThrowIfFailed(JexJPEGDecoderDecodeToWriter(mValue, colorType, &writer.Get()));
}

bool Decoder::HasMoreRows() {
    uint8_t hasMoreRows = 0;
    ThrowIfFailed(JexJPEGDecoderHasMoreRows(mValue, &hasMoreRows));
    return hasMoreRows != 0;
}

JexJPEGStripe& Decoder::GetStripeInfo(JexJPEGStripe& stripe) {
    ThrowIfFailed(JexJPEGDecoderGetStripeInfo(mValue, &stripe));
    return stripe;
}

void Decoder::DecodeNextStripe(const JexJPEGPlaneLayout& layout) {
    ThrowIfFailed(JexJPEGDecoderDecodeNextStripe(mValue, &layout));
}

Encoder::Encoder(const Writer& writer, const EncoderOptions& options) : BaseRef(nullptr) {
    ThrowIfFailed(JexJPEGEncoderCreate(&writer.Get(), &options, &mValue, kEncodeSamples));
}

Encoder::~Encoder() {
    JexJPEGEncoderDestroy(mValue);
}

void Encoder::WriteBytes(const void* data, uint32_t size) {
    ThrowIfFailed(JexJPEGEncoderWriteBytes(mValue, data, size));
}

void Encoder::WriteMarkerSegment(const JexJPEGMarkerSegment& segment) {
    ThrowIfFailed(JexJPEGEncoderWriteMarkerSegment(mValue, &segment));
}

void Encoder::EncodeToMemory(const JexJPEGImageInfo& info, const JexJPEGPlaneLayout& planes) {
    ThrowIfFailed(JexJPEGEncoderEncodeToMemory(mValue, &info, &planes));
}

void Encoder::EncodeImage(const JexJPEGImageInfo& info, const TiledContentReader& reader) {
    ThrowIfFailed(JexJPEGEncoderEncodeImage(mValue, &info, &reader.Get()));
}

void Encoder::BeginEncode(const JexJPEGImageInfo& info) {
    ThrowIfFailed(JexJPEGEncoderBeginEncode(mValue, &info));
}

void Encoder::EncodeFromContentReader(JexJPEGStripe band, const JexJPEGPlaneLayout& planes) {
    ThrowIfFailed(JexJPEGEncoderEncodeFromContentReader(mValue, band, &planes));
}

void EncodeFromTiles(const TiledContentReader& reader, const Writer& writer,
                     const EncoderOptions& options) {
    ThrowIfFailed(JexJPEGEncodeFromTiles(&reader.Get(), &writer.Get(), &options));
}

} // namespace JexJPEG
