// Where LoadKernel finds kernels.
#pragma once

#include "Dravik/Kernel.h"

namespace Dravik {

// Written in C++, from the table in Kernels/Functions.cpp. Without a function when unknown.
Kernel FindKernelFunction(std::string_view program, std::string_view kernel);

// Written in OpenCL C, and compiled once for each context. Empty when unknown, or when the device
// has no OpenCL context or refuses the program.
std::shared_ptr<_cl_kernel> BuildOpenCLKernel(const Device& device, std::string_view program,
                                              std::string_view kernel);

} // namespace Dravik
