// Computes one instruction: reads its sources, writes its destination and, where it asks for that,
// the accumulator. Flags, masks and branches are the machine's business.
#pragma once

#include "simulator/eu/instruction.h"

namespace eu {

class CAlu {
public:
    CAlu(CRegisterFile& registers, uint32_t generation)
        : registers_(registers), generation_(generation) {}

    // Computes one instruction and writes the enabled lanes of its destination. "sel" takes source
    // 0 in the `selected` lanes. Answers the lanes in which the instruction's condition holds.
    uint32_t Execute(const SInstruction& in, uint32_t enabled, uint32_t selected);
    // Answers the lanes in which the condition holds between sources 0 and 1.
    uint32_t Compare(const SInstruction& in, uint32_t enabled);

    // Answers where a lane of an operand lies among the bytes of all registers.
    uint32_t GetAddress(const SOperand& operand, uint32_t lane) const;

private:
    template <class T>
    using TLanes = std::array<T, kMaxLanes>;

    template <class T>
    uint32_t ExecuteOn(const SInstruction& in, uint32_t enabled, uint32_t selected);
    template <class T>
    uint32_t CompareOn(const SInstruction& in, uint32_t enabled);

    template <class T>
    void Load(const SInstruction& in, const SOperand& from, uint32_t enabled, TLanes<T>& lanes);
    template <class Element, class T>
    void LoadElements(
        const SInstruction& in, const SOperand& from, uint32_t enabled, TLanes<T>& lanes);

    void ComputeIntegers(const SInstruction& in, const TLanes<int64_t>& a, const TLanes<int64_t>& b,
        const TLanes<int64_t>& c, uint32_t selected, TLanes<int64_t>& result);
    template <class T>
    void ComputeReals(const SInstruction& in, const TLanes<T>& a, const TLanes<T>& b,
        const TLanes<T>& c, uint32_t selected, TLanes<T>& result);
    template <class T>
    void ComputeMath(const SInstruction& in, const TLanes<T>& a, const TLanes<T>& b,
        uint32_t enabled, TLanes<T>& result);
    uint64_t BeginProduct(const SInstruction& in, int64_t a, int64_t b) const;
    uint64_t CompleteProduct(const SInstruction& in, uint32_t lane, int64_t a, int64_t b);

    // Converts the results to the destination's type and writes them. Answers the lanes in which
    // the instruction's condition holds.
    template <class T>
    uint32_t Store(
        const SInstruction& in, const SOperand& to, uint32_t enabled, const TLanes<T>& lanes);
    uint32_t StoreWideResult(
        const SInstruction& in, uint32_t enabled, const TLanes<int64_t>& result);
    void StoreProduct(const SInstruction& in, uint32_t enabled, const TLanes<int64_t>& product);
    void StoreBits(const SOperand& to, uint32_t lane, uint64_t bits);
    static SOperand GetAccumulator(const SInstruction& in);

    CRegisterFile& registers_;
    const uint32_t generation_;
    bool keepsDenormals_ = false; // whether doubles keep their denormals
};

} // namespace eu
