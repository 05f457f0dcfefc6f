#pragma once

// On what the bridge offers to others; everything else stays hidden.
#define FFMPEG_BRIDGE_API __attribute__((visibility("default")))
