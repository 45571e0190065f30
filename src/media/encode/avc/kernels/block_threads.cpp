#include "media/encode/avc/kernels/block_threads.h"

#include "media/encode/avc/kernels/walker.h"

namespace Media {

bool CBlockThreads::Create(uint32_t factor) {
    if (stage_.GetSetup().settings.walker != EWalkerMode::None)
        return true;
    const SBlockGrid frame = stage_.GetLargestFrame();
    return lists_[0].Reserve(stage_.GetDevice(), GetObjectListSize(frame.Reduce(factor))) &&
           lists_[1].Reserve(
               stage_.GetDevice(), GetObjectListSize(frame.GetField().Reduce(factor)));
}

std::optional<SKernelLaunch::Threads> CBlockThreads::Get(
    const SObjectListShape& shape, bool isField) {
    if (const EWalkerMode walker = stage_.GetSetup().settings.walker; walker != EWalkerMode::None)
        return CodecHal_AvcSetupWalker(shape, walker == EWalkerMode::Single ? 1 : 2);
    if (!sorter_.Build(lists_[isField], shape))
        return std::nullopt;
    return SGpuPlace{lists_[isField].GetResource()};
}

} // namespace Media
