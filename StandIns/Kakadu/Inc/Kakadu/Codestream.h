// A JPEG 2000 codestream without a file around it: an image to be written, or one to be read.
#pragma once

#include "Kakadu/Parameters.h"
#include "Kakadu/ThreadGroup.h"

#include <cstdint>

namespace kdu_core {

class KAKADU_API kdu_compressed_source {
public:
    virtual ~kdu_compressed_source();
    // Fewer bytes than asked for only at the end.
    virtual int read(uint8_t* buffer, int count) = 0;
};

class KAKADU_API kdu_compressed_target {
public:
    virtual ~kdu_compressed_target();
    virtual bool write(const uint8_t* bytes, int count) = 0;
    // Until the end of the rewrite, what is written replaces bytes that were written before, from
    // so many before the end on.
    virtual bool start_rewrite(int64_t backtrack);
    virtual bool end_rewrite();
};

struct kdu_dims {
    int width = 0;
    int height = 0;
};

// Copies name the same codestream, which lives until it is destroyed. Every operation that fails
// throws, see Messages.h.
class KAKADU_API kdu_codestream {
public:
    struct State;

    // To be written. The parameters are copied.
    void create(const siz_params& size, kdu_compressed_target& target,
                kdu_thread_env* env = nullptr);
    // To be read: has read the headers when it returns.
    void create(kdu_compressed_source& source, kdu_thread_env* env = nullptr);
    bool exists() const { return mState != nullptr; }
    void destroy();

    // A written codestream may begin anew with the same parameters, when this was asked for before.
    void enable_restart();
    void restart(kdu_compressed_target& target, kdu_thread_env* env = nullptr);

    siz_params* access_siz();
    void set_max_bytes(int64_t bytes);

    // Of a codestream that is read. Fussy: a frame that isn't whole is an error.
    void set_fussy();
    int get_num_components() const;
    // With 1 discarded level half as wide and high, rounded up, with 2 a quarter. Fails when the
    // codestream has fewer levels.
    void apply_input_restrictions(int discard_levels);
    kdu_dims get_dims(int component) const;

    State* state() const { return mState; }

private:
    State* mState = nullptr;
};

} // namespace kdu_core
