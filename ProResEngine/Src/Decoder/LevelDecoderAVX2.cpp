// BMI2 shifts by any count in one step.
#include "Decoder/LevelDecoder.h"
#include "Decoder/LevelTables.h"
#include "Syntax/Codebooks.h"

#include <algorithm>
#include <bit>
#include <cstdlib>
#include <cstring>
#include <utility>

#include <Processor/BeginAVX2.h>

#include "Decoder/LevelDecoding.h"

#include <Processor/EndAVX2.h>

constinit const ProResDecoder::LevelDecoder ProResDecoder::kLevelDecoderAVX2 = {DecodeSlices};
