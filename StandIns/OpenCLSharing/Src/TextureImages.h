// The entries for Direct3D textures.
#pragma once

#include <string_view>

namespace OpenCLSharing {

// Null for a name that the extension doesn't have.
void* FindSharingEntry(std::string_view name);

} // namespace OpenCLSharing
