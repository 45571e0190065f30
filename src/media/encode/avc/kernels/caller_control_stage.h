// The AVC kernels that the caller steers: it gives a record for each macroblock and the search
// tables, and gets a record back. These kernels take the place of all others, for good.
//
// An encoder that only searches may get its pictures in parts, each of whole rows. Every part keeps
// its objects at its own place in one list.
#pragma once

#include "media/encode/avc/kernels/kernel_picture.h"

namespace Media {

class CCallerControlStage {
public:
    CCallerControlStage(CKernelStage& stage, CBlockSorter& sorter)
        : stage_(stage), sorter_(sorter) {}

    // After a failure the stage still has its old kernels.
    HRESULT SwitchOn();
    bool IsOn() const { return isOn_; }

    HRESULT Check(const SAvcKernelPicture& picture) const;
    HRESULT Run(const SAvcKernelPicture& picture);

private:
    // The objects of one part, as they stand in the list.
    struct SPart {
        SObjectListShape shape;
        uint32_t begin;
        uint32_t end; // 0 when there are none
    };
    struct SList {
        COwnedSurface objects;
        CHeapArray<SPart> parts;
    };

    bool CreateList(SList& list, SBlockGrid grid) const;
    SObjectListShape GetShape(const SAvcKernelPicture& picture) const;
    std::optional<SGpuPlace> BuildObjects(const SAvcKernelPicture& picture);
    bool PutConstants(const SAvcKernelPicture& picture) const;
    CSurfaceRecords SetupSurfaces(const SAvcKernelPicture& picture) const;

    CKernelStage& stage_;
    CBlockSorter& sorter_;
    bool isOn_ = false;
    std::array<SList, 2> lists_; // of frames and of fields
};

} // namespace Media
