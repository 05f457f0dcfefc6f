#include "Color/ColorConverter.h"

#include <algorithm>

namespace JexJPEG::Impl {

bool ColorConverter::Component::SharesAverages(const Component& other) const {
    return firstChannel == other.firstChannel && columnsCovered == other.columnsCovered &&
           rowsCovered == other.rowsCovered;
}

ColorConverter::ColorConverter(const FrameHeader& frame, uint32_t colorType, bool vectorKernels)
    : mKernels(ChooseSourceColors(vectorKernels)), mFrame(frame) {
    for (int i = 0; i < frame.componentCount; ++i) {
        const FrameComponent& coded = frame.components[i];
        Component& component = mComponents[i];
        component.coded = coded;
        component.columnsCovered = frame.maxHorizontal / coded.horizontal;
        component.rowsCovered = frame.maxVertical / coded.vertical;
    }
    ChooseKernels(colorType);

    const uint32_t mcuBlocks = uint32_t(frame.maxHorizontal) * frame.maxVertical;
    for (uint32_t group = 0; group < kTileBlocks / frame.maxVertical; ++group)
        mGroupOffsets[group] =
            uint16_t(64 * (group / frame.maxHorizontal * mcuBlocks + group % frame.maxHorizontal));
}

void ColorConverter::ChooseKernels(uint32_t colorType) {
    for (uint8_t i = 0; i < mFrame.componentCount; ++i) {
        mComponents[i].convert = mKernels.copy;
        mComponents[i].firstChannel = i;
    }
    if (colorType == eJexJPEGColorGrey || colorType == eJexJPEGColorNative)
        return;
    const SampleKernel kernels[3] = {mKernels.luma, mKernels.blueDifference,
                                     mKernels.redDifference};
    for (int i = 0; i < 3; ++i) {
        mComponents[i].convert = kernels[i];
        mComponents[i].firstChannel = 0;
        mComponents[i].channelCount = 3;
        // Colours are what inks leave.
        mComponents[i].inversion = colorType == eJexJPEGColorFourComponents ? 255 : 0;
    }
    if (colorType == eJexJPEGColorInvertedCMYK)
        mComponents[3].inversion = 255;
    mRoundsAverages = colorType == eJexJPEGColorRGB;
}

void ColorConverter::ConvertRows(const JexJPEGPlaneLayout& pixels, uint32_t firstRow,
                                 const McuRange& mcus, int16_t* const* blocks) const {
    const uint32_t tileMcus = kTileBlocks / (mFrame.maxHorizontal * mFrame.maxVertical);
    Tile tile, averages;
    for (uint32_t done = 0; done < mcus.count; done += tileMcus) {
        const uint32_t count = std::min(tileMcus, mcus.count - done);
        if (mcus.step == 1)
            SplitRows(pixels, firstRow, mcus.first + done, count, 0, tile);
        else
            for (uint32_t i = 0; i < count; ++i)
                SplitRows(pixels, firstRow, mcus.first + (done + i) * mcus.step, 1, i, tile);

        const Component* averaged = nullptr;
        for (int i = 0; i < mFrame.componentCount; ++i) {
            const Component& component = mComponents[i];
            const bool hasAverages = component.PixelsCovered() > 1;
            if (hasAverages && !(averaged && averaged->SharesAverages(component))) {
                AverageChannels(component, count, tile, averages);
                averaged = &component;
            }
            ChannelBlocks channels = {{}, component.inversion};
            for (int j = 0; j < component.channelCount; ++j)
                channels.channels[j] =
                    (hasAverages ? averages : tile).channels[component.firstChannel + j];
            const size_t blockCount = component.coded.BlocksPerMcu();
            component.convert(blocks[i] + 64 * blockCount * done, channels, blockCount * count);
        }
    }
}

// Places MCUs of the frame from a tile's MCU on.
void ColorConverter::SplitRows(const JexJPEGPlaneLayout& pixels, uint32_t firstRow,
                               uint32_t firstMcu, uint32_t mcuCount, uint32_t tileMcu,
                               Tile& tile) const {
    const uint32_t groupCount = mcuCount * mFrame.maxHorizontal;
    const uint32_t firstColumn = 8 * firstMcu * mFrame.maxHorizontal;
    const uint32_t pixelCount = std::min(mFrame.width - firstColumn, 8 * groupCount);
    const uint32_t lastRow = mFrame.height - 1 - firstRow;

    PixelGroups groups = {
        {}, mFrame.componentCount, pixels.columnStep,
        0,  pixelCount / 8,        firstColumn + pixelCount / 8 * 8 == mFrame.width};
    GroupPlaces places = {{}, mGroupOffsets + tileMcu * mFrame.maxHorizontal};
    for (uint32_t row = 0; row < 8u * mFrame.maxVertical; row += 2) {
        const int64_t from =
            std::min(row, lastRow) * pixels.rowStep + int64_t{firstColumn} * pixels.columnStep;
        groups.secondRow = row < lastRow ? pixels.rowStep : 0; // the last row goes on, too
        for (int i = 0; i < mFrame.componentCount; ++i) {
            groups.channels[i] = pixels.planes[i] + from;
            places.channels[i] =
                tile.channels[i] + 64 * (row / 8 * mFrame.maxHorizontal) + row % 8 * 8;
        }
        mKernels.splitPixels(groups, places);
        // The last column goes on to the end of the MCU.
        for (uint32_t x = pixelCount / 8 * 8; x < 8 * groupCount; ++x)
            for (int i = 0; i < mFrame.componentCount; ++i) {
                const uint8_t* const pixel =
                    groups.channels[i] + std::min(x, pixelCount - 1) * size_t{pixels.columnStep};
                uint8_t* const place = places.channels[i] + places.offsets[x / 8] + x % 8;
                place[0] = pixel[0];
                place[8] = pixel[groups.secondRow];
            }
    }
}

void ColorConverter::AverageChannels(const Component& component, uint32_t mcuCount,
                                     const Tile& tile, Tile& averages) const {
    const uint32_t mcuBlocks = mFrame.maxHorizontal * mFrame.maxVertical;
    for (int i = component.firstChannel; i < component.firstChannel + component.channelCount; ++i) {
        uint8_t* to = averages.channels[i];
        for (uint32_t mcu = 0; mcu < mcuCount; ++mcu)
            for (uint32_t row = 0; row < component.coded.vertical; ++row)
                for (uint32_t column = 0; column < component.coded.horizontal; ++column, to += 64) {
                    const uint32_t first = mcu * mcuBlocks +
                                           row * component.rowsCovered * mFrame.maxHorizontal +
                                           column * component.columnsCovered;
                    AverageBlock(component, tile.channels[i] + 64 * first, to);
                }
    }
}

// One block from those that it covers, the first of which is given.
void ColorConverter::AverageBlock(const Component& component, const uint8_t* first,
                                  uint8_t* to) const {
    const uint32_t blockRow = 64 * mFrame.maxHorizontal;
    const uint32_t area = component.PixelsCovered();
    const uint32_t rounding = mRoundsAverages ? area / 2 : 0;
    if (component.columnsCovered == 2 && component.rowsCovered <= 2) {
        const uint8_t* const lower = first + (component.rowsCovered - 1) * blockRow;
        const uint8_t* const from[4] = {first, first + 64, lower, lower + 64};
        const auto average =
            component.rowsCovered == 2 ? mKernels.averageQuads : mKernels.averagePairs;
        return average(to, from, uint8_t(rounding));
    }
    for (uint32_t row = 0; row < 8; ++row)
        for (uint32_t column = 0; column < 8; ++column) {
            uint32_t sum = rounding;
            for (uint32_t y = row * component.rowsCovered; y < (row + 1) * component.rowsCovered;
                 ++y)
                for (uint32_t x = column * component.columnsCovered;
                     x < (column + 1) * component.columnsCovered; ++x)
                    sum += first[y / 8 * blockRow + x / 8 * 64 + y % 8 * 8 + x % 8];
            *to++ = uint8_t(sum / area);
        }
}

} // namespace JexJPEG::Impl
