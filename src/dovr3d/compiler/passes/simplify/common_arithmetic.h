// What the rewrites ask of arithmetic on single channels and on vectors alike.
#pragma once

#include <cstdint>
#include <span>

#include "dovr3d/compiler/lir/lir_instruction.h"
#include "dovr3d/compiler/lir/lir_opcodes.h"

namespace Dovr3D {

// An operation under its names in both families of arithmetic.
struct SCommonOperation {
    EAluOpcode serial;
    EParallelOpcode parallel;
};

inline constexpr SCommonOperation kMoveImmediate = {EAluOpcode::MOV_I, EParallelOpcode::MOV_I};
inline constexpr SCommonOperation kMove = {EAluOpcode::FMOV, EParallelOpcode::FMOV};
inline constexpr SCommonOperation kAdd = {EAluOpcode::FADD, EParallelOpcode::FADD};
inline constexpr SCommonOperation kMultiply = {EAluOpcode::FMUL, EParallelOpcode::FMUL};
inline constexpr SCommonOperation kMultiplyAdd = {EAluOpcode::FMAD, EParallelOpcode::FMAD};
inline constexpr SCommonOperation kExponential = {EAluOpcode::FEXP2, EParallelOpcode::FEXP2};
inline constexpr SCommonOperation kLogarithm = {EAluOpcode::FLOG2, EParallelOpcode::FLOG2};
inline constexpr SCommonOperation kPower = {EAluOpcode::FPOW, EParallelOpcode::FPOW};
inline constexpr SCommonOperation kReciprocal = {EAluOpcode::FRCP, EParallelOpcode::FRCP};
inline constexpr SCommonOperation kRoot = {EAluOpcode::FSQRT, EParallelOpcode::FSQRT};
inline constexpr SCommonOperation kReciprocalRoot = {EAluOpcode::FRSQ, EParallelOpcode::FRSQ};
inline constexpr SCommonOperation kDoubleAdd = {EAluOpcode::DADD, EParallelOpcode::DADD};
inline constexpr SCommonOperation kDoubleMultiply = {EAluOpcode::DMUL, EParallelOpcode::DMUL};
inline constexpr SCommonOperation kDoubleMultiplyAdd = {EAluOpcode::DMAD, EParallelOpcode::DMAD};

// Whether the instruction works on vectors, whose components have swizzles.
bool IsVectorInstruction(const CVorn4LIRInstruction& instruction);
// Whether the instruction computes this operation. Answers false for null.
bool Computes(const CVorn4LIRInstruction* instruction, const SCommonOperation& operation);

// Whether the instruction chooses one of two values for each single channel, by a flag.
bool IsSerialSelect(const CVorn4LIRInstruction& instruction);

// Whether result 0 is written in every channel, as it was computed.
bool IsPlainResult(const CVorn4LIRInstruction& instruction);
// Whether the instruction can clamp all that it writes, as a float.
bool CanSaturateResult(const CVorn4LIRInstruction& instruction);
// Whether the source is neither negated nor absolute.
bool IsUnmodified(const CVorn4LIRInstruction& instruction, uint32_t source);
// Whether the source is neither negated nor absolute, and is in registers of which each channel
// reads its own element.
bool IsPlainRegister(const CVorn4LIRInstruction& instruction, uint32_t source);

// Whether both run in the same channels of the dispatch, so that one can do the other's work.
bool CoverSameChannels(const CVorn4LIRInstruction& first, const CVorn4LIRInstruction& second);

// Copies what does not follow from the operands: which channels run, and what the analyses found.
void CopyPassState(const CVorn4LIRInstruction& from, CVorn4LIRInstruction& to);

// Copies all that a source is: registers or immediate, swizzle and modifiers. Answers 2 when the
// register counts differ.
uint32_t CopyOperand(const CVorn4LIRInstruction& from, uint32_t fromSource,
    CVorn4LIRInstruction& to, uint32_t toSource);

// The next two functions make an instruction that the table knows read other registers in one of
// its sources, or write others. Only what changes is looked up, as constants have many readers.
// They answer 2 when the register counts differ.
uint32_t ReplaceReads(CVorn4LIRInstruction& reader, std::span<uint32_t> source,
    std::span<const uint32_t> registers, CVorn4SSAMappingTable& table);
uint32_t ReplaceResult(CVorn4LIRInstruction& writer, std::span<const uint32_t> registers,
    CVorn4SSAMappingTable& table);

} // namespace Dovr3D
