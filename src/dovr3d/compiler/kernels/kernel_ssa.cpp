/*
 * Takes the kernel through SSA form in three calls. BuildSSAForm finds the registers that cross
 * function borders, settles names for them at the entries and exits of the called functions, and
 * then places phis and renames each function. LeaveSSAForm groups the registers that phis join and
 * numbers the groups; ApplyRegisterClasses writes these numbers into the code. The register sets
 * of the functions steer the first two calls, but BuildSSAForm empties them, so they must be
 * computed again before LeaveSSAForm.
 */
#include "dovr3d/compiler/kernels/kernel_ssa.h"

#include "dovr3d/compiler/backend/symbols/shader_symbol_table.h"
#include "dovr3d/compiler/lir/lir_instruction.h"
#include "dovr3d/compiler/passes/functions/kernel_function.h"
#include "dovr3d/compiler/passes/functions/kernel_function_list.h"
#include "dovr3d/compiler/passes/graph/control_flow_graph.h"
#include "dovr3d/compiler/passes/ssa/leaving_ssa.h"
#include "dovr3d/compiler/passes/ssa/phi_placement.h"
#include "dovr3d/compiler/passes/ssa/ssa_renaming.h"
#include "dovr3d/compiler/passes/ssa/value_channels.h"

namespace Dovr3D {

namespace {

// The registers that one function writes and another one uses. A function that may call itself
// counts as another one to itself.
struct SSharedRegisters {
    CRegisterSet all;
    // All flags of the kernel: a function may only pass one on between its callees.
    CRegisterSet flags;
};

// Compares each function as a writer with each one as a user. The user's own writes count as well
// as its reads, so a register that two functions write and none reads is shared too.
uint32_t CollectSharedRegisters(
    CVorn4KernelFunctionList& kernel, uint32_t registerCount, SSharedRegisters& shared) {
    if (!shared.all.Resize(registerCount) || !shared.flags.Resize(registerCount))
        return kOutOfMemory;
    const auto add = [&](const CRegisterSet& written, const CVorn4KernelFunction& user) {
        const CVorn4KernelFunction::SRegisterUse& used = user.registers;
        // If the main program writes register 5 and a subroutine reads it, 5 is found when the
        // main program is the writer. The opposite pairing does not add it, which is why both
        // orders are tried.
        for (const uint32_t reg : written) {
            if (used.writtenGeneral.IsSet(reg) || used.writtenFlags.IsSet(reg) ||
                used.readGeneral.IsSet(reg) || used.readFlags.IsSet(reg))
                shared.all.SetBit(reg);
        }
    };
    return kernel.ForEachFunction([&](CVorn4KernelFunction& writer) {
        const CVorn4KernelFunction::SRegisterUse& use = writer.registers;
        shared.flags.Union(use.writtenFlags).Union(use.readFlags);
        return kernel.ForEachFunction([&](CVorn4KernelFunction& user) {
            if (&writer != &user || writer.IsRecursive()) {
                add(use.writtenGeneral, user);
                add(use.writtenFlags, user);
            }
            return kSuccess;
        });
    });
}

// Gives the register its names where the function's callers come in and where they leave.
uint32_t AgreeWithCallers(CVorn4KernelFunction& function, uint32_t reg, bool isFlag,
    uint32_t simdWidth, const CValueChannels& channels, CVorn4ShaderSymbolTable& symbols) {
    // These sets include the callees, so a function that merely lies between the writer and the
    // reader gets names for the register as well.
    const bool isWritten = function.registers.allWritten.IsSet(reg);
    if (!isWritten && !function.registers.allRead.IsSet(reg))
        return kSuccess;
    // One source for each call site, as each caller may come in with another name. A register that
    // is read but not written needs no more than this phi, since the callers' name still holds
    // after the return.
    const uint32_t result = AddEntryPhi(function.GetGraph(),
        isFlag ? EPhiOpcode::Flag : EPhiOpcode::Register, reg, function.GetCallSiteCount());
    if (!Succeeded(result) || !isWritten)
        return result;
    // The fresh name is stored in the register map, where it stays the agreed one for the
    // function's end.
    function.GetRegisterMap()->GetElement(reg) = symbols.TakeVirtualRegisters();
    // Renaming gives each write a name of its own. It turns this copy of the register onto itself,
    // at the function's end, into one to the name that the callers read.
    using CBlock = CVorn4LIRBasicBlock;
    const CBlock::ECopy kind = isFlag ? CBlock::ECopy::Flag : CBlock::ECopy::Register;
    CVorn4LIRControlFlowGraph& graph = function.GetGraph();
    const uint32_t appended =
        graph.AppendCopyToExit(kind, CBlock::GetCopyWidth(kind, simdWidth), 1, reg, reg);
    if (Succeeded(appended)) {
        // Goes back two steps from the end, to the last instruction but one. This relies on the
        // appended copy standing just in front of the instruction that closes the exit block.
        CBlock::CPosition last = graph.exit->GetInstructions().End();
        channels.Apply(reg, **--(--last));
    }
    return appended;
}

void ForgetRegisters(CVorn4KernelFunction& function) {
    function.registers.ForEach([](CRegisterSet& set) { set.Delete(); });
}

} // namespace

uint32_t BuildSSAForm(CVorn4KernelFunctionList& kernel, uint32_t simdWidth, uint32_t registerCount,
    CVorn4ShaderSymbolTable& symbols) {
    SSharedRegisters shared;
    uint32_t result = CollectSharedRegisters(kernel, registerCount, shared);
    CValueChannels channels;
    // The channels of values are gathered just for kernels with more than one function; otherwise
    // the table stays empty.
    const bool hasCalls = kernel.GetFunctions().GetSize() > 1;
    if (Succeeded(result)) {
        result = kernel.ForEachFunction([&](CVorn4KernelFunction& function) {
            function.callSiteCursor = 0;
            const uint32_t added = hasCalls ? channels.Add(function.GetGraph()) : kSuccess;
            return Succeeded(added) ? function.CreateRegisterMap(registerCount) : added;
        });
    }
    if (Succeeded(result)) {
        // A round of its own, so that every called function has its agreed names before the first
        // one is renamed, in whatever order callers and callees stand in the list. Functions
        // without call sites, such as the main program, have nobody to agree with.
        result = kernel.ForEachFunction([&](CVorn4KernelFunction& function) {
            uint32_t agreed = kSuccess;
            if (function.GetCallSiteCount()) {
                for (const uint32_t reg : shared.all) {
                    agreed = AgreeWithCallers(
                        function, reg, shared.flags.IsSet(reg), simdWidth, channels, symbols);
                    if (!Succeeded(agreed))
                        break;
                }
            }
            return agreed;
        });
    }
    if (Succeeded(result)) {
        result = kernel.ForEachFunction([&](CVorn4KernelFunction& function) {
            // `registerCount` is still the number from before the new names were taken, so phis
            // are placed for the old registers.
            const uint32_t placed = PlacePhis(function.GetGraph(), registerCount);
            if (!Succeeded(placed))
                return placed;
            return RenameRegisters(
                function.GetGraph(), simdWidth, registerCount, channels, symbols);
        });
    }
    // Runs after a failure as well, and leaves the result of the work above as it is.
    kernel.ForEachFunction([](CVorn4KernelFunction& function) {
        ForgetRegisters(function);
        function.ReleaseRegisterMap();
        return kSuccess;
    });
    return result;
}

uint32_t LeaveSSAForm(CVorn4KernelFunctionList& kernel, CVorn4ShaderSymbolTable& symbols,
    std::span<CRegisterClass> classes) {
    const uint32_t payloadCount = symbols.GetPayloadRegisterCount();
    const CVorn4KernelFunction::SRegisterUse& use = kernel.GetMainFunction()->registers;
    CRegisterSet used(static_cast<uint32_t>(classes.size()));
    // The constructor cannot return a failure; a set of the wrong size shows that memory ran out.
    if (used.GetSize() != classes.size())
        return kOutOfMemory;
    // The main program's sets speak for all that it calls.
    used.Union(use.allWritten).Union(use.allRead);
    // Payload registers count as used even if nobody touches them, because their numbers are
    // fixed. Registers out of use all get the value 0.
    for (uint32_t reg = 0; reg < classes.size(); ++reg) {
        if (reg < payloadCount)
            used.SetBit(reg);
        classes[reg].SetValue(used.IsSet(reg) ? reg : 0);
    }

    uint32_t result = kernel.ForEachFunction([&](CVorn4KernelFunction& function) {
        return CoalescePhiWebs(function.GetGraph(), symbols, classes, used);
    });
    if (Succeeded(result))
        result = CoalescePixelMasks(kernel.GetFunctions(), symbols, classes, used);
    if (!Succeeded(result))
        return result;
    // Numbers go to what the coalescing left in `used`. With two payload registers and 0, 1, 5 and
    // 9 in the set, 0 and 1 keep their values, 5 becomes 2, 9 becomes 3, and the counter ends at
    // 4.
    symbols.SetRenumberingCounter(payloadCount);
    for (const uint32_t reg : used) {
        if (reg >= payloadCount)
            classes[reg].SetValue(symbols.TakeRenumberedRegister());
    }
    return kSuccess;
}

uint32_t ApplyRegisterClasses(CVorn4KernelFunctionList& kernel, std::span<CRegisterClass> classes,
    CRegisterList& endOfThreadRegisters) {
    return kernel.ForEachFunction([&](CVorn4KernelFunction& function) {
        uint32_t result = ApplyRegisterClasses(function.GetGraph(), classes, endOfThreadRegisters);
        // The walk over the sets cannot be broken off, so each step looks at the result first and
        // does nothing after a failure.
        function.registers.ForEach([&](CRegisterSet& set) {
            if (Succeeded(result))
                result = ApplyRegisterClasses(set, classes);
        });
        return result;
    });
}

} // namespace Dovr3D
