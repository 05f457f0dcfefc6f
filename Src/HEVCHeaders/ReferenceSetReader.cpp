/*
 * Turns the bits of a sequence's short-term reference picture sets into records. A set either
 * lists its distances or is predicted from the record just before it, so the sets have to be read
 * in rising order of index. Both ways leave the same layout: the negative distances first and the
 * positive ones behind them, either kind from the nearest picture on. A later prediction relies on
 * that layout and on the two counts.
 */
#include "HEVCHeaders/ReferenceSetReader.h"

#include "HEVCHeaders/CheckedSyntax.h"

#include <algorithm>
#include <array>
#include <iterator>

namespace Wendrix::MfxHwH265Encode {
namespace {

constexpr uint32_t kMostPictures = std::size(ShortTermRPSRecord().pics);
constexpr uint32_t kMostOfAKind = 15;
constexpr uint32_t kFarthestStep = 0x7FFF;

// Narrows and compares: 32767 passes, while 32768 would turn into -32768 and throws.
int16_t CheckDeltaPoc(int32_t deltaPoc) {
    if (deltaPoc != int16_t(deltaPoc))
        throw InvalidSyntax();
    return int16_t(deltaPoc);
}

void ReadPictures(BitstreamReader& reader, ShortTermRPSEntry* pics, uint32_t count,
                  int32_t direction) {
    int32_t deltaPoc = 0;
    for (uint32_t i = 0; i < count; ++i) {
        pics[i].delta_poc_minus1 = GetUE(reader, kFarthestStep);
        pics[i].used_by_curr_pic_sx_flag = reader.GetBit();
        // The steps add up from picture to picture: with direction -1, the codes 0 and 2 give the
        // distances -1 and -4. As each sum is checked before the next step, the 32-bit sum can't
        // overflow.
        deltaPoc += direction * (pics[i].delta_poc_minus1 + 1);
        pics[i].deltaPoc = CheckDeltaPoc(deltaPoc);
    }
}

void ReadExplicitSet(BitstreamReader& reader, ShortTermRPSRecord& set) {
    set.num_negative_pics = GetUE(reader, kMostOfAKind);
    // Both kinds share one array, so the positive pictures get no more than the room that the
    // negative ones leave.
    set.num_positive_pics =
        GetUE(reader, std::min(kMostOfAKind, kMostPictures - set.num_negative_pics));
    ReadPictures(reader, set.pics, set.num_negative_pics, -1);
    ReadPictures(reader, set.pics + set.num_negative_pics, set.num_positive_pics, 1);
}

// The pictures of a set that is predicted from another: that set's pictures and its own, each moved
// by the same distance.
class PredictedPictures {
public:
    // ReadPredictedSet has checked that mCount entries fit. The reference's own picture, at
    // distance 0, joins with the last pair of flags. Distances -1, -3 and 2, moved by -1, become
    // -4, -2, -1 and 1 here, with the flags 1, 0, 3 and 2.
    PredictedPictures(const ShortTermRPSRecord& reference, int32_t deltaRps)
        : mCount(reference.num_negative_pics + reference.num_positive_pics + 1) {
        uint32_t place = 0;
        for (uint32_t j = reference.num_negative_pics; j > 0; --j)
            mInTime[place++] = {j - 1, reference.pics[j - 1].deltaPoc + deltaRps};
        mInTime[place++] = {mCount - 1, deltaRps};
        for (uint32_t j = reference.num_negative_pics; j < mCount - 1; ++j)
            mInTime[place++] = {j, reference.pics[j].deltaPoc + deltaRps};
    }

    // Both kinds are stored from the nearest picture on.
    void Store(ShortTermRPSRecord& set) const {
        // A distance of 0 would be the current picture itself, and neither loop takes it.
        uint32_t stored = 0;
        for (uint32_t i = mCount; i > 0; --i)
            if (mInTime[i - 1].deltaPoc < 0)
                StoreOne(mInTime[i - 1], set, stored);
        if (stored > kMostOfAKind)
            throw InvalidSyntax();
        set.num_negative_pics = stored;
        for (uint32_t i = 0; i < mCount; ++i)
            if (mInTime[i].deltaPoc > 0)
                StoreOne(mInTime[i], set, stored);
        if (stored - set.num_negative_pics > kMostOfAKind)
            throw InvalidSyntax();
        set.num_positive_pics = stored - set.num_negative_pics;
    }

private:
    struct Picture {
        uint32_t flags; // which entry of the set has them
        int32_t deltaPoc;
    };

    // Fills the array from the front while flags further on are still to be read. The results go
    // into other fields than those two flags, so nothing is lost.
    static void StoreOne(const Picture& picture, ShortTermRPSRecord& set, uint32_t& stored) {
        if (!set.pics[picture.flags].use_delta_flag)
            return;
        ShortTermRPSEntry& entry = set.pics[stored++];
        entry.deltaPoc = CheckDeltaPoc(picture.deltaPoc);
        entry.used_by_curr_pic_sx_flag = set.pics[picture.flags].used_by_curr_pic_flag;
    }

    uint32_t mCount;
    std::array<Picture, kMostPictures> mInTime; // the earliest first
};

void ReadPredictedSet(BitstreamReader& reader, const ShortTermRPSRecord& reference,
                      ShortTermRPSRecord& set) {
    set.delta_rps_sign = reader.GetBit();
    set.abs_delta_rps_minus1 = uint16_t(GetUE(reader, kFarthestStep));
    const uint32_t flags = reference.num_negative_pics + reference.num_positive_pics + 1;
    if (flags > kMostPictures)
        throw InvalidSyntax();
    for (uint32_t j = 0; j < flags; ++j) {
        set.pics[j].used_by_curr_pic_flag = reader.GetBit();
        // The second bit is in the stream only behind a 0. Behind a 1 it counts as set, and
        // reading it would shift all that follows.
        set.pics[j].use_delta_flag = set.pics[j].used_by_curr_pic_flag || reader.GetBit();
    }
    const int32_t distance = set.abs_delta_rps_minus1 + 1;
    PredictedPictures(reference, set.delta_rps_sign ? -distance : distance).Store(set);
}

} // namespace

void ReadShortTermRefPicSet(BitstreamReader& reader, ShortTermRPSRecord* sets, uint32_t index) {
    ShortTermRPSRecord& set = sets[index];
    // The first set has no such bit. Its record must come in with the flag at 0, as there is no
    // set before it to predict from.
    if (index > 0)
        set.inter_ref_pic_set_prediction_flag = reader.GetBit();
    if (set.inter_ref_pic_set_prediction_flag)
        ReadPredictedSet(reader, sets[index - 1], set);
    else
        ReadExplicitSet(reader, set);
}

} // namespace Wendrix::MfxHwH265Encode
