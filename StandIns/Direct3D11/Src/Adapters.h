#pragma once

#include "Direct3D11/Machine.h"

#include <optional>

namespace Direct3D {

std::optional<Adapter> FindAdapter(size_t index);
COM::Ref<IDXGIAdapter1> MakeAdapter(const Adapter& values);
// What MakeAdapter has got; empty for another's object.
std::optional<Adapter> GetValues(IDXGIAdapter* adapter);

} // namespace Direct3D
