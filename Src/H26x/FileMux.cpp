#include "H26x/FileMux.h"

#include "H26x/Bufstreams.h"
#include "H26x/CompletedStream.h"

#include <filesystem>

namespace Wendrix::H26x {

namespace {

constexpr uint32_t kFileBuffer = 0x10000;

BufstreamPtr OpenStream(const std::u16string& path) {
    return BufstreamPtr(MainConceptSDK::OpenFileReader(path, kFileBuffer));
}

BufstreamPtr OpenCompleted(const std::u16string& path, const mp4mux_stream_settings& video) {
    BufstreamPtr stream = OpenStream(path);
    if (stream && NeedsHeaders(video))
        stream.reset(new CompletedStream(std::move(stream), video));
    return stream;
}

// Null settings stand for sound that begins with the film.
BufstreamPtr AddStream(mp4_muxer* muxer, const mp4mux_stream_settings* settings,
                       BufstreamPtr reader) {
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
    if (streams.video) {
        videoReader = AddStream(muxer.get(), &video,
                                streams.isFromHardware ? OpenCompleted(*streams.video, video)
                                                       : OpenStream(*streams.video));
        if (!videoReader)
            return kExport_MultiplexerFailed;
    }
    const mp4mux_stream_settings later{.type = kStreamAudio, .startTime = streams.soundStartTime};
    const auto* const audio = streams.soundStartTime ? &later : nullptr;
    if (streams.audio && !(audioReader = AddStream(muxer.get(), audio, OpenStream(*streams.audio))))
        return kExport_MultiplexerFailed;

    const bool hasRun = mp4MuxRun(muxer.get()) == 0;
    const bool hasIndex = Finish(muxer);
    return Close(file) && hasIndex && hasRun ? kExport_Success : kExport_MultiplexerFailed;
}

bool CopyCompleted(const mp4mux_stream_settings& video, const std::u16string& stream,
                   const std::u16string& output) {
    const BufstreamPtr reader = OpenCompleted(stream, video);
    BufstreamPtr writer(MainConceptSDK::OpenFileWriter(output, kFileBuffer));
    if (!reader || !writer)
        return false;
    std::vector<uint8_t> bytes(kFileBuffer);
    while (const uint32_t count = reader->read(bytes.data(), kFileBuffer))
        if (!writer->copy(bytes.data(), count))
            return false;
    return Close(writer);
}

bool ExceedsFileLimit(const std::u16string& path) {
    constexpr uintmax_t k4GiB = uintmax_t{1} << 32;
    return std::filesystem::file_size(path) > k4GiB;
}

} // namespace Wendrix::H26x
