// A file that is written while its streams are encoded.
#pragma once

#include "H26x/AudioPipe.h"
#include "H26x/MuxSettings.h"
#include "Wendrix/H26xCodec.h"

#include <quoncore/filesupport.h>

namespace Wendrix::H26x {

class InlineMux {
public:
    // Null when the output or a stream can't be opened. The sound's pipe has to outlive it.
    static std::unique_ptr<InlineMux> Start(const H26xSettings& settings,
                                            const std::function<void(mp4mux_settings&)>& adjust,
                                            const mp4mux_stream_settings& video, AudioPipe& audio);

    // Where the encoder writes its pictures.
    bufstream_pipe& VideoPipe() { return *mVideoPipe; }

    // A picture of an encoder that delivers its stream through the host. False when it is lost.
    bool WriteAccessUnit(const exporter::EncodedBuffer& unit, const quonmediatypes::TickTime& time);

    // The index, and the file under its own name. False when it isn't whole: then it is gone.
    bool Finish();

private:
    InlineMux(const H26xSettings& settings, const std::function<void(mp4mux_settings&)>& adjust)
        : mSettings(settings, adjust), mFile(settings.mOutputPath) {}
    bool Open(const mp4mux_stream_settings& video, const mp4mux_stream_settings& audio,
              AudioPipe& audioPipe);

    // Destroyed from the last one to the first: the multiplexer still writes when it ends.
    const MuxSettings mSettings;
    quoncore::filesupport::SafeSave mFile;
    BufstreamPtr mMuxOutputBufstream;
    std::unique_ptr<bufstream_pipe, BufstreamCloser> mVideoPipe;
    MuxerPtr mMP4Muxer;
};

} // namespace Wendrix::H26x
