// Hands a vertex shader's outputs to the fixed-function stages of generation 6, for both vertices
// at once. Later generations take CVorn7CPURBAccessInstruction.
//
// The sources are the outputs in the order of their place in the URB, then the message's header.
#pragma once

#include "dovr3d/compiler/lir/urb/urb_write_vorn6.h"
#include "services/platform_descriptor.h"

namespace Dovr3D {

class CVorn4VSWriteURBInstruction final : public CVorn6UrbWriteInstruction {
public:
    // A write has fourteen outputs at most. `globalOffset` is the place of the first one, in pairs
    // of outputs. The thread's last write ends it.
    static uint32_t Create(CMultiPoolAllocator& pool, const SPlatformDescriptor& descriptor,
        uint32_t outputCount, uint32_t globalOffset, bool endsThread,
        CVorn4VSWriteURBInstruction*& out) {
        return CreateInstructionFor<CVorn4VSWriteURBInstruction, void>(
            descriptor, out, pool, outputCount, globalOffset, endsThread);
    }
    CVorn4VSWriteURBInstruction(
        CMultiPoolAllocator& pool, uint32_t outputCount, uint32_t globalOffset, bool endsThread)
        : CVorn6UrbWriteInstruction(pool, EInstructionKind::VertexUrbWrite, 0, 8, outputCount,
              {.globalOffset = globalOffset,
                  .endOfThread = endsThread,
                  .complete = endsThread,
                  .used = true,
                  .swizzleControl = kInterleaved},
              kLeastLength) {}

private:
    // Each register has an output of both vertices.
    static constexpr uint32_t kInterleaved = 1;
    static constexpr uint32_t kLeastLength = 3;
};

} // namespace Dovr3D
