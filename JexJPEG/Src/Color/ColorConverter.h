// The caller's pixels become the samples of a frame's components, in blocks for the forward
// transform.
#pragma once

#include "Kernels/SourceColors.h"
#include "Syntax/Headers.h"

#include <JexJPEG/Records.h>

#include <cstdint>

namespace JexJPEG::Impl {

// MCUs of one MCU row: every step-th from the first one on.
struct McuRange {
    uint32_t first = 0;
    uint32_t count = 0;
    uint32_t step = 1;
};

// Any sampling factors: each sample is the average of the pixels that it covers. Beyond the right
// and lower edge the last column and row go on. Any number of threads may convert at once.
class ColorConverter {
public:
    // eJexJPEGColorRGB becomes Y'CbCr; eJexJPEGColorFourComponents (CMYK) and
    // eJexJPEGColorInvertedCMYK become YCCK; grey and native components stay as they are. The frame
    // has as many components as the type needs.
    ColorConverter(const FrameHeader& frame, uint32_t colorType, bool vectorKernels);

    // The layout is for the pixel at column 0 of the MCU row's first row. Component by component,
    // the blocks of these MCUs follow each other as BlockIndex orders them.
    void ConvertRows(const JexJPEGPlaneLayout& pixels, uint32_t firstRow, const McuRange& mcus,
                     int16_t* const* blocks) const;

private:
    static constexpr uint32_t kTileBlocks = 48;
    // Some MCUs at the frame's full resolution, by channel.
    struct Tile {
        alignas(64) uint8_t channels[4][64 * kTileBlocks];
    };

    // How a component's samples come about.
    struct Component {
        FrameComponent coded;
        uint32_t columnsCovered = 1, rowsCovered = 1; // by one sample
        SampleKernel convert = nullptr;
        uint8_t firstChannel = 0, channelCount = 1;
        uint8_t inversion = 0; // 255 for inverted channels

        uint32_t PixelsCovered() const { return columnsCovered * rowsCovered; }
        bool SharesAverages(const Component& other) const;
    };

    void ChooseKernels(uint32_t colorType);
    void SplitRows(const JexJPEGPlaneLayout& pixels, uint32_t firstRow, uint32_t firstMcu,
                   uint32_t mcuCount, uint32_t tileMcu, Tile& tile) const;
    void AverageChannels(const Component& component, uint32_t mcuCount, const Tile& tile,
                         Tile& averages) const;
    void AverageBlock(const Component& component, const uint8_t* first, uint8_t* to) const;

    const SourceColorsTable& mKernels;
    FrameHeader mFrame;
    Component mComponents[kMaxComponents];
    bool mRoundsAverages = true;              // otherwise they are cut off
    uint16_t mGroupOffsets[kTileBlocks] = {}; // of eight pixels in a tile's first row
};

} // namespace JexJPEG::Impl
