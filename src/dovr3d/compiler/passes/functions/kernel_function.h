// One function of a kernel under compilation: its graph, and what its callers and callees must know
// of the registers it uses.
//
// Creating it translates the shader's function and builds the graph. The passes that follow calls
// reach other functions through GetOwner.
#pragma once

#include <cstdint>

#include "containers/allocator.h"
#include "containers/bit_set.h"
#include "containers/indexed_array.h"
#include "containers/object.h"
#include "dovr3d/compiler/backend/codegen/compile_flags.h"
#include "services/platform_descriptor.h"

namespace Dovr3D {

class CMultiPoolAllocator;
class CShaderFunction;
class CVorn4KernelFunctionList;
class CVorn4LIRControlFlowGraph;
class IShaderDecomposer;

class CVorn4KernelFunction : public Ktl::CObject<CAllocator> {
public:
    using CRegisterSet = Ktl::CBitSet<CAllocator>;
    using CRegisterMap = Ktl::CArray<uint32_t, CAllocator>;
    using CFunctionArray = Ktl::CDynamicArray<CVorn4KernelFunction*, CAllocator>;

    // `function` is null for a kernel without functions.
    static uint32_t Create(CVorn4KernelFunctionList& owner, CShaderFunction* function,
        IShaderDecomposer& decomposer, CVorn4KernelFunction*& out);
    ~CVorn4KernelFunction() override;

    CVorn4KernelFunctionList& GetOwner() const { return owner_; }
    CShaderFunction* GetShaderFunction() const { return function_; }
    CVorn4LIRControlFlowGraph& GetGraph() const { return *graph_; }

    bool IsMainProgram() const;
    bool IsRecursive() const;
    uint32_t GetCallSiteCount() const;
    // The functions that this one calls, each once. Those behind an interface are part of this one
    // and not listed, but the functions that they call are. Answers a result word.
    uint32_t GetCallees(CFunctionArray& callees) const;

    // Which registers the function uses, as sets of register numbers.
    struct SRegisterUse {
        CRegisterSet mustWrite; // written on every path through the function, calls included
        CRegisterSet writtenGeneral;
        CRegisterSet writtenFlags;
        CRegisterSet readGeneral;
        CRegisterSet readFlags;
        CRegisterSet allWritten; // written by this function and by all that it calls
        CRegisterSet allRead;
        CRegisterSet liveIn;
        CRegisterSet liveInFlags;
        // The registers that are alive behind any of the calls of this function.
        CRegisterSet liveOut;
        CRegisterSet liveOutFlags;

        // Visits the sets in the order of their declaration.
        template <class Visit>
        void ForEach(Visit visit) {
            for (CRegisterSet* set :
                {&mustWrite, &writtenGeneral, &writtenFlags, &readGeneral, &readFlags, &allWritten,
                    &allRead, &liveIn, &liveInFlags, &liveOut, &liveOutFlags})
                visit(*set);
        }
    };
    SRegisterUse registers;

    // The map from a register to its name at the function's exit. It exists while SSA form is
    // built; at first no register has a name in it.
    static constexpr uint32_t kNoRegister = 0xFFFFFFFF;
    uint32_t CreateRegisterMap(uint32_t registerCount);
    void ReleaseRegisterMap();
    CRegisterMap* GetRegisterMap() const { return registerMap_; }

    // How many calls of this function have been numbered.
    uint32_t callSiteCursor = 0;

    // ---- Whole-kernel steps. Each answers a result word.

    uint32_t ComputeRegisterUsage(uint32_t registerCount);
    // Adds what the callees use; sets `changed` when any of that is new.
    uint32_t AccumulateCalleeRegisterUsage(bool& changed);
    void ClearMustWriteSets();
    void ClearLiveSets();

private:
    CVorn4KernelFunction(CVorn4KernelFunctionList& owner, CShaderFunction* function);
    uint32_t Initialize(IShaderDecomposer& decomposer);

    CVorn4KernelFunctionList& owner_;
    CShaderFunction* function_;
    CVorn4LIRControlFlowGraph* graph_ = nullptr;
    CRegisterMap* registerMap_ = nullptr;
};

} // namespace Dovr3D
