// Which eight channels of a dispatch each register's value belongs to. Copies of single registers
// must run in just these: a phi has no channels of its own, and neither has a register that came
// with the payload.
#pragma once

#include <cstdint>

#include "containers/allocator.h"
#include "containers/indexed_array.h"

namespace Dovr3D {

class CVorn4LIRControlFlowGraph;
class CVorn4LIRInstruction;

class CValueChannels {
public:
    // Learns the channels of each register from the instructions that write and read it, and passes
    // them on through phis. Answers a result word.
    uint32_t Find(CVorn4LIRControlFlowGraph& graph);
    // Learns the channels of registers from one more function. There must be no phis yet: a
    // register then has the same channels in all functions. A register that is only ever written
    // without the mask, such as a header, belongs to no channels and is copied whole. Answers a
    // result word.
    uint32_t Add(CVorn4LIRControlFlowGraph& graph);

    // Lets the copy run in the channels of the register `reg`, where they are known.
    void Apply(uint32_t reg, CVorn4LIRInstruction& copy) const;

private:
    void Learn(const CVorn4LIRInstruction& instruction);
    void LearnFlags(const CVorn4LIRInstruction& instruction);
    void LearnWriter(const CVorn4LIRInstruction& instruction);
    bool Note(uint32_t reg, uint32_t quarter);
    bool Unite(const CVorn4LIRInstruction& phi);

    // For each register its quarter plus one, or 0 if that is not known. A flag has two quarters:
    // the first counts.
    Ktl::CArray<uint8_t, CAllocator> quarters_;
    // How each register is written.
    enum EWriters : uint8_t { kMasked = 1, kUnmasked = 2 };
    Ktl::CArray<uint8_t, CAllocator> writers_;
    bool hasFailed_ = false;
};

} // namespace Dovr3D
