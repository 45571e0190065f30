// What pointer macros become on each generation.
//
// A message reaches one surface, but the channels of a pointer may name different ones. Unless the
// passes know better, a loop takes the surface of one channel that runs, serves all that have the
// same, and goes round again for the others.
#pragma once

#include <cstdint>

#include "dovr3d/compiler/lir/compute/pointer_macro.h"
#include "dovr3d/compiler/passes/pointers/pointer_lowering.h"

namespace Dovr3D {

class CVorn4ShaderDecomposer;

class CPointerMessages : public IPointerLowering {
public:
    // The decomposer hands out labels and registers, and outlives this.
    explicit CPointerMessages(CVorn4ShaderDecomposer& decomposer) : decomposer_(decomposer) {}

protected:
    using Builder = const CLirBuilder&;
    using Macro = const SPointerMacro&;
    using Part = const SPointerPart&;
    using Operand = const SLirOperand&;

    ~CPointerMessages() = default;

    // The surface to which the next messages go: one number for all channels.
    struct STarget {
        SLirOperand surface;
        // Only in a loop: the channels that have this surface, and the label where the loop begins.
        SLirOperand flag{};
        uint32_t loopStart = 0;
    };
    STarget BeginMessages(Builder b, Macro macro, Part surface);
    void EndMessages(Builder b, const STarget& target);

    // Reads one block for all channels when they read the same place. Answers false when they may
    // not.
    bool ReadAsBlock(Builder b, EComputeOpcode opcode, Macro macro, Part surface, Part offset);

    // The message, of a run of them that begins with `first`, that does what the atomic macro says.
    static EComputeOpcode GetAtomicMessage(Macro macro, EComputeOpcode first);
    static SLirOperand GetAddress(Macro macro, Part offset);

    SLirOperand NewRegisters(uint32_t count);
    SLirOperand NewValue(Builder b) { return NewRegisters(GetRegisterCount(b)); }
    static uint32_t GetRegisterCount(Builder b) { return b.GetForm().width > 8 ? 2 : 1; }
    SLirOperand Compute(Builder b, EAluOpcode opcode, Operand first, Operand second);

private:
    SLirOperand FindRunningChannels(Builder b);
    SLirOperand ReadRunningChannel(Builder b, Operand value);
    CLirBuilder ForAllRows(Builder b) const;

    CVorn4ShaderDecomposer& decomposer_;
};

// Generation 6 has messages that move single doublewords. A load puts one together from two; a
// store that may be unaligned fails with 2.
class CVorn6PointerMessages final : public CPointerMessages {
public:
    using CPointerMessages::CPointerMessages;

    void ExpandUnalignedLoad(Builder b, Macro macro) override;
    void ExpandUnalignedStore(Builder b, Macro macro) override;
    void WriteMessages(Builder b, Macro macro, Part surface, Part offset) override;

private:
    void WriteAtomicInHalves(Builder b, Macro macro, Part surface);
};

// From generation 7 on aligned components go in one message, all others one by one.
class CVorn7PointerMessages final : public CPointerMessages {
public:
    using CPointerMessages::CPointerMessages;

    void ExpandUnalignedLoad(Builder b, Macro macro) override { SplitComponents(b, macro); }
    void ExpandUnalignedStore(Builder b, Macro macro) override { SplitComponents(b, macro); }
    void WriteMessages(Builder b, Macro macro, Part surface, Part offset) override;

private:
    void SplitComponents(Builder b, Macro macro);
};

} // namespace Dovr3D
