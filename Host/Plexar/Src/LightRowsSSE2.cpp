/*
 * Builds the SSE2 table of the shared row passes from lanes of four floats, and chooses between it
 * and the AVX2 table at run time.
 */
#include "FourLanes.h"
#include "LightRowsPasses.h"

#include <Processor/InstructionSet.h>

namespace Plexar {

namespace {

struct Lanes : FourLanes {
    static Floats Load(const float* from) { return _mm_loadu_ps(from); }
    static void Store(float* to, Floats values) { _mm_storeu_ps(to, values); }
    static void Transpose(Floats (&rows)[4]) {
        _MM_TRANSPOSE4_PS(rows[0], rows[1], rows[2], rows[3]);
    }
};

} // namespace

constinit const LightRows kLightRowsSSE2 = LightRowsForm<Lanes>::kRows;

const LightRows& GetLightRows() {
    // Chosen once, on the first call, which C++ makes safe across threads. The AVX2 code must not
    // run on a processor without it.
    static const LightRows& rows =
        Processor::AvailableInstructionSet() == Processor::InstructionSet::AVX2 ? kLightRowsAVX2
                                                                                : kLightRowsSSE2;
    return rows;
}

} // namespace Plexar
