/*
 * Works out, for each pointer register of a compute shader, the binding table entries it may point
 * into. Find collects the surfaces that the shader declares, then hands the instructions of all
 * functions to Follow, round after round, until no set grows. Follow adds to the destination's set
 * what the sources bring: a surface, another pointer's set, or all declared surfaces after a load.
 * Order and control flow play no part, so a set covers the whole shader.
 */
#include "dovr3d/compiler/decomposers/compute/pointer_targets.h"

#include <algorithm>

#include "dovr3d/compiler/backend/codegen/binding_table.h"
#include "dovr3d/compiler/lir/lir_opcodes.h"
#include "dovr3d/shaders/compute_shader.h"

namespace Dovr3D {

namespace {

using CSurfaces = CPointerTargets::CSurfaces;

// Entry 3 gives a set with bit 3 alone. An entry of 256 or more gives the empty set, so a register
// without a surface adds nothing.
CSurfaces Only(uint32_t surface) {
    return surface < CPointerTargets::kSurfaceCount ? CSurfaces(1) << surface : CSurfaces();
}

CSurfaces FindDeclaredSurfaces(const CComputeShader& shader, const SBindingTable& bindings) {
    const SShaderData& data = shader.GetData();
    CSurfaces surfaces;
    const auto add = [&](const auto& list, ERegisterType type) {
        for (const uint32_t reg : list.GetDeclaredIndices())
            surfaces |= Only(CPointerTargets::GetSurface(bindings, type, reg));
    };
    add(data.resources, ERegisterType::Resource);
    add(data.constantBuffers, ERegisterType::ConstantBuffer);
    add(data.writableResources, ERegisterType::WritableResource);
    add(shader.GetInfo().groupMemory, ERegisterType::GroupMemory);
    return surfaces;
}

} // namespace

uint32_t CPointerTargets::GetSurface(
    const SBindingTable& bindings, ERegisterType type, uint32_t number) {
    switch (type) {
    case ERegisterType::Resource:
        return bindings.GetEntry(bindings.resources, number);
    case ERegisterType::ConstantBuffer:
        return bindings.GetEntry(bindings.constantBuffers, number);
    case ERegisterType::WritableResource:
        // Writable resources are looked up at twice their number: 3 is found at place 6.
        return bindings.GetEntry(bindings.writableResources, 2 * number);
    case ERegisterType::GroupMemory:
        return bindings.groupMemory;
    default:
        return kSurfaceCount;
    }
}

uint32_t CPointerTargets::Find(const CComputeShader& shader, const SBindingTable& bindings) {
    const CShaderDecl& pointers = shader.GetInfo().pointers;
    if (!pointers.GetCount())
        return kSuccess;
    if (!targets_.Resize(pointers.GetHighestIndex() + 1))
        return kOutOfMemory;
    std::fill_n(targets_.begin(), targets_.GetSize(), CSurfaces());

    const CSurfaces all = FindDeclaredSurfaces(shader, bindings);
    const CShaderFunctionsMap& functions = shader.GetData().functions;
    CShaderInstruction instruction;
    // A copy may stand in the list before the pointer it copies is made: round one leaves the copy
    // empty, round two fills it, round three finds nothing new. The loop ends because sets only
    // grow and hold at most 256 entries.
    for (bool hasGrown = true; hasGrown;) {
        hasGrown = false;
        for (uint32_t position = 0; position < functions.GetFunctionCount(); ++position) {
            const CShaderInstructionList* list = functions.GetFunction(position)->GetInstructions();
            for (uint32_t i = 0; list && i < list->GetInstructionCount(); ++i) {
                if (const uint32_t result = list->GetInstruction(i, instruction);
                    !Succeeded(result))
                    return result;
                // The operator does not short-circuit, so Follow still runs for the rest of the
                // round after a set has grown.
                hasGrown |= Follow(instruction, bindings, all);
            }
        }
    }
    return kSuccess;
}

bool CPointerTargets::Follow(
    const CShaderInstruction& instruction, const SBindingTable& bindings, const CSurfaces& all) {
    using enum EShaderOpcode;
    const EShaderOpcode opcode = instruction.GetOpcode();
    // A store names its pointer as destination but gives it no new value.
    if (!instruction.GetDestinationOperandCount() ||
        IsBetween(opcode, PointerStoreByte, PointerStore))
        return false;
    const SDestinationToken destination = instruction.GetDestinationOperand(0);
    if (destination.GetType() != ERegisterType::Pointer || destination.number >= targets_.GetSize())
        return false;

    CSurfaces& targets = targets_.begin()[destination.number];
    const CSurfaces before = targets;
    // What the memory holds is not tracked, so a loaded pointer may go to any declared surface.
    if (IsBetween(opcode, PointerLoadByte, PointerLoad))
        targets |= all;
    for (uint32_t i = 0; i < instruction.GetSourceOperandCount(); ++i) {
        const SSourceToken source = instruction.GetSourceOperand(i);
        if (opcode == MakePointer)
            targets |= Only(GetSurface(bindings, source.GetType(), source.number));
        else if (source.GetType() == ERegisterType::Pointer)
            targets |= Get(source.number);
    }
    return targets != before;
}

} // namespace Dovr3D
