// Streams of bytes with messages between them: encoders write them, multiplexers read them, and
// they stand for files, memory or nothing.
#pragma once

#include "MainConceptSDK/Export.h"

#include <cstdint>
#include <functional>
#include <string_view>

// One thread at a time for each side. Operations that a kind of stream hasn't answer as if it were
// full, or at its end.
//
//     if (uint8_t* const room = stream->request(size)) {
//         std::memcpy(room, bytes, size);
//         if (stream->confirm(size) != size)
//             ...
//     }
//
// To close it, whatever happened before: stream->done(abort), then stream->free().
class MAINCONCEPT_API bufstream {
public:
    virtual ~bufstream() = default;
    bufstream() = default;
    bufstream(const bufstream&) = delete;
    bufstream& operator=(const bufstream&) = delete;

    // Room for the next bytes, until they are confirmed; null when there is none, and when more is
    // asked for than the stream takes at once: its buffer's size, or a pipe's chunk.
    virtual uint8_t* request(uint32_t size);
    // So many of the requested bytes belong to the stream now. Answers how many it took.
    virtual uint32_t confirm(uint32_t size);
    // Both, for any size. False when the stream is full or broken; it may have taken a part.
    bool copy(const void* data, uint64_t size);

    // The next bytes, as many as there are up to this size.
    virtual uint32_t read(uint8_t* to, uint32_t size);

    // Files only: the next bytes go to, or come from, this place. False when that can't be.
    virtual bool seek(int64_t position);

    // A message about the bytes before it. 0 when it was accepted; streams without a reader accept
    // and forget all of them.
    virtual int32_t auxinfo(uint32_t id, const void* record, uint32_t size);

    // The end. 0 when every byte has reached its place, otherwise a write has failed at any time.
    // With `abort` nobody needs the bytes any more.
    virtual int32_t done(bool abort);
    virtual void free() { delete this; }

protected:
    virtual uint32_t LargestRequest() const { return 4096; }
};

// A queue in memory. Bytes that are written to the pipe itself are read from its reading side,
// which belongs to the pipe. A full pipe waits as long as another thread keeps reading it; else
// request answers null.
class MAINCONCEPT_API bufstream_pipe : public bufstream {
public:
    virtual bufstream* reader() = 0;

    // Called on the writing thread with each message, as soon as the bytes before it can be read.
    // What it answers, auxinfo answers. Without a sink, messages are accepted and forgotten.
    using Sink =
        std::function<int32_t(bufstream& reader, uint32_t id, const void* record, uint32_t size)>;
    virtual void SetSink(Sink sink) = 0;
};

namespace MainConceptSDK {

// All answer null when the file can't be opened, or without memory.
MAINCONCEPT_API bufstream* OpenFileWriter(std::u16string_view path, uint32_t bufferSize);
MAINCONCEPT_API bufstream* OpenFileReader(std::u16string_view path, uint32_t bufferSize);
// What the MP4 multiplexer writes to: it comes back to earlier places.
MAINCONCEPT_API bufstream* OpenMP4Output(std::u16string_view path, uint32_t bufferSize);
// The notes of a first pass, for the second. They lie in files beside the path, whose names begin
// with its own, and are removed when the stream is freed.
MAINCONCEPT_API bufstream* OpenStatistics(std::u16string_view path);
// Forgets everything. `size` is the largest request.
MAINCONCEPT_API bufstream* NewMemorySink(uint32_t size);
MAINCONCEPT_API bufstream_pipe* NewPipe(uint32_t totalSize, uint32_t chunkSize);

} // namespace MainConceptSDK

// Messages, with the record that each of them carries. Times count 27 MHz.
inline constexpr uint32_t kAuxAccessUnit = 0x0F001000;    // access_unit_info
inline constexpr uint32_t kAuxAccessUnitEnd = 0x000F0020; // none
inline constexpr uint32_t kAuxAudioChunk = 0x000F0002;    // audio_chunk_info
inline constexpr uint32_t kAuxAudioFormat = 0xFFF00000;   // audio_format_info
inline constexpr uint32_t kAuxFlush = 0x00100008;         // none

struct access_unit_info {
    int64_t time = 0; // when the picture is shown, or the sound heard
    int64_t reserved8 = 0;
    uint32_t size = 0; // bytes of the unit, which came before
    uint8_t reserved20 = 0;
    uint8_t reserved21 = 1;
    uint8_t hasDecodingTime = 0; // else pictures are shown in the order of the stream
    uint8_t reserved23 = 0;
    int64_t decodingTime = 0;
    uint8_t reserved32[40]{};
};
static_assert(sizeof(access_unit_info) == 72);

struct audio_chunk_info {
    uint32_t size = 0;
    uint32_t reserved4 = 0;
    int64_t time = 0; // less 1
};
static_assert(sizeof(audio_chunk_info) == 16);

enum audio_kind : uint32_t { kAudioMPEGLayer1 = 1, kAudioMPEGLayer2 = 2, kAudioAAC = 7 };

struct audio_format_info {
    uint32_t reserved0 = 0;
    uint32_t kind = 0; // of audio_kind, 0 for others
    uint32_t reserved8 = 0;
    uint32_t format = 0; // the stream's own headers say more
    uint32_t sampleRate = 0;
    uint8_t reserved20[28]{};
};
static_assert(sizeof(audio_format_info) == 48);
