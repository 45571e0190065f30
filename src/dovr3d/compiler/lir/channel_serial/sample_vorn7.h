// Samples from generation 7 on. The message is built in general registers, destination 1, so that
// the register allocator can put its parameters in place.
#pragma once

#include "dovr3d/compiler/lir/channel_serial/sample.h"

namespace Dovr3D {

class CVorn7CSSampleInstruction final : public CVorn6CSSampleInstruction {
public:
    using CVorn6CSSampleInstruction::CVorn6CSSampleInstruction;

    uint32_t GetPayloadDestination() const override { return 1; }
    // A payload that is written in every channel may not share registers with a value that only the
    // channels that run have.
    bool AssemblesPayload() const override { return !IsNoMask(); }
    bool HasSourceDestinationConflict() const override { return true; }
    bool AcceptsCopyPropagation() const override { return false; }

    // The number of the shader's instruction that this message is a part of; 0 for none.
    // Neighbouring messages of one group that write different registers are flagged, so that the
    // thread sends them without a break.
    uint32_t GetMessageGroup() const override { return messageGroup_; }
    void SetMessageGroup(uint32_t value) override { messageGroup_ = value; }
    bool IsUninterrupted() const override { return isUninterrupted_; }
    void SetUninterrupted(bool flag) override { isUninterrupted_ = flag; }

    // ---- Dropping the header. It costs a register and two moves, and pays only if it lets the
    // sampler leave out at least two of four components.

    bool IsAddedDestinationSourceUnused(uint32_t source, uint32_t index) const override;
    void RecordLiveWrittenRegisters(const CRegisterSet& live) override;
    uint32_t DropUnneededPartialWriteSources(const CRegisterSet& live,
        const CRegisterSet& liveFlags, CVorn4SSAMappingTable& table) override;

private:
    uint32_t messageGroup_ = 0;
    bool isUninterrupted_ = false;
    bool isHeaderUnneeded_ = false;
};

} // namespace Dovr3D
