#pragma once

#include "AMF/Export.h"
#include "AMF/Factory.h"

#include <mutex>

namespace quoncore::utility {
struct Module;
}

// Loads the runtime for all who use it. Any thread may call everything here.
class AMF_API AMFFactoryHelper {
public:
    AMFFactoryHelper() = default;
    AMFFactoryHelper(const AMFFactoryHelper&) = delete;
    AMFFactoryHelper& operator=(const AMFFactoryHelper&) = delete;

    // Each success needs one Terminate; the last one frees the library.
    amf::AMFResult Init();
    amf::AMFResult Terminate();

    // Null while the runtime isn't loaded.
    amf::AMFFactory* GetFactory();
    amf::AMFDebug* GetDebug();
    amf::AMFTrace* GetTrace();

private:
    std::mutex mMutex;
    quoncore::utility::Module* mModule = nullptr;
    amf::AMFFactory* mFactory = nullptr;
    int mUsers = 0;
};

// The process's one.
extern AMF_API AMFFactoryHelper gAMFFactoryHelper;
