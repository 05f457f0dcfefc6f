#pragma once

#include "AMDMediaFoundation/AMFSharedContext.h"
#include "Wendrix/CodecTypes.h"

#include <AMF/Component.h>

#include <mutex>

namespace Wendrix::AMDMediaFoundation {

struct SurfaceKind {
    amf::AMFSurfaceFormat format = amf::AMF_SURFACE_UNKNOWN;
    amf::AMFSize size;

    friend bool operator==(const SurfaceKind&, const SurfaceKind&) = default;
};

SurfaceKind KindOf(amf::AMFSurface& surface);

// The hardware's scaler. Any thread may call everything here.
class PictureConverter {
public:
    explicit PictureConverter(std::shared_ptr<AMFSharedContext> context)
        : mContext(std::move(context)) {}

    // None or InvalidArgument, after a report. Then the former conversion holds.
    CodecErrorType SetUp(const SurfaceKind& from, const SurfaceKind& to);
    // Sets it up when it isn't ready for this conversion. Empty after a report.
    amf::AMFRef<amf::AMFSurface> Convert(amf::AMFRef<amf::AMFSurface> surface,
                                         const SurfaceKind& to);
    void End();

private:
    amf::AMFResult Start(const SurfaceKind& from, const SurfaceKind& to);

    const std::shared_ptr<AMFSharedContext> mContext;
    std::recursive_mutex mMutex; // guards everything below
    amf::AMFRef<amf::AMFComponent> mConverter;
    SurfaceKind mFrom; // unknown until the component has started
    SurfaceKind mTo;
};

} // namespace Wendrix::AMDMediaFoundation
