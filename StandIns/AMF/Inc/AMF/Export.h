#pragma once

// On what codecs call, and on what they and the runtime must know as one type.
#define AMF_API __attribute__((visibility("default")))
