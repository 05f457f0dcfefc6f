/*
 * Writes one file from streams whose pipes call back with each message. Add hooks a track to its
 * pipe, the first message opens the file with the tracks known by then, and Finish unhooks the
 * pipes and closes it. A mutex serialises the messages, and one failure ends the work for all
 * streams.
 */
#include "LiveMuxing.h"

#include "Containers.h"
#include "FinishedTracks.h"
#include "PipeReader.h"

#include <algorithm>
#include <new>

namespace MainConceptSDK {

// The sinks hold `this`, so they mustn't outlive it.
LiveMuxing::~LiveMuxing() {
    Detach();
}

void LiveMuxing::Detach() {
    for (const Stream& stream : mStreams)
        stream.pipe->SetSink(nullptr);
}

bool LiveMuxing::Add(const mp4mux_stream_settings& settings, bufstream& input) {
    const std::scoped_lock lock(mMutex);
    auto* const reader = dynamic_cast<PipeReader*>(&input);
    std::unique_ptr<LiveTrack> track = OpenLiveTrack(settings, mStreams.size());
    if (!reader || !track || mFile)
        return false;
    // Stays valid when the list grows, since only the pointer to the track moves.
    LiveTrack& taker = *track;
    mStreams.push_back({&reader->Writer(), std::move(track)});
    reader->Writer().SetSink(
        [this, &taker](bufstream& from, uint32_t id, const void* record, uint32_t size) {
            return Take(taker, from, id, record, size) ? 0 : 1;
        });
    return true;
}

bool LiveMuxing::Begin() {
    std::vector<FFmpegBridge::MediaTrack> tracks;
    for (const Stream& stream : mStreams)
        tracks.push_back(stream.track->Track());
    std::string reason;
    if (const auto container = FindContainer(mSettings, tracks))
        mFile = FFmpegBridge::MediaFile::Open(*container, tracks, OutputTo(mOutput, true), reason);
    return mFile != nullptr;
}

bool LiveMuxing::Take(LiveTrack& track, bufstream& input, uint32_t id, const void* record,
                      uint32_t size) {
    const std::scoped_lock lock(mMutex);
    try {
        // Begin runs at most once with success, and `*mFile` is reached only after that.
        mIsBroken =
            mIsBroken || (!mFile && !Begin()) || !track.Take(input, id, record, size, *mFile);
    } catch (const std::bad_alloc&) {
        mIsBroken = true;
    }
    return !mIsBroken;
}

bool LiveMuxing::Finish() {
    Detach();
    // Waits for a message still being taken.
    const std::scoped_lock lock(mMutex);
    const bool isWhole =
        std::ranges::all_of(mStreams, [](const Stream& stream) { return stream.track->IsWhole(); });
    return !mIsBroken && isWhole && mFile && mFile->Finish();
}

} // namespace MainConceptSDK
