#pragma once

#define MAINCONCEPT_API __attribute__((visibility("default")))

// Only travels through: the encoders and multiplexers need nothing of their caller.
struct mc_callbacks;
