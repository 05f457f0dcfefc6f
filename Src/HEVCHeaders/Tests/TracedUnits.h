// What FFmpeg reads from headers: each syntax element by its name
#pragma once

#include "CodecTest.h"

#include <map>

using Elements = std::map<std::string, int64_t>;
// Of a record whose field has the element's name
#define ELEMENT(record, name)                                                                      \
    { #name, int64_t((record).name) }

// The units of the stream's pictures. FFmpeg itself checks the elements that can have but one
// value, and they are left out here. Flags with an index make one number, the first in the highest
// bit; a name that comes again gets a stroke.
std::vector<Elements> TraceUnits(const Bytes& stream);

// What every unit begins with
Elements HeaderElements(int nal_unit_type);

template<class... Sets>
Elements Join(const Sets&... sets) {
    Elements all;
    (all.insert(sets.begin(), sets.end()), ...);
    return all;
}

void ExpectElements(const Elements& actual, const Elements& expected);
