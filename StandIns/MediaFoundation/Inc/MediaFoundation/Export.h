/*
 * Keeps marked functions visible to programs that link the library, even where hidden visibility
 * is the default.
 */
#pragma once

#define MEDIA_FOUNDATION_API __attribute__((visibility("default")))
