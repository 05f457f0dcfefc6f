/*
 * Splits a frame into sections and unpacks one texture into the caller's buffer, without looking
 * into its pixel blocks. HapDecode checks the arguments, hap_get_section_at_index finds the
 * texture's section, and hap_decode_single_texture reads format and storage from the two halves of
 * its type. A chunked texture has its tables read and its chunks placed before the callback
 * starts, so that the calls can run on several threads, each writing only its own part of the
 * output and its own result. Sections and chunks are views into the frame, which must outlive
 * them.
 */
#include "Hap/HapFrame.h"

#include <snappy-c.h>

#include <algorithm>
#include <memory>
#include <new>
#include <optional>

namespace Wendrix {

namespace {

using Bytes = std::span<const uint8_t>;

// These types are compared whole, while a texture's type is split into two halves.
constexpr uint8_t kMultipleImages = 0x0D;
constexpr uint8_t kDecodeInstructions = 0x01;
constexpr uint8_t kChunkCompressorTable = 0x02;
constexpr uint8_t kChunkSizeTable = 0x03;
constexpr uint8_t kChunkOffsetTable = 0x04;

// The high half of a texture section's type, and a chunk's entry in the compressor table.
constexpr uint8_t kStored = 0x0A;
constexpr uint8_t kSnappy = 0x0B;
constexpr uint8_t kChunked = 0x0C;

// Filled by PlaceChunks. After that only the result changes, set by the call that decodes this
// chunk.
struct HapChunk {
    uint8_t compressor;
    Bytes data;
    size_t position; // in the output
    size_t length;
    HapResult result;
};

// Views of the raw entries. A missing table is an empty optional, which is not the same as a table
// without entries.
struct ChunkTables {
    std::optional<Bytes> compressors, sizes, offsets;
};

// Little-endian: the bytes 10 02 00 give 0x000210, which is 528. The range isn't checked, so the
// caller must know that the bytes exist.
uint32_t ReadInteger(Bytes data, size_t position, int bytes) {
    uint32_t value = 0;
    for (int i = 0; i < bytes; ++i)
        value |= uint32_t(data[position + i]) << 8 * i;
    return value;
}

// Takes the next section off the data; empty when it doesn't fit. Sizes that three bytes can't
// hold, and 0, stand in four bytes of their own.
std::optional<HapSection> TakeSection(Bytes& data) {
    if (data.size() < 4)
        return std::nullopt;
    size_t headerSize = 4;
    size_t size = ReadInteger(data, 0, 3);
    if (size == 0) {
        headerSize = 8;
        if (data.size() < headerSize)
            return std::nullopt;
        size = ReadInteger(data, 4, 4);
    }
    // Compared by subtraction, because headerSize + size could wrap where size_t has 32 bits. The
    // data holds at least the header here, so the difference can't wrap either.
    if (size > data.size() - headerSize)
        return std::nullopt;
    // Must come before data moves on: afterwards data[3] belongs to the next section.
    const HapSection section{data[3], data.subspan(headerSize, size)};
    data = data.subspan(headerSize + size);
    return section;
}

HapTextureFormat FindFormat(uint8_t sectionType) {
    // The low half alone decides: 0xAB, 0xBB and 0xCB are the same format, stored in three ways.
    switch (sectionType & 0x0F) {
    case 0x01:
        return HapTextureFormat::AlphaRGTC1;
    case 0x0B:
        return HapTextureFormat::RGBDXT1;
    case 0x0E:
        return HapTextureFormat::RGBADXT5;
    case 0x0F:
        return HapTextureFormat::YCoCgDXT5;
    default:
        return HapTextureFormat::None;
    }
}

// Reads only the length in front of the compressed bytes; success doesn't mean that the rest can
// be decompressed.
bool ReadUncompressedLength(Bytes data, size_t& length) {
    return snappy_uncompressed_length(reinterpret_cast<const char*>(data.data()), data.size(),
                                      &length) == SNAPPY_OK;
}

snappy_status Uncompress(Bytes data, std::span<uint8_t> output) {
    size_t length = output.size();
    return snappy_uncompress(reinterpret_cast<const char*>(data.data()), data.size(),
                             reinterpret_cast<char*>(output.data()), &length);
}

HapResult DecodeStored(Bytes data, std::span<uint8_t> output, size_t& bytesUsed) {
    if (data.size() > output.size())
        return HapResult::BufferTooSmall;
    std::copy(data.begin(), data.end(), output.begin());
    bytesUsed = data.size();
    return HapResult::NoError;
}

// Damage gives InternalError here, but BadFrame when it is inside a chunk; HapFrameTest expects
// both.
HapResult DecodeSnappy(Bytes data, std::span<uint8_t> output, size_t& bytesUsed) {
    size_t length;
    if (!ReadUncompressedLength(data, length))
        return HapResult::InternalError;
    if (length > output.size())
        return HapResult::BufferTooSmall;
    if (Uncompress(data, output.first(length)) != SNAPPY_OK)
        return HapResult::InternalError;
    bytesUsed = length;
    return HapResult::NoError;
}

// Empty when a section is damaged, a table is missing or the tables disagree about the number of
// chunks.
std::optional<ChunkTables> ReadChunkTables(Bytes instructions) {
    ChunkTables tables;
    std::optional<size_t> count;
    while (!instructions.empty()) {
        const auto section = TakeSection(instructions);
        if (!section)
            return std::nullopt;
        size_t entryBytes = 4;
        if (section->type == kChunkCompressorTable) {
            entryBytes = 1;
            tables.compressors = section->payload;
        } else if (section->type == kChunkSizeTable)
            tables.sizes = section->payload;
        else if (section->type == kChunkOffsetTable)
            tables.offsets = section->payload;
        else
            continue;
        // The division drops an incomplete entry: an offset table of 3 bytes has 0 entries and so
        // disagrees with 3 compressors.
        const size_t entries = section->payload.size() / entryBytes;
        // The first table sets the count for the others, in whatever order they come. PlaceChunks
        // relies on this when it reads all tables with one index and no check.
        if (count.value_or(entries) != entries)
            return std::nullopt;
        count = entries;
    }
    if (!tables.compressors || !tables.sizes)
        return std::nullopt;
    return tables;
}

// Finds each chunk's data and its place in the output. False when the data can't hold what the
// tables say.
bool PlaceChunks(const ChunkTables& tables, Bytes data, std::span<HapChunk> chunks) {
    size_t end = 0; // of the chunk before, in the data
    size_t position = 0;
    for (size_t i = 0; i < chunks.size(); ++i) {
        const size_t size = ReadInteger(*tables.sizes, 4 * i, 4);
        // Without offsets a chunk starts where the one before ended: sizes 10, 10 and 10 give 0,
        // 10 and 20. With them the data may lie in any order, but the output still follows the
        // tables.
        const size_t offset = tables.offsets ? ReadInteger(*tables.offsets, 4 * i, 4) : end;
        // Two tests, so that no sum can wrap: offset 0xFFFFFFFF with size 10 would be 9 in 32 bits
        // and seem to fit.
        if (offset > data.size() || size > data.size() - offset)
            return false;
        end = offset + size;

        const uint8_t compressor = (*tables.compressors)[i];
        const Bytes chunkData = data.subspan(offset, size);
        // Right for stored chunks. Unknown compressors get it as well and are refused later, by
        // hap_decode_chunk.
        size_t length = size;
        if (compressor == kSnappy && !ReadUncompressedLength(chunkData, length))
            return false;
        chunks[i] = {compressor, chunkData, position, length, HapResult::NoError};
        position += length;
    }
    return true;
}

// The output is exactly the chunk's part, as long as PlaceChunks found it to be, so the copy needs
// no check of its own.
HapResult hap_decode_chunk(const HapChunk& chunk, std::span<uint8_t> output) {
    if (chunk.compressor == kStored) {
        std::copy(chunk.data.begin(), chunk.data.end(), output.begin());
        return HapResult::NoError;
    }
    if (chunk.compressor != kSnappy)
        return HapResult::BadFrame;
    switch (Uncompress(chunk.data, output)) {
    case SNAPPY_OK:
        return HapResult::NoError;
    case SNAPPY_INVALID_INPUT:
        return HapResult::BadFrame;
    default:
        return HapResult::InternalError;
    }
}

HapResult DecodeChunks(Bytes data, const HapDecodeCallback& callback, std::span<uint8_t> output,
                       size_t& bytesUsed) {
    // This moves data past the instructions; what remains is the chunks' data, from whose start
    // the offsets count.
    const auto instructions = TakeSection(data);
    if (!instructions || instructions->type != kDecodeInstructions || instructions->payload.empty())
        return HapResult::BadFrame;
    const auto tables = ReadChunkTables(instructions->payload);
    if (!tables)
        return HapResult::BadFrame;

    const size_t count = tables->compressors->size();
    // The count comes from the frame, so a lack of memory becomes a result instead of an
    // exception. For 0 chunks new still returns a pointer that isn't null.
    const std::unique_ptr<HapChunk[]> memory(new (std::nothrow) HapChunk[count]);
    if (!memory)
        return HapResult::InternalError;
    const std::span chunks(memory.get(), count);
    if (!PlaceChunks(*tables, data, chunks))
        return HapResult::BadFrame;
    // The last chunk ends the texture, since positions grow with the index. Comparing this one
    // number keeps every chunk inside the output.
    const size_t total = count == 0 ? 0 : chunks.back().position + chunks.back().length;
    if (total > output.size())
        return HapResult::BufferTooSmall;

    // Captures locals by reference, which is why the callback may return only after the last call
    // has.
    const auto decodeChunk = [&](size_t index) {
        HapChunk& chunk = chunks[index];
        chunk.result = hap_decode_chunk(chunk, output.subspan(chunk.position, chunk.length));
    };
    if (count > 0)
        callback(decodeChunk, count);
    // Goes by index and not by time, so the answer doesn't depend on how threads were scheduled.
    for (const HapChunk& chunk : chunks)
        if (chunk.result != HapResult::NoError)
            return chunk.result;
    bytesUsed = total;
    return HapResult::NoError;
}

} // namespace

// Walks headers only, so textures of unknown format count too. An empty container has 0.
HapResult HapGetFrameTextureCount(Bytes frame, size_t& count) {
    const auto top = TakeSection(frame);
    if (!top)
        return HapResult::BadFrame;
    count = 1;
    if (top->type != kMultipleImages)
        return HapResult::NoError;
    count = 0;
    for (Bytes images = top->payload; !images.empty(); ++count)
        if (!TakeSection(images))
            return HapResult::BadFrame;
    return HapResult::NoError;
}

HapResult hap_get_section_at_index(Bytes frame, uint32_t index, HapSection& section) {
    section = {};
    auto found = TakeSection(frame);
    if (!found)
        return HapResult::BadFrame;
    if (found->type == kMultipleImages) {
        Bytes images = found->payload;
        // Stops at the wanted texture, so damage behind it goes unnoticed. A container that ends
        // too early is BadArguments, a broken section BadFrame.
        for (uint32_t i = 0; i <= index; ++i) {
            if (images.empty())
                return HapResult::BadArguments;
            found = TakeSection(images);
            if (!found)
                return HapResult::BadFrame;
        }
    } else if (index != 0)
        return HapResult::BadArguments;
    section = *found;
    return HapResult::NoError;
}

HapResult hap_decode_single_texture(const HapSection& section, const HapDecodeCallback& callback,
                                    std::span<uint8_t> output, size_t& bytesUsed,
                                    HapTextureFormat& format) {
    // Set before the decoding, so the caller gets the format even if that fails; bytesUsed is
    // written only on success.
    format = FindFormat(section.type);
    if (format == HapTextureFormat::None)
        return HapResult::BadFrame;
    switch (section.type >> 4) {
    case kStored:
        return DecodeStored(section.payload, output, bytesUsed);
    case kSnappy:
        return DecodeSnappy(section.payload, output, bytesUsed);
    case kChunked:
        return DecodeChunks(section.payload, callback, output, bytesUsed);
    default:
        return HapResult::BadFrame;
    }
}

HapResult HapDecode(Bytes frame, uint32_t textureIndex, const HapDecodeCallback& callback,
                    std::span<uint8_t> output, size_t& bytesUsed, HapTextureFormat& format) {
    if (!frame.data() || textureIndex > 1 || !callback || !output.data())
        return HapResult::BadArguments;
    HapSection section;
    const HapResult result = hap_get_section_at_index(frame, textureIndex, section);
    if (result != HapResult::NoError)
        return result;
    return hap_decode_single_texture(section, callback, output, bytesUsed, format);
}

} // namespace Wendrix
