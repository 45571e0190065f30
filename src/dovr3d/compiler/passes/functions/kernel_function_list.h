// The compile context of one kernel: all its functions, the pool in which their instructions live,
// and the SSA mapping table that they share.
//
// A kernel program creates it when the shader is translated, runs Compile, which optimises the code
// and gives it registers, then EmitCode, and drops it. A kernel that must be rebuilt gets a fresh
// context.
#pragma once

#include <cstdint>

#include "containers/allocator.h"
#include "containers/bit_set.h"
#include "containers/hash_table.h"
#include "containers/indexed_array.h"
#include "containers/object.h"
#include "dovr3d/base/adapter_access.h"
#include "dovr3d/compiler/backend/codegen/compile_flags.h"
#include "dovr3d/compiler/lir/lir_pool.h"
#include "services/platform_descriptor.h"
#include "services/result.h"

namespace Dovr3D {

class CShader;
class CShaderFunction;
class CVorn4CodeGeneratorContext;
class CVorn4EURegisterAllocator;
class CVorn4KernelFunction;
class CVorn4ShaderSymbolTable;
class CVorn4SSAMappingTable;
class IShaderDecomposer;
enum class EShaderStage : uint32_t;
struct SKernelCaps;

class CVorn4KernelFunctionList : public Ktl::CObject<CAllocator> {
public:
    static uint32_t Create(const SPlatformDescriptor& descriptor, CShader* shader,
        const SKernelCompileFlags& flags, IShaderDecomposer& decomposer,
        CVorn4KernelFunctionList*& out);
    ~CVorn4KernelFunctionList() override;

    struct SCompileInput {
        CVorn4EURegisterAllocator* messageRegisters = nullptr;
        // The caller has no kernel of fewer channels to fall back to: spill rather than give up.
        bool mustFinish = false;
        // The caller compiles again because a pass asked for it. Passes that may ask for that stay
        // off this time.
        bool isRebuilt = false;
        IShaderDecomposer* decomposer = nullptr;
        CVorn4ShaderSymbolTable* symbols = nullptr;
        const SKernelCaps* caps = nullptr;
        // Null when nothing is known of the adapter: no flag counts as set then.
        const CAdapterFlags* adapter = nullptr;
        uint32_t registerCeiling = 0;
        uint32_t registerStep = 0; // a power of two
        uint32_t secondClassRegisters = 0;
        EShaderStage stage{};
        uint32_t dispatchWidth = 0;
    };
    struct SCompileOutput {
        // The kernel does not fit into the registers: the caller rebuilds it or falls back to
        // another one.
        bool needsRebuild = false;
        // A pass that a rebuild would leave out has changed the kernel.
        bool mayRebuild = false;
        uint32_t registersUsed = 0;
        uint32_t secondClassRegisters = 0;
        uint32_t firstBudget = 0;
    };
    uint32_t Compile(const SCompileInput& input, SCompileOutput& output);
    uint32_t EmitCode(CVorn4CodeGeneratorContext& context);

    const SPlatformDescriptor& GetPlatformDescriptor() const { return descriptor_; }
    CShader* GetShader() const { return shader_; }
    CMultiPoolAllocator& GetPool() { return pool_; }
    CVorn4SSAMappingTable& GetSSAMappingTable() const { return *ssa_; }
    SKernelCompileFlags& GetCompileFlags() { return flags_; }

    // The kernel's functions, the main program first; null where a function was not compiled.
    Ktl::CArray<CVorn4KernelFunction*, CAllocator>& GetFunctions() { return functions_; }
    // Visits the functions that were compiled until a visit fails. `visit` answers a result word,
    // and so does this.
    template <class Visit>
    uint32_t ForEachFunction(Visit visit) {
        for (CVorn4KernelFunction* function : functions_) {
            const uint32_t result = function ? visit(*function) : kSuccess;
            if (!Succeeded(result))
                return result;
        }
        return kSuccess;
    }
    CVorn4KernelFunction* GetMainFunction() const;
    // The target of an ordinary call; never the main program.
    CVorn4KernelFunction* GetKernelFunctionById(uint32_t id) const;
    // The target of a call through an interface.
    CVorn4KernelFunction* GetSubroutine(uint32_t id) const;
    // The register that a thread-group barrier's message names, or the given one.
    uint32_t FindWrittenRegister(uint32_t reg) const;

    // A bit for each register. The whole-kernel liveness sets those of the flags that are read.
    Ktl::CBitSet<CAllocator> registerMarks;
    // Whether a compute kernel already computes the base of its scratch memory.
    bool isSpillBaseReady = false;

private:
    CVorn4KernelFunctionList(
        const SPlatformDescriptor& descriptor, CShader* shader, const SKernelCompileFlags& flags);
    uint32_t Initialize(IShaderDecomposer& decomposer);
    uint32_t AddFunction(
        CShaderFunction* function, uint32_t position, IShaderDecomposer& decomposer);
    uint32_t CompileInterfaceBodies(IShaderDecomposer& decomposer);

    SPlatformDescriptor descriptor_;
    CShader* shader_;
    SKernelCompileFlags flags_;
    // Declared before the members that live in it, so that it outlives them.
    CLIRPool pool_;
    CVorn4SSAMappingTable* ssa_ = nullptr;
    Ktl::CArray<CVorn4KernelFunction*, CAllocator> functions_;
    Ktl::CHashTable<uint32_t, CVorn4KernelFunction*, CAllocator> subroutines_;
};

} // namespace Dovr3D
