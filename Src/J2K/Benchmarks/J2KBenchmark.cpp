// The codec at 1920 x 1080 beside OpenJPEG, which does its coding, called directly with the same
// settings and threads. Both go from pixels to bytes and back.
#include "Wendrix/CodecFactory.h"

#include <openjpeg.h>
#include <quoncore/utility.h>
#include <Samples/MovingPicture.h>
#include <Session/HostSession.h>
#include <SpeedRatio.h>

#include <cstring>
#include <memory>
#include <stdexcept>
#include <vector>

using namespace Wendrix;
using quonmediatypes::kPixelFormat_bgra;
using Samples::Picture;

namespace {

constexpr int kWidth = 1920, kHeight = 1080, kComponents = 4;

struct Memory {
    std::vector<uint8_t> bytes;
    size_t position = 0;
};

using Stream = std::unique_ptr<opj_stream_t, decltype(&opj_stream_destroy)>;
using Codec = std::unique_ptr<opj_codec_t, decltype(&opj_destroy_codec)>;
using Image = std::unique_ptr<opj_image_t, decltype(&opj_image_destroy)>;

Stream OpenStream(Memory& memory, bool reads) {
    Stream stream(opj_stream_default_create(reads), opj_stream_destroy);
    opj_stream_set_user_data(stream.get(), &memory, nullptr);
    opj_stream_set_user_data_length(stream.get(), memory.bytes.size());
    opj_stream_set_read_function(stream.get(), [](void* to, OPJ_SIZE_T count, void* data) {
        auto& from = *static_cast<Memory*>(data);
        count = std::min(count, from.bytes.size() - from.position);
        std::memcpy(to, from.bytes.data() + from.position, count);
        from.position += count;
        return count ? count : OPJ_SIZE_T(-1);
    });
    opj_stream_set_write_function(stream.get(), [](void* from, OPJ_SIZE_T count, void* data) {
        const auto* const bytes = static_cast<const uint8_t*>(from);
        auto& to = static_cast<Memory*>(data)->bytes;
        to.insert(to.end(), bytes, bytes + count);
        return count;
    });
    return stream;
}

void Check(bool works) {
    if (!works)
        throw std::runtime_error("OpenJPEG failed");
}

Memory EncodeDirectly(const Picture& picture, bool isLossless) {
    std::vector<opj_image_cmptparm_t> components(
        kComponents, {.dx = 1, .dy = 1, .w = kWidth, .h = kHeight, .prec = 8});
    const Image image(opj_image_create(kComponents, components.data(), OPJ_CLRSPC_SRGB),
                      opj_image_destroy);
    image->x1 = kWidth;
    image->y1 = kHeight;
    for (int i = 0; i < kComponents; ++i)
        for (int y = 0; y < kHeight; ++y) {
            const uint8_t* const row = picture.Row(y) + (i < 3 ? 2 - i : 3);
            for (int x = 0; x < kWidth; ++x)
                image->comps[i].data[y * kWidth + x] = row[4 * x];
        }

    opj_cparameters_t settings;
    opj_set_default_encoder_parameters(&settings);
    settings.prog_order = OPJ_CPRL;
    settings.irreversible = !isLossless;
    settings.tcp_numlayers = 1;
    settings.cp_disto_alloc = 1;
    settings.tcp_mct = 1;
    settings.csty = 1;
    settings.res_spec = 6;
    for (int i = 0; i < settings.res_spec; ++i)
        settings.prcw_init[i] = settings.prch_init[i] = i < 5 ? 256 : 128;
    Memory memory;
    const Stream stream = OpenStream(memory, false);
    const Codec codec(opj_create_compress(OPJ_CODEC_J2K), opj_destroy_codec);
    Check(opj_setup_encoder(codec.get(), &settings, image.get()) &&
          opj_codec_set_threads(codec.get(), int(quoncore::utility::CPUCount() / 2 + 1)) &&
          opj_start_compress(codec.get(), image.get(), stream.get()) &&
          opj_encode(codec.get(), stream.get()) && opj_end_compress(codec.get(), stream.get()));
    return memory;
}

void DecodeDirectly(Memory& memory, const Picture& picture) {
    memory.position = 0;
    const Stream stream = OpenStream(memory, true);
    const Codec codec(opj_create_decompress(OPJ_CODEC_J2K), opj_destroy_codec);
    opj_dparameters_t settings;
    opj_set_default_decoder_parameters(&settings);
    opj_image_t* header = nullptr;
    Check(opj_setup_decoder(codec.get(), &settings) && opj_codec_set_threads(codec.get(), 2) &&
          opj_read_header(stream.get(), codec.get(), &header));
    const Image image(header, opj_image_destroy);
    Check(opj_decode(codec.get(), stream.get(), image.get()) &&
          opj_end_decompress(codec.get(), stream.get()));
    for (int y = 0; y < kHeight; ++y) {
        uint8_t* const row = picture.Row(y);
        for (int x = 0; x < kWidth; ++x)
            for (int i = 0; i < kComponents; ++i)
                row[4 * x + (i < 3 ? 2 - i : 3)] = uint8_t(image->comps[i].data[y * kWidth + x]);
    }
}

void Compare(int quality, const char* encoding, const char* decoding) {
    const Picture picture = Samples::DrawFrame(0, kWidth, kHeight);
    std::shared_ptr<CompressorBase> compressor;
    std::shared_ptr<DecompressorBase> decompressor;
    CodecFactory::MakeCompressor(CodecType::JPEG2000, compressor);
    CodecFactory::MakeDecompressor(CodecType::JPEG2000, decompressor, CodecVendor::Software);
    compressor->BeginCompression(kWidth, kHeight, false, quality, kPixelFormat_bgra, {});

    std::shared_ptr<quoncore::allocator::RecycledMemory> frame;
    size_t size = 0;
    PrintSpeedRatio(
        encoding,
        [&] {
            compressor->CompressPixels(picture.Row(0), picture.Size(), picture.RowStep(), frame,
                                       size);
        },
        [&] { EncodeDirectly(picture, quality == 100); });

    const Picture result(kPixelFormat_bgra, kWidth, kHeight);
    KPixHand pixels = result.Handle();
    Memory memory = EncodeDirectly(picture, quality == 100);
    PrintSpeedRatio(
        decoding,
        [&] {
            if (decompressor->DecompressPixels(frame->Data(), size, kWidth, kHeight,
                                               kPixelFormat_bgra, pixels,
                                               {}) != CodecErrorType::None)
                throw std::runtime_error("a frame can't be decoded");
        },
        [&] { DecodeDirectly(memory, result); });
}

} // namespace

int main() {
    const Session::HostSession session;
    PrintSpeedHeader("ours", "OpenJPEG");
    Compare(50, "encoding", "decoding");
    Compare(100, "encoding without loss", "decoding without loss");
}
