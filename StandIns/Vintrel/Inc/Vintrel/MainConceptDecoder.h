// H.264, HEVC and MPEG-2 in software: samples in, pictures of the host's formats out.
#pragma once

#include "Vintrel/MainConceptDecoderPool.h"
#include "Vintrel/SegmentedMemoryBuffer.h"

#include <Plexar/Format.h>

#include <cstdint>
#include <memory>
#include <utility>

// What the samples of the output mean. Its layout follows from the pixel format.
enum MainConceptChromaFormat : int32_t {
    kMainConcept420 = 1,
    kMainConcept422 = 2,
    kMainConcept444 = 3, // RGB, and Y'CbCr with full chroma
    kMainConcept420FullRange = 50,
    kMainConcept422FullRange = 100,
    kMainConcept444FromLegalRange = 200, // whatever range the stream claims for itself
};

// One thread at a time. Nothing throws but std::bad_alloc. Samples have start codes before their
// units.
//
//     decoder.SetCompressedBuffer(&buffer);
//     if (isNew && !(decoder.FindSequenceHeader() && decoder.ProcessSequenceHeader()))
//         ...
//     decoder.RewindBuffer();
//     for (...) {
//         decoder.SetDestinationBuffer(planes, rowBytes);
//         decoder.GetNextPicture(unused, unused);
//     }
//     decoder.SetCompressedBuffer(static_cast<SegmentedMemoryBuffer*>(nullptr));
class QUON_API MainConceptDecoder {
public:
    struct Parameters {
        int32_t poolKey;
        int32_t chromaFormat;
        int32_t reserved3; // always 3
        int32_t width;     // of the clip, as its container says
        int32_t height;
        int32_t sliceCount; // of a picture: so many are decoded side by side; 0: unknown
        Plexar_PixelFormat pixelFormat;
        bool reserved8; // always true
        bool isIntraOnly;
    };

    static MainConceptDecoderPool sDecoderPool;

    virtual ~MainConceptDecoder();
    MainConceptDecoder(const MainConceptDecoder&) = delete;
    MainConceptDecoder& operator=(const MainConceptDecoder&) = delete;

    // Whether parameter sets were given or stand in the buffer.
    virtual bool FindSequenceHeader();
    // Makes the decoder ready for them.
    virtual bool ProcessSequenceHeader();
    // Decodes the next picture, unless one is waiting. The numbers mean nothing here.
    virtual bool QueueNextPicture(int& reserved0, int& reserved1);
    // Writes the waiting picture to the destination. False, with nothing written, when it doesn't
    // suit it.
    virtual bool TransferCurrentPicture();
    // Both. In display order; when it fails, the next call goes on with the picture behind it.
    // Without a destination the picture is dropped.
    virtual bool GetNextPicture(int& reserved0, int& reserved1);
    virtual void SetChromaFormat(int chromaFormat);

    // Parameter sets with start codes, copied; null and 0: none.
    void SetSPSData(const unsigned char* data, int size);

    // One sample, whose size follows with SetInfo.
    void SetCompressedBuffer(const char* data);
    void SetInfo(unsigned long long size);
    // A run of samples in decoding order, one a chunk. Null ends the run: what later samples may
    // refer to is decoded, and the memory is the caller's again.
    void SetCompressedBuffer(SegmentedMemoryBuffer* buffer);
    // The next picture is the buffer's first.
    void RewindBuffer();

    // Where pictures go, the top row first. Planes are those of the pixel format, null ones drop
    // the picture.
    void SetDestinationBuffer(uint8_t* const planes[3], const int32_t rowBytes[3]);
    // Pictures are scaled to this size; 0: they keep their own.
    void SetDestinationWidthHeight(int width, int height);
    // The format of the destination, when it isn't the parameters' any more.
    void SetPixelFormat(Plexar_PixelFormat format);

    // Of the next picture; 0 when it can't be decoded. Some streams keep the rows that pad their
    // last blocks: those are written, but not visible.
    int GetWidth();
    int GetHeight();
    int GetDecodeBufferHeight();

    // AVC-Intra LT stores half of 1080 rows: such pictures are scaled to the clip's size. False
    // for all others.
    bool EnablePanasonicLTScaling();

    // Drops pictures and samples that wait. Later ones can't refer to earlier ones any more.
    void FlushCache();

    // Whether others may stand in for damaged pictures. A hint: this decoder has none, and fails.
    void SetUseFrameSpoofing(bool use);
    // Of a sample in the destination. A hint: the pixel format says it, too.
    void SetBitDepth(int bits);

protected:
    // Null when there is no such decoder.
    static std::shared_ptr<bufstream> CreateInstance(MainConceptCodec codec,
                                                     const Parameters& parameters);
    MainConceptDecoder(std::shared_ptr<bufstream> instance, const Parameters& parameters);

private:
    struct State;
    std::unique_ptr<State> mState;
};

class H264Decoder : public MainConceptDecoder {
public:
    static constexpr MainConceptCodec kCodec = MainConceptCodec::H264;

    static std::shared_ptr<bufstream> CreateDecoder(const Parameters& parameters) {
        return CreateInstance(kCodec, parameters);
    }
    H264Decoder(std::shared_ptr<bufstream> instance, const Parameters& parameters)
        : MainConceptDecoder(std::move(instance), parameters) {
        MainConceptDecoder::SetChromaFormat(parameters.chromaFormat);
        SetUseFrameSpoofing(true);
    }
};

class HEVCDecoder : public MainConceptDecoder {
public:
    static constexpr MainConceptCodec kCodec = MainConceptCodec::HEVC;

    static std::shared_ptr<bufstream> CreateDecoder(const Parameters& parameters) {
        return CreateInstance(kCodec, parameters);
    }
    HEVCDecoder(std::shared_ptr<bufstream> instance, const Parameters& parameters)
        : MainConceptDecoder(std::move(instance), parameters) {
        MainConceptDecoder::SetChromaFormat(parameters.chromaFormat);
        SetUseFrameSpoofing(false);
    }
};

class MPEG2Decoder : public MainConceptDecoder {
public:
    static constexpr MainConceptCodec kCodec = MainConceptCodec::MPEG2;

    static std::shared_ptr<bufstream> CreateDecoder(const Parameters& parameters) {
        return CreateInstance(kCodec, parameters);
    }
    MPEG2Decoder(std::shared_ptr<bufstream> instance, const Parameters& parameters)
        : MainConceptDecoder(std::move(instance), parameters) {
        MainConceptDecoder::SetChromaFormat(parameters.chromaFormat);
        SetUseFrameSpoofing(false);
    }
};
