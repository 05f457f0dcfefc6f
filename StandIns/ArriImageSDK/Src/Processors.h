#pragma once

#include <RawCamera/WorkerTeam.h>

#include <memory>
#include <mutex>

namespace ArriImageSdk {

// The threads that all transforms share. They live as long as somebody holds them.
class Processors {
public:
    static std::shared_ptr<Processors> Share();

    size_t ThreadCount() const { return mTeam.Size(); }
    // As WorkerTeam::Run. While the team works on another picture, the caller works alone.
    void Run(int32_t count, const RawCamera::WorkerTeam::Work& work);

private:
    Processors();

    std::mutex mMutex;
    RawCamera::WorkerTeam mTeam;
};

} // namespace ArriImageSdk
