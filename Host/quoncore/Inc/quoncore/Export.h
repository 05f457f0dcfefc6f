#pragma once

// On what a shared library of the host offers to others; everything else stays hidden.
#define QUON_API __attribute__((visibility("default")))
