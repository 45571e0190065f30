// Render-target writes from generation 7 on. The message is built in general registers, destination
// 0, so that the register allocator can put its values in place.
#pragma once

#include "dovr3d/compiler/lir/pixel/render_target_write.h"

namespace Dovr3D {

class CVorn7PSWriteRTInstruction final : public CVorn6PSWriteRTInstruction {
public:
    using CVorn6PSWriteRTInstruction::CVorn6PSWriteRTInstruction;

    uint32_t GetPayloadDestination() const override { return 0; }
    // A payload that is written for every pixel may not share registers with a value that only the
    // running ones have.
    bool AssemblesPayload() const override { return !IsNoMask(); }
    bool HasSourceDestinationConflict() const override { return true; }
    // Masks go into the message whole.
    bool WritesAllChannels(uint32_t) const override { return true; }
    uint32_t GetMaskedPlacement(uint32_t destination) const override {
        return GetMessagePlacement(destination, kHeaderLength);
    }

    // Which output of the shader it belongs to, for the flag of neighbours that are sent without a
    // break.
    uint32_t GetMessageGroup() const override { return messageGroup_; }
    void SetMessageGroup(uint32_t value) override { messageGroup_ = value; }
    bool IsUninterrupted() const override { return isUninterrupted_; }
    void SetUninterrupted(bool flag) override { isUninterrupted_ = flag; }

private:
    uint32_t messageGroup_ = 0;
    bool isUninterrupted_ = false;
};

} // namespace Dovr3D
