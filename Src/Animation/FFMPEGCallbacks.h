#pragma once

#include <quoncore/modules.h>

extern "C" {
#include <libavcodec/avcodec.h>
#include <libavformat/avformat.h>
}

namespace FFMPEG {

// FFmpeg's entry points, found by name at run time. All must be there, used or not: an FFmpeg that
// lacks one is not the version whose structures this code was built with.
struct Callbacks {
    quoncore::utility::ScModuleLoadUnload codec{u"libavcodec.dll"};
    quoncore::utility::ScModuleLoadUnload util{u"libavutil.dll"};
    quoncore::utility::ScModuleLoadUnload format{u"libavformat.dll"};

    decltype(&::av_packet_alloc) av_packet_alloc = nullptr;
    decltype(&::av_packet_free) av_packet_free = nullptr;
    decltype(&::av_frame_alloc) av_frame_alloc = nullptr;
    decltype(&::av_frame_free) av_frame_free = nullptr;
    decltype(&::av_div_q) av_div_q = nullptr;
    decltype(&::avcodec_find_decoder) avcodec_find_decoder = nullptr;
    decltype(&::avcodec_alloc_context3) avcodec_alloc_context3 = nullptr;
    decltype(&::avcodec_free_context) avcodec_free_context = nullptr;
    decltype(&::avcodec_open2) avcodec_open2 = nullptr;
    void (*av_init_packet)(AVPacket*) = nullptr; // declared as deprecated
    decltype(&::avcodec_send_packet) avcodec_send_packet = nullptr;
    decltype(&::avcodec_receive_frame) avcodec_receive_frame = nullptr;
    decltype(&::avcodec_descriptor_get) avcodec_descriptor_get = nullptr;
    decltype(&::avformat_alloc_context) avformat_alloc_context = nullptr;
    decltype(&::avformat_free_context) avformat_free_context = nullptr;
    decltype(&::avformat_open_input) avformat_open_input = nullptr;
    decltype(&::av_find_best_stream) av_find_best_stream = nullptr;
    decltype(&::avformat_close_input) avformat_close_input = nullptr;
    decltype(&::av_seek_frame) av_seek_frame = nullptr;
    decltype(&::av_read_frame) av_read_frame = nullptr;
    decltype(&::av_packet_clone) av_packet_clone = nullptr;
    decltype(&::av_packet_unref) av_packet_unref = nullptr;
    decltype(&::avformat_index_get_entries_count) avformat_index_get_entries_count = nullptr;
    decltype(&::av_index_search_timestamp) av_index_search_timestamp = nullptr;
    decltype(&::avformat_index_get_entry) avformat_index_get_entry = nullptr;
    decltype(&::av_stream_get_parser) av_stream_get_parser = nullptr;

    // Whether every library and every entry point was found; `sought` is the first that wasn't.
    bool Load();
    const char* sought = "";
};

} // namespace FFMPEG
