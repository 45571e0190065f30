/*
 * Brackets work with the register overrides of a performance tool, and hands back stored values as
 * results. The override lists are gathered once, in the constructor and only while the hook is
 * active; Begin writes the one that sets, End the one that clears. Neither Read waits for the GPU,
 * as the answers lie in the query itself.
 */
#include "dovr3d/runtime/processors/query/tool_queries.h"

#include <algorithm>
#include <span>

#include "dovr3d/runtime/processors/query/query_writer.h"
#include "services/metrics/instrumentation_hook.h"

namespace Dovr3D {

COverrideQuery::COverrideQuery(CPublicQueryProcessor& processor, EQueryType type)
    : CPrivateQuery(processor, type) {
    if (IsHookActive())
        BuildOverrideRegisterLists(registers_);
}

// Both lists need the marker before either is written, so no override is set without a list to
// clear it.
void COverrideQuery::SetRegisters(CQueryWriter& writer, const SRegisterList& list) const {
    if (registers_.set.marker != SRegisterList::kWritten ||
        registers_.clear.marker != SRegisterList::kWritten)
        return;
    for (const SRegisterPair& pair : std::span(list.pairs, list.count))
        writer.SetRegister(pair.offset, pair.value);
}

uint32_t COverrideQuery::Begin() {
    return Write([&](CQueryWriter& writer) { SetRegisters(writer, registers_.set); });
}

uint32_t COverrideQuery::End() {
    return WriteEnd([&](CQueryWriter& writer) { SetRegisters(writer, registers_.clear); });
}

uint32_t COverrideQuery::Read(UQueryResult& result) {
    result.overrides = {registers_.flags, {}};
    std::copy_n(registers_.limits, std::size(result.overrides.limits), result.overrides.limits);
    return kSuccess;
}

uint32_t CToolValuesQuery::Read(UQueryResult& result) {
    result.toolValues[0] = values[0];
    result.toolValues[1] = values[1];
    return kSuccess;
}

} // namespace Dovr3D
