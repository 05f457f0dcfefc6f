// For hosts, tests and the other layers: the machine's adapters, and where a texture's bytes lie.
#pragma once

#include "Direct3D11/D3D11.h"

#include <COM/Ref.h>
#include <quoncore/modules.h>

#include <functional>
#include <set>
#include <string>
#include <vector>

#define DIRECT3D_API __attribute__((visibility("default")))

namespace Direct3D {

struct Adapter {
    uint32_t vendorId = 0; // 0x8086, or whose the card is
    std::u16string name = u"Graphics adapter";
    uint64_t memorySize = uint64_t(1) << 30;
};

// What EnumAdapters1 gives from now on, in this order. One adapter until somebody says otherwise;
// with none, no device can be made.
DIRECT3D_API void SetAdapters(std::vector<Adapter> adapters);

// On the first adapter, as D3D11CreateDevice makes it. Empty without an adapter.
DIRECT3D_API COM::Ref<ID3D11Device> CreateDevice();

// One picture of a texture. Planes follow each other: the chroma of NV12 and P010 starts after
// `rows` luma rows, in rows of the same length.
struct PictureMemory {
    void* address = nullptr;
    uint32_t rowPitch = 0;
    uint32_t rows = 0; // of the first plane
};
// The layers' own road into a texture, as a card's engines have it: nothing is mapped or checked
// for its usage. Empty for another's texture or an index past the end.
DIRECT3D_API PictureMemory TextureMemory(ID3D11Texture2D* texture, uint32_t subresource);

// What callers did wrong since the last call, where the interface has no answer for it: a driver
// would crash, or leave a picture as it was. Empty at the end of a clean test.
DIRECT3D_API std::set<std::string, std::less<>> TakeMessages();

// For InstallModule.
DIRECT3D_API quoncore::utility::ModuleEntries D3D11Entries();
DIRECT3D_API quoncore::utility::ModuleEntries DXGIEntries();

} // namespace Direct3D
