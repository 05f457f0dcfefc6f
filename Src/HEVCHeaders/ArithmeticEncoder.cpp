// The writer's arithmetic encoder: ITU-T H.265, 9.3.4.5 and on.
#include "HEVCHeaders/BitstreamWriter.h"

#include <algorithm>
#include <array>

namespace Wendrix::MfxHwH265Encode {
namespace {

constexpr int kStates = 64;
constexpr uint8_t kMoreProbable = 0x40; // this symbol's bit in a context

// The less probable symbol's share of the range, by state and by the range's two upper bits
constexpr uint8_t kRangeTabLps[kStates][4] = {
    {128, 176, 208, 240}, {128, 167, 197, 227}, {128, 158, 187, 216}, {123, 150, 178, 205},
    {116, 142, 169, 195}, {111, 135, 160, 185}, {105, 128, 152, 175}, {100, 122, 144, 166},
    {95, 116, 137, 158},  {90, 110, 130, 150},  {85, 104, 123, 142},  {81, 99, 117, 135},
    {77, 94, 111, 128},   {73, 89, 105, 122},   {69, 85, 100, 116},   {66, 80, 95, 110},
    {62, 76, 90, 104},    {59, 72, 86, 99},     {56, 69, 81, 94},     {53, 65, 77, 89},
    {51, 62, 73, 85},     {48, 59, 69, 80},     {46, 56, 66, 76},     {43, 53, 63, 72},
    {41, 50, 59, 69},     {39, 48, 56, 65},     {37, 45, 54, 62},     {35, 43, 51, 59},
    {33, 41, 48, 56},     {32, 39, 46, 53},     {30, 37, 43, 50},     {29, 35, 41, 48},
    {27, 33, 39, 45},     {26, 31, 37, 43},     {24, 30, 35, 41},     {23, 28, 33, 39},
    {22, 27, 32, 37},     {21, 26, 30, 35},     {20, 24, 29, 33},     {19, 23, 27, 31},
    {18, 22, 26, 30},     {17, 21, 25, 28},     {16, 20, 23, 27},     {15, 19, 22, 25},
    {14, 18, 21, 24},     {14, 17, 20, 23},     {13, 16, 19, 22},     {12, 15, 18, 21},
    {12, 14, 17, 20},     {11, 14, 16, 19},     {11, 13, 15, 18},     {10, 12, 15, 17},
    {10, 12, 14, 16},     {9, 11, 13, 15},      {9, 11, 12, 14},      {8, 10, 12, 14},
    {8, 9, 11, 13},       {7, 9, 11, 12},       {7, 9, 10, 12},       {7, 8, 10, 11},
    {6, 8, 9, 11},        {6, 7, 9, 10},        {6, 7, 8, 9},         {2, 2, 2, 2},
};

// The state after the less probable symbol
constexpr uint8_t kTransIdxLps[kStates] = {
    0,  0,  1,  2,  2,  4,  4,  5,  6,  7,  8,  9,  9,  11, 11, 12, 13, 13, 15, 15, 16, 16,
    18, 18, 19, 19, 21, 21, 22, 22, 23, 24, 24, 25, 26, 26, 27, 27, 28, 29, 29, 30, 30, 30,
    31, 32, 32, 33, 33, 33, 34, 34, 35, 35, 35, 36, 36, 36, 37, 37, 37, 38, 38, 63,
};

using ContextTable = std::array<uint8_t, 2 * kStates>;

// What each context becomes after this bin
constexpr ContextTable MakeTransitions(bool bin) {
    ContextTable next{};
    for (int context = 0; context < 2 * kStates; ++context) {
        const int state = context % kStates;
        const bool moreProbable = context & kMoreProbable;
        if (bin == moreProbable) // state 63 never changes, and 62 is the last that others reach
            next[context] = uint8_t(state < 62 ? context + 1 : context);
        else
            next[context] =
                uint8_t(kTransIdxLps[state] | (moreProbable != (state == 0) ? kMoreProbable : 0));
    }
    return next;
}
constexpr ContextTable kNextContext[2] = {MakeTransitions(false), MakeTransitions(true)};

} // namespace

Status BitstreamWriter::InitArithmeticEncoder() {
    range = 510;
    low = 0;
    bitsOutstanding = 0;
    binCount = 0;
    firstBitFlag = true;
    return Status::Success;
}

void BitstreamWriter::EncodeDecision(uint8_t* context, uint8_t bin) {
    const uint32_t lessProbable = kRangeTabLps[*context % kStates][range >> 6 & 3];
    range -= lessProbable;
    if (bool(bin) != bool(*context & kMoreProbable)) {
        low += range;
        range = lessProbable;
    }
    *context = kNextContext[bool(bin)][*context];
    RenormE();
    ++binCount;
}

void BitstreamWriter::EncodeBypass(uint8_t bin) {
    low <<= 1;
    if (bin)
        low += range;
    if (low >= 1024) {
        PutBitOutstanding(1);
        low -= 1024;
    } else if (low < 512) {
        PutBitOutstanding(0);
    } else {
        low -= 512;
        ++bitsOutstanding;
    }
    ++binCount;
}

void BitstreamWriter::EncodeTerminateAndFlush() {
    range -= 2;
    low += range;
    range = 2;
    RenormE();
    PutBitOutstanding(low >> 9 & 1);
    PutBit(low >> 8 & 1);
    PutStopBitAndAlign(false);
    ++binCount;
}

void BitstreamWriter::RenormE() {
    for (; range < 256; range <<= 1, low <<= 1)
        if (low < 256) {
            PutBitOutstanding(0);
        } else if (low >= 512) {
            low -= 512;
            PutBitOutstanding(1);
        } else {
            low -= 256;
            ++bitsOutstanding;
        }
}

// Writes a bit that is certain now, and after it those whose value depended on a carry.
void BitstreamWriter::PutBitOutstanding(uint8_t bit) {
    if (firstBitFlag)
        firstBitFlag = false;
    else
        PutBit(bit);
    for (; bitsOutstanding > 0; --bitsOutstanding)
        PutBit(1 - bit);
}

} // namespace Wendrix::MfxHwH265Encode
