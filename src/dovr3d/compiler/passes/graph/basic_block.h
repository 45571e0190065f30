// One basic block of a kernel function: its instructions in order of execution, the blocks around
// it, and what the passes have found out about it.
//
// The block holds one reference on each of its instructions and keeps the SSA mapping table up to
// date when one leaves. It never touches its neighbours: the graph that owns the blocks drops them
// together.
#pragma once

#include <algorithm>
#include <cstdint>

#include "containers/allocator.h"
#include "containers/bit_set.h"
#include "containers/indexed_array.h"
#include "containers/linked_list.h"
#include "containers/object.h"
#include "containers/packed_bit_set.h"
#include "dovr3d/compiler/passes/graph/block_contents.h"
#include "services/platform_descriptor.h"

namespace Dovr3D {

class CMultiPoolAllocator;
class CShader;
class CVorn4LIRInstruction;
class CVorn4SSAMappingTable;
struct SLoopElement;

using CInstructionList = Ktl::CLinkedList<CVorn4LIRInstruction*, CAllocator>;

class CVorn4LIRBasicBlock : public Ktl::CObject<CAllocator> {
public:
    using CPosition = CInstructionList::CIterator;
    using CBlockArray = Ktl::CArray<CVorn4LIRBasicBlock*, CAllocator>;
    using CRegisterSet = Ktl::CBitSet<CAllocator>;

    static constexpr uint32_t kNotNumbered = 0xFFFFFFFF;

    // How deep the block lies in conditionals and loops.
    struct SNesting {
        uint32_t ifDepthInLoop = 0;
        uint32_t ifDepth = 0;
        uint32_t loopDepth = 0;
    };

    // What all blocks of a kernel share. All of it outlives the blocks.
    struct SKernel {
        CMultiPoolAllocator* pool = nullptr;
        SPlatformDescriptor descriptor{};
        CShader* shader = nullptr;
        CVorn4SSAMappingTable* ssa = nullptr;
    };

    // Answers null when memory runs out, otherwise a block with one reference.
    static CVorn4LIRBasicBlock* Create(const SKernel& kernel, uint32_t id, const SNesting& nesting);
    // A block with the same instructions, which gain a reference each, and the same part in a loop,
    // but without edges.
    CVorn4LIRBasicBlock* Clone(uint32_t id, uint32_t ifDepthOffset, uint32_t loopDepthOffset) const;
    ~CVorn4LIRBasicBlock() override;

    const SKernel& GetKernel() const { return kernel_; }
    CMultiPoolAllocator& GetPool() const { return *kernel_.pool; }
    CVorn4SSAMappingTable& GetSSAMappingTable() const { return *kernel_.ssa; }

    // ---- Instructions. A failure (8, no memory) releases the instruction handed in.

    CInstructionList& GetInstructions() { return instructions_; }
    const CInstructionList& GetInstructions() const { return instructions_; }
    // The phis among the instructions. The list has no references of its own on them.
    CInstructionList& GetPhis() { return phis_; }

    uint32_t AppendInstruction(CVorn4LIRInstruction* instruction);
    // Inserts in front of the position, which stays on its node.
    uint32_t InsertInstruction(const CPosition& position, CVorn4LIRInstruction* instruction);
    // Inserts in front of the position a new instruction, which the SSA mapping table does not know
    // yet.
    uint32_t InsertNewInstruction(const CPosition& position, CVorn4LIRInstruction* instruction);
    // Inserts behind the position, which moves on to the node behind the new instruction.
    uint32_t InsertInstructionAfter(CPosition& position, CVorn4LIRInstruction* instruction);
    // Takes the instruction out of the block and of the SSA mapping table and drops the block's
    // reference.
    void RemoveInstruction(CPosition& position);
    void RemoveLastInstruction();

    CVorn4LIRInstruction* GetLastInstruction() const;
    // The label number that a label or jump at the end carries; 0 for an empty block.
    // No caller reaches this.
    uint32_t GetLastInstructionLabel() const;
    bool EndsWithEndIf() const;

    // ---- Copies between runs of registers, recorded in the SSA mapping table

    enum class ECopy { Register, Flag };
    // The width of a copy of a single register: a general one holds eight channels, a flag sixteen.
    static constexpr uint32_t GetCopyWidth(ECopy copy, uint32_t simdWidth) {
        return std::min(simdWidth, copy == ECopy::Register ? 8u : 16u);
    }

    uint32_t InsertCopy(ECopy copy, uint32_t simdWidth, uint32_t count, uint32_t firstDestination,
        uint32_t firstSource, const CPosition& position, CVorn4LIRInstruction*& out);
    uint32_t AppendCopyBeforeLast(ECopy copy, uint32_t simdWidth, uint32_t count,
        uint32_t firstDestination, uint32_t firstSource);
    // Copies one register, in front of the instruction that ends the block, in the channels that
    // the source holds.
    uint32_t InsertCopyAtEnd(ECopy copy, uint32_t simdWidth, uint32_t destination, uint32_t source);

    // ---- Edges and trees. Functions answer 8 when memory runs out.

    CBlockArray predecessors;
    CBlockArray successors;
    bool HasPredecessor(const CVorn4LIRBasicBlock* block) const;
    // Enters the edge in both blocks.
    uint32_t AddEdgeTo(CVorn4LIRBasicBlock& successor);

    CBlockArray dominatorChildren;
    CBlockArray postDominatorChildren;
    CVorn4LIRBasicBlock* immediateDominator = nullptr;
    CVorn4LIRBasicBlock* immediatePostDominator = nullptr;
    // Blocks whose unmasked writes may hurt what lives here: arms of the same conditional.
    CBlockArray dominatorSiblings;
    CRegisterSet dominanceFrontier; // by block id

    // ---- Numbers

    // The block's place in the graph's array, until a block is inserted there.
    uint32_t id;
    // The numbers that the block has, from 1 on, in reverse postorder over the edges and over the
    // reversed edges.
    uint32_t forwardOrder = kNotNumbered;
    uint32_t reverseOrder = kNotNumbered;
    SNesting nesting;

    // ---- What the passes found

    bool isLoopStart = false;
    bool isLoopEnd = false;
    // The block starts a loop that may be left before its first pass.
    bool isConditionalLoop = false;
    // The block holds a write of which only the old value is needed: it must become a copy.
    bool needsCopies = false;
    SLoopElement* innermostLoop = nullptr;
    uint32_t registerPressure = 0;
    uint32_t passWord = 0; // For passes to come. No caller reaches this.
    SBlockContents contents;

    // A set of register numbers, packed: a bit for each register in each block would take too much
    // memory in a long kernel.
    using CLiveSet = Ktl::CPackedBitSet<CAllocator>;
    struct SLiveness {
        CLiveSet in;
        CLiveSet flagsIn;
        CLiveSet out;
        CLiveSet flagsOut;
        // Registers live on entry to a dominator sibling, if anybody has collected them.
        CLiveSet siblings;
        bool knowsSiblings = false;
        // What is alive behind the block's phis, without their results: it is alive at the end of
        // each predecessor, too. What a phi reads is alive only where it comes from. Empty for a
        // block without phis.
        CLiveSet behindPhis;
        CLiveSet flagsBehindPhis;

        void Clear() {
            for (CLiveSet* set :
                {&in, &flagsIn, &out, &flagsOut, &siblings, &behindPhis, &flagsBehindPhis})
                set->Clear();
            knowsSiblings = false;
        }
    };
    SLiveness live;
    // Registers written on every path from the entry to the end of this block.
    CRegisterSet mustWrite;
    // Called once registers have new numbers: `live` and `mustWrite` still hold the old ones.
    void ForgetRegisters() {
        live.Clear();
        mustWrite.Delete();
    }

private:
    CVorn4LIRBasicBlock(const SKernel& kernel, uint32_t id, const SNesting& nesting);

    SKernel kernel_;
    CInstructionList instructions_;
    CInstructionList phis_;
};

} // namespace Dovr3D
