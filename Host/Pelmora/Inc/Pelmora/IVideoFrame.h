#pragma once

#include "quoncore/classref.h"
#include "quonmediatypes/ColorSpace.h"
#include "quonmediatypes/MediaTypes.h"
#include "quonmediatypes/PixelFormat.h"

#include <array>
#include <cstdint>
#include <string>
#include <string_view>

namespace Pelmora {

// A picture of the host. Its memory is reached through the interfaces of Tarvel/Interfaces.h, since
// not every frame has memory that the processor sees.
class QUON_API IVideoFrame : public virtual quoncore::classref::Unknown {
public:
    static constexpr std::string_view kInterfaceName = "Pelmora::IVideoFrame";

    // From (0, 0) to the far corner of the picture.
    virtual quonmediatypes::Rect GetBounds() const = 0;
    // Whether the part starts and ends on whole chroma samples.
    virtual bool IsRectNative(const quonmediatypes::Rect& rect) const = 0;
    virtual quonmediatypes::PixelAspectRatio GetPixelAspectRatio() const = 0;
    virtual void SetPixelAspectRatio(const quonmediatypes::PixelAspectRatio& ratio) = 0;
    virtual quonmediatypes::PixelFormat GetPixelFormat() const = 0;
    virtual bool IsReadOnly() const = 0;
    virtual void SetReadOnly() = 0; // for good
    virtual quonmediatypes::FieldType GetFieldType() const = 0;
    virtual void SetFieldType(quonmediatypes::FieldType type) = 0;
    virtual quonmediatypes::AlphaType GetAlphaType() const = 0;
    // Renames the pixel format; the pixels stay.
    virtual void SetAlphaType(quonmediatypes::AlphaType type) = 0;
    virtual bool HasAlpha() const = 0;
    virtual quonmediatypes::Point GetOrigin() const = 0;
    virtual void SetOrigin(const quonmediatypes::Point& origin) = 0; // the far corner stays
    virtual quonmediatypes::Rect GetRect2() const = 0;
    virtual void SetRect2(const quonmediatypes::Rect& rect) = 0;
    virtual std::array<int32_t, 3> GetValues() const = 0;
    virtual void SetValues(const std::array<int32_t, 3>& values) = 0;
    virtual int32_t GetOnceValue() const = 0;
    // Keeps the first value that isn't 0; answers the one before.
    virtual int32_t SetOnceValue(int32_t value) = 0;
    // A new frame of the same size and format. Its pixels are not copied.
    virtual quoncore::classref::InterfaceRef<IVideoFrame> CloneFrame() = 0;
    virtual bool GetRect3(quonmediatypes::Rect& rect) const = 0;
    virtual void SetRect3(const quonmediatypes::Rect& rect) = 0;
    virtual void ResetRect3() = 0; // to the bounds
    virtual quonmediatypes::color::ColorSpace GetColorSpace() const = 0;
    virtual void SetColorSpace(const quonmediatypes::color::ColorSpace& colorSpace) = 0;
    virtual void SetText(const std::string& text) = 0;
    virtual const std::string& GetText() const = 0;
};

} // namespace Pelmora
