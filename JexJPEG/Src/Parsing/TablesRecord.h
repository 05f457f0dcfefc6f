#pragma once

#include "JexJPEG/Records.h"
#include "Parsing/Segments.h"

namespace JexJPEG::Impl {

// The tables as the caller's record shows them: those of the frame, and those of the last scan.
void FillTablesRecord(const ParsedStream& stream, JexJPEGTables& tables);

} // namespace JexJPEG::Impl
