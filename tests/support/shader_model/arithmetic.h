// What the instructions compute that need nothing but their sources.
#pragma once

#include "support/shader_model/program.h"
#include "support/shader_model/value.h"

namespace shader_model {

// `sources` are swizzled and modified; the rows of a matrix follow its vector.
Vector Compute(const SInstruction& instruction, uint32_t version, std::span<const Vector> sources);

Vector ModifySource(uint32_t modifier, const Vector& value);
SValue ModifyResult(const SOperand& destination, SValue value);

// 0 for other instructions than those of matrices.
uint32_t CountRows(uint32_t opcode);

} // namespace shader_model
