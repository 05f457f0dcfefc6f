/*
 * Passes thread, mutex and condition calls on to the system's pthread functions and reduces their
 * results to the engine's three answers. The leading :: picks the system's function; without it
 * the name would find the wrapper in this namespace.
 */
#include "Workers/ThreadLayer.h"

#include <sched.h>
#include <thread>

namespace ProResThreads {

namespace {

// The null test comes before the address of native is taken. Whatever error the system reports
// becomes kRefusedBySystem.
template<typename Object, typename Call>
int Answer(Object* object, Call call) {
    if (!object)
        return kNullObject;
    return call(&object->native) == 0 ? 0 : kRefusedBySystem;
}

} // namespace

// The attributes are ignored, so threads start with the system's defaults.
int pthread_create(pthread_t* thread, const void*, void* (*start)(void*), void* argument) {
    return Answer(thread, [=](::pthread_t* native) {
        return ::pthread_create(native, nullptr, start, argument);
    });
}

int pthread_join(pthread_t* thread, void** result) {
    return Answer(thread, [=](::pthread_t* native) { return ::pthread_join(*native, result); });
}

void pthread_exit(void* result) {
    ::pthread_exit(result);
}

int pthread_mutex_init(pthread_mutex_t* mutex) {
    return Answer(mutex, [](auto* native) { return ::pthread_mutex_init(native, nullptr); });
}

int pthread_mutex_lock(pthread_mutex_t* mutex) {
    return Answer(mutex, ::pthread_mutex_lock);
}

int pthread_mutex_unlock(pthread_mutex_t* mutex) {
    return Answer(mutex, ::pthread_mutex_unlock);
}

int pthread_mutex_destroy(pthread_mutex_t* mutex) {
    return Answer(mutex, ::pthread_mutex_destroy);
}

int pthread_cond_init(pthread_cond_t* condition) {
    return Answer(condition, [](auto* native) { return ::pthread_cond_init(native, nullptr); });
}

int pthread_cond_wait(pthread_cond_t* condition, pthread_mutex_t* mutex) {
    // Answer tests only the condition, so the mutex needs its own test. The caller must hold it,
    // and must check what it waits for again afterwards, since a wait can end without a signal.
    if (!mutex)
        return kNullObject;
    return Answer(condition,
                  [=](auto* native) { return ::pthread_cond_wait(native, &mutex->native); });
}

int pthread_cond_signal(pthread_cond_t* condition) {
    return Answer(condition, ::pthread_cond_signal);
}

int pthread_cond_broadcast(pthread_cond_t* condition) {
    return Answer(condition, ::pthread_cond_broadcast);
}

int pthread_cond_destroy(pthread_cond_t* condition) {
    return Answer(condition, ::pthread_cond_destroy);
}

int32_t GetCpuCount() {
    cpu_set_t allowed;
    // Pid 0 asks for the calling thread's affinity mask: a thread held to two of eight processors
    // gets 2.
    if (sched_getaffinity(0, sizeof(allowed), &allowed) == 0)
        return CPU_COUNT(&allowed);
    return int32_t(std::thread::hardware_concurrency()); // more processors than the set can hold
}

} // namespace ProResThreads
