/*
 * Loads the AMF library once for many users and counts them. Each successful Init needs one
 * Terminate, and the last of these unloads the library; a mutex guards the count, the module and
 * the factory.
 */
#include "AMF/FactoryHelper.h"

#include <quoncore/modules.h>

using namespace quoncore::utility;

AMFFactoryHelper gAMFFactoryHelper;

amf::AMFResult AMFFactoryHelper::Init() {
    const std::lock_guard lock(mMutex);
    if (!mFactory) {
        // The second name is tried only if the first can't be loaded.
        Module* module = OS_LoadModule(u"amfrt64.dll");
        if (!module)
            module = OS_LoadModule(u"amfrtlt64.dll");
        amf::AMFGetFactory getFactory;
        const amf::AMFResult result = FindEntry(module, amf::kFactoryEntry, getFactory)
                                          ? getFactory(&mFactory)
                                          : amf::AMF_NOT_SUPPORTED;
        // A failed Init counts no user and keeps nothing, so a later call starts afresh.
        if (result != amf::AMF_OK) {
            mFactory = nullptr;
            OS_UnloadModule(module);
            return result;
        }
        mModule = module;
    }
    ++mUsers;
    return amf::AMF_OK;
}

amf::AMFResult AMFFactoryHelper::Terminate() {
    const std::lock_guard lock(mMutex);
    if (mUsers == 0)
        return amf::AMF_WRONG_STATE;
    if (--mUsers == 0) {
        // The factory lives in the library, so its pointer is dropped along with it.
        mFactory = nullptr;
        OS_UnloadModule(std::exchange(mModule, nullptr));
    }
    return amf::AMF_OK;
}

amf::AMFFactory* AMFFactoryHelper::GetFactory() {
    const std::lock_guard lock(mMutex);
    return mFactory;
}

amf::AMFDebug* AMFFactoryHelper::GetDebug() {
    // GetFactory has released the mutex before the library is called.
    amf::AMFFactory* factory = GetFactory();
    return factory ? factory->GetDebug() : nullptr;
}

amf::AMFTrace* AMFFactoryHelper::GetTrace() {
    amf::AMFFactory* factory = GetFactory();
    return factory ? factory->GetTrace() : nullptr;
}
