// What the instructions of a basic block do besides computing values. The passes that move code
// consult it before they carry an instruction across the block.
#pragma once

namespace Dovr3D {

struct SBlockContents {
    bool writesScratch = false;
    bool writesUnorderedAccess = false;
    bool writesSharedMemory = false;
    bool hasPointerSideEffects = false;
    bool changesRounding = false;
    bool synchronizes = false;
};

} // namespace Dovr3D
