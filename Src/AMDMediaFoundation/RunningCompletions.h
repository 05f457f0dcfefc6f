// Completion functions that run just now, of all decoders. One that holds the last reference to its
// decoder ends it: then only the end of the host's session can wait for the function, and for what
// it has captured.
#pragma once

namespace Wendrix::AMDMediaFoundation {

// On the thread that calls the function. Whoever doesn't leave does so when the thread exits.
void EnterCompletion();
void LeaveCompletion();

// Until all have left that have entered so far, but for the calling thread. Decoders may play on.
void WaitForRunningCompletions();

} // namespace Wendrix::AMDMediaFoundation
