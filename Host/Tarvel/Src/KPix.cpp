#include "Tarvel/KPix.h"

#include "Pelmora/Pelmora.h"
#include "Plexar/Convert.h"
#include "Tarvel/Interfaces.h"

#include <algorithm>
#include <memory>

using namespace quonmediatypes;

struct KPix {
    explicit KPix(const Tarvel::VideoFrameRef& from) : frame(from) {}

    const Tarvel::VideoFrameRef frame;
    KPix* self = this; // what the handle points to
};

namespace {

using quoncore::classref::Query;

const Tarvel::VideoFrameRef* GetFrame(KPixHand pixels) {
    return pixels && *pixels ? &(*pixels)->frame : nullptr;
}

// The luma plane's, also for three planes.
int32_t GetFirstPlaneRowBytes(const Tarvel::VideoFrameRef& frame) {
    const auto rows = Query<Tarvel::IVideoFrame2DPixelMemoryAccess>(frame);
    return rows ? rows->GetRowBytes() : 0;
}

Plexar_Picture GetPicture(KPixHand pixels) {
    const Tarvel::VideoFrameRef& frame = (*pixels)->frame;
    const Rect bounds = frame->GetBounds();
    return {kpixGetPixels(pixels), GetFirstPlaneRowBytes(frame),
            Plexar_QUONPixelFormatToPlexarPixelFormat(frame->GetPixelFormat()), bounds.right,
            bounds.bottom};
}

// One dimension of two parts of the same size, moved inwards until both lie inside their pictures.
struct Span {
    int64_t from, to, size;

    Span(int32_t fromStart, int32_t fromEnd, int32_t fromLimit, int32_t toStart, int32_t toEnd,
         int32_t toLimit) {
        const int64_t cut = std::max<int64_t>({0, -int64_t(fromStart), -int64_t(toStart)});
        from = fromStart + cut;
        to = toStart + cut;
        size = std::min({std::min(fromEnd, fromLimit) - from, std::min(toEnd, toLimit) - to});
    }
};

int32_t CreateForSuite(KPixHand* out, int32_t, KrPixelFormat format, int32_t width, int32_t height,
                       bool interlaced, int32_t fieldType, int32_t pixelAspectNumerator,
                       int32_t pixelAspectDenominator) {
    if (!out)
        return Tarvel::kResult_Failed;
    *out = nullptr;
    Tarvel::VideoFrameRef frame;
    const int32_t result = Tarvel::CreateVideoFrame(
        frame, Pelmora::SDKToMorlundPixelFormat(format), width, height,
        {pixelAspectNumerator, pixelAspectDenominator}, Pelmora::ColorSpaces::OR709, false, false);
    if (result < 0)
        return result;
    if (interlaced)
        frame->SetFieldType(fieldType == int32_t(FieldType::UpperFirst) ? FieldType::UpperFirst
                                                                        : FieldType::LowerFirst);
    *out = Tarvel::NewKPixFromVideoFrame(frame);
    return Tarvel::kResult_Success;
}

} // namespace

char* kpixGetPixels(KPixHand pixels) {
    const auto memory =
        Query<Tarvel::IVideoFrameMemoryAccess>(Tarvel::GetVideoFrameFromKPix(pixels));
    return memory ? static_cast<char*>(memory->GetAddress()) : nullptr;
}

int32_t kpixGetRowbytes(KPixHand pixels) {
    const Tarvel::VideoFrameRef* frame = GetFrame(pixels);
    if (!frame || GetSampleLayout((*frame)->GetPixelFormat()) == SampleLayout::YV12)
        return 0;
    return GetFirstPlaneRowBytes(*frame);
}

void kpixGetBounds(KPixHand pixels, Rect* bounds) {
    const Tarvel::VideoFrameRef* frame = GetFrame(pixels);
    if (bounds)
        *bounds = frame ? (*frame)->GetBounds() : Rect();
}

int32_t kpixCopy(KPixHand from, KPixHand to, const Rect* fromRect, const Rect* toRect, int32_t) {
    if (!GetFrame(from) || !GetFrame(to) || !fromRect || !toRect)
        return Tarvel::kResult_Failed;
    const Plexar_Picture source = GetPicture(from);
    const Plexar_Picture target = GetPicture(to);
    const Span columns(fromRect->left, fromRect->right, source.width, toRect->left, toRect->right,
                       target.width);
    const Span rows(fromRect->top, fromRect->bottom, source.height, toRect->top, toRect->bottom,
                    target.height);
    if (columns.size <= 0 || rows.size <= 0)
        return Tarvel::kResult_Success;
    const int32_t result = Plexar_ConvertPart(source, int32_t(columns.from), int32_t(rows.from),
                                              target, int32_t(columns.to), int32_t(rows.to),
                                              int32_t(columns.size), int32_t(rows.size));
    return result == kPlexar_Success ? Tarvel::kResult_Success : Tarvel::kResult_Failed;
}

namespace Tarvel {

KPixHand NewKPixFromVideoFrame(const VideoFrameRef& frame) {
    if (!frame)
        return nullptr;
    return &(new KPix(frame))->self;
}

void DisposeKPixFromVideoFrame(KPixHand pixels) {
    if (pixels)
        delete *pixels;
}

KPixOwner CreateKPix(const PixelFormat& format, int32_t width, int32_t height,
                     const PixelAspectRatio& ratio) {
    VideoFrameRef frame;
    CreateVideoFrame(frame, format, width, height, ratio, Pelmora::ColorSpaces::OR709, false,
                     false);
    return KPixOwner(NewKPixFromVideoFrame(frame));
}

VideoFrameRef GetVideoFrameFromKPix(KPixHand pixels) {
    const VideoFrameRef* frame = GetFrame(pixels);
    return frame ? *frame : VideoFrameRef();
}

PixelFormat GetUnderlyingVideoFramePixelFormat(KPixHand pixels) {
    const VideoFrameRef* frame = GetFrame(pixels);
    return frame ? (*frame)->GetPixelFormat() : PixelFormat();
}

PixelAspectRatio GetUnderlyingVideoFrameAspectRatio(KPixHand pixels) {
    const VideoFrameRef* frame = GetFrame(pixels);
    return frame ? (*frame)->GetPixelAspectRatio() : PixelAspectRatio();
}

bool GetUnderlyingVideoFrameReadOnly(KPixHand pixels) {
    const VideoFrameRef* frame = GetFrame(pixels);
    return frame && (*frame)->IsReadOnly();
}

const KrSDKKPixCreatorSuite& GetKPixCreatorSuite() {
    static constexpr KrSDKKPixCreatorSuite kSuite{CreateForSuite};
    return kSuite;
}

} // namespace Tarvel
