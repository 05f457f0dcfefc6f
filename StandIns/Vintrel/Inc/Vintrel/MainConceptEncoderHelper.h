// What an export for a disc needs beside its encoder: a transport stream, and the session file, a
// short text from which the disc's program learns what the stream holds.
#pragma once

#include <MainConceptSDK/MPEG2Muxer.h>
#include <quoncore/Export.h>

#include <cstdint>
#include <memory>
#include <string>

// One thread at a time.
class QUON_API MainConceptEncoderHelper {
public:
    MainConceptEncoderHelper();
    ~MainConceptEncoderHelper();
    MainConceptEncoderHelper(const MainConceptEncoderHelper&) = delete;
    MainConceptEncoderHelper& operator=(const MainConceptEncoderHelper&) = delete;

    // Texts for the session file. The number is 1.
    void AddSessionFileMeta(const std::u16string& first, const std::u16string& second,
                            const std::u16string& third, int32_t kind);

    // A stream that passes everything on to `output` and notes the access units. It ends with the
    // pass; `output` has to live until then, and its owner closes it.
    bufstream* StartVideoPassForSession(const std::u16string& videoPath, bufstream* output,
                                        bool hasContainer);
    // Aborted, the pass leaves no notes.
    void EndVideoPassForSession(bool abort);

    // Finished streams into a transport stream. 0 is success; otherwise `outputPath` may hold a
    // part of it.
    int32_t DoMPEG2Mux(const std::u16string& videoPath, const mp4mux_stream_settings& videoSettings,
                       const std::u16string& audioPath, const mp2muxer_set_struct& settings,
                       const std::u16string& outputPath, bool hasAudio);

    // Writes the session file beside the output, under its name with ".session" behind. False when
    // it can't. The flag is false.
    bool FinishSessionFile(int32_t muxType, const std::u16string& outputPath, bool);

private:
    struct State;
    std::unique_ptr<State> mState;
};
