#include "Pictures/DirectCopy.h"

#include "Pictures/SampleMoves.h"
#include "Pictures/Sampling.h"

#include <cstring>

namespace FFmpegBridge {
namespace {

bool HasPlanes(const PictureFormat& format) {
    return format.order == SampleOrder::Planar || format.order == SampleOrder::BiPlanar;
}

template<class From, class To, class Change>
class Copy {
public:
    Copy(const PictureView& source, const PictureTarget& target, Change change)
        : mSource(source), mTarget(target), mChange(change) {}

    void Run() const {
        const bool fromPairs = mSource.format.order == SampleOrder::BiPlanar;
        const bool toPairs = mTarget.format.order == SampleOrder::BiPlanar;
        Move(0, 1);
        if (mSource.format.chroma == ChromaSampling::None)
            return;
        if (fromPairs && toPairs) {
            Move(1, 2);
        } else if (fromPairs) {
            EachChromaRow([&](int y, int count) {
                SplitPairs(Source(1, y), Target(1, y), Target(2, y), count, mChange);
            });
        } else if (toPairs) {
            EachChromaRow([&](int y, int count) {
                JoinPairs(Source(1, y), Source(2, y), Target(1, y), count, mChange);
            });
        } else {
            Move(1, 1);
            Move(2, 1);
        }
    }

private:
    const From* Source(int plane, int y) const {
        return reinterpret_cast<const From*>(mSource.planes[size_t(plane)] +
                                             mSource.rowSteps[size_t(plane)] * y);
    }
    To* Target(int plane, int y) const {
        return reinterpret_cast<To*>(mTarget.planes[size_t(plane)] +
                                     mTarget.rowSteps[size_t(plane)] * y);
    }

    void Move(int plane, int samplesOfEach) const {
        const SampleShifts shifts = ShiftsOf(mTarget.format, plane);
        const int count = Reduced(mTarget.width, shifts.columns) * samplesOfEach;
        for (int y = 0; y < Reduced(mTarget.height, shifts.rows); ++y)
            MoveRow(Source(plane, y), Target(plane, y), count, mChange);
    }

    template<class Work>
    void EachChromaRow(Work work) const {
        const SampleShifts shifts = ShiftsOf(mTarget.format, 1);
        for (int y = 0; y < Reduced(mTarget.height, shifts.rows); ++y)
            work(y, Reduced(mTarget.width, shifts.columns));
    }

    const PictureView& mSource;
    const PictureTarget& mTarget;
    Change mChange;
};

template<class From, class To>
void CopyWords(const PictureView& source, const PictureTarget& target) {
    const int down = WordShift(source.format), up = WordShift(target.format);
    const int more = target.format.bits - source.format.bits;
    if (down == 0 && up + more == 0)
        Copy<From, To, KeepSample>(source, target, {}).Run();
    else if (down == 0 && more >= 0)
        Copy<From, To, LiftSample>(source, target, {uint16_t(1 << (up + more))}).Run();
    else if (more >= 0)
        Copy<From, To, RaiseSample>(source, target, {down, up + more}).Run();
    else
        Copy<From, To, LowerSample>(source, target, {down, -more, up, LargestSample(target.format)})
            .Run();
}

void CopyBytes(const PictureView& source, const PictureTarget& target) {
    for (int plane = 0; plane < kComponents; ++plane) {
        const PlaneSize size = SizeOfPlane(target.format, target.width, target.height, plane);
        const size_t index = size_t(plane);
        for (int y = 0; y < size.rows; ++y)
            std::memcpy(target.planes[index] + target.rowSteps[index] * y,
                        source.planes[index] + source.rowSteps[index] * y, size.rowBytes);
    }
}

} // namespace

bool CanCopyDirectly(const PictureView& source, const PictureTarget& target) {
    if (source.width != target.width || source.height != target.height)
        return false;
    const PictureFormat &from = source.format, &to = target.format;
    return from == to || (HasPlanes(from) && HasPlanes(to) && from.chroma == to.chroma &&
                          !from.isRGB && !to.isRGB && !from.hasAlpha && !to.hasAlpha);
}

void CopyDirectly(const PictureView& source, const PictureTarget& target) {
    if (source.format == target.format)
        return CopyBytes(source, target);
    const bool fromWords = WordBytes(source.format) == 2, toWords = WordBytes(target.format) == 2;
    if (fromWords)
        (toWords ? CopyWords<uint16_t, uint16_t> : CopyWords<uint16_t, uint8_t>)(source, target);
    else
        (toWords ? CopyWords<uint8_t, uint16_t> : CopyWords<uint8_t, uint8_t>)(source, target);
}

} // namespace FFmpegBridge
