#include "H26x/FileMux.h"

#include "H26x/Bufstreams.h"

#include <filesystem>

namespace Wendrix::H26x {

namespace {

constexpr uint32_t kFileBuffer = 0x10000;

// Null settings stand for sound that begins with the film.
BufstreamPtr AddStream(mp4_muxer* muxer, const mp4mux_stream_settings* settings,
                       const std::u16string& path) {
    BufstreamPtr reader(MainConceptSDK::OpenFileReader(path, kFileBuffer));
    if (reader && mp4MuxAddFile(muxer, settings, reader.get()) != 0)
        reader.reset();
    return reader;
}

} // namespace

int32_t MuxFinishedStreams(const MuxSettings& settings, const mp4mux_stream_settings& video,
                           const FinishedStreams& streams, const std::u16string& output) {
    BufstreamPtr file, videoReader, audioReader; // outlive the multiplexer
    MuxerPtr muxer = settings.MakeMuxer();
    if (!muxer)
        return kExport_MultiplexerFailed;
    file.reset(MainConceptSDK::OpenMP4Output(output, kFileBuffer));
    if (!file)
        return kExport_OutputNotOpened;
    if (mp4MuxInitFiles(muxer.get(), 0, file.get()) != 0)
        return kExport_MultiplexerFailed;
    if (streams.video && !(videoReader = AddStream(muxer.get(), &video, *streams.video)))
        return kExport_MultiplexerFailed;
    const mp4mux_stream_settings later{.type = kStreamAudio, .startTime = streams.soundStartTime};
    const auto* const audio = streams.soundStartTime ? &later : nullptr;
    if (streams.audio && !(audioReader = AddStream(muxer.get(), audio, *streams.audio)))
        return kExport_MultiplexerFailed;

    const bool hasRun = mp4MuxRun(muxer.get()) == 0;
    const bool hasIndex = Finish(muxer);
    return Close(file) && hasIndex && hasRun ? kExport_Success : kExport_MultiplexerFailed;
}

bool ExceedsFileLimit(const std::u16string& path) {
    constexpr uintmax_t k4GiB = uintmax_t{1} << 32;
    return std::filesystem::file_size(path) > k4GiB;
}

} // namespace Wendrix::H26x
