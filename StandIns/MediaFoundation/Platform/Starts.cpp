#include "Starts.h"

#include "MediaFoundation/Platform.h"

#include <Calls/Calls.h>
#include <quoncore/neverdestroyed.h>

#include <mutex>
#include <vector>

namespace MediaFoundation {

namespace {

class Starts {
public:
    bool IsAny() const {
        const std::scoped_lock lock(mMutex);
        return !mAlive.empty();
    }
    // Whether it was the first.
    bool Add(const char* kind) {
        const std::scoped_lock lock(mMutex);
        mAlive.emplace_back(kind);
        return mAlive.size() == 1;
    }
    bool Remove() {
        const std::scoped_lock lock(mMutex);
        if (mAlive.empty())
            return false;
        mAlive.pop_back();
        return true;
    }

private:
    mutable std::mutex mMutex;
    std::vector<Calls::Alive> mAlive;
};

Starts& COMStarts() {
    static quoncore::NeverDestroyed<Starts> starts;
    return *starts;
}
Starts& MediaFoundationStarts() {
    static quoncore::NeverDestroyed<Starts> starts;
    return *starts;
}

thread_local int tSingleThreadedStarts = 0;

} // namespace

bool IsCOMRunning() {
    return tSingleThreadedStarts > 0 || COMStarts().IsAny();
}

HRESULT EnterStarted(std::string_view entry) {
    if (const auto failure = Calls::Enter(entry, E_FAIL))
        return HRESULT(*failure);
    return MediaFoundationStarts().IsAny() ? S_OK : kNotStarted;
}

} // namespace MediaFoundation

using namespace MediaFoundation;

HRESULT CoInitializeEx(void*, uint32_t mode) {
    if (const auto failure = Calls::Enter("CoInitializeEx", E_FAIL))
        return HRESULT(*failure);
    if (mode == kSingleThreaded)
        return ++tSingleThreadedStarts == 1 ? S_OK : S_FALSE;
    if (mode != COINIT_MULTITHREADED)
        return E_INVALIDARG;
    if (tSingleThreadedStarts > 0)
        return kOtherMode;
    return COMStarts().Add("COM start") ? S_OK : S_FALSE;
}

void CoUninitialize() {
    (void)Calls::Enter("CoUninitialize");
    if (tSingleThreadedStarts > 0)
        --tSingleThreadedStarts;
    else
        COMStarts().Remove();
}

HRESULT MFStartup(uint32_t version, uint32_t) {
    if (const auto failure = Calls::Enter("MFStartup", E_FAIL))
        return HRESULT(*failure);
    if (version != MF_VERSION)
        return E_INVALIDARG;
    MediaFoundationStarts().Add("Media Foundation start");
    return S_OK;
}

HRESULT MFShutdown() {
    if (const auto failure = Calls::Enter("MFShutdown", E_FAIL))
        return HRESULT(*failure);
    return MediaFoundationStarts().Remove() ? S_OK : kNotStarted;
}
