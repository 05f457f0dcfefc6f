// What video frames have in common, whatever their memory.
#pragma once

#include "Pelmora/IVideoFrame.h"
#include "Tarvel/Frames.h"
#include "Tarvel/Interfaces.h"

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <string_view>

namespace Tarvel {

// For QueryInterface: the one of these interfaces that has the name, or null.
template<typename... Interfaces, typename Frame>
void* FindInterface(Frame* frame, std::string_view name) {
    void* found = nullptr;
    ((name == Interfaces::kInterfaceName && (found = static_cast<Interfaces*>(frame))) || ...);
    return found;
}

// What every frame remembers. Base derives from Pelmora::IVideoFrame and adds the interfaces of its
// kind of frame.
template<typename Base>
class VideoFrameTemplate : public Base {
public:
    quonmediatypes::Rect GetBounds() const override {
        return {0, 0, mOrigin.x + mWidth, mOrigin.y + mHeight};
    }
    bool IsRectNative(const quonmediatypes::Rect& rect) const override {
        return IsRectNativeToFrame(rect, GetBounds(), mFormat);
    }
    quonmediatypes::PixelAspectRatio GetPixelAspectRatio() const override { return mRatio; }
    void SetPixelAspectRatio(const quonmediatypes::PixelAspectRatio& ratio) override {
        mRatio = ratio;
    }
    quonmediatypes::PixelFormat GetPixelFormat() const override { return mFormat; }
    bool IsReadOnly() const override { return mReadOnly; }
    void SetReadOnly() override { mReadOnly = true; }
    quonmediatypes::FieldType GetFieldType() const override { return mFieldType; }
    void SetFieldType(quonmediatypes::FieldType type) override { mFieldType = type; }
    quonmediatypes::AlphaType GetAlphaType() const override { return mFormat.Alpha(); }
    void SetAlphaType(quonmediatypes::AlphaType type) override {
        mFormat = WithAlphaType(mFormat, type);
    }
    bool HasAlpha() const override { return mFormat.HasAlpha(); }
    quonmediatypes::Point GetOrigin() const override { return mOrigin; }
    void SetOrigin(const quonmediatypes::Point& origin) override {
        mWidth += mOrigin.x - origin.x;
        mHeight += mOrigin.y - origin.y;
        mOrigin = origin;
    }
    quonmediatypes::Rect GetRect2() const override { return mRect2; }
    void SetRect2(const quonmediatypes::Rect& rect) override { mRect2 = rect; }
    std::array<int32_t, 3> GetValues() const override { return mValues; }
    void SetValues(const std::array<int32_t, 3>& values) override { mValues = values; }
    int32_t GetOnceValue() const override { return mOnceValue; }
    int32_t SetOnceValue(int32_t value) override {
        int32_t previous = 0;
        mOnceValue.compare_exchange_strong(previous, value);
        return previous;
    }
    bool GetRect3(quonmediatypes::Rect& rect) const override {
        rect = mRect3;
        return true;
    }
    void SetRect3(const quonmediatypes::Rect& rect) override { mRect3 = rect; }
    void ResetRect3() override { mRect3 = GetBounds(); }
    quonmediatypes::color::ColorSpace GetColorSpace() const override { return mColorSpace; }
    void SetColorSpace(const quonmediatypes::color::ColorSpace& colorSpace) override {
        mColorSpace = colorSpace;
    }
    void SetText(const std::string& text) override { mText = text; }
    const std::string& GetText() const override { return mText; }

protected:
    VideoFrameTemplate(const quonmediatypes::PixelFormat& format, int32_t width, int32_t height,
                       const quonmediatypes::PixelAspectRatio& ratio,
                       const quonmediatypes::color::ColorSpace& colorSpace)
        : mFormat(format), mWidth(width), mHeight(height), mRatio(ratio), mColorSpace(colorSpace) {
        mRect2 = mRect3 = GetBounds();
    }

private:
    quonmediatypes::PixelFormat mFormat;
    quonmediatypes::Point mOrigin;
    int32_t mWidth;
    int32_t mHeight;
    quonmediatypes::Rect mRect2;
    quonmediatypes::Rect mRect3;
    quonmediatypes::PixelAspectRatio mRatio;
    bool mReadOnly = false;
    quonmediatypes::FieldType mFieldType = quonmediatypes::FieldType::Progressive;
    std::array<int32_t, 3> mValues{};
    std::atomic<int32_t> mOnceValue{0};
    std::string mText;
    quonmediatypes::color::ColorSpace mColorSpace;
};

// A frame with rows in one block of memory. Base also offers IVideoFrame2DPixelMemoryAccess.
template<typename Base>
class VideoFrameWithRows : public VideoFrameTemplate<Base> {
public:
    uint32_t GetBytesPerPixel() const override {
        return quonmediatypes::GetBytesPerPixel(this->GetPixelFormat());
    }
    int32_t GetRowBytes() const override { return mRowBytes; }
    void* GetField0Address() override { return GetRow(GetFirstRowOfField(0)); }
    void* GetField1Address() override { return GetRow(GetFirstRowOfField(1)); }
    int32_t GetFieldRowBytes() const override { return 2 * mRowBytes; }
    int32_t GetFirstRowOfField(int32_t field) const override {
        using quonmediatypes::FieldType;
        const FieldType type = this->GetFieldType();
        if (type == FieldType::Progressive)
            return field;
        // The first row in memory is the picture's top row or, in other formats, its bottom row.
        const bool startsWithUpper =
            !this->GetPixelFormat().IsBottomRowFirst() || this->GetBounds().bottom % 2 == 1;
        return field ^ int32_t(startsWithUpper != (type == FieldType::UpperFirst));
    }

protected:
    // Without memory all addresses are null.
    VideoFrameWithRows(void* firstRow, int32_t rowBytes, const quonmediatypes::PixelFormat& format,
                       int32_t width, int32_t height, const quonmediatypes::PixelAspectRatio& ratio,
                       const quonmediatypes::color::ColorSpace& colorSpace)
        : VideoFrameTemplate<Base>(format, width, height, ratio, colorSpace),
          mFirstRow(static_cast<std::byte*>(firstRow)), mRowBytes(rowBytes) {}

private:
    void* GetRow(int32_t row) {
        return mFirstRow ? mFirstRow + ptrdiff_t(row) * mRowBytes : nullptr;
    }

    std::byte* const mFirstRow;
    const int32_t mRowBytes;
};

} // namespace Tarvel
