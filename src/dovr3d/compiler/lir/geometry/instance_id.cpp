#include "dovr3d/compiler/lir/geometry/instance_id.h"

#include "dovr3d/compiler/backend/symbols/geometry_symbol_table.h"
#include "dovr3d/compiler/lir/channel_parallel/vector_emitter.h"
#include "dovr3d/compiler/lir/channel_parallel/vector_key.h"

namespace Dovr3D {

uint32_t CVorn7GSIDsInstruction::SetUpOperands() {
    if (dispatch_ == EGeometryDispatch::TwoPrimitives || !CVectorEmitter::HasWidth(GetSimdWidth()))
        return kInvalidRequest;
    const uint32_t result =
        AllocateOperandTables({.sources = 1, .destinations = 1, .immediates = 1});
    if (!Succeeded(result))
        return result;
    SetSourceRegisterCount(0, 1);
    SetDestinationRegisterCount(0, 1);
    return AllocateRegisterArrays();
}

uint32_t CVorn7GSIDsInstruction::GetValueNumberingHashKey(SValueNumberingKeyHeader& header) const {
    return FillVectorKey<SVorn7GSIDsValueNumberingHashKey>(
        header, *this, {static_cast<uint32_t>(dispatch_)});
}

uint32_t CVorn7GSIDsInstruction::EmitCode(CVorn4CodeGeneratorContext& context) {
    constexpr uint32_t kFirstBit = 27;
    CVectorEmitter emitter(context, *this);
    // The header has a doubleword for each object, with the instance in its highest bits.
    for (uint32_t i = 0; i < emitter.GetVertexCount(); ++i) {
        emitter.Emit(EUOpcode::Shr, {.channels = CVectorEmitter::kComponents},
            emitter.GetDestination(0).Skip(i * CVectorEmitter::kComponents),
            emitter.GetSource(0).Skip(i).ForAllChannels(), Immediate(kFirstBit));
    }
    return emitter.GetResult();
}

} // namespace Dovr3D
