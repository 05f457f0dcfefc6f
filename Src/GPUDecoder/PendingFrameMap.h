#pragma once

#include <Dravik/FutureEvent.h>
#include <quoncore/guid.h>
#include <Tarvel/FrameCache.h>
#include <Tarvel/Frames.h>

#include <map>
#include <memory>
#include <mutex>

namespace Wendrix::GPUDecoder {

// A frame whose picture isn't there yet.
struct PendingFrame {
    Tarvel::VideoFrameRef frame;
    std::shared_ptr<Dravik::FutureEvent> completion; // the frame's event

    explicit operator bool() const { return bool(frame); }
};

// Frames that were handed out, and pictures on their way, by decode identifier. Whoever takes a
// frame out completes it, so that each is completed once: the request that decodes for it or, once
// the picture is expected, who brings that. Any thread may call.
class PendingFrameMap {
public:
    // The frame that gets the picture, or an empty one.
    PendingFrame Find(const quoncore::utility::Guid& identifier) const;
    // Whether the picture has to be decoded for this frame. Otherwise the argument becomes the
    // frame that gets it, or the one that has it: pictures go into the cache before they leave this
    // map, so that none is missed between the two.
    bool Insert(PendingFrame& frame, const quoncore::utility::Guid& identifier,
                Tarvel::FrameCache& cache);

    // For a request: whether its frame still waits for a picture that nobody brings.
    bool NeedsDecoding(const quoncore::utility::Guid& identifier,
                       const Tarvel::VideoFrameRef& frame) const;
    // Empty unless NeedsDecoding.
    PendingFrame Remove(const quoncore::utility::Guid& identifier,
                        const Tarvel::VideoFrameRef& frame);
    // Whether it does, and nobody else has it or its event. `frame` is the request's own.
    bool IsAbandoned(const quoncore::utility::Guid& identifier,
                     const Tarvel::VideoFrameRef& frame) const;
    // Empty unless IsAbandoned.
    PendingFrame RemoveAbandoned(const quoncore::utility::Guid& identifier,
                                 const Tarvel::VideoFrameRef& frame);

    // For who brings a picture, whether or not somebody waits for it already. False when another
    // one does.
    bool Expect(const quoncore::utility::Guid& identifier);
    // Empty when nobody waits, and then the picture isn't expected any more.
    PendingFrame FindOrGiveUp(const quoncore::utility::Guid& identifier);
    // Empty when nobody waits.
    PendingFrame RemoveExpected(const quoncore::utility::Guid& identifier);

private:
    struct Entry {
        PendingFrame frame;
        bool isExpected = false;

        bool IsWaiting(const Tarvel::VideoFrameRef& of) const {
            return !isExpected && frame.frame == of;
        }
        // The frame is held here and by its request, the event here and by the frame. Nobody else
        // gets at them while the map is locked.
        bool IsAbandoned(const Tarvel::VideoFrameRef& of) const {
            return IsWaiting(of) && frame.frame.Shared().use_count() == 2 &&
                   frame.completion.use_count() == 2;
        }
    };

    mutable std::mutex mMutex;
    std::map<quoncore::utility::Guid, Entry> mEntries;
};

} // namespace Wendrix::GPUDecoder
