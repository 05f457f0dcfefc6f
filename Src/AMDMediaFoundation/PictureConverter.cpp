#include "AMDMediaFoundation/PictureConverter.h"

#include "AMDMediaFoundation/AMFReport.h"

#include <AMF/ComponentNames.h>
#include <AMF/FactoryHelper.h>

namespace Wendrix::AMDMediaFoundation {

using namespace amf;
using Framework::ReportFailure;

SurfaceKind KindOf(AMFSurface& surface) {
    AMFPlane* const luma = surface.GetPlaneAt(0);
    return {surface.GetFormat(), {luma->GetWidth(), luma->GetHeight()}};
}

AMFResult PictureConverter::Start(const SurfaceKind& from, const SurfaceKind& to) {
    mConverter->Terminate();
    mFrom = {};
    mConverter->SetProperty(u"OutputFormat", int64_t(to.format));
    mConverter->SetProperty(u"MemoryType", int64_t(mContext->MemoryType()));
    AMFResult result = mConverter->SetProperty(u"OutputSize", to.size);
    mConverter->SetProperty(u"ScaleType", int64_t(0)); // bilinear
    if (result == AMF_OK)
        result = mConverter->Init(from.format, from.size.width, from.size.height);
    if (result == AMF_OK) {
        mFrom = from;
        mTo = to;
    }
    return result;
}

CodecErrorType PictureConverter::SetUp(const SurfaceKind& from, const SurfaceKind& to) {
    const std::scoped_lock lock(mMutex);
    if (from == mFrom && to == mTo)
        return CodecErrorType::None;
    if (!mConverter) {
        const AMFResult result = gAMFFactoryHelper.GetFactory()->CreateComponent(
            mContext->Context(), kVideoConverter, mConverter.Receive());
        if (result != AMF_OK) {
            ReportFailure(kDecoderReports, "CreateComponent() for converter failed",
                          {AMFError(result)});
            return CodecErrorType::InvalidArgument;
        }
    }
    const SurfaceKind formerFrom = mFrom;
    const AMFResult result = Start(from, to);
    if (result == AMF_OK)
        return CodecErrorType::None;
    ReportFailure(kDecoderReports, "Converter Init() failed", {AMFError(result)});
    if (formerFrom != SurfaceKind())
        Start(formerFrom, SurfaceKind(mTo));
    return CodecErrorType::InvalidArgument;
}

AMFRef<AMFSurface> PictureConverter::Convert(AMFRef<AMFSurface> surface, const SurfaceKind& to) {
    const std::scoped_lock lock(mMutex);
    if (SetUp(KindOf(*surface.Get()), to) != CodecErrorType::None)
        return {};
    AMFResult result = mConverter->SubmitInput(surface.Get());
    if (result != AMF_OK) {
        ReportFailure(kDecoderReports, "Converter SubmitInput() failed", {AMFError(result)});
        return {};
    }
    AMFRef<AMFData> output;
    result = mConverter->QueryOutput(output.Receive());
    const AMFRef<AMFSurface> converted = output.As<AMFSurface>();
    if (!converted) {
        ReportFailure(kDecoderReports, "Converter QueryOutput() failed", {AMFError(result)});
        mFrom = {}; // starts anew: the picture may still be inside
    }
    return converted;
}

void PictureConverter::End() {
    const std::scoped_lock lock(mMutex);
    if (mConverter)
        mConverter->Terminate();
    mConverter = nullptr;
    mFrom = {};
}

} // namespace Wendrix::AMDMediaFoundation
