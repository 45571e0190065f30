// Merges the values that reach a block from its predecessors: source k belongs to predecessor k.
#pragma once

#include <cstdint>

#include "dovr3d/compiler/lir/lir_instruction.h"
#include "services/platform_descriptor.h"

namespace Dovr3D {

enum class EPhiOpcode : uint32_t { Register = 0, Flag = 1 };

class CVorn4PhiInstruction final : public CVorn4LIRInstruction {
public:
    // `key` is the register for which the phi was made; passes find it again by that.
    static uint32_t Create(CMultiPoolAllocator& pool, const SPlatformDescriptor& descriptor,
        EPhiOpcode opcode, uint32_t sourceCount, uint32_t key, CVorn4PhiInstruction*& out);
    CVorn4PhiInstruction(
        CMultiPoolAllocator& pool, EPhiOpcode opcode, uint32_t sourceCount, uint32_t key);

    uint32_t GetKey() const { return key_; }
    bool IsFlagPhi() const { return GetOpcode() == static_cast<uint32_t>(EPhiOpcode::Flag); }

    // Register and flag phis keep their operands in different groups; these functions reach either.
    uint32_t GetValueCount() const { return sourceCount_; }
    uint32_t& Value(uint32_t predecessor);
    uint32_t& Result();

    bool IsPhi() const override { return true; }
    bool IsPlainAssignment() const override { return true; }
    bool IsUnconditionalResult() const override { return true; }
    void UpdateNonMultipleSet(
        uint32_t divisor, CRegisterSet& nonMultiples, bool& changed) const override;
    // Set for a phi that gets no isolating copies.
    void SetExemptFromIsolation(bool isExempt) override { isNotIsolated_ = isExempt; }
    bool IsExemptFromIsolation() const override { return isNotIsolated_; }

protected:
    uint32_t SetUpOperands() override;

private:
    uint32_t sourceCount_;
    uint32_t key_;
    bool isNotIsolated_ = false;
};

// Casts the elements of a block's list of phis.
inline CVorn4PhiInstruction& AsPhi(CVorn4LIRInstruction* instruction) {
    return static_cast<CVorn4PhiInstruction&>(*instruction);
}

} // namespace Dovr3D
