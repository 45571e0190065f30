// Where the registers of a pixel or compute shader live, and how their components are fetched and
// stored: in registers of the kernel, in constant buffers and in the thread's scratch memory.
//
// All of it moves bits, for the emitter's current row. A number outside its table fails with 2.
#pragma once

#include <cstdint>

#include "dovr3d/compiler/lir/lir_operand.h"

namespace Dovr3D {

class CSerialEmitter;
struct SSerialContext;

// ReadSource and ReadDestination answer the registers that hold the component: its own, or those of
// `staging`.
SLirOperand ReadSource(
    CSerialEmitter& e, uint32_t source, uint32_t component, const SLirOperand& staging);
SLirOperand ReadDestination(
    CSerialEmitter& e, uint32_t destination, uint32_t component, const SLirOperand& staging);
// `value` must be in registers.
void WriteDestination(
    CSerialEmitter& e, uint32_t destination, uint32_t component, const SLirOperand& value);

// To be called outside all walks; see CSerialEmitter::GetSharedValue.
SLirOperand ReadSharedValue(CSerialEmitter& e, uint32_t source);

// The header of messages to scratch memory, before the compute stage has prepared it.
uint32_t GetScratchHeader(const SSerialContext& context);

} // namespace Dovr3D
