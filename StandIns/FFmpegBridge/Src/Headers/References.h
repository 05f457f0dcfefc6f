// The pictures that an H.264 stream keeps for later ones to refer to, and which of them are right.
#pragma once

#include "FFmpegBridge/StreamHeader.h"
#include "Headers/SliceHeader.h"

namespace FFmpegBridge {

class References {
public:
    // The next picture comes from elsewhere.
    void Restart();

    // The next picture in decoding order, from its first slice. How many references are missing in
    // front of it.
    int Begin(const SliceHeader& slice, const SampleHeader& header, const SequenceSet& sequence);
    // Whether all that a slice of this picture may refer to is there and right.
    bool AreRight(const SliceHeader& slice) const;
    bool AreAllRight() const;
    // The picture that began last isn't.
    void Spoil() { mIsRight = false; }
    // Those before it aren't.
    void SpoilFormer();
    // The decoder has dropped those.
    void ForgetFormer();
    // What isn't right, no later picture needs.
    void TrustAll();

private:
    struct Frame {
        int number = 0;                // as slices count references
        std::optional<int> longNumber; // of those that stay until the stream says otherwise
        int displayNumber = 0;
        uint8_t fields = kBothFields; // that are kept
        bool isRight = true;
        bool isUnknown = false;   // from before the first picture
        bool isMadeUp = false;    // by the decoder, in a lost one's place
        bool isUnnoticed = false; // lost, but the decoder has nothing in its place

        int64_t WrappedNumber(const SliceHeader& slice) const;
    };
    using List = std::vector<const Frame*>;

    static constexpr uint8_t kUpperField = 1, kLowerField = 2, kBothFields = 3;
    static uint8_t FieldsOf(const SliceHeader& slice);

    void FillGap(const SliceHeader& slice, int lost, const SequenceSet& sequence);
    void Keep();
    void Take(const SliceHeader& slice, const ReferenceStep& step, Frame& current);
    void Remove(const SliceHeader& slice, int64_t number, bool isLong);
    void Add(const SliceHeader& slice, const Frame& added); // the oldest one makes room
    List UsualList(const SliceHeader& slice, size_t list) const;
    bool ChangeList(const SliceHeader& slice, size_t list, List& frames) const;

    std::vector<Frame> mFrames; // in decoding order
    SliceHeader mSlice;         // of the picture that began last
    int mDisplayNumber = 0;
    bool mIsSecondField = false;
    bool mIsRight = true;
    bool mHasBegun = false;
    size_t mMostFrames = 1;
    std::optional<int> mLastNumber; // of a reference
};

} // namespace FFmpegBridge
