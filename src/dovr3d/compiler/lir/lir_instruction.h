// The base of every low-level instruction.
//
// The translators make a list of these from a shader, the passes rewrite the list and give it
// registers, and in the end each instruction emits its own native instructions. The base owns what
// all of them share: the registers that are read and written, their swizzles, masks and immediates,
// and a set of questions through which the passes learn what an instruction is. Each class answers
// those that concern it; the base answers with a neutral default.
//
// Operands. An instruction reads *sources* and writes *destinations*, each a run of registers.
// Before them stand *fixed* sources and destinations, as a rule of one register each: a predicate's
// flag, a comparison's flag. A write that leaves channels of its destination alone reads the old
// value through an *added* source, which AddPartialWriteSources appends behind the others.
//
// A slot number counts fixed and ordinary operands together, the fixed ones first; an operand
// number counts the ordinary ones alone. Functions named ...Slot take the first, all others the
// second.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <type_traits>

#include "containers/allocator.h"
#include "containers/bit_set.h"
#include "containers/disjoint_set.h"
#include "dovr3d/compiler/lir/instruction_kind.h"
#include "dovr3d/compiler/lir/lir_pool.h"
#include "services/platform_descriptor.h"
#include "services/result.h"

namespace Dovr3D {

class CTemporaryRegister;
class CVorn4CodeGeneratorContext;
class CVorn4LIRBasicBlock;
class CVorn4RegImmedMap;
class CVorn4ShaderSymbolTable;
class CVorn4SSAMappingTable;
class CVorn6EUInstructionEncoder;
enum class EUType : uint32_t;
struct SBlockContents;
struct STranslatedDestination;
struct STranslatedSource;
struct SValueNumberingKeyHeader;

using CRegisterSet = Ktl::CBitSet<CAllocator>;
// The classes into which registers are merged, with a node for each register. All registers of a
// class become one in the end: the class's value.
using CRegisterClass = Ktl::CDisjointSet<uint32_t, CAllocator>;

// A swizzle has two bits for each component, those of x lowest: the component that is read in its
// place.
inline constexpr uint8_t kIdentitySwizzle = 0xE4;
// In a mask of a register's components, bit 0 is x.
inline constexpr uint8_t kAllChannels = 0xF;

constexpr uint32_t GetSelector(uint32_t swizzle, uint32_t component) {
    return (swizzle >> (2 * component)) & 3;
}

// What the passes and the emitters must know about an instruction as a whole.
enum EInstructionFlags : uint32_t {
    kPartialPrecision = 1u << 0,
    // Runs in every channel, whatever the execution mask.
    kNoMask = 1u << 3,
};

// Which part of a pair of registers a destination fills: the register allocator keeps the parts
// apart. A half or quarter has the number of that half or quarter of the dispatch added to its
// code.
enum EPlacementCode : uint32_t {
    // The destination is written in other channels than those that run, or not always in the same.
    kWholePlacement = 1,
    kHalfPlacement = 2,
    kQuarterPlacement = 4,
    kDoublePrecisionPlacement = 8,
    // Added for a payload that begins with a header: its registers belong to no channel.
    kOneHeaderRegister = 16,
    kTwoHeaderRegisters = 32,
};
inline constexpr uint32_t kHeaderPlacements = kOneHeaderRegister | kTwoHeaderRegisters;

constexpr uint32_t GetHeaderLength(uint32_t placement) {
    return placement & kOneHeaderRegister ? 1 : placement & kTwoHeaderRegisters ? 2 : 0;
}

struct SReadSlot {
    uint32_t offset = 0; // of its first register among all registers read
    uint32_t count = 0;
    // Which element of its register a scalar source reads.
    uint32_t subRegister = 0;
    uint8_t swizzle = kIdentitySwizzle;
    // The source reads one element and replicates it.
    bool isScalar = false;
    // The source reads four elements, for both vertices.
    bool isReplicatedVector = false;
    // Added sources only: the channels in which the old value is still needed.
    uint8_t neededMask = kAllChannels;
    // A bit for each register that is gone because its value already stands in the message.
    uint8_t preloaded = 0;
};

struct SWrittenSlot {
    uint32_t offset = 0; // of its first register among all registers written
    uint32_t count = 0;
    uint8_t writeMask = kAllChannels;
    // The channels that somebody reads, as far as liveness has found out.
    uint8_t liveMask = kAllChannels;

    uint8_t GetEffectiveMask() const { return writeMask & liveMask; }
};

// What the passes keep with an instruction while they work on it. All zero at first.
struct SPassState {
    // An instruction that a pass has given up; removed at the next walk.
    bool isDead = false;

    // For values that are the same in all channels: whether the instruction computes one, and the
    // block to whose region it belongs (kVarying: none).
    static constexpr uint32_t kVarying = 0xFFFFFFFF;
    static constexpr uint32_t kUniformCandidate = 1;
    static constexpr uint32_t kScalarForm = 2;
    uint32_t uniformMark = 0;
    uint32_t uniformRegion = 0;
    CVorn4LIRBasicBlock* block = nullptr;

    // Message payloads: how many of the results went straight into a message, into which registers,
    // how long this instruction's own message is, and which of the registers read (bit = position)
    // their producers will write into it; DropPreloadedRegisters then takes them out.
    uint32_t writesPayload = 0;
    uint32_t payloadRegisters[3] = {};
    uint32_t payloadLength = 0;
    uint64_t preloadedPayload = 0;

    // Values passed on through the accumulator instead of a register.
    bool writesAccumulator = false;
    bool sourceIsAccumulator[3] = {};
};

class CVorn4LIRInstruction : public CObjectLocalAlloc<> {
public:
    ~CVorn4LIRInstruction() override;

    EInstructionKind GetKind() const { return kind_; }
    // The number within the opcode family of the instruction's class; families share numbers, so it
    // says nothing without the kind.
    uint32_t GetOpcode() const { return opcode_; }
    // Whether the instruction has this opcode, as in Is(ECommonOpcode::COPYREG). The caller must
    // know that it is of that family.
    template <class Opcode>
    bool Is(Opcode opcode) const {
        return opcode_ == static_cast<uint32_t>(opcode);
    }
    // The channels that the instruction covers; 0 when it has no width.
    uint32_t GetSimdWidth() const { return simdWidth_; }
    // Which eight of the dispatch's 32 channels an instruction begins with. One of sixteen channels
    // has quarter 0 or 2.
    uint32_t GetQuarter() const { return quarter_; }
    void SetQuarter(uint32_t quarter) { quarter_ = quarter; }
    // Whether an instruction of eight channels runs in the upper half of their sixteen.
    bool IsUpperHalf() const { return quarter_ % 2 != 0; }
    // Which quarter of the dispatch the register at this position of an operand holds. A value of
    // sixteen channels has its lower eight in one register and the upper eight in the next.
    uint32_t GetQuarterAt(uint32_t position) const {
        return simdWidth_ == 16 ? quarter_ | position % 2 : quarter_;
    }
    // Has this instruction, which moves a single register of the writer's, run in the channels that
    // the register holds.
    void TakeChannelsOf(const CVorn4LIRInstruction& writer, uint32_t reg);

    uint32_t GetFlags() const { return flags_; }
    void SetFlags(uint32_t flags) { flags_ = flags; }
    bool IsNoMask() const { return flags_ & kNoMask; }

    SPassState passState;

    // ---- Sources

    uint32_t GetSourceCount() const { return sourceCount_; }
    uint32_t GetFixedSourceCount() const { return fixedSourceCount_; }
    // How many of the last sources, and of the last fixed ones, AddPartialWriteSources added.
    uint32_t GetAddedSourceCount() const { return addedSourceCount_; }
    uint32_t GetAddedFixedSourceCount() const { return addedFixedSourceCount_; }
    // The added source that reads what the destination held before; null when there is none.
    SReadSlot* FindOldValue(uint32_t destination);
    SReadSlot* FindFixedOldValue(uint32_t destination);

    SReadSlot& Source(uint32_t source) { return readSlots_[fixedSourceCount_ + source]; }
    const SReadSlot& Source(uint32_t source) const {
        return readSlots_[fixedSourceCount_ + source];
    }
    std::span<uint32_t> SourceRegisters(uint32_t source) { return RegistersOf(Source(source)); }
    std::span<const uint32_t> SourceRegisters(uint32_t source) const {
        return RegistersOf(Source(source));
    }
    // The one register of a fixed source.
    uint32_t& FixedSourceRegister(uint32_t source) {
        return readRegisters_[readSlots_[source].offset];
    }
    uint32_t FixedSourceRegister(uint32_t source) const {
        return readRegisters_[readSlots_[source].offset];
    }

    uint32_t GetReadSlotCount() const { return fixedSourceCount_ + sourceCount_; }
    std::span<SReadSlot> ReadSlots() { return {readSlots_, GetReadSlotCount()}; }
    std::span<const SReadSlot> ReadSlots() const { return {readSlots_, GetReadSlotCount()}; }
    std::span<uint32_t> RegistersOf(const SReadSlot& slot) {
        return {readRegisters_ + slot.offset, slot.count};
    }
    std::span<const uint32_t> RegistersOf(const SReadSlot& slot) const {
        return {readRegisters_ + slot.offset, slot.count};
    }
    // All registers read, slot after slot.
    std::span<uint32_t> ReadRegisters() { return {readRegisters_, readRegisterCount_}; }
    std::span<const uint32_t> ReadRegisters() const { return {readRegisters_, readRegisterCount_}; }

    // ---- Immediates. Only the first sixteen sources can be one.

    static constexpr uint32_t kMostImmediateSources = 16;

    bool IsImmediate(uint32_t source) const {
        return source < kMostImmediateSources && (immediateMask_ >> source & 1);
    }
    uint32_t GetImmediateMask() const { return immediateMask_; }
    uint32_t GetImmediateCount() const { return immediateCount_; }
    uint32_t GetImmediate(uint32_t source) const { return immediates_[source]; }
    // Stores the value and marks it valid; the source keeps its registers (compare
    // SetSourceImmediate).
    void SetImmediate(uint32_t source, uint32_t value);
    // Turns the source into an immediate: its registers, modifiers and swizzle go.
    void SetSourceImmediate(uint32_t source, uint32_t value);

    // ---- Destinations

    uint32_t GetDestinationCount() const { return destinationCount_; }
    uint32_t GetFixedDestinationCount() const { return fixedDestinationCount_; }

    SWrittenSlot& Destination(uint32_t destination) {
        return writtenSlots_[fixedDestinationCount_ + destination];
    }
    const SWrittenSlot& Destination(uint32_t destination) const {
        return writtenSlots_[fixedDestinationCount_ + destination];
    }
    std::span<uint32_t> DestinationRegisters(uint32_t destination) {
        return RegistersOf(Destination(destination));
    }
    std::span<const uint32_t> DestinationRegisters(uint32_t destination) const {
        return RegistersOf(Destination(destination));
    }
    uint32_t& FixedDestinationRegister(uint32_t destination) {
        return writtenRegisters_[writtenSlots_[destination].offset];
    }
    uint32_t FixedDestinationRegister(uint32_t destination) const {
        return writtenRegisters_[writtenSlots_[destination].offset];
    }

    uint32_t GetWrittenSlotCount() const { return fixedDestinationCount_ + destinationCount_; }
    std::span<SWrittenSlot> WrittenSlots() { return {writtenSlots_, GetWrittenSlotCount()}; }
    std::span<const SWrittenSlot> WrittenSlots() const {
        return {writtenSlots_, GetWrittenSlotCount()};
    }
    std::span<uint32_t> RegistersOf(const SWrittenSlot& slot) {
        return {writtenRegisters_ + slot.offset, slot.count};
    }
    std::span<const uint32_t> RegistersOf(const SWrittenSlot& slot) const {
        return {writtenRegisters_ + slot.offset, slot.count};
    }
    std::span<uint32_t> WrittenRegisters() { return {writtenRegisters_, writtenRegisterCount_}; }
    std::span<const uint32_t> WrittenRegisters() const {
        return {writtenRegisters_, writtenRegisterCount_};
    }
    // One byte for each register written: while SSA names are given, whether the function's callers
    // find the value under a name of their own.
    std::span<uint8_t> WrittenRegisterFlags() {
        return {writtenRegisterFlags_, writtenRegisterCount_};
    }

    // ---- Filling the operands. Results are result words; 2 when the register counts do not fit.

    // Makes the source read a single element of a single register.
    void SetScalarSource(uint32_t source, uint32_t reg, uint32_t subRegister);
    void SetReplicatedVectorSource(uint32_t source, uint32_t reg, uint32_t subRegister);
    // Gives the source these registers, whatever it was before; 2 when there is no room for so
    // many.
    uint32_t SetSourceRegisters(uint32_t source, std::span<const uint32_t> registers);

    // Scalar sources stay scalar. Neither swizzle nor modifiers nor immediates are copied.
    uint32_t CopySource(const CVorn4LIRInstruction& other, uint32_t otherSource, uint32_t source);
    // No caller reaches this.
    uint32_t CopySourceRegister(const CVorn4LIRInstruction& other, uint32_t otherSource,
        uint32_t otherIndex, uint32_t source, uint32_t index);
    uint32_t CopyWrittenRegisters(
        const CVorn4LIRInstruction& other, uint32_t otherDestination, uint32_t destination) {
        return CopyRegisters(
            other.DestinationRegisters(otherDestination), DestinationRegisters(destination));
    }
    uint32_t CopyWrittenToSource(
        const CVorn4LIRInstruction& other, uint32_t otherDestination, uint32_t source) {
        return CopyRegisters(other.DestinationRegisters(otherDestination), SourceRegisters(source));
    }
    static uint32_t CopyRegisters(std::span<const uint32_t> from, std::span<uint32_t> to);

    // Filling operands from what a translator knows of a shader's registers.
    // No caller reaches this: CLirBuilder fills the operands.
    void SetSourceOperand(uint32_t source, const STranslatedSource& operand,
        bool useSelectedComponent, uint32_t component);
    void SetDestinationOperand(uint32_t destination, const STranslatedDestination& operand);
    void SetScalarDestinationOperand(uint32_t destination, const STranslatedDestination& operand);
    void SetPredicateRegister(CTemporaryRegister& predicate);
    void SetFixedWrittenRegister(uint32_t slot, CTemporaryRegister& flag);
    void SetFirstSourceRegisterFromOperand(const STranslatedSource& operand);
    void SetAddedFixedSourceRegister(uint32_t index, uint32_t reg);

    // ---- Editing, for the passes. Positions count within ReadRegisters and WrittenRegisters.

    void RemoveReadRegister(uint32_t position);
    // Removes the registers that passState.preloadedPayload names: whoever computes their values
    // writes them into the message.
    void DropPreloadedRegisters();
    void RemoveWrittenRegister(uint32_t position);
    // Leaves the slot without registers.
    void DropRegisters(const SReadSlot& slot) {
        while (slot.count)
            RemoveReadRegister(slot.offset);
    }
    void DropRegisters(const SWrittenSlot& slot) {
        while (slot.count)
            RemoveWrittenRegister(slot.offset);
    }
    // Removes the destination with its registers.
    uint32_t RemoveWrittenSlot(uint32_t destination);
    // Gives the source slot one more register at its end; 2 when the instruction has no room left.
    uint32_t InsertReadRegister(uint32_t slot, uint32_t reg);
    // Appends a read of the old value for each destination that is written in part. Works once.
    void AddPartialWriteSources();
    // Appends the reads of old values that another instruction has, which writes the same
    // destinations. 2 when the instruction has no room for them.
    uint32_t CopyAddedSources(const CVorn4LIRInstruction& other);

    uint32_t AddToSSAMappingTable(CVorn4SSAMappingTable& table);
    // Makes the table forget the instruction. To be called while the instruction still names the
    // registers under which it was entered. Cannot fail.
    uint32_t RemoveFromSSAMappingTable(CVorn4SSAMappingTable& table);
    // Changes the operands of an instruction that the table knows. `change` may answer a result
    // word.
    template <class Change>
    uint32_t ChangeOperands(CVorn4SSAMappingTable& table, Change change) {
        RemoveFromSSAMappingTable(table);
        uint32_t result = kSuccess;
        if constexpr (std::is_void_v<decltype(change())>)
            change();
        else
            result = change();
        const uint32_t recorded = AddToSSAMappingTable(table);
        return Succeeded(result) ? recorded : result;
    }
    // Marks this instruction, and all whose results it needs, to run in every channel.
    uint32_t MarkDependencyClosure(CVorn4SSAMappingTable& table);

    // The next three functions give new registers to the destinations that
    // IsFixedRegisterWrittenSlot names: the first from the renumbering counter, the second fresh
    // virtual ones, the third those that are kept free for such needs.
    void RenameWrittenRegisters(CVorn4ShaderSymbolTable& symbols);
    void NumberWrittenRegisters(CVorn4ShaderSymbolTable& symbols);
    void AssignSpareRegisters(const CVorn4ShaderSymbolTable& symbols);

    // ---- Constants seen through registers

    // The constant that the source's registers are known to hold, read as the type and with the
    // modifiers applied. None when the modified value has left the type's range: no immediate could
    // stand for it.
    std::optional<uint32_t> GetSourceImmediateValue(uint32_t source, EUType type, bool absolute,
        bool negate, const CVorn4RegImmedMap& known) const;
    std::optional<uint32_t> GetSourceComponentImmediateValue(uint32_t source, uint32_t component,
        EUType type, bool absolute, bool negate, const CVorn4RegImmedMap& known) const;

    // The value of a source that is an immediate or seen to be constant, with its own modifiers.
    std::optional<uint32_t> GetConstant(
        uint32_t source, EUType type, const CVorn4RegImmedMap& known) const;
    // SetSourceImmediate for an instruction that the table knows.
    uint32_t ReplaceSourceByImmediate(
        uint32_t source, uint32_t value, CVorn4SSAMappingTable& table);

    // ---- What is it?

    // The instruction must stay although nobody reads what it writes.
    virtual bool HasSideEffects() const { return false; }
    virtual bool IsInit() const { return false; }
    virtual bool IsLabel() const { return false; }
    virtual bool IsChannelSerialSample() const { return false; }
    virtual bool IsScratchRead() const { return false; }
    // A data movement whose registers keep their numbers when SSA names are given.
    virtual bool HasFixedRegisters() const { return false; }
    virtual bool IsMarker() const { return false; }
    virtual bool IsPlainAssignment() const { return false; }
    virtual bool IsUnconditionalResult() const { return false; }
    virtual bool IsDoublePrecision() const { return false; }
    virtual bool IsFunction() const { return false; }
    virtual bool IsCall() const { return false; }
    virtual bool IsVirtualCall() const { return false; }
    virtual bool IsVirtualFunctionBody() const { return false; }
    virtual bool IsFlowControl() const { return false; }
    virtual bool IsPhi() const { return false; }
    virtual bool IsCopy() const { return false; }
    virtual bool IsJoin() const { return false; }
    virtual bool IsSplit() const { return false; }
    virtual bool IsMoveImmediate() const { return false; }
    virtual bool IsInstrumentation() const { return false; }
    virtual bool IsComparison() const { return false; }
    virtual bool IsDiscard() const { return false; }
    // No pass may move other instructions across this one.
    virtual bool IsOrderingBarrier() const { return false; }
    virtual bool IsInputLookupTable() const { return false; }
    virtual bool IsIndirectInputLoad() const { return false; }
    virtual bool IsDataContainer() const { return false; }
    virtual bool IsSpill() const { return false; }
    virtual bool IsFill() const { return false; }
    virtual bool IsFlagToRegister() const { return false; }
    virtual bool IsRegisterToFlag() const { return false; }
    virtual bool IsCommutative() const { return false; }
    virtual bool IsDotProduct() const { return false; }
    // Leaves parts of its destinations alone that no mask names, so that it needs what they held.
    virtual bool IsPredicated() const { return false; }
    virtual void SetPredicated(bool) {}
    virtual bool IsDualOrImmediateBlockConstantLoad() const { return false; }
    virtual bool IsDualOrBlockConstantLoad() const { return false; }
    virtual bool IsReplicateComponent() const { return false; }
    virtual bool IsReplicateVector() const { return false; }
    virtual bool IsBufferLoad() const { return false; }
    virtual bool IsEndOfThread() const { return false; }
    virtual bool IsLoadPointerMacro() const { return false; }
    virtual bool IsStorePointerMacro() const { return false; } // No caller reaches this.
    virtual bool IsPointerMacro() const { return false; }
    // The instruction's native code may use the accumulator, so that no value can be passed on
    // through it meanwhile.
    virtual bool ClobbersAccumulator() const { return true; }
    virtual bool IsExtendedMath() const { return false; }
    virtual bool IsPlainComputation() const;
    // Whether a channel's result depends on its neighbours' sources, too: gradients do, and samples
    // that choose the level of detail by them.
    virtual bool DependsOnNeighbours() const { return false; }

    // Whether the instruction moves each register onto itself once registers are merged into these
    // classes. Without classes, only a copy between equal numbers does.
    bool IsSelfCopy(std::span<CRegisterClass> classes) const;
    // In SSA form: whoever reads a result may as well read the source register at its position.
    bool IsForwardableCopy() const;

    // ---- Modifiers

    virtual void SetSourceNegate(uint32_t /*source*/, bool) {}
    virtual bool IsSourceNegated(uint32_t /*source*/) const { return false; }
    virtual void SetSourceAbsolute(uint32_t /*source*/, bool) {}
    virtual bool IsSourceAbsolute(uint32_t /*source*/) const { return false; }
    virtual void SetDestinationSaturate(uint32_t /*destination*/, bool) {}
    virtual bool IsDestinationSaturated(uint32_t /*destination*/) const { return false; }
    virtual void SetPredicateInverse(bool) {}
    virtual bool IsPredicateInverted() const { return false; }
    // Exchanges two sources with all that belongs to them.
    virtual uint32_t SwapSources(uint32_t first, uint32_t second);

    // ---- What may a pass do with it?

    virtual bool AcceptsCopyPropagation() const { return true; }
    // Whether a producer's negate or absolute may move into this instruction's sources.
    virtual bool IsFoldTargetOpcode() const { return false; }
    virtual bool IsFusableAddOrMultiply() const { return false; }
    virtual bool IsFusableAdd() const { return false; }
    // Brings the register into source 0, exchanging sources when that is allowed; false when it is
    // not there afterwards.
    bool MoveRegisterToFirstSource(uint32_t reg);
    // Whether a destination must not share registers with a source.
    virtual bool HasSourceDestinationConflict() const;
    // Whether the destination's channel mask means channels that are left alone, and whether
    // liveness may narrow it. `isFixed` asks about a fixed destination.
    virtual bool UsesWriteMask(uint32_t /*destination*/, bool /*isFixed*/) const { return false; }
    virtual bool SupportsComponentMask(uint32_t destination, bool isFixed) const {
        return UsesWriteMask(destination, isFixed);
    }
    // Each destination channel reads only the same channel of its swizzled sources.
    virtual bool IsComponentWise() const { return false; }
    // The channels of its swizzled sources that can matter to any of its results.
    virtual uint8_t GetSourceChannels() const { return kAllChannels; }
    bool HasPartialWrite() const;
    bool ReadsUnwrittenChannel() const;
    // True when the content of the block crossed does not matter to this instruction.
    virtual bool CanMoveAcrossBarrier(const SBlockContents&) const { return true; }

    // ---- Value numbering

    virtual bool IsValueNumberingCandidate() const;
    virtual bool IsFullValueNumberingCandidate() const;
    virtual bool HasExtraWrittenSlots() const;
    // Describes the instruction in a key of its kind, which is zero but for the kind. Each class
    // calls its base first. 2 when the instruction has no key or does not fit into it.
    virtual uint32_t GetValueNumberingHashKey(SValueNumberingKeyHeader& key) const;

    // ---- Unused parts

    virtual bool IsAddedDestinationSourceUnused(uint32_t source, uint32_t index) const;
    bool IsAddedFixedSourceUnused(uint32_t source) const; // No caller reaches this.
    virtual void RecordLiveWrittenRegisters(const CRegisterSet& /*live*/) {}
    virtual uint32_t DropUnneededPartialWriteSources(
        const CRegisterSet& live, const CRegisterSet& liveFlags, CVorn4SSAMappingTable& table);

    // ---- Messages

    virtual bool HasMessageHeader() const { return false; }
    // The destination in which the message is put together; none where messages have registers of
    // their own.
    static constexpr uint32_t kNoDestination = 0xFFFFFFFF;
    virtual uint32_t GetPayloadDestination() const { return kNoDestination; }
    // The destination is part of the instruction's own machinery, such as its message's payload.
    virtual bool IsFixedRegisterWrittenSlot(uint32_t destination) const {
        return destination == GetPayloadDestination();
    }
    uint32_t GetPayloadRegister() const;

    // Whether sources are copied into the payload's registers, so that the register allocator may
    // give both the same.
    virtual bool AssemblesPayload() const { return false; }
    // Which source slot, and register of it, is copied into a register of the destination as it is.
    struct SPayloadElement {
        bool isFound = false;
        uint32_t readSlot = 0;
        uint32_t index = 0;
        // The value is cut to 0 … 1 as it is copied.
        bool isSaturated = false;
    };
    SPayloadElement LocatePayloadElement(uint32_t destination, uint32_t position) const;
    // LocatePayloadElement for a message of generation 6, which has registers of its own. Whoever
    // computes the value may write it there, saturated if need be.
    SPayloadElement LocateMessageElement(uint32_t position) const;
    // Whether any of these registers of the payload does not hold its source already: because both
    // are one register, or because whoever computed the value has written it into the message.
    bool NeedsPayloadCopy(uint32_t position, uint32_t count) const;
    // Whether the destination is written in all channels, whichever run: an instruction that
    // ignores the mask, or one whose result the thread has once, such as a header or a block of
    // memory. Readers take single elements of these and don't ask whether their channels run. So
    // copies and spills of it must be whole, too, and it shares no register with what other
    // channels keep.
    virtual bool WritesAllChannels(uint32_t /*destination*/) const { return IsNoMask(); }
    // Answers an EPlacementCode. A payload may be written whole, but its values lie where those of
    // other destinations do. As its message reads it at once, no channel ever has to keep a value
    // in it.
    uint32_t GetWrittenSlotPartition(uint32_t destination) const {
        const bool isWhole = WritesAllChannels(destination) &&
                             (IsNoMask() || destination != GetPayloadDestination());
        return isWhole ? kWholePlacement : GetMaskedPlacement(destination);
    }
    virtual uint32_t GetMessageGroup() const { return 0; }
    virtual void SetMessageGroup(uint32_t) {}
    virtual bool IsUninterrupted() const { return false; }
    virtual void SetUninterrupted(bool) {}
    // The message's surface, or sampler, is one that only the running kernel knows.
    virtual bool HasDynamicSurfaceIndex() const { return false; }

    // ---- Calls through an interface

    struct SCallTargets {
        uint32_t count = 0;
        const uint32_t* functions = nullptr;
    };
    virtual uint32_t SetCallTarget(const SCallTargets&);
    virtual uint32_t GetCallTarget(SCallTargets& targets) const;

    // ---- Rewriting itself

    // Folds what is known to be constant. May change the instruction, or answer another to stand in
    // its place, with one reference for the caller.
    virtual uint32_t Simplify(
        CVorn4LIRInstruction*& replacement, CVorn4SSAMappingTable& table, CVorn4RegImmedMap& known);
    // Adds the destinations whose value may not be a multiple of the divisor.
    virtual void UpdateNonMultipleSet(
        uint32_t divisor, CRegisterSet& nonMultiples, bool& changed) const;
    virtual void SetExemptFromIsolation(bool) {}
    virtual bool IsExemptFromIsolation() const { return false; }

    // ---- Emission

    virtual uint32_t EmitCode(CVorn4CodeGeneratorContext& context);
    // Sets the quarter control of the native instruction that the encoder is building. Part 1 means
    // that it does the second half of this instruction's channels.
    void ApplyQuarterControl(CVorn6EUInstructionEncoder& encoder, uint32_t part) const;

protected:
    // What brings the value at this position of the message. Answered by classes that assemble a
    // payload, and by messages of generation 6.
    virtual SPayloadElement LocateInPayload(uint32_t /*position*/) const { return {}; }
    // Answers for GetWrittenSlotPartition when the destination is written only in the channels that
    // run.
    virtual uint32_t GetMaskedPlacement(uint32_t destination) const;
    // What GetMaskedPlacement answers for messages, whose answers and payloads have any number of
    // registers. `headerLength` is that of a payload that has a header, 1 or 2.
    uint32_t GetMessagePlacement(uint32_t destination, uint32_t headerLength = 1) const;

    CVorn4LIRInstruction(
        CMultiPoolAllocator& pool, EInstructionKind kind, uint32_t opcode, uint32_t simdWidth);

    // Gives the instruction its operands; called once by CreateInstruction. A class first names how
    // many there are (AllocateOperandTables), then how many registers each has, then makes room for
    // them.
    virtual uint32_t SetUpOperands();

    struct SOperandCounts {
        uint32_t fixedSources = 0;
        uint32_t sources = 0;
        uint32_t fixedDestinations = 0;
        uint32_t destinations = 0;
        uint32_t immediates = 0; // at least one for each source that may become an immediate
    };
    uint32_t AllocateOperandTables(const SOperandCounts& counts);
    void SetSourceRegisterCount(uint32_t source, uint32_t count) { Source(source).count = count; }
    void SetDestinationRegisterCount(uint32_t destination, uint32_t count) {
        Destination(destination).count = count;
    }
    uint32_t AllocateRegisterArrays();

    void SetOpcode(uint32_t opcode) { opcode_ = opcode; }

    // The part of SwapSources that exchanges registers, immediates and all that the slots hold.
    // Modifiers stay.
    uint32_t ExchangeSources(uint32_t first, uint32_t second);

    // Whether the set has any of the destination's registers.
    bool IsDestinationIn(uint32_t destination, const CRegisterSet& set) const;
    void AddDestinationRegistersToSet(uint32_t destination, CRegisterSet& set, bool& changed) const;
    bool IsSourceKnownMultiple(
        uint32_t source, uint32_t divisor, const CRegisterSet& nonMultiples) const;
    // For Simplify of an instruction that copies each register read to the one at the same position
    // of those written: what is known of the first holds for the second.
    uint32_t PassOnImmediates(CVorn4RegImmedMap& known) const;

    template <class T, class... Arguments>
    friend uint32_t CreateInstruction(T*& out, CMultiPoolAllocator& pool, Arguments&&... arguments);

private:
    SPayloadElement LocateUnmodified(uint32_t position) const;
    bool IsInPlace(uint32_t position) const;
    void InsertFixedSourceEntry();
    void ShrinkToScalar(uint32_t source, uint32_t reg, uint32_t subRegister);

    EInstructionKind kind_;
    uint32_t opcode_;
    uint32_t simdWidth_;
    uint32_t quarter_ = 0;
    uint32_t flags_ = 0;

    uint32_t sourceCount_ = 0;
    uint32_t fixedSourceCount_ = 0;
    uint32_t destinationCount_ = 0;
    uint32_t fixedDestinationCount_ = 0;
    uint32_t addedSourceCount_ = 0;
    uint32_t addedFixedSourceCount_ = 0;
    uint32_t immediateCount_ = 0;
    uint32_t immediateMask_ = 0;
    uint32_t readRegisterCount_ = 0;
    uint32_t readRegisterCapacity_ = 0;
    uint32_t writtenRegisterCount_ = 0;

    // The operands fill two blocks of the pool: the slots, with room for one added source a
    // destination, and the registers and immediates, with room for the registers of the added
    // sources.
    SReadSlot* readSlots_ = nullptr;
    SWrittenSlot* writtenSlots_ = nullptr;
    uint32_t* readRegisters_ = nullptr;
    uint32_t* writtenRegisters_ = nullptr;
    uint32_t* immediates_ = nullptr;
    uint8_t* writtenRegisterFlags_ = nullptr;
};

// How every instruction comes into the world: in a block of the pool, with one reference and with
// its operands set up. On failure `out` is null and the result says why.
template <class T, class... Arguments>
uint32_t CreateInstruction(T*& out, CMultiPoolAllocator& pool, Arguments&&... arguments) {
    out = nullptr;
    T* instruction = NewFromPool<T>(pool, std::forward<Arguments>(arguments)...);
    if (!instruction)
        return kOutOfMemory;
    const uint32_t result = static_cast<CVorn4LIRInstruction*>(instruction)->SetUpOperands();
    if (Succeeded(result))
        out = instruction;
    else
        instruction->Release();
    return result;
}

// CreateInstruction for the platform's generation: `Vorn6` is the class for generation 6 and
// `Vorn7` that for all later ones; void where the instruction does not exist.
template <class Vorn6, class Vorn7 = Vorn6, class Instruction, class... Arguments>
uint32_t CreateInstructionFor(const SPlatformDescriptor& descriptor, Instruction*& out,
    CMultiPoolAllocator& pool, const Arguments&... arguments) {
    const auto createAs = [&]<class T>(std::type_identity<T>) {
        if constexpr (std::is_void_v<T>) {
            return kOutOfMemory;
        } else {
            T* instruction;
            const uint32_t result = CreateInstruction(instruction, pool, arguments...);
            out = instruction;
            return result;
        }
    };
    out = nullptr;
    if (!IsCompilerGeneration(descriptor.renderCoreGeneration))
        return kOutOfMemory;
    return descriptor.renderCoreGeneration == kGeneration6 ? createAs(std::type_identity<Vorn6>())
                                                           : createAs(std::type_identity<Vorn7>());
}

// Creates an instruction on doubles, which generation 6 does not have.
template <class T, class... Arguments>
uint32_t CreateDoubleInstruction(const SPlatformDescriptor& descriptor, T*& out,
    CMultiPoolAllocator& pool, const Arguments&... arguments) {
    out = nullptr;
    return HasDoubles(descriptor.renderCoreGeneration) ? CreateInstruction(out, pool, arguments...)
                                                       : kInvalidRequest;
}

} // namespace Dovr3D
