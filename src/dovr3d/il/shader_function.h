// One function of a shader: its instructions and its place in the call graph.
//
// A function is counted: the functions map and the compiler hold it. It holds its instruction list,
// never the functions that it names.
#pragma once

#include <cstdint>

#include "containers/allocator.h"
#include "containers/dynamic_array.h"
#include "dovr3d/base/create_object.h"
#include "dovr3d/il/instruction_list.h"

namespace Dovr3D {

enum class EFunctionKind : uint32_t {
    Main,
    Subroutine, // begins at a label
    CompilerMade,
    InterfaceBody, // called through function tables
};

class CShaderFunction : public Ktl::CObject<CAllocator> {
public:
    using CFunctionArray = Ktl::CDynamicArray<CShaderFunction*, CAllocator>;

    // The number is that of the label or of the function body; the main program has none.
    static uint32_t Create(EFunctionKind kind, uint32_t number, CShaderFunction*& out) {
        return CreateObject(out, kind, number);
    }
    CShaderFunction(EFunctionKind kind, uint32_t number)
        : kind_(kind), number_(number), origin_(number) {}
    ~CShaderFunction() override { SafeRelease(instructions_); }
    uint32_t Initialize() { return CShaderInstructionList::Create(instructions_); }

    EFunctionKind GetKind() const { return kind_; }
    bool IsMainFunction() const { return kind_ == EFunctionKind::Main; }
    uint32_t GetNumber() const { return number_; }
    // The body that this one is a copy of; its own number unless somebody says otherwise.
    uint32_t GetOrigin() const { return origin_; } // No caller reaches this.
    void SetOrigin(uint32_t number) { origin_ = number; }
    // The function's position in the map of functions.
    uint32_t GetPosition() const { return position_; }
    void SetPosition(uint32_t position) { position_ = position; }

    CShaderInstructionList* GetInstructions() const { return instructions_; }
    // Takes over the caller's reference to the new list and gives back the one to the old list.
    void ReplaceInstructions(CShaderInstructionList* instructions) {
        SafeRelease(instructions_);
        instructions_ = instructions;
    }

    // All but `callSiteCount` is found by ComputeCallDepths; the compiler counts the call sites.
    struct SCallGraph {
        bool isDone = false;
        bool isInCycle = false;      // the function may call itself, directly or through others
        bool isRecursive = false;    // this function, or one that it calls, may call itself
        bool isReachable = false;    // from the main program
        uint32_t callHeight = 0;     // how deep the calls below this function go
        uint32_t bodyCallHeight = 0; // callHeight without the calls of interface bodies
        uint32_t cycleDistance = 0;  // calls from here back to the start of the cycle
        uint32_t activeDepth = 0;    // depth of calls while the walk is below here, else 0
        uint32_t callSiteCount = 0;
    };
    SCallGraph& GetCallGraph() { return callGraph_; }
    const SCallGraph& GetCallGraph() const { return callGraph_; }
    CFunctionArray& GetCallers() { return callers_; }
    CFunctionArray& GetCallees() { return callees_; }
    // Adds a function to a list of callers or callees unless it is there.
    static uint32_t AddFunctionReference(CShaderFunction* function, CFunctionArray& functions);
    // Forgets callers, callees and all that is known of the calls.
    void ResetCallGraph();
    // Called for the main program once all callees are known. Looks at each function that can be
    // reached from it.
    void ComputeCallDepths();

    // A mark for the passes that resolve interface calls.
    bool IsVisited() const { return isVisited_; }
    void SetVisited(bool on) { isVisited_ = on; }
    // Marks an interface body that no call can choose.
    bool IsUnreachable() const { return isUnreachable_; }
    void SetUnreachable(bool on) { isUnreachable_ = on; }

private:
    struct SCallDepths;
    SCallDepths WalkCalls(uint32_t depth, uint32_t bodyDepth);

    EFunctionKind kind_;
    uint32_t number_;
    uint32_t origin_;
    uint32_t position_ = 0;
    CShaderInstructionList* instructions_ = nullptr;
    SCallGraph callGraph_;
    CFunctionArray callers_;
    CFunctionArray callees_;
    // The function where the cycle starts: of all those that calls from here come back to, the one
    // that the walk met first.
    const CShaderFunction* cycleStart_ = nullptr;
    bool isVisited_ = false;
    bool isUnreachable_ = false;
};

} // namespace Dovr3D
