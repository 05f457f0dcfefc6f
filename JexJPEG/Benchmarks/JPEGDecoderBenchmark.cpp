// Whole decodes into 4-byte pixels beside libjpeg-turbo on the same bytes. Turns alternate, so that
// both meet the same machine; the fastest of each counts.
#include "JexJPEG/Classes.h"

#include <algorithm>
#include <chrono>
#include <cmath>
#include <cstdint>
#include <cstdio>
#include <cstdlib>
#include <random>
#include <vector>

#include <jpeglib.h>
#include <turbojpeg.h>

namespace {

constexpr int kTurns = 12;

struct Stream {
    const char* name;
    int width;
    int height;
    bool progressive;
    int restartRows;
    double aimInline; // least ratio to the peer, 0 for none
    double aimPool;
};
constexpr Stream kStreams[] = {
    {"4K 4:2:0", 3840, 2160, false, 0, 0.5, 1},
    {"4K 4:2:0, a restart interval a row", 3840, 2160, false, 1, 0.5, 3},
    {"4K 4:2:0, progressive", 3840, 2160, true, 0, 0, 1},
    {"HD 4:2:0", 1920, 1080, false, 0, 0.5, 1},
    {"320 x 240 4:2:0", 320, 240, false, 0, 0, 0},
};

std::vector<uint8_t> Encode(const Stream& stream) {
    jpeg_compress_struct info = {};
    jpeg_error_mgr errors;
    info.err = jpeg_std_error(&errors);
    jpeg_create_compress(&info);
    unsigned char* data = nullptr;
    unsigned long size = 0;
    jpeg_mem_dest(&info, &data, &size);
    info.image_width = static_cast<JDIMENSION>(stream.width);
    info.image_height = static_cast<JDIMENSION>(stream.height);
    info.input_components = 3;
    info.in_color_space = JCS_RGB;
    jpeg_set_defaults(&info);
    jpeg_set_quality(&info, 85, TRUE);
    info.restart_in_rows = stream.restartRows;
    if (stream.progressive) {
        jpeg_simple_progression(&info);
    }
    jpeg_start_compress(&info, TRUE);
    std::minstd_rand random(1);
    std::vector<uint8_t> row(static_cast<size_t>(stream.width) * 3);
    for (int y = 0; y < stream.height; ++y) {
        for (int x = 0; x < stream.width; ++x) {
            const double wave = 50 * std::sin(x * 0.02 + y * 0.013);
            const double edge = (x / 61 + y / 47) % 4 == 0 ? 40 : 0;
            for (int c = 0; c < 3; ++c) {
                const double noise = static_cast<double>(random() % 13) - 6;
                row[static_cast<size_t>(x) * 3 + static_cast<size_t>(c)] =
                    static_cast<uint8_t>(100 + wave + edge * (c + 1) / 3 + noise);
            }
        }
        JSAMPROW rows = row.data();
        jpeg_write_scanlines(&info, &rows, 1);
    }
    jpeg_finish_compress(&info);
    jpeg_destroy_compress(&info);
    std::vector<uint8_t> bytes(data, data + size);
    std::free(data);
    return bytes;
}

void DecodeOurs(const std::vector<uint8_t>& bytes, const Stream& stream, uint32_t schedulerKind,
                std::vector<uint8_t>& pixels) {
    JexJPEGDecoderOptions creation;
    JexJPEGDecoderOptionsInit(&creation);
    JexJPEG::Decoder decoder({bytes.data(), static_cast<uint32_t>(bytes.size())}, creation);
    JexJPEGDecodeOptions options;
    JexJPEGDecoderGetOptions(decoder.Get(), &options);
    JexJPEG::MakeTaskScheduler(&options.taskScheduler, schedulerKind);
    JexJPEGDecoderSetOptions(decoder.Get(), &options);
    uint8_t* first = pixels.data();
    decoder.Decode(eJexJPEGColorARGB,
                   {{first + 3, first + 2, first + 1, first}, 4, int64_t{stream.width} * 4, 4});
}

void DecodePeer(const std::vector<uint8_t>& bytes, const Stream& stream,
                std::vector<uint8_t>& pixels) {
    const tjhandle handle = tjInitDecompress();
    tjDecompress2(handle, bytes.data(), bytes.size(), pixels.data(), stream.width, 0, stream.height,
                  TJPF_BGRX, TJFLAG_FASTUPSAMPLE | TJFLAG_ACCURATEDCT);
    tjDestroy(handle);
}

template<typename Work>
void KeepFastest(double& fastest, Work work) {
    const auto start = std::chrono::steady_clock::now();
    work();
    const std::chrono::duration<double> time = std::chrono::steady_clock::now() - start;
    fastest = std::min(fastest, time.count());
}

void Compare(const Stream& stream) {
    const std::vector<uint8_t> bytes = Encode(stream);
    std::vector<uint8_t> pixels(static_cast<size_t>(stream.width) *
                                static_cast<size_t>(stream.height) * 4);
    double peer = 1e9, onThread = 1e9, onPool = 1e9;
    for (int turn = 0; turn < kTurns; ++turn) {
        KeepFastest(peer, [&] { DecodePeer(bytes, stream, pixels); });
        KeepFastest(onThread, [&] { DecodeOurs(bytes, stream, 3, pixels); });
        KeepFastest(onPool, [&] { DecodeOurs(bytes, stream, 0, pixels); });
    }
    const double megapixels = stream.width * stream.height / 1e6;
    std::printf("%-36s %8.0f %10.2f", stream.name, megapixels / peer, peer / onThread);
    std::printf(stream.aimInline != 0 ? " (%.1f)" : "      ", stream.aimInline);
    std::printf(" %8.2f", peer / onPool);
    std::printf(stream.aimPool != 0 ? " (%.0f)\n" : "\n", stream.aimPool);
}

} // namespace

int main() {
    const JexJPEGAllocatorHooks hooks = {
        nullptr, [](void*, uint64_t size, uint32_t) { return std::malloc(size); },
        [](void*, void* block, uint32_t) { std::free(block); }};
    JexJPEGInitialize(&hooks);
    std::printf("Ratios to libjpeg-turbo (one thread); aims in brackets\n%-36s %8s %10s %14s\n", "",
                "its MP/s", "one thread", "pool");
    for (const Stream& stream : kStreams) {
        Compare(stream);
    }
    JexJPEGTerminate();
}
