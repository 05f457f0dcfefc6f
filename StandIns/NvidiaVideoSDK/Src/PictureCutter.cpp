#include "PictureCutter.h"

#include <algorithm>
#include <utility>

namespace NvidiaVideoSDK {

using namespace FFmpegBridge;

namespace {

// What damaged streams call parameter sets must not fill the memory.
constexpr size_t kLongestSet = 16384;

} // namespace

PictureCutter::PictureCutter(VideoCodec codec)
    : mCodec(codec), mHeader(StreamHeader::Open(CodecName(codec))) {}

void PictureCutter::KeepSet(const StreamUnit& unit) {
    if (unit.set && unit.bytes.size() <= kLongestSet)
        mSets[*unit.set].assign(unit.bytes.begin(), unit.bytes.end());
}

void PictureCutter::AppendSets(std::vector<uint8_t>& bytes) const {
    for (const auto& [place, set] : mSets)
        bytes.insert(bytes.end(), set.begin(), set.end());
}

void PictureCutter::Cut(std::span<const uint8_t> packet, int64_t time, const Callback& callback) {
    Part part;
    StreamUnits units(mCodec, packet);
    while (const std::optional<StreamUnit> unit = units.Next()) {
        if (part.hasSlices && unit->role != UnitRole::Other) {
            if (!Finish(part, time, callback))
                return;
            part = {};
        }
        const uint8_t* const begin = part.bytes.empty() ? unit->bytes.data() : part.bytes.data();
        part.bytes = {begin, unit->bytes.data() + unit->bytes.size()};
        part.hasSlices |= unit->role == UnitRole::FirstSlice;
        if (unit->role == UnitRole::ParameterSet) {
            part.hasSets = true;
            KeepSet(*unit);
        }
    }
    Finish(part, time, callback);
}

void PictureCutter::End(const Callback& callback) {
    EndField(callback);
}

bool PictureCutter::Finish(const Part& part, int64_t time, const Callback& callback) {
    if (part.bytes.empty())
        return true;
    const std::optional<SampleHeader> header = mHeader->Read(part.bytes);
    mHasNewSets |= part.hasSets && !part.hasSlices;
    if (!header || !mHeader->Format())
        return true;
    if (header->isSingleField)
        return FinishField(part.bytes, *header, time, callback);
    return EndField(callback) &&
           Deliver({.bytes = part.bytes, .header = *header, .time = time}, callback);
}

bool PictureCutter::FinishField(std::span<const uint8_t> field, const SampleHeader& header,
                                int64_t time, const Callback& callback) {
    const bool isAgain = field.size() <= mFields.size() &&
                         std::ranges::equal(field, std::span(mFields).last(field.size()));
    bool goesOn = true;
    if (!isAgain && header.isSecondField && !mFields.empty() && !mAreBoth) {
        mFields.insert(mFields.end(), field.begin(), field.end());
        mAreBoth = true;
    } else if (!isAgain) {
        mFieldHeader.isReference &= !header.isIDR; // later pictures refer to none before it
        goesOn = EndField(callback);
        mFields.assign(field.begin(), field.end());
        mFieldHeader = header;
    }
    mFieldTime = time; // of the sample that completes the picture
    return goesOn && (!mAreBoth || Deliver({mFields, mFieldHeader, false, time}, callback));
}

bool PictureCutter::EndField(const Callback& callback) {
    const std::vector<uint8_t> field = std::exchange(mFields, {});
    if (std::exchange(mAreBoth, false) || field.empty())
        return true;
    return Deliver({field, mFieldHeader, true, mFieldTime}, callback);
}

bool PictureCutter::Deliver(CodedPicture picture, const Callback& callback) {
    picture.needsSets = std::exchange(mHasNewSets, false);
    return callback(picture);
}

} // namespace NvidiaVideoSDK
