#include "Framework/VideoFrames.h"

namespace Wendrix {

using quoncore::classref::InterfaceRef;

InterfaceRef<Tarvel::IVideoFrameMemoryAccess>
QueryVideoFrameMemoryAccess(const InterfaceRef<Pelmora::IVideoFrame>& frame) {
    return quoncore::classref::Query<Tarvel::IVideoFrameMemoryAccess>(frame);
}

InterfaceRef<Tarvel::ICompletionEventVideoFrame>
QueryCompletionEventFrame(const InterfaceRef<Pelmora::IVideoFrame>& frame) {
    return quoncore::classref::Query<Tarvel::ICompletionEventVideoFrame>(frame);
}

} // namespace Wendrix
