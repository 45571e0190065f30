// Into which surfaces each pointer of a compute shader may point, wherever the shader is.
//
// A message reaches one surface, but the channels of a pointer may differ. Most pointers have a
// single target; the others get a message for each of theirs.
#pragma once

#include <bitset>
#include <cstdint>

#include "containers/allocator.h"
#include "containers/indexed_array.h"
#include "dovr3d/il/operand_token.h"

namespace Dovr3D {

class CComputeShader;
class CShaderInstruction;
struct SBindingTable;

class CPointerTargets {
public:
    // By entry of the binding table.
    static constexpr uint32_t kSurfaceCount = 256;
    using CSurfaces = std::bitset<kSurfaceCount>;

    // kSurfaceCount or more for a register that no pointer can be made of.
    static uint32_t GetSurface(const SBindingTable& bindings, ERegisterType type, uint32_t number);

    uint32_t Find(const CComputeShader& shader, const SBindingTable& bindings);
    // None for a pointer that is never given a value.
    CSurfaces Get(uint32_t pointer) const {
        return pointer < targets_.GetSize() ? targets_.begin()[pointer] : CSurfaces();
    }

private:
    // Answers whether the instruction's destination has gained a target.
    bool Follow(
        const CShaderInstruction& instruction, const SBindingTable& bindings, const CSurfaces& all);

    Ktl::CArray<CSurfaces, CAllocator> targets_;
};

} // namespace Dovr3D
