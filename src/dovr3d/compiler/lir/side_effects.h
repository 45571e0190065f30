// What a block's instructions do besides computing their results. Loads may not move past such
// effects.
#pragma once

namespace Dovr3D {

struct SBlockContents {
    bool writesScratch = false;
    bool writesUnorderedAccess = false;
    bool writesSharedMemory = false;
    bool hasPointerSideEffects = false;
    bool changesRounding = false;
    bool synchronizes = false;

    void Add(const SBlockContents& other) {
        writesScratch |= other.writesScratch;
        writesUnorderedAccess |= other.writesUnorderedAccess;
        writesSharedMemory |= other.writesSharedMemory;
        hasPointerSideEffects |= other.hasPointerSideEffects;
        changesRounding |= other.changesRounding;
        synchronizes |= other.synchronizes;
    }
};

} // namespace Dovr3D
