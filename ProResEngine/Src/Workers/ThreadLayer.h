// Threads, mutexes and condition variables by their POSIX names, with the engine's own answers:
// 0, kNullObject or kRefusedBySystem. They stand in a namespace because global functions of these
// names would replace the system's in the whole process.
#pragma once

#include <cstdint>
#include <pthread.h>

namespace ProResThreads {

inline constexpr int kNullObject = 12;
inline constexpr int kRefusedBySystem = 22;

struct pthread_t {
    ::pthread_t native = {};
};
struct pthread_mutex_t {
    ::pthread_mutex_t native = PTHREAD_MUTEX_INITIALIZER;
};
struct pthread_cond_t {
    ::pthread_cond_t native = PTHREAD_COND_INITIALIZER;
};

int pthread_create(pthread_t* thread, const void* attributes, void* (*start)(void*),
                   void* argument);
int pthread_join(pthread_t* thread, void** result);
[[noreturn]] void pthread_exit(void* result);

int pthread_mutex_init(pthread_mutex_t* mutex);
int pthread_mutex_lock(pthread_mutex_t* mutex);
int pthread_mutex_unlock(pthread_mutex_t* mutex);
int pthread_mutex_destroy(pthread_mutex_t* mutex);

int pthread_cond_init(pthread_cond_t* condition);
int pthread_cond_wait(pthread_cond_t* condition, pthread_mutex_t* mutex);
int pthread_cond_signal(pthread_cond_t* condition);
int pthread_cond_broadcast(pthread_cond_t* condition);
int pthread_cond_destroy(pthread_cond_t* condition);

// The processors that this process may use.
int32_t GetCpuCount();

} // namespace ProResThreads
