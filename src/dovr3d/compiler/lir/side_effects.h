// What instructions do besides computing their results, collected for a whole block: loads may not
// move past it.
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
