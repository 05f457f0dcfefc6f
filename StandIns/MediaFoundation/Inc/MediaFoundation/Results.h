// Failures that the platform's entries and transforms answer, beside the ones that all objects
// have.
#pragma once

#include "MediaFoundation/Export.h"

#include <COM/Unknown.h>

constexpr HRESULT MF_E_TRANSFORM_NEED_MORE_INPUT = HRESULT(0xC00D6D72);
constexpr HRESULT MF_E_TRANSFORM_STREAM_CHANGE = HRESULT(0xC00D6D61);
constexpr HRESULT MF_E_NOTACCEPTING = HRESULT(0xA0000001); // fetch the output first

namespace MediaFoundation {

constexpr HRESULT kNotStarted = HRESULT(0xA0000010); // COM or Media Foundation
constexpr HRESULT kOtherMode = HRESULT(0xA0000011);  // COM runs in another one on this thread
constexpr HRESULT kUnknownClass = HRESULT(0xA0000012);
constexpr HRESULT kNoSuchValue = HRESULT(0xA0000013);
constexpr HRESULT kOtherKind = HRESULT(0xA0000014); // of value, or a blob of another size
constexpr HRESULT kNoMoreTypes = HRESULT(0xA0000015);
constexpr HRESULT kRefusedType = HRESULT(0xA0000016);
constexpr HRESULT kTypeNotSet = HRESULT(0xA0000017);
constexpr HRESULT kBadData = HRESULT(0xA0000018); // damaged, or not what was announced
constexpr HRESULT kNoDevice = HRESULT(0xA0000019);

} // namespace MediaFoundation
