// Another program's codecs: they write the frames that the library only reads, and read those that
// it only writes.
#pragma once

#include "Picture.h"

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

struct AVCodecContext;
struct SwsContext;

class OutsideEncoder {
public:
    // Throws when the codec isn't there.
    OutsideEncoder(const std::string& codec, int width, int height);
    ~OutsideEncoder();
    std::vector<uint8_t> Encode(const Picture& picture);

private:
    AVCodecContext* mContext = nullptr;
    SwsContext* mScaler = nullptr;
};

class OutsideDecoder {
public:
    OutsideDecoder(const std::string& codec, uint32_t tag, int width, int height);
    ~OutsideDecoder();
    Picture Decode(const void* data, size_t size);

private:
    AVCodecContext* mContext = nullptr;
    SwsContext* mScaler = nullptr;
};

void WritePng(const std::string& path, const Picture& picture);
