#include "Tarvel/Png.h"

#include <cstring>

#include <zlib.h>

namespace {

uint32_t ReadWord(const Bytef* from) {
    return uint32_t(from[0]) << 24 | uint32_t(from[1]) << 16 | uint32_t(from[2]) << 8 | from[3];
}

// With right checksums, so that changes reach further than the first chunk.
void MendChecksums(Bytef* image, size_t size) {
    constexpr size_t kSignature = 8, kLengthAndType = 8, kChecksum = 4;
    size_t at = kSignature;
    while (at + kLengthAndType + kChecksum <= size) {
        const size_t length = ReadWord(image + at);
        if (length > size - at - kLengthAndType - kChecksum)
            return;
        const auto checksum = uint32_t(crc32(0, image + at + 4, uInt(length + 4)));
        at += kLengthAndType + length;
        for (int shift = 24; shift >= 0; shift -= 8)
            image[at++] = Bytef(checksum >> shift);
    }
}

} // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    const auto image = quoncore::allocator::RecycledMemory::Create(size);
    if (size > 0) {
        std::memcpy(image->Data(), data, size);
        MendChecksums(reinterpret_cast<Bytef*>(image->Data()), size);
    }
    Tarvel::DecompressPNG(image);
    return 0;
}
