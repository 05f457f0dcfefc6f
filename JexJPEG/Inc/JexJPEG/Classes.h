// Classes over the flat functions: a decoder and an encoder that own their handles, and callback
// objects whose virtual operations take the place of a callback record. Every failure is a
// JexJPEG::Exception.
#pragma once

#include "JexJPEG/Functions.h"

#include <exception>

namespace JexJPEG {

class Exception : public std::exception {
public:
    explicit Exception(int32_t code) : mCode(code) {}
    int32_t GetCode() const { return mCode; }
    const char* what() const noexcept override; // the code's name

private:
    int32_t mCode; // a JexJPEGError
};

// Holds what the flat functions take: a handle or a callback record. The record of a callback
// object points back to the object, so none of these can be copied.
template<typename T>
class BaseRef {
public:
    virtual ~BaseRef() = default;
    BaseRef(const BaseRef&) = delete;
    BaseRef& operator=(const BaseRef&) = delete;

    T& Get() { return mValue; }
    const T& Get() const { return mValue; }

protected:
    explicit BaseRef(const T& value) : mValue(value) {}

    T mValue;
};

// --- Callback objects: each must live as long as a decoder uses it -----------------------------

class Reader : public BaseRef<JexJPEGReader> {
public:
    virtual bool Skip(uint32_t count) = 0;
    // Delivers up to count bytes. No bytes, or false, mean that the source has ended.
    virtual bool Read(void* buffer, uint32_t count, uint32_t* bytesRead) = 0;
    virtual void Release() = 0;

protected:
    Reader();
};

class Writer : public BaseRef<JexJPEGWriter> {
public:
    virtual bool Write(const void* data, uint32_t size, uint8_t flag) = 0;
    virtual void Finish() = 0;

protected:
    Writer();
};

class WarningHandler : public BaseRef<JexJPEGWarningHandler> {
public:
    virtual bool Notify(int32_t code) = 0;

protected:
    WarningHandler();
};

class MetaDataHandler : public BaseRef<JexJPEGMetaDataHandler> {
public:
    virtual void Begin(uint32_t appNumber, uint32_t length, JexJPEGSegmentRequest* request) = 0;
    virtual void Data(uint32_t appNumber, uint32_t length, void* buffer, uint8_t readSucceeded) = 0;

protected:
    MetaDataHandler();
};

class TiledContentReader : public BaseRef<JexJPEGTiledContentReader> {
public:
    virtual bool Begin(uint32_t bandRows, uint32_t width) = 0;
    virtual bool Read(JexJPEGStripe band, JexJPEGPlaneLayout* layout) = 0;
    virtual void End() = 0;

protected:
    TiledContentReader();
};

class TiledContentWriter : public BaseRef<JexJPEGTiledContentWriter> {
public:
    virtual bool Start(uint32_t rows, uint32_t width, uint8_t dcOnly) = 0;
    virtual bool Tile(JexJPEGStripe stripe, JexJPEGPlaneLayout* layout) = 0;
    virtual bool TileDone(JexJPEGStripe stripe, JexJPEGPlaneLayout layout) = 0;
    virtual void Finish() = 0;

protected:
    TiledContentWriter();
};

// --- Decoder ----------------------------------------------------------------------------------

// Get() gives the handle, for the flat functions that have no member here.
class Decoder : public BaseRef<JexJPEGDecoder*> {
public:
    Decoder(const JexJPEGMemorySource& source, const JexJPEGDecoderOptions& options,
            uint8_t tolerant = 0, const WarningHandler* warningHandler = nullptr);
    Decoder(const Reader& source, const JexJPEGDecoderOptions& options, uint8_t tolerant = 0,
            const WarningHandler* warningHandler = nullptr);
    ~Decoder() override;

    JexJPEGImageInfo& ReadHeader(JexJPEGImageInfo& info, const MetaDataHandler* handler = nullptr);
    JexJPEGImageInfo& ReadHeaderAndTables(JexJPEGImageInfo& info, const MetaDataHandler* handler,
                                          JexJPEGTables* tables);
    void SetColorType(uint32_t colorType);

    void Decode(uint32_t colorType, const JexJPEGPlaneLayout& layout);
    void DecodeToWriter(uint32_t colorType, const TiledContentWriter& writer);

    bool HasMoreRows();
    JexJPEGStripe& GetStripeInfo(JexJPEGStripe& stripe);
    void DecodeNextStripe(const JexJPEGPlaneLayout& layout);
};

// --- Encoder ----------------------------------------------------------------------------------

// The writer must live as long.
class Encoder : public BaseRef<JexJPEGEncoder*> {
public:
    Encoder(const Writer& writer, const EncoderOptions& options);
    ~Encoder() override;

    void WriteBytes(const void* data, uint32_t size);
    void WriteMarkerSegment(const JexJPEGMarkerSegment& segment);

    void EncodeToMemory(const JexJPEGImageInfo& info, const JexJPEGPlaneLayout& planes);
    void EncodeImage(const JexJPEGImageInfo& info, const TiledContentReader& reader);
    void BeginEncode(const JexJPEGImageInfo& info);
    void EncodeFromContentReader(JexJPEGStripe band, const JexJPEGPlaneLayout& planes);
};

// Always throws eJexJPEGErrorNotImplemented.
void EncodeFromTiles(const TiledContentReader& reader, const Writer& writer,
                     const EncoderOptions& options);

} // namespace JexJPEG
