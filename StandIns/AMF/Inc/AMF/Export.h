#pragma once

// On what runtime and codecs must know as one type.
#define AMF_API __attribute__((visibility("default")))
