/*
 * Keeps what it marks visible outside a shared library, even when other symbols are hidden.
 */
#pragma once

#define KAKADU_API __attribute__((visibility("default")))
