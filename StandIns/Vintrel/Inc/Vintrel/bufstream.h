#pragma once

#include <quoncore/Export.h>

// What the MainConcept SDK passes around as a shared object.
struct QUON_API bufstream {
    bufstream() = default;
    bufstream(const bufstream&) = delete;
    bufstream& operator=(const bufstream&) = delete;
    virtual ~bufstream();
};
