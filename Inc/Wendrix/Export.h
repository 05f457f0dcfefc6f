#pragma once

// On what the library offers to its host; everything else stays hidden.
#define WENDRIX_API __attribute__((visibility("default")))
