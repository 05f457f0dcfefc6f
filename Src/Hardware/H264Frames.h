#pragma once

namespace Wendrix {

// Whether no other frame refers to this access unit, which begins with a four-byte start code.
bool IsNonReferenceH264Frame(const void* data, int size);

} // namespace Wendrix
