// The two forms of one instruction: the native one of 128 bits and the compact one of 64, which
// only common combinations of fields have.
#pragma once

#include <cstdint>

#include "dovr3d/compiler/backend/eu/native_instruction.h"

namespace Dovr3D {

struct SCompactionCode;

// Converts between the forms as a generation knows them.
class CBasicInstCompaction {
public:
    explicit CBasicInstCompaction(uint32_t generation);

    // Answers false when the instruction has no compact form; `compact` then stays as it is.
    bool Compact(const SEUInstruction& instruction, uint64_t& compact) const;
    // Makes a native instruction again. Fields that it doesn't read may come back changed: the
    // operand fields of an immediate source 0 and the destination's stride in an Align16
    // instruction.
    SEUInstruction Expand(uint64_t compact) const;

    // Replaces a jump's distance, which a compact instruction keeps in its immediate.
    static uint64_t ReplaceImmediate(uint64_t compact, int32_t immediate);

private:
    bool HasCompactForm(const SEUInstruction& instruction) const;

    const bool isVorn6_;
    const SCompactionCode& code_;
};

} // namespace Dovr3D
