#pragma once

namespace DNxSDK {

// Between the first DNX_Initialize and the last DNX_Finalize.
bool IsInitialized();

} // namespace DNxSDK
