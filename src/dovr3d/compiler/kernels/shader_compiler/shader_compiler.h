// Prepares a shader for the kernel programs: checks it, cuts it into functions, simplifies these in
// the shader language and finalises it. It makes no native code.
//
// A compiler holds the hardware's limits and nothing else, so several threads may use one at once,
// each for a shader of its own.
#pragma once

#include <cstdint>

#include "containers/allocator.h"
#include "containers/object.h"
#include "dovr3d/compiler/backend/codegen/kernel_caps.h"
#include "services/result.h"

namespace Dovr3D {

class CShader;

struct SShaderCompileOptions {
    // The passes that a caller may ask for. Bits without a name have no effect.
    enum EPassFlags : uint32_t {
        kScalarizeIndexedTemporaries = 1u << 0,
        kUnrollLoops = 1u << 2,
        kCombineInstructions = 1u << 3,
        kSimplifyConditionals = 1u << 4,
        kLowerSingleCaseSwitches = 1u << 5,
        kHintEarlyDiscards = 1u << 6,
        kLowerSwitches = 1u << 7,
        kInlineFunctions = 1u << 9,
        kPromoteIndexedTemporaries = 1u << 11,
        kPropagateConstantIndices = 1u << 12,
        // Whoever asks for appends to be expanded must set the constant that tells the buffer's
        // room (SShaderData::capacityConstant). Otherwise a shader that appends gets no kernel.
        kExpandAppends = 1u << 13,
    };
    uint32_t passFlags = 0x1FFF;
    uint32_t word1 = 0;
    uint32_t fullUnrollLimit = 256; // instructions added for one loop
    uint32_t word3 = 16;
    uint32_t partialUnrollFactor = 1;
    // The longest conditional block that becomes predicated instructions.
    uint32_t predicationLimit = 6;
};
static_assert(sizeof(SShaderCompileOptions) == 24);

class CShaderCompiler final : public Ktl::CObject<CAllocator> {
public:
    // Answers a compiler with one reference.
    static uint32_t Create(uint32_t generation, const SKernelCaps& caps, CShaderCompiler*& out);
    CShaderCompiler(uint32_t generation, const SKernelCaps& caps)
        : generation_(generation), unrollBudget_(caps.unrollBudget) {}
    uint32_t Initialize() { return kSuccess; }

    // A shader that is finalised or has no instructions stays as it is. A hull shader is split, and
    // each of its phases compiled.
    uint32_t Compile(CShader& shader, const SShaderCompileOptions& options = {}) const;

private:
    const uint32_t generation_;
    const uint32_t unrollBudget_;
};

} // namespace Dovr3D
