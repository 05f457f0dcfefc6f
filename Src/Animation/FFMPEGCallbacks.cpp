#include "Animation/FFMPEGCallbacks.h"

namespace FFMPEG {

bool Callbacks::Load() {
#define FIND(library, entry)                                                                       \
    quoncore::utility::FindEntry(library.GetModuleRef(), sought = #entry, entry)
    return FIND(codec, av_packet_alloc) && FIND(codec, av_packet_free) &&
           FIND(util, av_frame_alloc) && FIND(util, av_frame_free) && FIND(util, av_div_q) &&
           FIND(codec, avcodec_find_decoder) && FIND(codec, avcodec_alloc_context3) &&
           FIND(codec, avcodec_free_context) && FIND(codec, avcodec_open2) &&
           FIND(codec, av_init_packet) && FIND(codec, avcodec_send_packet) &&
           FIND(codec, avcodec_receive_frame) && FIND(codec, avcodec_descriptor_get) &&
           FIND(format, avformat_alloc_context) && FIND(format, avformat_free_context) &&
           FIND(format, avformat_open_input) && FIND(format, av_find_best_stream) &&
           FIND(format, avformat_close_input) && FIND(format, av_seek_frame) &&
           FIND(format, av_read_frame) && FIND(codec, av_packet_clone) &&
           FIND(codec, av_packet_unref) && FIND(format, avformat_index_get_entries_count) &&
           FIND(format, av_index_search_timestamp) && FIND(format, avformat_index_get_entry) &&
           FIND(format, av_stream_get_parser);
#undef FIND
}

} // namespace FFMPEG
