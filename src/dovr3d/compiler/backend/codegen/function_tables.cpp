// Writes how far each call through an interface must jump to reach each function that may be bound
// to it.
#include <algorithm>

#include "dovr3d/compiler/backend/codegen/code_generator_context.h"
#include "dovr3d/compiler/backend/eu/native_instruction.h"
#include "dovr3d/il/shader_declarations.h"
#include "services/result.h"

namespace Dovr3D {

namespace {

using CDistances = Ktl::CDynamicArray<int32_t, CAllocator>;

// Stands for the distance to a body whose call is not part of this kernel. No two positions lie
// that far apart.
constexpr int32_t kNotCalled = INT32_MIN;
constexpr uint32_t kWordsPerBody = 4;

} // namespace

uint32_t CVorn4CodeGeneratorContext::BuildFunctionTables(const CShaderInterfaceDecl& interfaces,
    const CShaderFunctionTableDecl& tables, const CShaderFunctionBodyDecl& bodies) const {
    for (uint32_t set = 0; set < kFunctionTableSets; ++set) {
        if (functionTables_[set].callSites.IsEmpty())
            continue;
        const uint32_t result = BuildFunctionTableSet(set, interfaces, tables, bodies);
        if (!Succeeded(result))
            return result;
    }
    return kSuccess;
}

uint32_t CVorn4CodeGeneratorContext::BuildFunctionTableSet(uint32_t set,
    const CShaderInterfaceDecl& interfaces, const CShaderFunctionTableDecl& tables,
    const CShaderFunctionBodyDecl& bodies) const {
    const SFunctionTableSet& positions = functionTables_[set];
    CDistances distances;

    // A body has a single distance, because it belongs to one call, to which it returns.
    const auto findDistance = [&](uint32_t callSite, bool isCalled, uint32_t body) {
        uint32_t position = 0;
        if (!bodies.IsDeclared(body) || (isCalled && !positions.bodies.Get(body, position)))
            return kInvalidRequest;
        const auto distance = isCalled ? static_cast<int32_t>(position - callSite) : kNotCalled;
        if (isCalled && !IsJumpInRange(distance))
            return kInvalidRequest;
        return distances.SetElement(body, distance) ? kSuccess : kOutOfMemory;
    };
    const auto writeTable = [&](uint32_t number) {
        SShaderFunctionTableDeclType table;
        if (!tables.GetFunctionTable(number, table))
            return kInvalidRequest;
        for (uint32_t i = 0; i < table.bodyCount; ++i) {
            uint32_t& word = table.bodyWords[i * kWordsPerBody + set];
            int32_t distance = distances.GetElement(table.bodies[i]);
            if (distance == kNotCalled) {
                if (word != 0)
                    continue;
                distance = kNativeInstructionUnits; // to the next instruction
            }
            const bool countsBytes = descriptor_.renderCoreGeneration == kGeneration7_5;
            word = distance * (countsBytes ? int32_t{kCompactInstructionSize} : 1);
        }
        return kSuccess;
    };

    SShaderInterfaceDeclType interface;
    for (uint32_t number = interfaces.GetLowestIndex(); number <= interfaces.GetHighestIndex();
         number += std::max<uint32_t>(interface.arraySize, 1)) {
        if (!interfaces.GetInterface(number, interface))
            continue;
        uint32_t result = kSuccess;
        const uint32_t* called = interface.callSiteTable;
        for (uint32_t site = 0; site < interface.callSiteCount; ++site) {
            uint32_t position = 0;
            const bool isCalled = positions.callSites.Get(MakeCallSiteKey(number, site), position);
            for (uint32_t i = 0; i < interface.tableCount && Succeeded(result); ++i)
                result = findDistance(position, isCalled, *called++);
        }
        for (uint32_t i = 0; i < interface.tableCount && Succeeded(result); ++i)
            result = writeTable(interface.tables[i]);
        if (!Succeeded(result))
            return result;
    }
    return kSuccess;
}

} // namespace Dovr3D
