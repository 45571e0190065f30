// Samples for vertices from generation 7 on. The message is built in general registers, destination
// 1, so that the register allocator can put the coordinates in place.
#pragma once

#include "dovr3d/compiler/lir/channel_parallel/sample.h"

namespace Dovr3D {

class CVorn7CPSampleInstruction final : public CVorn4CPSampleInstruction {
public:
    using CVorn4CPSampleInstruction::CVorn4CPSampleInstruction;

    uint32_t GetPayloadDestination() const override { return 1; }
    // A payload that is written in every channel may not share registers with a value that only the
    // channels that run have.
    bool AssemblesPayload() const override { return !IsNoMask(); }
    bool HasSourceDestinationConflict() const override { return true; }
};

} // namespace Dovr3D
