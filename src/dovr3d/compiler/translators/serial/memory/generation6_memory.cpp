// The little that generation 6 can do with memory: read buffers a doubleword at a time, write
// texels, and wait.

#include "dovr3d/compiler/backend/symbols/compute_symbol_table.h"
#include "dovr3d/compiler/lir/channel_serial/load_vorn6.h"
#include "dovr3d/compiler/lir/channel_serial/store_vorn6.h"
#include "dovr3d/compiler/lir/common/sync_instruction.h"
#include "dovr3d/compiler/translators/serial/serial_handlers.h"
#include "dovr3d/shaders/shader_data.h"

namespace Dovr3D {

namespace {

using enum EAluOpcode;

// Each handler checks with Require what this generation can express, then builds a message whose
// operands include a header register of the thread. Loads send one message for each written
// component, typed stores send all four components in two halves, and synchronization sends a
// fence, a barrier or both. Resource numbers are not operands: they are set on the instruction
// after it has been added.
SLirOperand GetHeader(const CSerialEmitter& e) {
    return Reg(e.GetSymbols().threadHeader.Get());
}

// A compute kernel clears the element of its header that names the barrier.
SLirOperand GetBarrierHeader(const CSerialEmitter& e) {
    if (e.IsPixelStage())
        return GetHeader(e);
    // The cast is not checked at run time. It relies on every stage but the pixel stage being
    // compute here.
    return Reg(
        static_cast<const CVorn5_75ComputeShaderSymbolTable&>(e.GetSymbols()).savedHeader.Get());
}

void TranslateLoadRawOrStructured(CSerialEmitter& e) {
    const bool isStructured = e.GetOpcode() == EShaderOpcode::LoadStructured;
    const SSourceToken resource = e.GetInstruction().GetSourceOperand(isStructured ? 2 : 1);
    // Loads work on read-only resources alone, and the number must lie within their table.
    e.Require(resource.GetType() == ERegisterType::Resource &&
              resource.number < SShaderData::kResourceCount);
    auto address = e.Source(0, kX);
    if (isStructured) {
        const uint32_t stride =
            e.GetStage().GetStructureStride(resource.number, resource.GetType());
        // Turns index and byte offset into one byte address: with a stride of 16, index 3 and
        // offset 4 give 52.
        address = e.Alu(IMAD_32, Int(stride), address, e.Source(1, kX));
    }
    e.ForEachWritten([&](uint32_t c) {
        // Each component is a doubleword of its own, found through the resource's swizzle. A
        // selector of z adds 8 bytes.
        const auto place = e.Alu(IADD, address, Int(sizeof(uint32_t) * resource.GetSelector(c)));
        const auto value = e.NewValue();
        const CLirBuilder& b = e.GetBuilder();
        if (auto* load = b.Add<CVorn6CSLdInstruction>({value}, {place, GetHeader(e)},
                isStructured ? LD_STRUCTURED_SRV_VORN6 : LD_RAW_SRV_VORN6, b.GetForm().width))
            load->SetResourceIndex(resource.number);
        e.WriteBits(value);
    });
}

// Takes the coordinates from source 0 and the value from source 1. The four components are sent
// whatever the write mask holds.
void TranslateStoreTyped(CSerialEmitter& e) {
    const SDestinationToken resource = e.GetInstruction().GetDestinationOperand(0);
    const EResourceDimension dimension =
        e.GetStage().GetResourceDimension(resource.number, resource.GetType());
    const bool isPlane = dimension == EResourceDimension::Texture2D;
    // The message has room for one or two coordinates, and can neither be predicated nor take an
    // index found at run time.
    e.Require(resource.GetType() == ERegisterType::WritableResource &&
              !resource.HasRelativeIndex() && !e.GetInstruction().GetOpcodeToken().IsPredicated() &&
              (isPlane || dimension == EResourceDimension::Texture1D));

    const auto get = [&](uint32_t source, uint32_t c) {
        return e.InRegisters(e.Source(source, c), false);
    };
    auto address = get(0, kX);
    if (isPlane) {
        const auto both = e.NewValue();
        // The two coordinates are joined into a single operand by interleaving their words, so a
        // plane and a line send the same number of operands.
        e.GetBuilder().Move(ECommonOpcode::INTERLEAVEWORDS, {both}, {address, get(0, kY)});
        address = both;
    }
    const COperandList sources = {
        e.NewFlag(), GetHeader(e), address, get(1, kX), get(1, kY), get(1, kZ), get(1, kW)};
    // The flag has to be filled before the stores, which read it as their first operand.
    e.GetBuilder().Move(ECommonOpcode::ACTIVE_CHANNEL_MASK, {sources[0]}, {});
    // Each store is 8 channels wide, so it is emitted once for each half. A store has no answer,
    // hence the empty list.
    e.InHalves(sources, [&](const COperandList& half) {
        if (auto* store =
                e.GetBuilder().Add<CVorn6CSStoreInstruction>({}, half, STORE_UAV_TYPED, 8u))
            store->SetResourceIndex(resource.number);
        return COperandList{};
    });
}

// The lowest bit of the opcode's subcode asks for the barrier, the others for a fence each; the
// last two exclude each other.
void TranslateSync(CSerialEmitter& e) {
    constexpr uint32_t kBarrier = 1;
    constexpr uint32_t kBothViewFences = 12;
    const uint32_t code = e.GetInstruction().GetOpcodeToken().GetSubCode();
    // Refuses 0, which asks for nothing, and 12 to 15, which hold both of the bits 4 and 8, with
    // anything above.
    e.Require(code != 0 && code < kBothViewFences);
    const CLirBuilder& b = e.GetBuilder();
    // Any of the fence bits leads to the same single fence. It comes before the barrier, so that a
    // thread's memory accesses are dealt with before it waits for the others.
    if (code & ~kBarrier) {
        b.Add<CVorn6CommonSyncInstruction>(
            {e.NewRegisters(1)}, {GetHeader(e)}, ECommonOpcode::MEMORY_FENCE, 8u);
    }
    if (code & kBarrier) {
        b.Add<CVorn6CommonSyncInstruction>({e.NewRegisters(2)}, {GetBarrierHeader(e)},
            ECommonOpcode::SYNC_VORN6, b.GetForm().width);
    }
}

} // namespace

CSerialHandler FindGeneration6MemoryHandler(EShaderOpcode opcode) {
    using enum EShaderOpcode;
    // Synchronize is not wrapped in EachRow like the others, so its messages are emitted once for
    // the instruction.
    static constexpr SSerialHandler kHandlers[] = {
        {LoadRaw, EachRow<TranslateLoadRawOrStructured>},
        {LoadStructured, EachRow<TranslateLoadRawOrStructured>},
        {StoreTyped, EachRow<TranslateStoreTyped>},
        {Synchronize, TranslateSync},
    };
    return FindIn(kHandlers, opcode);
}

} // namespace Dovr3D
