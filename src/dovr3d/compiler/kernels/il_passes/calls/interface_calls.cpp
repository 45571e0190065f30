/*
 * Resolves interface calls so that no body is reached from two places. The tables of bodies are
 * filled in and tail calls hoisted, then the functions are walked twice from the main function.
 * The first walk only counts, for each call site, the calls whose table isn't known; the second
 * uses the counts to decide which calls stay and which go through a shared subroutine. A call
 * whose table is known gets the body copied in its place. The call graph is rebuilt at the end.
 */
#include "dovr3d/compiler/kernels/il_passes/calls/interface_calls.h"

#include <algorithm>
#include <utility>

#include "dovr3d/compiler/kernels/il_passes/calls/call_graph.h"
#include "dovr3d/compiler/kernels/il_passes/calls/interface_tail_calls.h"
#include "dovr3d/compiler/kernels/il_passes/list_rewrite.h"
#include "dovr3d/compiler/kernels/il_passes/operands.h"

namespace Dovr3D {

namespace {

using enum EShaderOpcode;

// The constant buffer with the data of the class instances to which interfaces are bound.
constexpr uint32_t kInstanceBuffer = 14;
// Places among the words that tell what the interfaces are bound to.
constexpr uint32_t kFirstInstanceValue = 1;
constexpr uint32_t kFirstBoundTable = 1013;

// An interface's word for a call site: how many calls choose there while the shader runs, and the
// label of the subroutine that they share.
constexpr uint32_t kCallCountMask = 0xFFFF;
// A word of 0x00070003 stands for three calls that share the subroutine with label 7.
constexpr uint32_t kDispatcherShift = 16;

// Walks the functions that the main program reaches, twice: it counts, then it rewrites.
class CInterfaceResolver {
public:
    explicit CInterfaceResolver(CShader& shader)
        : shader_(shader), shared_(shader.GetSharedData()) {}
    uint32_t Run(bool rewrites);

private:
    uint32_t Walk(CShaderFunction& function);
    void ResolveCall(CListRewrite& list, CShaderInstruction& call);
    // The function table to which the call is bound; none when only the running shader knows.
    std::optional<uint32_t> FindBoundTable(CListRewrite& list, const CShaderInstruction& call,
        const SShaderInterfaceDeclType& interface) const;
    // Answers whether the call is the first to lead to its bodies.
    bool ShareCall(CListRewrite& list, CShaderInstruction& call, uint32_t& callSite);
    uint32_t CreateDispatcher(CShaderInstruction& call, uint32_t& label);
    void FoldInstanceData(CListRewrite& list, CShaderInstruction& instruction);

    CShader& shader_;
    SShaderData& shared_;
    bool rewrites_ = false;
};

uint32_t CInterfaceResolver::Run(bool rewrites) {
    rewrites_ = rewrites;
    // Both walks use the visited flags; left set, they would stop the second one at the main
    // function.
    ForEachFunction(shader_, [](CShaderFunction& function) {
        function.SetVisited(false);
        return kSuccess;
    });
    return Walk(*shader_.GetMainFunction());
}

uint32_t CInterfaceResolver::Walk(CShaderFunction& function) {
    if (function.IsVisited())
        return kSuccess;
    function.SetVisited(true);
    CListRewrite list(function);
    for (uint32_t i = 0; i < list.GetCount(); ++i) {
        CShaderInstruction instruction = list.Read(i);
        if (instruction.GetOpcode() == InterfaceCall) {
            ResolveCall(list, instruction);
            continue;
        }
        if (instruction.GetOpcode() == Call || instruction.GetOpcode() == CallIf)
            list.Report(
                Walk(*shader_.GetData().functions.FindFunction(instruction.GetLabelIndex())));
        if (rewrites_) {
            FoldInstanceData(list, instruction);
            list.Append(instruction);
        }
    }
    // The counting walk has appended nothing, so its list isn't finished unless there is an error
    // to hand on.
    return rewrites_ || !list.HasSucceeded() ? list.Finish() : kSuccess;
}

std::optional<uint32_t> CInterfaceResolver::FindBoundTable(CListRewrite& list,
    const CShaderInstruction& call, const SShaderInterfaceDeclType& interface) const {
    uint32_t firstSlot;
    if (!list.Report(shader_.GetCallSiteSlot(call.GetLabelIndex(), GetCallSite(call), firstSlot)
                         ? kSuccess
                         : kInvalidRequest) ||
        !shared_.interfaceInstances.GetSize() || call.GetSourceOperand(0).HasRelativeIndex())
        return {};
    // With index offset 5, first slot 4 and interface number 2 the word is 1013 + 5 - 4 + 2 =
    // 1016. With offset 0 and interface number 0 it would be 1009, in front of the bound tables,
    // which the test below refuses.
    const uint32_t word =
        kFirstBoundTable + call.GetSourceIndexOffset(0) - firstSlot + interface.number;
    const uint32_t table = shared_.interfaceInstances.GetElement(word);
    const bool isKnown =
        word >= kFirstBoundTable && shared_.interfaceInstances.IsValidIndex(word) &&
        std::ranges::count(std::span(interface.tables, interface.tableCount), table);
    list.Report(isKnown ? kSuccess : kInvalidRequest);
    return table;
}

// A call with a known table needs no sharing and isn't counted. Otherwise ShareCall decides, and
// in the second walk only the first call of a shared site goes on to the bodies.
void CInterfaceResolver::ResolveCall(CListRewrite& list, CShaderInstruction& call) {
    SShaderInterfaceDeclType interface;
    shared_.interfaces.GetInterface(call.GetLabelIndex(), interface);
    const uint32_t callSite = GetCallSite(call);
    const std::optional<uint32_t> boundTable = FindBoundTable(list, call, interface);
    call.SetLabelIndex(interface.number);
    if (!list.HasSucceeded() ||
        (!boundTable && !ShareCall(list, call, interface.callSites[callSite])))
        return;

    // None of the bodies is missing, as the call graph has found them all.
    const auto getBody = [&](uint32_t table) -> CShaderFunction& {
        return *FindInterfaceBody(shader_, interface, table, callSite);
    };
    // A body that an earlier call has reached can't be used again. This is checked before the
    // walks below set the flags themselves.
    for (uint32_t table = 0; rewrites_ && table < interface.tableCount; ++table)
        list.Report(getBody(table).IsVisited() ? kInvalidRequest : kSuccess);
    bool isInlined = false;
    for (uint32_t table = 0; list.HasSucceeded() && table < interface.tableCount; ++table) {
        CShaderFunction& body = getBody(table);
        // Walking comes before the copy, so that interface calls inside the body are already
        // resolved in what gets copied.
        if (!boundTable || interface.tables[table] == *boundTable)
            list.Report(Walk(body));
        if (rewrites_ && boundTable == interface.tables[table] && !std::exchange(isInlined, true))
            list.CopyBody(body);
    }
    // With the table known, none of the bodies is needed as a function of its own. The visited
    // mark also makes a later call that leads to one of them fail.
    for (uint32_t table = 0; rewrites_ && boundTable && table < interface.tableCount; ++table) {
        getBody(table).SetVisited(true);
        getBody(table).SetUnreachable(true);
    }
}

bool CInterfaceResolver::ShareCall(
    CListRewrite& list, CShaderInstruction& call, uint32_t& callSite) {
    const uint32_t count = callSite & kCallCountMask;
    if (!rewrites_) {
        // Stops at 0xFFFF, as one more would carry into the label in the upper half.
        callSite += count != kCallCountMask;
        return true;
    }
    if (count <= 1) {
        list.Append(call);
        return true;
    }
    uint32_t label = callSite >> kDispatcherShift;
    const bool isFirst = !label;
    if (isFirst && list.Report(CreateDispatcher(call, label)))
        callSite |= label << kDispatcherShift;
    list.Append(MakeLabelled(Call, label));
    return isFirst;
}

// Wraps the interface call in a new subroutine with the lowest free label from 1 on, so that 0 can
// mean none. The label must fit into the 16 bits that the call site's word has for it.
uint32_t CInterfaceResolver::CreateDispatcher(CShaderInstruction& call, uint32_t& label) {
    for (label = 1; shader_.GetData().functions.FindFunction(label);)
        ++label;
    CShaderFunction* dispatcher;
    uint32_t result = label > UINT16_MAX
                          ? kInvalidRequest
                          : CShaderFunction::Create(EFunctionKind::CompilerMade, label, dispatcher);
    if (!Succeeded(result))
        return result;
    // A walk into the dispatcher would find the count above one and replace the interface call
    // with a call of the dispatcher itself.
    dispatcher->SetVisited(true);
    result = RewriteFunction(*dispatcher, [&](CListRewrite& list) {
        list.Append(MakeLabelled(Label, label));
        list.Append(call);
        list.Append(MakeInstruction(Return));
    });
    if (Succeeded(result))
        result = shader_.AddFunction(dispatcher);
    SafeRelease(dispatcher);
    return result;
}

// Runs before the instruction is appended, so that the moves it adds stand in front of it. An
// operand whose values aren't among the words stays as it is.
void CInterfaceResolver::FoldInstanceData(CListRewrite& list, CShaderInstruction& instruction) {
    const auto& words = shared_.interfaceInstances;
    for (uint32_t slot = 0; slot < instruction.GetSourceOperandCount(); ++slot) {
        SSourceToken& token = instruction.GetWritableSourceOperand(slot);
        const uint32_t element = instruction.GetSourceIndexOffset(slot);
        // Computed in 64 bits, so that a large element cannot wrap round into range. With four
        // components, element 2 begins at 1 + 2 * 4 = 9.
        const uint64_t first = kFirstInstanceValue + uint64_t{element} * kComponentCount;
        if (!IsFixedBufferConstant(token) || token.number != kInstanceBuffer ||
            !token.HasIndexOffset() || element > shared_.interfaceInstanceCount ||
            first + kComponentCount > words.GetSize())
            continue;
        const uint32_t* values = words.begin() + first;
        IL::SOperand immediate = IL::Integer(values[0], values[1], values[2], values[3]);
        if (instruction.GetOpcode() == Move && !token.IsNegated() && !token.IsAbsolute()) {
            instruction.CopySourceOperand(
                MakeInstruction(Move, Scalar(0), immediate.Select(token.GetSwizzle())), 0, slot);
            continue;
        }
        // Only the register is exchanged, so the operand's swizzle, negation and absolute value
        // now apply to the temporary.
        token.number = DeclareFreshTemporary(shader_);
        token.SetType(ERegisterType::Temporary);
        token.SetHasIndexOffset(false);
        list.Append(MakeInstruction(Move, IL::Temporary(token.number), immediate));
    }
}

// Enters the bodies of each call where the translators and the code generator look for them.
void FillCallSiteTables(const SShaderData& shared) {
    for (uint32_t number = 0; number <= shared.interfaces.GetHighestIndex(); ++number) {
        SShaderInterfaceDeclType interface;
        shared.interfaces.GetInterface(number, interface);
        // Another phase of a hull shader may have left the counts of its calls here.
        std::fill_n(interface.callSites, interface.callSiteCount, 0);
        for (uint32_t table = 0; table < interface.tableCount; ++table) {
            SShaderFunctionTableDeclType row;
            shared.functionTables.GetFunctionTable(interface.tables[table], row);
            // One row per call site and one column per table: with three tables, site 2 and table
            // 1 land at 2 * 3 + 1 = 7.
            for (uint32_t site = 0; site < interface.callSiteCount && site < row.bodyCount; ++site)
                interface.callSiteTable[size_t{site} * interface.tableCount + table] =
                    row.bodies[site];
        }
    }
}

} // namespace

uint32_t ResolveInterfaceCalls(CShader& shader) {
    if (!shader.GetSharedData().interfaces.GetCount())
        return kSuccess;
    FillCallSiteTables(shader.GetSharedData());
    uint32_t result = HoistInterfaceTailCalls(shader);
    CInterfaceResolver resolver(shader);
    // The counts have to be complete before any call is rewritten, as the first call of a site
    // already needs to know whether others follow.
    for (const bool rewrites : {false, true}) {
        if (Succeeded(result))
            result = resolver.Run(rewrites);
    }
    return Succeeded(result) ? BuildCallGraph(shader) : result;
}

} // namespace Dovr3D
