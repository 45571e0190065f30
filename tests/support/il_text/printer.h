// Instructions as the text that parser.h describes, each part written out: reading the text gives
// the same instructions again.
#pragma once

#include <span>
#include <string>
#include <string_view>

#include "dovr3d/il/instruction_list.h"
#include "dovr3d/il/shader_instruction.h"

namespace il_text {

std::string Print(const Dovr3D::CShaderInstruction& instruction);
// A line each.
std::string Print(std::span<const Dovr3D::CShaderInstruction> instructions);
std::string Print(const Dovr3D::CShaderInstructionList& list);

// The instructions of a text as Print writes them. What a test expects may so be written short.
std::string Normalize(std::string_view text);

} // namespace il_text
