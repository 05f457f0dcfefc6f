#pragma once

namespace quoncore::config {

void HoldHeavyInitTasks();    // until the initialisers' bodies have run
void ReleaseHeavyInitTasks(); // and from now on start each at once

} // namespace quoncore::config
