// One block of a constant buffer that a kernel reads, with all loads that read it. A merged load
// fetches what they need at once.
//
// A plain value: lists hold it as it is.
#pragma once

#include "dovr3d/compiler/lir/constant_buffer_block_desc.h"

namespace Dovr3D {

class CVorn4ConstantBufferBlock {
public:
    CVorn4ConstantBufferBlock() = default;
    // As the first load sees it.
    explicit CVorn4ConstantBufferBlock(const SConstantBufferBlockDesc& load) : descriptor_(load) {}

    SConstantBufferBlockDesc& GetDescriptor() { return descriptor_; }
    const SConstantBufferBlockDesc& GetDescriptor() const { return descriptor_; }

    // Whether the load reads this block. With an index it is another block than without, wherever
    // the index points.
    bool IsSameBlock(const SConstantBufferBlockDesc& load) const;
    // An element that no load read before has not been fetched: the block must be loaded again.
    void AddLoad(const SConstantBufferBlockDesc& load);
    void RemoveLoad(const SConstantBufferBlockDesc& load);
    bool IsRead() const { return descriptor_.mask != 0; }

private:
    SConstantBufferBlockDesc descriptor_;
};

} // namespace Dovr3D
