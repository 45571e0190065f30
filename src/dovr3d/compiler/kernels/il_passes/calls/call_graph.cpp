/*
 * Rebuilds the links between callers and callees and counts the call sites of subroutines. It goes
 * over the functions three times: to clear old results, to link both ends of each call, and to
 * count the calls in what the main function reaches. An interface call is linked to one body per
 * function table, as any of them may be its callee. The count leaves interface calls out.
 */
#include "dovr3d/compiler/kernels/il_passes/calls/call_graph.h"

#include "dovr3d/compiler/kernels/il_passes/list_rewrite.h"

namespace Dovr3D {

namespace {

using enum EShaderOpcode;

constexpr bool CallsSubroutine(EShaderOpcode opcode) {
    return opcode == Call || opcode == CallIf;
}

// Both ends get the link, the caller's list of callees first. A null callee stops here, before
// either list changes.
uint32_t Link(CShaderFunction& caller, CShaderFunction* callee) {
    if (!callee)
        return kInvalidRequest;
    const uint32_t result = CShaderFunction::AddFunctionReference(callee, caller.GetCallees());
    return Succeeded(result) ? CShaderFunction::AddFunctionReference(&caller, callee->GetCallers())
                             : result;
}

uint32_t LinkCall(const CShader& shader, CShaderFunction& caller, const CShaderInstruction& call) {
    if (call.GetOpcode() != InterfaceCall)
        return Link(caller, shader.GetData().functions.FindFunction(call.GetLabelIndex()));
    SShaderInterfaceDeclType interface;
    uint32_t result =
        shader.GetSharedData().interfaces.GetInterface(call.GetLabelIndex(), interface)
            ? kSuccess
            : kInvalidRequest;
    // One call can have several callees: with three tables, call site 2 links the body at place 2
    // in each of the three.
    for (uint32_t table = 0; Succeeded(result) && table < interface.tableCount; ++table)
        result = Link(caller, FindInterfaceBody(shader, interface, table, GetCallSite(call)));
    return result;
}

} // namespace

uint32_t GetCallSite(const CShaderInstruction& call) {
    return call.GetSourceImmediate(1, 0);
}

CShaderFunction* FindInterfaceBody(const CShader& shader, const SShaderInterfaceDeclType& interface,
    uint32_t table, uint32_t callSite) {
    SShaderFunctionTableDeclType row;
    if (!shader.GetSharedData().functionTables.GetFunctionTable(interface.tables[table], row) ||
        callSite >= row.bodyCount)
        return nullptr;
    return shader.GetData().interfaceBodies.FindFunction(row.bodies[callSite]);
}

uint32_t BuildCallGraph(CShader& shader) {
    // All functions are cleared before any is linked, since linking a caller also writes into its
    // callees.
    ForEachFunction(shader, [](CShaderFunction& function) {
        function.ResetCallGraph();
        return kSuccess;
    });
    const uint32_t result = ForEachFunction(shader, [&](CShaderFunction& function) {
        return ForEachInstruction(
            function,
            [](EShaderOpcode opcode) { return CallsSubroutine(opcode) || opcode == InterfaceCall; },
            [&](const CShaderInstruction& call) { return LinkCall(shader, function, call); });
    });
    if (!Succeeded(result))
        return result;
    shader.GetMainFunction()->ComputeCallDepths();
    return ForEachFunction(shader, [&](CShaderFunction& function) {
        if (!function.GetCallGraph().isReachable || !function.GetCallees().GetSize())
            return kSuccess;
        return ForEachInstruction(function, CallsSubroutine, [&](const CShaderInstruction& call) {
            const CShaderFunctionsMap& functions = shader.GetData().functions;
            // The lookup cannot be null here, as a missing callee has already ended the linking
            // above.
            ++functions.FindFunction(call.GetLabelIndex())->GetCallGraph().callSiteCount;
            return kSuccess;
        });
    });
}

} // namespace Dovr3D
