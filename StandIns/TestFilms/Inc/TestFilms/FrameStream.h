// H.264 that shows its pictures as they come, between references also some that no other needs. No
// encoder here writes that.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

namespace TestFilms {

enum class FrameRole : uint8_t {
    Reference,
    Droppable,
    NewBeginning, // a reference behind which all numbers begin anew, but no IDR picture
};

// A sample for each; the first one is an IDR picture with its parameter sets.
std::vector<std::vector<uint8_t>> MakeFrameStream(std::span<const FrameRole> roles);

} // namespace TestFilms
