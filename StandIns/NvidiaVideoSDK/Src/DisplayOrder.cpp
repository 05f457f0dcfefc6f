#include "DisplayOrder.h"

#include <FFmpegBridge/DisplaySequence.h>

#include <algorithm>
#include <tuple>
#include <utility>

namespace NvidiaVideoSDK {

using FFmpegBridge::SampleHeader;

namespace {

struct Picture {
    int sequence;
    int64_t number; // in its sequence
    size_t index;
};

// Streams number their pictures in steps of one or two. Where a step is missing, so is a picture.
std::vector<int64_t> CountWithLost(const std::vector<Picture>& shown, int64_t firstNumber) {
    const auto isFirst = [&](size_t place) { // of a sequence, which begins with 0
        return place > 0 && shown[place].sequence != shown[place - 1].sequence;
    };
    const auto distance = [&](size_t place) {
        const int64_t last = place > 0 ? shown[place - 1].number : firstNumber;
        return shown[place].number - (isFirst(place) ? 0 : last);
    };
    int64_t step = INT64_MAX;
    for (size_t place = 1; place < shown.size(); ++place)
        if (distance(place) > 0)
            step = std::min(step, distance(place));
    std::vector<int64_t> numbers;
    int64_t number = 0;
    for (size_t place = 0; place < shown.size(); ++place) {
        number += std::max<int64_t>(distance(place) / step + isFirst(place), place > 0);
        numbers.push_back(number);
    }
    return numbers;
}

// Pictures behind a cut that need those before it can't be shown, but the film has them.
int FirstNumberBehindCut(std::span<const SampleHeader> pictures) {
    int first = pictures.front().displayNumber;
    for (const SampleHeader& picture : pictures.subspan(1)) {
        if (!picture.lacksReferences)
            break;
        first = std::min(first, picture.displayNumber);
    }
    return first;
}

} // namespace

DisplayOrder::DisplayOrder(std::span<const SampleHeader> pictures) : mPlaces(pictures.size()) {
    std::vector<Picture> shown;
    FFmpegBridge::DisplaySequence sequences;
    int sequence = 0, firstNumber = 0;
    for (size_t i = 0; i < pictures.size(); ++i) {
        const int last = std::exchange(sequence, sequences.Next(pictures[i]));
        if (sequence != last)
            firstNumber = pictures[i].isBehindCut ? FirstNumberBehindCut(pictures.subspan(i)) : 0;
        if (!pictures[i].lacksReferences)
            shown.push_back({sequence, int64_t(pictures[i].displayNumber) - firstNumber, i});
    }
    std::ranges::sort(shown, {}, [](const Picture& picture) {
        return std::tuple(picture.sequence, picture.number, picture.index);
    });
    for (size_t place = 0; place < shown.size(); ++place)
        mPlaces[shown[place].index] = int64_t(place);
    if (shown.empty())
        return;
    // A gradual refresh has no key picture: those that it hasn't completed count as well.
    const auto whole = std::ranges::find(pictures, false, &SampleHeader::lacksReferences);
    mNumbers = CountWithLost(shown, whole->isKeyFrame ? shown.front().number
                                                      : pictures.front().displayNumber);
}

std::optional<int64_t> DisplayOrder::NextPlace() {
    return mDecoded < mPlaces.size() ? mPlaces[mDecoded++] : std::nullopt;
}

bool DisplayOrder::IsWaiting(int surface) const {
    return std::ranges::any_of(
        mWaiting, [&](const auto& entry) { return entry.second.picture_index == surface; });
}

std::optional<CUVIDPARSERDISPINFO> DisplayOrder::Show(size_t mostWaiting) {
    const auto first = mWaiting.begin();
    if (first == mWaiting.end() || (first->first > mShown && mWaiting.size() < mostWaiting))
        return std::nullopt;
    mShown = std::max(mShown, first->first + 1);
    const CUVIDPARSERDISPINFO picture = first->second;
    mWaiting.erase(first);
    return picture;
}

} // namespace NvidiaVideoSDK
