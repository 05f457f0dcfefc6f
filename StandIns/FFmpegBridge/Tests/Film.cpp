/*
 * Makes a test film by running the ffmpeg program in a shell: it codes a generated clip, may copy
 * it once more with a change, then decodes the result to raw video. MakeFilm reads both files with
 * ReadFile, taking the packets as samples from the coded one and the pictures from the decoded
 * one. PlaneBytes brings a bridge picture into the same plane order without padding, so that it
 * can be compared byte by byte.
 */
#include "Film.h"

#include "ToolOutput.h"

extern "C" {
#include <libavcodec/avcodec.h>
#include <libavformat/avformat.h>
}

#include <memory>

namespace {

void Run(const std::string& command) {
    EXPECT_EQ(std::system((command + " 2>&1").c_str()), 0) << command;
}

// Every packet of the file's first stream.
Film ReadFile(const std::string& path) {
    Film film;
    AVFormatContext* file = nullptr;
    if (avformat_open_input(&file, path.c_str(), nullptr, nullptr) < 0 ||
        avformat_find_stream_info(file, nullptr) < 0) {
        ADD_FAILURE() << "can't read " << path;
        return film;
    }
    const AVStream& stream = *file->streams[0];
    const AVCodecParameters& codec = *stream.codecpar;
    film.codec = avcodec_get_name(codec.codec_id);
    film.extradata.assign(codec.extradata, codec.extradata + codec.extradata_size);
    film.codecTag = codec.codec_tag;
    film.width = codec.width;
    film.height = codec.height;
    AVPacket* packet = av_packet_alloc();
    // The loop's step releases each packet's data before the next read fills the same packet
    // again, so the bytes have to be copied out in the body.
    for (; av_read_frame(file, packet) >= 0; av_packet_unref(packet))
        film.samples.push_back({{packet->data, packet->data + packet->size},
                                av_rescale_q(packet->pts, stream.time_base, {1, 1'000'000})});
    av_packet_free(&packet);
    avformat_close_input(&file);
    return film;
}

} // namespace

Film MakeFilm(const std::string& coding, const std::string& container, const std::string& change,
              const std::string& input) {
    const TemporaryFolder folder;
    const std::string ffmpeg = "ffmpeg -nostdin -v error -y ";
    std::string path = folder / ("coded." + container);
    Run(ffmpeg + "-f lavfi -i " + input + " " + coding + " " + path);
    if (!change.empty()) {
        const std::string changed = folder / ("changed." + container);
        Run(ffmpeg + "-copyts -i " + path + " -c copy -copyts " + change + " " + changed);
        path = changed;
    }
    // Damaged films make the program complain, yet it gives what it can.
    const std::string decoded = folder / "decoded.nut";
    // With passthrough no picture is repeated or dropped to keep a steady rate, and copyts keeps
    // the times of the coded file. Without them the keys of the map would not match the samples'
    // times.
    Run("ffmpeg -nostdin -v quiet -y -copyts -threads 1 -flags unaligned -i " + path +
        " -fps_mode passthrough -copyts -c:v rawvideo " + decoded);
    Film film = ReadFile(path);
    // Binding the member keeps the whole temporary Film alive for the loop. Of two pictures with
    // one time, the later replaces the earlier.
    for (FilmSample& picture : ReadFile(decoded).samples)
        film.pictures[picture.time] = std::move(picture.bytes);
    EXPECT_FALSE(film.pictures.empty()) << coding;
    return film;
}

Bytes PlaneBytes(const FFmpegBridge::PictureView& picture) {
    Bytes bytes;
    const bool isPlanarRGB =
        picture.format.isRGB && picture.format.order == FFmpegBridge::SampleOrder::Planar;
    // Planar RGB lies here as red, green, blue; taking planes 1, 2, 0 gives green, blue, red.
    for (const int plane : isPlanarRGB ? std::array{1, 2, 0, 3} : std::array{0, 1, 2, 3}) {
        const FFmpegBridge::PlaneSize size =
            SizeOfPlane(picture.format, picture.width, picture.height, plane);
        for (int y = 0; y < size.rows; ++y) {
            const uint8_t* const row =
                picture.planes[size_t(plane)] + picture.rowSteps[size_t(plane)] * y;
            bytes.insert(bytes.end(), row, row + size.rowBytes);
        }
    }
    return bytes;
}
