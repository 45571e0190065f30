/*
 * Takes each interface call of a reachable function, collects the bodies it may choose, and
 * compares how they end. Where the endings agree byte for byte and no other call leads to these
 * bodies, the ending is copied into the caller behind the call and then cut out of each body.
 * Which of two instruction patterns counts as an ending is settled once per shader, by
 * isCallDepthGuarded. The bodies are rewritten last, since the caller's copy is read from the
 * first of them.
 */
#include "dovr3d/compiler/kernels/il_passes/calls/interface_tail_calls.h"

#include <algorithm>

#include "dovr3d/compiler/kernels/il_passes/calls/call_graph.h"
#include "dovr3d/compiler/kernels/il_passes/list_rewrite.h"

namespace Dovr3D {

namespace {

using enum EShaderOpcode;
using CBodies = CShaderFunction::CFunctionArray;

// What stands in front of the return of a body that ends with an interface call.
constexpr EShaderOpcode kTail[] = {InterfaceCall};
// With the depth guard, the call sits inside an if between two additions. These five move as a
// unit, so a moved call keeps its own guard.
constexpr EShaderOpcode kGuardedTail[] = {
    SignedAdd, IfSignedCompare, InterfaceCall, EndIf, SignedAdd};

class CTailHoisting {
public:
    explicit CTailHoisting(CShader& shader)
        : shader_(shader),
          tail_(shader.GetData().isCallDepthGuarded ? std::span<const EShaderOpcode>(kGuardedTail)
                                                    : kTail) {}

    uint32_t HoistInto(CShaderFunction& caller);

private:
    uint32_t GetTailSize() const { return static_cast<uint32_t>(tail_.size()); }
    // The last instruction is the return and does not belong to the tail: in a body of 10
    // instructions, the guarded tail starts at 10 - 1 - 5 = 4 and ends with 8.
    uint32_t GetTailStart(const CShaderFunction& body) const {
        return body.GetInstructions()->GetInstructionCount() - 1 - GetTailSize();
    }
    // The body's encoded tail; empty for a body that ends otherwise.
    std::span<const uint8_t> GetTail(const CShaderFunction& body) const;
    uint32_t FindBodies(const CShaderInstruction& call, CBodies& bodies) const;
    // Counts the interface calls of the shader that may choose one of these bodies.
    uint32_t CountCallers(const CBodies& bodies, uint32_t& count) const;
    uint32_t HoistBehind(CShaderFunction& caller, uint32_t index);

    CShader& shader_;
    const std::span<const EShaderOpcode> tail_;
};

std::span<const uint8_t> CTailHoisting::GetTail(const CShaderFunction& body) const {
    const CShaderInstructionList& list = *body.GetInstructions();
    // Opcodes alone decide whether this is a tail. The operands count later, when HoistBehind
    // compares the encoded bytes.
    for (uint32_t i = 0; i < GetTailSize(); ++i) {
        if (list.GetOpcode(GetTailStart(body) + i) != tail_[i])
            return {};
    }
    return list.GetEncoded(GetTailStart(body), GetTailSize());
}

uint32_t CTailHoisting::FindBodies(const CShaderInstruction& call, CBodies& bodies) const {
    SShaderInterfaceDeclType interface;
    uint32_t result =
        shader_.GetSharedData().interfaces.GetInterface(call.GetLabelIndex(), interface)
            ? kSuccess
            : kInvalidRequest;
    for (uint32_t table = 0; Succeeded(result) && table < interface.tableCount; ++table) {
        CShaderFunction* body = FindInterfaceBody(shader_, interface, table, GetCallSite(call));
        result = body ? CShaderFunction::AddFunctionReference(body, bodies) : kInvalidRequest;
    }
    return result;
}

uint32_t CTailHoisting::CountCallers(const CBodies& bodies, uint32_t& count) const {
    count = 0;
    const auto countCall = [&](const CShaderInstruction& call) {
        CBodies chosen;
        const uint32_t result = FindBodies(call, chosen);
        // A call that may choose several of the bodies still counts once. The call being hoisted
        // is counted too, so 1 means that there is no other.
        count += std::ranges::find_first_of(chosen, bodies) != chosen.end();
        return result;
    };
    return ForEachFunction(shader_, [&](const CShaderFunction& function) {
        return ForEachInstruction(
            function, [](EShaderOpcode opcode) { return opcode == InterfaceCall; }, countCall);
    });
}

uint32_t CTailHoisting::HoistBehind(CShaderFunction& caller, uint32_t index) {
    CShaderInstruction call;
    CBodies bodies;
    uint32_t result = caller.GetInstructions()->GetInstruction(index, call);
    if (Succeeded(result))
        result = FindBodies(call, bodies);
    if (!Succeeded(result) || !bodies.GetSize())
        return result;
    const CShaderFunction& first = *bodies.GetElement(0);
    const std::span<const uint8_t> tail = GetTail(first);
    const auto sharers = std::ranges::count_if(bodies, [&](const CShaderFunction* body) {
        return !tail.empty() && std::ranges::equal(GetTail(*body), tail);
    });
    // The first body sets the measure. If three bodies are chosen and just two, the first among
    // them, share its tail, the answer is kInvalidRequest. If the first has no tail, or is the
    // only one of several with this tail, nothing changes.
    if (sharers != bodies.GetSize())
        return sharers > 1 ? kInvalidRequest : kSuccess;

    // The bodies can lose their tail only if no other call leads to them.
    uint32_t callers;
    result = CountCallers(bodies, callers);
    // A caller that is itself one of the bodies is left alone, as it would have to gain and lose a
    // tail at once.
    if (!Succeeded(result) || callers > 1 || std::ranges::count(bodies, &caller))
        return result;
    result = RewriteFunction(caller, [&](CListRewrite& list) {
        // The tail goes directly behind the call. Where the caller's own call is guarded, it
        // therefore lands inside that if and runs only when the first call did.
        list.Copy(0, index + 1);
        list.Copy(*first.GetInstructions(), GetTailStart(first), GetTailSize());
        list.Copy(index + 1, caller.GetInstructions()->GetInstructionCount() - index - 1);
    });
    for (CShaderFunction* body : bodies) {
        if (!Succeeded(result))
            break;
        result = RewriteFunction(*body, [&](CListRewrite& list) {
            list.Copy(0, GetTailStart(*body));
            list.Copy(GetTailStart(*body) + GetTailSize());
        });
    }
    return result;
}

// A call that has moved here is the next to be looked at, so chains come up link by link.
uint32_t CTailHoisting::HoistInto(CShaderFunction& caller) {
    uint32_t result = kSuccess;
    for (uint32_t i = 0; Succeeded(result) && i < caller.GetInstructions()->GetInstructionCount();
         ++i) {
        if (caller.GetInstructions()->GetOpcode(i) == InterfaceCall)
            result = HoistBehind(caller, i);
    }
    return result;
}

} // namespace

uint32_t HoistInterfaceTailCalls(CShader& shader) {
    CTailHoisting hoisting(shader);
    return ForEachFunction(shader, [&](CShaderFunction& function) {
        return function.GetCallGraph().isReachable ? hoisting.HoistInto(function) : kSuccess;
    });
}

} // namespace Dovr3D
