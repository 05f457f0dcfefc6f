// QuickTime Animation frames of depth 24 and 32: rows of runs and literals. Pictures are 'argb'.
//
//     u32  frame size; bit 30 is a flag that carries nothing
//     u16  0x0008: a range of lines follows: u16 first line, u16 -, u16 count, u16 -
//     lines, top row first, each:  skip byte n: n - 1 pixels stay; 0 ends the frame
//                                  1 to 127: that many pixels       -2 to -128: one pixel, repeated
//                                  0: another skip byte             -1: end of the line
#pragma once

#include "Framework/PixelRows.h"

#include <cstddef>
#include <cstdint>
#include <span>

namespace Wendrix::Animation {

// Opaque 'argb' pixels from red, green and blue bytes.
void AddOpaqueAlpha(const uint8_t* rgb, int count, uint8_t* argb);

// Code one row and return the end of what was written: the skip byte and the packets, without the
// end code. Depth 24 ignores alpha.
uint8_t* EncodeRLELine24(const uint8_t* row, int width, uint8_t* output);
uint8_t* EncodeRLELine32(const uint8_t* row, int width, uint8_t* output);

// 0 when the size field can't hold it.
size_t LargestFrame(int width, int height, bool hasAlpha);

// Writes every row in full and returns the frame's size.
size_t WriteFrame(const uint8_t* topRow, ptrdiff_t rowStep, int width, int height, bool hasAlpha,
                  uint8_t* output);

// Whether a frame of a stream with delta frames is cut off, or has codes that leave their line.
bool IsDamagedDelta(std::span<const uint8_t> frame, int depth, int width, int height);

enum class FrameResult {
    Complete,
    Unreadable, // nothing was decoded
    Damaged,    // the rows before the damage were
};

// Pixels that the frame doesn't mention stay as they are. One that mentions none is unreadable: as
// a key frame it would be a picture of nothing.
FrameResult ReadFrame(std::span<const uint8_t> frame, int depth, Framework::PixelRows rows,
                      int width, int height);

} // namespace Wendrix::Animation
