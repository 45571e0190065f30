/*
 * Runs code in SSA form on the simulated machine and returns the contents of the registers that
 * its markers read. There is no register allocation: SSA numbers serve directly as hardware
 * registers, and those from kFirstFreeRegister on are scratch space for phis. The registers to
 * show are noted first, then phis become copies and flags get hardware registers, and only then is
 * native code emitted and run. The lowering changes the kernel despite the const reference, so the
 * kernel is no longer in SSA form afterwards. It pairs the values of a phi with the predecessors
 * of its own block by position, which MovePhisToTheirBlocks establishes. A step that fails ends
 * the run with an exception.
 */
#include "dovr3d/compiler/passes/simplify/ssa_run.h"

#include <algorithm>
#include <bit>
#include <stdexcept>

#include "dovr3d/compiler/backend/codegen/test_kernel.h"
#include "dovr3d/compiler/lir/common/data_movement.h"
#include "dovr3d/compiler/passes/ssa/phi_instruction.h"
#include "simulator/eu/machine.h"

namespace Dovr3D {

namespace {

using ECommonOpcode::FLAGTOREG;
using ECommonOpcode::REGTOFLAG;

// The code stays below.
constexpr uint32_t kFirstFreeRegister = 116;

void Require(uint32_t result) {
    if (!Succeeded(result))
        throw std::runtime_error("result " + std::to_string(result));
}

std::vector<CVorn4LIRBasicBlock*> GetBlocks(const lir_text::CKernel& kernel) {
    const auto& blocks = kernel.GetGraph().GetBlocks();
    return {blocks.begin(), blocks.end()};
}

// A list apart from the block's own, because callers take phis out of the block while they go
// through it.
std::vector<CVorn4PhiInstruction*> GetPhis(CVorn4LIRBasicBlock& block) {
    std::vector<CVorn4PhiInstruction*> phis;
    for (CVorn4LIRInstruction* phi : block.GetPhis())
        phis.push_back(static_cast<CVorn4PhiInstruction*>(phi));
    return phis;
}

void Remove(CVorn4LIRBasicBlock& block, CVorn4LIRInstruction* instruction) {
    auto position = block.GetInstructions().Find(instruction);
    block.RemoveInstruction(position);
}

// Replaces what the hardware does not have. Phis go first in all blocks, so that the walk for
// flags meets neither a phi nor a flag number that a phi still needs.
class CSSALowering {
public:
    CSSALowering(const lir_text::CKernel& kernel, uint32_t simdWidth)
        : kernel_(kernel), registersPerValue_(simdWidth / 8), simdWidth_(simdWidth) {}

    void Run() {
        for (CVorn4LIRBasicBlock* block : GetBlocks(kernel_))
            ReplacePhis(*block);
        for (CVorn4LIRBasicBlock* block : GetBlocks(kernel_)) {
            auto position = block->GetInstructions().Begin();
            while (position != block->GetInstructions().End())
                GiveHardwareFlags(*block, position);
        }
    }

private:
    // One register of eight channels; half says which eight of the value they are.
    struct SCopy {
        uint32_t to;
        uint32_t from;
        uint32_t half;
    };
    // A value of sixteen channels has a phi for each half, a flag one for both. All phis of a block
    // read before one of them writes.
    void ReplacePhis(CVorn4LIRBasicBlock& block) {
        const std::vector<CVorn4PhiInstruction*> phis = GetPhis(block);
        for (uint32_t i = 0; i < block.predecessors.GetSize() && !phis.empty(); ++i) {
            std::vector<SCopy> copies;
            uint32_t half = 0;
            for (CVorn4PhiInstruction* phi : phis) {
                // Flags are kept in general registers between instructions. At sixteen channels
                // registersPerValue_ is 2, so a flag phi with the result r40 gives copies to r40
                // and r41.
                const uint32_t count = phi->IsFlagPhi() ? registersPerValue_ : 1;
                half = phi->IsFlagPhi() ? 0 : half % registersPerValue_;
                for (uint32_t k = 0; k < count; ++k)
                    copies.push_back({phi->Result() + k, phi->Value(i) + k, half + k});
                ++half;
            }
            CVorn4LIRBasicBlock& way = *block.predecessors.GetElement(i);
            // Two rounds, as a phi may read what another one writes. For r20 = phi r21 and r21 =
            // phi r20, the first round saves r21 in r116 and r20 in r117, the second writes r20
            // from r116 and r21 from r117. Direct copies would lose the old r20.
            uint32_t between = kFirstFreeRegister;
            for (const SCopy& copy : copies)
                CopyAtEnd(way, {between++, copy.from, copy.half});
            between = kFirstFreeRegister;
            for (const SCopy& copy : copies)
                CopyAtEnd(way, {copy.to, between++, copy.half});
        }
        for (CVorn4PhiInstruction* phi : phis)
            Remove(block, phi);
    }
    void CopyAtEnd(CVorn4LIRBasicBlock& block, const SCopy& copy) {
        // Copies stand before a closing jump, since behind it they would not run when it is taken.
        // Each goes behind the earlier ones, so both rounds keep their order.
        auto position = block.GetInstructions().End();
        if (const CVorn4LIRInstruction* last = block.GetLastInstruction();
            last && last->IsFlowControl())
            --position;
        CVorn4LIRInstruction* instruction;
        Require(block.InsertCopy(
            CVorn4LIRBasicBlock::ECopy::Register, 8, 1, copy.to, copy.from, position, instruction));
        instruction->SetQuarter(copy.half);
    }

    // The flags of an instruction are loaded before it and stored behind it.
    void GiveHardwareFlags(CVorn4LIRBasicBlock& block, CVorn4LIRBasicBlock::CPosition& position) {
        CVorn4LIRInstruction& instruction = **position;
        // Counting starts again for each instruction, because a hardware flag holds its value only
        // from the load to the store. An instruction that reads flag 30 and writes flag 31 gets f0
        // loaded from r30, writes f1, and f1 is stored to r31.
        uint32_t nextFlag = 0;
        for (uint32_t i = 0; i < instruction.GetFixedSourceCount(); ++i) {
            uint32_t& flag = instruction.FixedSourceRegister(i);
            // Move needs the old number, so the operand is changed only afterwards.
            Move(block, position, REGTOFLAG, nextFlag, flag);
            flag = nextFlag++;
        }
        // Stores are inserted before the next instruction and so behind this one. The caller goes
        // on from there and does not visit them.
        ++position;
        for (uint32_t i = 0; i < instruction.GetFixedDestinationCount(); ++i) {
            uint32_t& flag = instruction.FixedDestinationRegister(i);
            Move(block, position, FLAGTOREG, nextFlag, flag);
            flag = nextFlag++;
        }
    }
    void Move(CVorn4LIRBasicBlock& block, const CVorn4LIRBasicBlock::CPosition& position,
        ECommonOpcode opcode, uint32_t flag, uint32_t firstRegister) {
        CVorn4CommonDataMovementInstruction* move;
        Require(CVorn4CommonDataMovementInstruction::Create(block.GetPool(),
            block.GetKernel().descriptor, opcode, simdWidth_, registersPerValue_, move));
        const bool isLoad = opcode == REGTOFLAG;
        // A flag of sixteen channels fills two registers in a row, such as r30 and r31.
        for (uint32_t& reg : isLoad ? move->SourceRegisters(0) : move->DestinationRegisters(0))
            reg = firstRegister++;
        (isLoad ? move->FixedDestinationRegister(0) : move->FixedSourceRegister(0)) = flag;
        Require(block.InsertInstruction(position, move));
    }

    const lir_text::CKernel& kernel_;
    const uint32_t registersPerValue_;
    const uint32_t simdWidth_;
};

} // namespace

// Puts each phi at the block where its ways meet and sorts its values by the predecessor list of
// that block. The values are expected in the order of the block ids.
void MovePhisToTheirBlocks(const lir_text::CKernel& kernel) {
    for (CVorn4LIRBasicBlock* block : GetBlocks(kernel)) {
        for (CVorn4PhiInstruction* phi : GetPhis(*block)) {
            CVorn4LIRBasicBlock* join = block;
            // A block with a single predecessor joins nothing, so the join is further up.
            while (join->predecessors.GetSize() == 1)
                join = join->predecessors.GetElement(0);
            if (join->predecessors.GetSize() != phi->GetValueCount())
                throw std::runtime_error("a phi without its ways");
            // Copied, because the loop below overwrites values that it still has to read.
            const std::vector<uint32_t> values(
                phi->ReadRegisters().begin(), phi->ReadRegisters().end());
            for (const CVorn4LIRBasicBlock* way : join->predecessors) {
                // With predecessors listed as 5, 2 and values a, b, block 2 has no smaller id
                // before it and gets a at place 1, and block 5 gets b at place 0.
                const auto earlier = std::ranges::count_if(
                    join->predecessors, [&](const auto* other) { return other->id < way->id; });
                const auto place =
                    std::ranges::find(join->predecessors, way) - join->predecessors.begin();
                phi->Value(static_cast<uint32_t>(place)) = values[earlier];
            }
            if (join == block)
                continue;
            // Keeps the phi alive while it belongs to no block.
            phi->IncRefCount();
            Remove(*block, phi);
            // A phi is both in the instructions and in the block's list of phis, and GetPhis reads
            // only the latter.
            Require(join->InsertInstruction(join->GetInstructions().Begin(), phi));
            Require(join->GetPhis().AddTail(phi));
        }
    }
}

std::vector<std::vector<uint32_t>> RunInSSAForm(
    const lir_text::CKernel& kernel, const lir_text::SSetup& setup) {
    // One entry for each marker, in the order of the blocks and whether or not the run reaches it.
    std::vector<std::vector<uint32_t>> places;
    for (CVorn4LIRBasicBlock* block : GetBlocks(kernel)) {
        for (const CVorn4LIRInstruction* instruction : block->GetInstructions()) {
            if (instruction->IsMarker() && !instruction->IsLabel()) {
                const auto registers = instruction->ReadRegisters();
                places.emplace_back(registers.begin(), registers.end());
            }
        }
    }

    CSSALowering(kernel, setup.simdWidth).Run();
    CTestKernel native(setup.generation, setup.simdWidth);
    Require(kernel.GetFunctions().EmitCode(*native));
    // Jumps can be resolved only when the code of all functions has been emitted.
    Require(native->ResolveLabels());

    eu::CMachine machine(setup.generation, setup.simdWidth);
    // The numbers depend only on register and element, so every run starts alike. Element 1 of r2
    // gets 0.25 + 175 / 64 = 2.984375. Registers 1, 4, 7 and so on get arbitrary bits instead.
    for (uint32_t reg = 0; reg < eu::kGeneralCount; ++reg) {
        for (uint32_t element = 0; element < 8; ++element) {
            // Different numbers between 0.25 and 4, and in some registers other things.
            const float number = 0.25f + float((reg * 37 + element * 101) % 240) / 64;
            const uint32_t other = (reg * 2654435761u) ^ (element * 40503u << 9);
            machine.SetElement(
                eu::R(reg), element, reg % 3 == 1 ? other : std::bit_cast<uint32_t>(number));
        }
    }
    if (const auto result = machine.RunFragment(native.GetCode()); !result)
        throw std::runtime_error(result.message());

    std::vector<std::vector<uint32_t>> shown;
    for (const auto& registers : places) {
        std::vector<uint32_t>& elements = shown.emplace_back();
        for (const uint32_t reg : registers) {
            // Read after the program has ended and not at the marker. This works because in SSA
            // form a register has one instruction that writes it.
            const auto part = machine.Get<uint32_t>(eu::R(reg));
            elements.insert(elements.end(), part.begin(), part.end());
        }
    }
    return shown;
}

} // namespace Dovr3D
