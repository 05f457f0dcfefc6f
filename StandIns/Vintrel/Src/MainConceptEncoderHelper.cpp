#include "Vintrel/MainConceptEncoderHelper.h"

#include "NotedStream.h"

#include <quoncore/filesupport.h>
#include <quoncore/string.h>

#include <algorithm>
#include <exception>
#include <filesystem>
#include <fstream>
#include <optional>
#include <vector>

using Vintrel::AccessUnitNotes;
using Vintrel::NotedStream;

namespace {

struct CloseStream {
    void operator()(bufstream* stream) const {
        stream->done(true);
        stream->free();
    }
};
using StreamOwner = std::unique_ptr<bufstream, CloseStream>;

constexpr uint32_t kFileBuffer = 0x10000;

StreamOwner OpenInput(const std::u16string& path) {
    return StreamOwner(MainConceptSDK::OpenFileReader(path, kFileBuffer));
}

// The session file has a value a line.
std::string ToLine(std::u16string_view text) {
    std::string line = quoncore::string::UTF16ToUTF8(text);
    std::replace_if(
        line.begin(), line.end(), [](char c) { return uint8_t(c) < ' '; }, ' ');
    return line;
}

// The first character is the most significant byte.
std::string CodeText(uint32_t code) {
    const std::string text{char(code >> 24), char(code >> 16), char(code >> 8), char(code)};
    return text.substr(0, text.find_last_not_of(' ') + 1);
}

// All that was written to it has reached the disk.
bool Close(StreamOwner stream) {
    bufstream* const closing = stream.release();
    const bool isWhole = closing->done(false) == 0;
    closing->free();
    return isWhole;
}

} // namespace

struct MainConceptEncoderHelper::State {
    std::vector<std::string> texts;
    std::optional<NotedStream> pass;
    std::optional<AccessUnitNotes> notes;
};

MainConceptEncoderHelper::MainConceptEncoderHelper() : mState(std::make_unique<State>()) {}
MainConceptEncoderHelper::~MainConceptEncoderHelper() = default;

void MainConceptEncoderHelper::AddSessionFileMeta(const std::u16string& first,
                                                  const std::u16string& second,
                                                  const std::u16string& third, int32_t) {
    for (const std::u16string* text : {&first, &second, &third})
        if (!text->empty())
            mState->texts.push_back(ToLine(*text));
}

bufstream* MainConceptEncoderHelper::StartVideoPassForSession(const std::u16string&,
                                                              bufstream* output, bool) {
    mState->notes.reset();
    return &mState->pass.emplace(*output);
}

void MainConceptEncoderHelper::EndVideoPassForSession(bool abort) {
    if (mState->pass && !abort)
        mState->notes = mState->pass->Notes();
    mState->pass.reset();
}

int32_t MainConceptEncoderHelper::DoMPEG2Mux(const std::u16string& videoPath,
                                             const mp4mux_stream_settings& videoSettings,
                                             const std::u16string& audioPath,
                                             const mp2muxer_set_struct& settings,
                                             const std::u16string& outputPath, bool hasAudio) {
    constexpr int32_t kFailed = 1;
    const StreamOwner video = OpenInput(videoPath);
    const StreamOwner audio = hasAudio ? OpenInput(audioPath) : nullptr;
    if (!video || (hasAudio && !audio))
        return kFailed;
    StreamOwner output(MainConceptSDK::OpenFileWriter(outputPath, kFileBuffer));
    if (!output)
        return kFailed;
    const int32_t result =
        mp2MuxFiles(&settings, &videoSettings, video.get(), audio.get(), output.get());
    return Close(std::move(output)) ? result : kFailed;
}

bool MainConceptEncoderHelper::FinishSessionFile(int32_t muxType, const std::u16string& outputPath,
                                                 bool) {
    try {
        const std::filesystem::path output(outputPath);
        std::filesystem::path sessionPath = output;
        sessionPath += ".session";
        quoncore::filesupport::SafeSave save(sessionPath);
        std::ofstream file(save.GetTempFile().FullPath());
        file << "stream=" << output.filename().string()
             << "\ncontainer=" << CodeText(uint32_t(muxType)) << '\n';
        for (const std::string& text : mState->texts)
            file << "text=" << text << '\n';
        if (const auto& notes = mState->notes)
            file << "accessUnits=" << notes->count << "\nbytes=" << notes->bytes
                 << "\nlargestUnit=" << notes->largest << "\nfirstTime=" << notes->firstTime
                 << "\nlastTime=" << notes->lastTime << '\n';
        file.close();
        if (!file)
            return false;
        save.Commit();
        return true;
    } catch (const std::exception&) { // no place to write to, or a name that is no text
        return false;
    }
}
