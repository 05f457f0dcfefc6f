#include "Headers/References.h"

#include <algorithm>
#include <array>
#include <climits>

namespace FFmpegBridge {
namespace {

// In a field's numbers each frame has two: the odd one is the field's of the same parity.
int64_t PictureNumber(const SliceHeader& slice, int64_t frame) {
    return slice.isField ? 2 * frame + 1 : frame;
}

} // namespace

int64_t References::Frame::WrappedNumber(const SliceHeader& slice) const {
    if (isUnknown)
        return INT_MIN;
    return number > slice.number ? number - slice.numberEnd : number;
}

uint8_t References::FieldsOf(const SliceHeader& slice) {
    return !slice.isField ? kBothFields : slice.isLowerField ? kLowerField : kUpperField;
}

void References::Restart() {
    *this = {};
    ForgetFormer();
}

void References::ForgetFormer() {
    mFrames = {{.displayNumber = INT_MIN, .isRight = false, .isUnknown = true}};
}

void References::TrustAll() {
    std::erase_if(mFrames, [](const Frame& frame) { return frame.isUnknown; });
    for (Frame& frame : mFrames)
        frame.isRight = true;
    mIsRight = true;
}

void References::SpoilFormer() {
    for (Frame& frame : mFrames)
        frame.isRight = false;
}

int References::Begin(const SliceHeader& slice, const SampleHeader& header,
                      const SequenceSet& sequence) {
    const bool hasOneField = mSlice.isField && !mIsSecondField;
    mIsRight &= header.isSecondField || !hasOneField; // else the other one is lost
    if (mHasBegun)
        Keep();
    mMostFrames = size_t(std::max(sequence.referenceFrames, 1));
    int lost = 0;
    if (slice.isIDR)
        mFrames.clear();
    else if (!header.isSecondField && mLastNumber)
        lost = (slice.number - *mLastNumber - 1 + slice.numberEnd) % slice.numberEnd;
    if (lost > 0)
        FillGap(slice, lost, sequence);
    if (!mLastNumber)
        mLastNumber = (slice.number - 1 + slice.numberEnd) % slice.numberEnd;
    mSlice = slice;
    mDisplayNumber = header.displayNumber;
    mIsSecondField = header.isSecondField;
    mIsRight = true;
    mHasBegun = true;
    return lost;
}

// Lost pictures may have changed what is kept. Those that are left out on purpose don't; but they
// are so few that others are left to refer to.
void References::FillGap(const SliceHeader& slice, int lost, const SequenceSet& sequence) {
    if (!sequence.mayLackNumbers || size_t(lost) >= mMostFrames)
        SpoilFormer();
    int shown = mFrames.empty() ? INT_MIN : mFrames.back().displayNumber;
    for (int left = std::min(lost, int(mMostFrames)); left > 0; --left) {
        // The decoder counts on from the last picture, though that one isn't kept.
        const bool isUnnoticed = left == lost && !mSlice.isReference && !sequence.mayLackNumbers;
        // It shows the others there, and B slices may find them in another one's place.
        if (!isUnnoticed)
            shown = int(uint32_t(shown) + 2); // damage may name any
        Add(slice, {.number = (slice.number - left + slice.numberEnd) % slice.numberEnd,
                    .displayNumber = shown,
                    .isRight = false,
                    .isMadeUp = !sequence.mayLackNumbers,
                    .isUnnoticed = isUnnoticed});
    }
    mLastNumber = (slice.number - 1 + slice.numberEnd) % slice.numberEnd;
}

void References::Add(const SliceHeader& slice, const Frame& added) {
    std::erase_if(mFrames, [&](const Frame& frame) { // what should have removed it is lost
        return frame.number == added.number && !frame.isUnknown && !frame.longNumber &&
               !added.longNumber;
    });
    while (!added.isUnnoticed &&
           size_t(std::ranges::count(mFrames, false, &Frame::isUnnoticed)) >= mMostFrames) {
        const auto oldest = std::ranges::find_if(
            mFrames, [](const Frame& frame) { return !frame.longNumber.has_value(); });
        mFrames.erase(oldest != mFrames.end() ? oldest : mFrames.begin());
    }
    mFrames.push_back(added);
    // Where the stream says itself what to keep, nothing else removes what it doesn't know of.
    std::erase_if(mFrames, [&](const Frame& frame) {
        const int age = (added.number - frame.number + slice.numberEnd) % slice.numberEnd;
        return frame.isMadeUp && !frame.longNumber && size_t(age) > mMostFrames;
    });
}

void References::Remove(const SliceHeader& slice, int64_t number, bool isLong) {
    const int64_t frameNumber = slice.isField ? number >> 1 : number;
    const uint8_t own = FieldsOf(slice);
    const auto fields = uint8_t(!slice.isField || number & 1 ? own : kBothFields - own);
    for (Frame& frame : mFrames)
        if (frame.longNumber.has_value() == isLong &&
            frameNumber == (isLong ? *frame.longNumber : frame.WrappedNumber(slice)))
            frame.fields &= uint8_t(~fields);
    std::erase_if(mFrames, [](const Frame& frame) { return frame.fields == 0; });
}

void References::Take(const SliceHeader& slice, const ReferenceStep& step, Frame& current) {
    const int64_t number = PictureNumber(slice, slice.number) - (int64_t(step.value) + 1);
    const auto removeLong = [this](auto condition) {
        std::erase_if(mFrames, [&](const Frame& frame) {
            return frame.longNumber && condition(*frame.longNumber);
        });
    };
    switch (step.operation) {
    case 1:
        return Remove(slice, number, false);
    case 2:
        return Remove(slice, step.value, true);
    case 3: {
        const int64_t frameNumber = slice.isField ? number >> 1 : number;
        const auto frame = std::ranges::find_if(mFrames, [&](const Frame& one) {
            return !one.longNumber && one.WrappedNumber(slice) == frameNumber;
        });
        if (frame == mFrames.end()) // a second field follows its first one
            return;
        const Frame moved = *frame;
        mFrames.erase(frame);
        removeLong([&](int one) { return one == step.longNumber; });
        mFrames.push_back(moved);
        mFrames.back().longNumber = step.longNumber;
        return;
    }
    case 4:
        return removeLong([&](int one) { return one >= step.value; });
    case 5:
        return mFrames.clear();
    case 6:
        if (!mIsSecondField)
            removeLong([&](int one) { return one == step.value; });
        current.longNumber = step.value;
        return;
    default:
        return;
    }
}

// What becomes of the references behind the picture.
void References::Keep() {
    if (!mSlice.isReference)
        return;
    const bool endsSequence = mSlice.EndsSequence();
    Frame current{.number = endsSequence ? 0 : mSlice.number,
                  .displayNumber = mDisplayNumber,
                  .fields = FieldsOf(mSlice),
                  .isRight = mIsRight};
    if (mSlice.staysLong)
        current.longNumber = 0;
    for (const ReferenceStep& step : mSlice.keepSteps)
        Take(mSlice, step, current);
    mLastNumber = current.number;
    const auto first = std::ranges::find_if(mFrames, [&](const Frame& frame) {
        return mIsSecondField && frame.number == mSlice.number &&
               frame.fields == kBothFields - current.fields;
    });
    if (first != mFrames.end()) {
        first->fields = kBothFields;
        first->isRight &= current.isRight;
        first->longNumber = current.longNumber;
        return;
    }
    Add(mSlice, current);
}

References::List References::UsualList(const SliceHeader& slice, size_t list) const {
    const bool isB = slice.type == PictureType::B;
    List frames;
    for (const Frame& frame : mFrames)
        if (frame.fields == kBothFields)
            frames.push_back(&frame);
    // Short-term ones first: the last decoded ones, of B pictures those that are shown next to it.
    const auto place = [&](const Frame* frame) -> std::array<int64_t, 3> {
        if (frame->longNumber)
            return {2, *frame->longNumber};
        if (!isB)
            return {0, -frame->WrappedNumber(slice)};
        const int64_t distance = int64_t(frame->displayNumber) - mDisplayNumber;
        const bool isOnOwnSide = (distance > 0) == (list == 1);
        // Behind a jump two may have the same number. Of later ones the decoder takes the last.
        const int64_t turn = distance > 0 ? mFrames.data() - frame : 0;
        return {isOnOwnSide ? 0 : 1, std::abs(distance), turn};
    };
    std::ranges::stable_sort(frames, {}, place);
    return frames;
}

// False when the stream asks for a frame that isn't there.
bool References::ChangeList(const SliceHeader& slice, size_t list, List& frames) const {
    int64_t number = slice.number;
    size_t at = 0;
    for (const ReferenceStep& step : slice.listSteps[list]) {
        if (at >= frames.size())
            break;
        if (step.operation < 2) {
            const int64_t distance = (int64_t(step.value) + 1) % slice.numberEnd;
            number += step.operation == 0 ? slice.numberEnd - distance : distance;
            number %= slice.numberEnd;
        }
        const auto frame = std::ranges::find_if(mFrames, [&](const Frame& one) {
            return step.operation == 2 ? one.longNumber == step.value
                                       : !one.longNumber && !one.isUnknown && one.number == number;
        });
        if (frame == mFrames.end())
            return false;
        frames.insert(frames.begin() + ptrdiff_t(at++), &*frame);
        const auto rest = frames.begin() + ptrdiff_t(at);
        const auto again = std::find(rest, frames.end(), &*frame);
        frames.erase(again != frames.end() ? again : frames.end() - 1);
    }
    return true;
}

bool References::AreAllRight() const {
    return std::ranges::all_of(mFrames, &Frame::isRight);
}

bool References::AreRight(const SliceHeader& slice) const {
    if (slice.isIntra || AreAllRight())
        return true;
    if (slice.isField) // their lists go through the fields
        return false;
    for (size_t list = 0; list < (slice.type == PictureType::B ? 2 : 1); ++list) {
        List frames = UsualList(slice, list);
        if (list == 1 && frames.size() > 1 && frames == UsualList(slice, 0))
            std::swap(frames[0], frames[1]);
        frames.resize(size_t(slice.references[list]));
        if (!ChangeList(slice, list, frames) ||
            !std::ranges::all_of(frames,
                                 [](const Frame* frame) { return !frame || frame->isRight; }))
            return false;
    }
    return true;
}

} // namespace FFmpegBridge
