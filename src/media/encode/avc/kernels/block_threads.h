// The threads of one AVC kernel, one for each block: the walker starts them where the encoder uses
// it, and a list of objects otherwise. Frames and fields each keep their list.
#pragma once

#include "media/encode/kernels/kernel_stage.h"

namespace Media {

class CBlockThreads {
public:
    CBlockThreads(CKernelStage& stage, CBlockSorter& sorter) : stage_(stage), sorter_(sorter) {}

    // Makes room for the largest picture, reduced by `factor`. False when memory ran out.
    bool Create(uint32_t factor = 1);
    // Empty when the list can't be written.
    std::optional<SKernelLaunch::Threads> Get(const SObjectListShape& shape, bool isField);

private:
    CKernelStage& stage_;
    CBlockSorter& sorter_;
    std::array<CObjectList, 2> lists_;
};

} // namespace Media
