/*
 * Opens, configures and destroys codestreams, each of which is a handle to a state on the heap.
 * One made for a target holds parameters and a byte limit; one made from a source is read whole
 * and gets an ImageReader, which answers for components, sizes and levels. Those questions need
 * the second kind, because the reader is null in the first.
 */
#include "Kakadu/Codestream.h"

#include "CodestreamState.h"
#include "Reports.h"

namespace kdu_core {

namespace {

std::vector<uint8_t> ReadAll(kdu_compressed_source& source) {
    std::vector<uint8_t> bytes(64 * 1024);
    size_t size = 0;
    // A read that doesn't fill the buffer counts as the end. With 100000 bytes, the first read
    // fills 65536, the buffer doubles to 131072, and the second read brings 34464 and ends the
    // loop. A source of exactly 65536 bytes ends with a read of 0.
    while (const int count = source.read(bytes.data() + size, int(bytes.size() - size))) {
        size += size_t(count);
        if (size < bytes.size())
            break;
        bytes.resize(2 * bytes.size());
    }
    bytes.resize(size);
    return bytes;
}

} // namespace

kdu_compressed_source::~kdu_compressed_source() = default;
kdu_compressed_target::~kdu_compressed_target() = default;

bool kdu_compressed_target::start_rewrite(int64_t) {
    return false;
}

bool kdu_compressed_target::end_rewrite() {
    return false;
}

int CountThreads(const kdu_thread_env* env) {
    if (!env || !env->exists())
        return 1;
    if (!env->is_owner())
        ReportError("Another thread owns the thread group");
    return env->get_num_threads();
}

void kdu_codestream::create(const siz_params& size, kdu_compressed_target& target,
                            kdu_thread_env* env) {
    Enter("kdu_codestream::create");
    // Called for its check of the owner alone; the number isn't needed before the image is coded.
    CountThreads(env);
    auto state = std::make_unique<State>();
    state->parameters = size;
    state->parameters.finalize_all();
    state->target = &target;
    // Released only when nothing can fail any more: an exception before this frees the state and
    // leaves the handle as it was.
    mState = state.release();
}

void kdu_codestream::create(kdu_compressed_source& source, kdu_thread_env* env) {
    Enter("kdu_codestream::create");
    auto state = std::make_unique<State>();
    state->reader = std::make_unique<ImageReader>(ReadAll(source), CountThreads(env));
    mState = state.release();
}

void kdu_codestream::destroy() {
    delete mState;
    mState = nullptr;
}

void kdu_codestream::enable_restart() {
    mState->mayRestart = true;
}

void kdu_codestream::restart(kdu_compressed_target& target, kdu_thread_env* env) {
    Enter("kdu_codestream::restart");
    CountThreads(env);
    if (!mState->mayRestart || !mState->target)
        ReportError("The codestream can't begin anew");
    // The parameters stay as they were finalized, but the byte limit has to be set again.
    mState->target = &target;
    mState->maximumBytes = 0;
}

siz_params* kdu_codestream::access_siz() {
    return &mState->parameters;
}

void kdu_codestream::set_max_bytes(int64_t bytes) {
    mState->maximumBytes = bytes;
}

void kdu_codestream::set_fussy() {
    mState->reader->RefuseCutFrames();
}

int kdu_codestream::get_num_components() const {
    return mState->reader->CountComponents();
}

void kdu_codestream::apply_input_restrictions(int discard_levels) {
    mState->reader->DiscardLevels(discard_levels);
}

kdu_dims kdu_codestream::get_dims(int component) const {
    return mState->reader->SizeOf(component);
}

} // namespace kdu_core
