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
    // channels that run have.
    bool AssemblesPayload() const override { return !IsNoMask(); }
    bool HasSourceDestinationConflict() const override { return true; }
    // The payload's masks are written whole, whichever pixels run.
    bool WritesAllChannels(uint32_t) const override { return true; }
    uint32_t GetMaskedPlacement(uint32_t destination) const override {
        return GetMessagePlacement(destination, kHeaderLength);
    }

    // The number of the shader's output that this message is a part of. Neighbouring messages of
    // one output are flagged, so that the thread sends them without a break.
    uint32_t GetMessageGroup() const override { return messageGroup_; }
    void SetMessageGroup(uint32_t value) override { messageGroup_ = value; }
    bool IsUninterrupted() const override { return isUninterrupted_; }
    void SetUninterrupted(bool flag) override { isUninterrupted_ = flag; }

private:
    uint32_t messageGroup_ = 0;
    bool isUninterrupted_ = false;
};

} // namespace Dovr3D
