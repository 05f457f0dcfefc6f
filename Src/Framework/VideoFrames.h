// The interfaces that some of the host's video frames have.
#pragma once

#include <Pelmora/IVideoFrame.h>
#include <quoncore/classref.h>
#include <Tarvel/Interfaces.h>

namespace Wendrix {

quoncore::classref::InterfaceRef<Tarvel::IVideoFrameMemoryAccess>
QueryVideoFrameMemoryAccess(const quoncore::classref::InterfaceRef<Pelmora::IVideoFrame>& frame);

quoncore::classref::InterfaceRef<Tarvel::ICompletionEventVideoFrame>
QueryCompletionEventFrame(const quoncore::classref::InterfaceRef<Pelmora::IVideoFrame>& frame);

} // namespace Wendrix
