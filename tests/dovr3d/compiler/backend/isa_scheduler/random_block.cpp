/*
 * Makes pseudo-random blocks of EU instructions for tests. Each candidate is put together field by
 * field from weighted draws, with little regard for which combinations are legal; the simulator's
 * decoder then judges it, and what it refuses is dropped. What decodes must also pass a tracker of
 * the accumulator, whose state follows the instructions kept so far, so that no kept instruction
 * reads accumulator bytes the block has not defined. The same tracker can walk a finished block
 * from its start to tell whether that rule holds.
 */
#include "dovr3d/compiler/backend/isa_scheduler/random_block.h"

#include <algorithm>
#include <bit>
#include <optional>

#include "services/platform_descriptor.h"
#include "simulator/eu/decoder.h"
#include "simulator/eu/refusal.h"

namespace Dovr3D {

namespace {

// Few registers, so that instructions get in each other's way.
constexpr uint32_t kFirstRegister = 10;
constexpr uint32_t kRegisterCount = 14;

// A refusal is an expected outcome here and becomes an empty result; other exceptions pass
// through. The bit cast compiles only if both forms have the same size.
std::optional<eu::SInstruction> Decode(const SEUInstruction& instruction, uint32_t generation) {
    eu::SInstruction decoded;
    decoded.words = std::bit_cast<eu::SWords>(instruction);
    try {
        eu::Decode(decoded, generation);
    } catch (const eu::CRefusal&) {
        return std::nullopt;
    }
    return decoded;
}

// Relies on the numeric order of EUOpcode: whatever lies from Frc to Rndz counts as a float
// opcode.
bool IsFloatOpcode(EUOpcode opcode) {
    return opcode >= EUOpcode::Frc && opcode <= EUOpcode::Rndz;
}

} // namespace

// Keeps two facts between calls: which accumulator bytes are defined, and whether whole 32-bit
// integers wrote them. A refusal returns before either changes, so the caller can drop the
// instruction and go on with the next. Calls must follow the order of the block. For example,
// after a full unmasked write of type F, a mac of that type over the same lanes is accepted, but a
// mach is refused because isInteger_ is false.
bool CAccumulatorPromise::Accept(const eu::SInstruction& in) {
    const uint32_t origin = eu::CRegisterFile::GetOffset(eu::kAccumulator0);
    const auto getBytes = [&](const auto& offsets, uint32_t size) {
        CBytes bytes;
        for (uint32_t lane = 0; lane < in.laneCount; ++lane) {
            for (uint32_t byte = 0; byte < size; ++byte)
                bytes.set((offsets[lane] - origin + byte) % bytes.size());
        }
        return bytes;
    };
    const uint32_t size = eu::GetSize(in.destination.type);
    const bool isMach = in.opcode->code == eu::EOpcode::Mach;
    CBytes read;
    // These two read the accumulator without naming it as a source, so the operand loop below
    // would miss them.
    if (isMach || in.opcode->code == eu::EOpcode::Mac)
        read = getBytes(in.accumulator, size);
    for (const eu::SOperand& source : in.sources) {
        if (source.isAccumulator)
            read |= getBytes(source.offset, eu::GetSize(source.type));
    }
    if ((read & ~written_).any() || (isMach && !isInteger_))
        return false;

    if (in.writesAccumulator || in.destination.isAccumulator) {
        // Only a write that reaches all its lanes defines bytes: no execution mask, no predicate,
        // no lane excluded. isWhole takes 4-byte integers and isFloat takes F; a result of 2 or 8
        // bytes is neither and adds nothing.
        const bool isWhole = in.ignoresMask && in.predicate == 0 &&
                             in.writableLanes == in.GetLanes() && size == 4 &&
                             in.destination.type != eu::EType::F;
        const bool isFloat = in.ignoresMask && in.predicate == 0 &&
                             in.writableLanes == in.GetLanes() &&
                             in.destination.type == eu::EType::F;
        // Without a read the old content no longer counts: 16 defined lanes followed by a full
        // write of 8 leave only those 8, and a predicated write leaves none. After a read, as with
        // mac, the earlier bytes stay defined and isInteger_ can only turn false.
        if (read.none()) {
            written_.reset();
            isInteger_ = isWhole;
        }
        isInteger_ &= isWhole;
        if (isWhole || isFloat)
            written_ |= getBytes(in.accumulator, size);
    }
    return true;
}

// One tracker is shared over the whole walk, which stops at the first instruction that breaks the
// rule; an empty block passes. Each instruction must be one that Decode accepts for this
// generation.
bool KeepsAccumulatorPromise(std::span<const SEUInstruction> block, uint32_t generation) {
    CAccumulatorPromise promise;
    return std::all_of(block.begin(), block.end(), [&](const SEUInstruction& instruction) {
        return promise.Accept(*Decode(instruction, generation));
    });
}

// Draws until exactly count instructions are kept, with no limit on attempts. Decoding comes
// first, since Accept needs the decoded operands, and a dropped candidate leaves no trace in the
// tracker.
CBlock CRandomBlock::Make(size_t count) {
    CBlock block;
    CAccumulatorPromise promise;
    while (block.size() < count) {
        const SEUInstruction instruction = MakeAny();
        const auto decoded = Decode(instruction, generation_);
        if (decoded && promise.Accept(*decoded))
            block.push_back(instruction);
    }
    return block;
}

SEUInstruction CRandomBlock::MakeAny() {
    const uint32_t kind = Below(100);
    return kind < 70   ? MakeCompute()
           : kind < 80 ? MakeThreeSources()
           : kind < 94 ? MakeSend()
                       : MakeSpecial();
}

uint32_t CRandomBlock::PickRegister() {
    return kFirstRegister + Below(kRegisterCount);
}

void CRandomBlock::SetCommon(SEUInstruction& in, EUOpcode opcode) {
    in.Set(EUField::kOpcode, opcode);
    // The size is coded as a power of two, so 3 stands for 8 lanes and 4 for 16; repeated entries
    // make these the most frequent.
    in.Set(EUField::kExecutionSize, Pick({0u, 1u, 2u, 3u, 3u, 3u, 4u, 4u}));
    in.Set(EUField::kCompressionControl, Chance(60) ? 0 : Below(4));
    in.Set(EUField::kNoMask, Chance(50));
    if (Chance(25)) {
        in.Set(EUField::kPredicate, Chance(60) ? 1 : Below(12));
        in.Set(EUField::kPredicateInverse, Chance(30));
    }
}

SEUInstruction CRandomBlock::MakeCompute() {
    constexpr EUOpcode kOpcodes[] = {EUOpcode::Mov, EUOpcode::Mov, EUOpcode::Sel, EUOpcode::Not,
        EUOpcode::And, EUOpcode::Or, EUOpcode::Xor, EUOpcode::Shr, EUOpcode::Shl, EUOpcode::Asr,
        EUOpcode::Cmp, EUOpcode::Cmpn, EUOpcode::F32To16, EUOpcode::F16To32, EUOpcode::Bfrev,
        EUOpcode::Bfi1, EUOpcode::Math, EUOpcode::Add, EUOpcode::Add, EUOpcode::Add, EUOpcode::Mul,
        EUOpcode::Mul, EUOpcode::Avg, EUOpcode::Frc, EUOpcode::Rndu, EUOpcode::Rndd, EUOpcode::Rnde,
        EUOpcode::Rndz, EUOpcode::Mac, EUOpcode::Mac, EUOpcode::Mach, EUOpcode::Mach, EUOpcode::Lzd,
        EUOpcode::Fbh, EUOpcode::Fbl, EUOpcode::Cbit, EUOpcode::Addc, EUOpcode::Subb, EUOpcode::Dp4,
        EUOpcode::Dph, EUOpcode::Dp3, EUOpcode::Dp2, EUOpcode::Line, EUOpcode::Plane};
    constexpr EUType kIntegers[] = {
        EUType::UD, EUType::D, EUType::D, EUType::UW, EUType::W, EUType::UB, EUType::B};
    SEUInstruction in{};
    const EUOpcode opcode = Pick(kOpcodes);
    SetCommon(in, opcode);
    // Has to be set before SetDestination and SetSource, which read it back to decide which
    // operand fields to fill.
    in.Set(EUField::kAccessMode, Chance(20));
    in.Set(EUField::kSaturate, Chance(10));
    // These have no result that would fit there.
    const bool isExcluded =
        opcode == EUOpcode::Cmp || opcode == EUOpcode::Cmpn || opcode == EUOpcode::F32To16;
    in.Set(EUField::kAccumulatorWrite, !isExcluded && Chance(10));
    in.Set(EUField::kFlagRegister, Below(generation_ == kGeneration6 ? 2 : 4));
    if (opcode == EUOpcode::Math)
        in.Set(EUField::kMathFunction, Pick({1u, 2u, 3u, 4u, 5u, 6u, 7u, 10u, 12u, 13u}));
    else if (Chance(15) || opcode == EUOpcode::Cmp || opcode == EUOpcode::Cmpn)
        in.Set(EUField::kCondition, 1 + Below(6));
    // "sel" must have something to choose by.
    if (opcode == EUOpcode::Sel && !in.Get(EUField::kCondition) && !in.Get(EUField::kPredicate))
        in.Set(EUField::kPredicate, EUPredicate::Normal);

    // A float opcode forces float sources; the others turn float in 45 of 100 cases. Doubles are
    // left out on generation 6, and F16To32 reads UW whatever was drawn.
    const bool isFloat = IsFloatOpcode(opcode) || Chance(45);
    const bool isDouble = isFloat && generation_ != kGeneration6 && Chance(10);
    const EUType type = opcode == EUOpcode::F16To32 ? EUType::UW
                        : isDouble                  ? EUType::DF
                        : isFloat                   ? EUType::F
                                                    : Pick(kIntegers);
    SetDestination(in, Chance(75) ? type : Pick(kIntegers));
    SetSource(in, 0, type);
    SetSource(in, 1, isFloat || Chance(60) ? type : Pick(kIntegers));
    // Comes after SetSource, which could set the register file back to general. The source keeps
    // its drawn type, and integers stay below 0x7FFF, so they are positive as 16-bit words too.
    if (Chance(15)) {
        in.Set(EUField::kSourceRegisterFile[1], EURegisterFile::Immediate);
        in.Set(EUField::kImmediate, isFloat ? std::bit_cast<uint32_t>(1.5f) : Below(0x7FFF));
    }
    return in;
}

void CRandomBlock::SetDestination(SEUInstruction& in, EUType type) {
    const uint32_t kind = Below(100);
    const bool isMessage = generation_ == kGeneration6 && kind < 20;
    in.Set(EUField::kDestinationType, type);
    if (kind >= 95) {
        // The register file is not set here and keeps the zero of a fresh instruction, so callers
        // have to pass one whose destination is still empty.
        in.Set(EUField::kDestinationRegister, Chance(50) ? EURegister::kAccumulator : 0);
    } else {
        in.Set(EUField::kDestinationRegisterFile,
            isMessage ? EURegisterFile::Message : EURegisterFile::General);
        constexpr uint32_t kSplitHalves = 0x80;
        in.Set(EUField::kDestinationRegister,
            isMessage ? 1 + Below(8) + (Chance(20) ? kSplitHalves : 0) : PickRegister());
    }
    if (in.Get(EUField::kAccessMode)) {
        in.Set(EUField::kDestinationWriteMask, Chance(50) ? 0xF : 1 + Below(15));
        in.Set(EUField::kDestinationHalf, Chance(15));
        in.Set(EUField::kDestinationHorizontalStride, 1);
    } else {
        in.Set(EUField::kDestinationSubRegister, Chance(70) ? 0 : Below(8) * 4);
        in.Set(EUField::kDestinationHorizontalStride, Chance(75) ? 1 : 1 + Below(3));
    }
}

void CRandomBlock::SetSource(SEUInstruction& in, uint32_t source, EUType type) {
    // Written as vertical stride, width and horizontal stride, in elements. {16, 8, 2} reads
    // elements 0, 2 and so on to 14 and starts the next row at 16; {0, 4, 1} reads 0 to 3 again
    // and again; {0, 1, 0} repeats one element for all lanes. Three of the 18 entries are {8, 8,
    // 1}, plain consecutive elements.
    constexpr SEURegion kRegions[] = {{8, 8, 1}, {8, 8, 1}, {8, 8, 1}, {0, 1, 0}, {0, 1, 0},
        {4, 4, 1}, {2, 2, 1}, {16, 16, 1}, {16, 8, 2}, {8, 4, 2}, {4, 1, 0}, {2, 1, 0}, {8, 2, 4},
        {0, 8, 1}, {0, 4, 1}, {1, 1, 0}, {32, 8, 4}, {8, 4, 1}};
    in.Set(EUField::kSourceType[source], type);
    if (Chance(10)) {
        in.Set(EUField::kSourceRegister[source], EURegister::kAccumulator);
    } else {
        in.Set(EUField::kSourceRegisterFile[source], EURegisterFile::General);
        in.Set(EUField::kSourceRegister[source], PickRegister());
    }
    in.Set(EUField::kSourceNegate[source], Chance(10));
    in.Set(EUField::kSourceAbsolute[source], Chance(10));
    if (in.Get(EUField::kAccessMode)) {
        // Two bits choose the source channel for each of x, y, z and w. 0x4 and 0xE are the halves
        // of 0xE4, which reads 0, 1, 2, 3 from the low bits up and so leaves the channels in
        // place.
        in.Set(EUField::kSourceSwizzleXY[source], Chance(50) ? 0x4 : Below(16));
        in.Set(EUField::kSourceSwizzleZW[source], Chance(50) ? 0xE : Below(16));
        in.Set(EUField::kSourceHalf[source], Chance(15));
        in.Set(EUField::kSourceVerticalStride[source], Chance(80) ? EncodeStride(4) : 0);
        return;
    }
    const SEURegion region = Pick(kRegions);
    in.Set(EUField::kSourceSubRegister[source], Chance(60) ? 0 : Below(8) * 4);
    in.Set(EUField::kSourceVerticalStride[source], EncodeStride(region.verticalStride));
    in.Set(EUField::kSourceWidth[source], EncodeWidth(region.width, kLargestWidth));
    in.Set(EUField::kSourceHorizontalStride[source], EncodeStride(region.horizontalStride));
}

SEUInstruction CRandomBlock::MakeThreeSources() {
    constexpr EUOpcode kOpcodes[] = {
        EUOpcode::Mad, EUOpcode::Mad, EUOpcode::Lrp, EUOpcode::Bfe, EUOpcode::Bfi2};
    SEUInstruction in{};
    SetCommon(in, Pick(kOpcodes));
    in.Set(EUField::kAccessMode, EUAccessMode::Align16);
    in.Set(EUField::kAccumulatorWrite, Chance(10));
    if (Chance(15))
        in.Set(EUField::kCondition, 1 + Below(6));
    if (generation_ == kGeneration6) {
        in.Set(EUField::kThreeSourceFlagSubRegister, Below(2));
        in.Set(EUField::kThreeSourceMessageDestination, Chance(10));
    } else {
        in.Set(EUField::kThreeSourceFlagRegister, Below(4));
        // One draw serves both fields, so sources and destination agree on their type.
        const uint32_t type = Below(4);
        in.Set(EUField::kThreeSourceSourceType, type);
        in.Set(EUField::kThreeSourceDestinationType, type);
    }
    in.Set(EUField::kThreeSourceWriteMask, Chance(60) ? 0xF : 1 + Below(15));
    in.Set(EUField::kThreeSourceDestinationSubRegister, Chance(80) ? 0 : 4);
    in.Set(EUField::kThreeSourceDestinationRegister,
        in.Get(EUField::kThreeSourceMessageDestination) ? 1 + Below(8) : PickRegister());
    for (uint32_t source = 0; source < 3; ++source) {
        const bool isReplicated = Chance(25);
        constexpr uint32_t kNoSwizzle = 0xE4;
        in.Set(EUField::kThreeSourceReplicate[source], isReplicated);
        in.Set(EUField::kThreeSourceSwizzle[source], Chance(60) ? kNoSwizzle : Below(256));
        // A replicated source is a single element and may sit at any of 8 positions; otherwise
        // four channels are read together and start at 0 or 4.
        in.Set(EUField::kThreeSourceSubRegister[source], isReplicated ? Below(8)
                                                         : Chance(80) ? 0
                                                                      : 4);
        in.Set(EUField::kThreeSourceRegister[source], PickRegister());
    }
    return in;
}

SEUInstruction CRandomBlock::MakeSend() {
    using enum EUSharedFunction;
    constexpr EUSharedFunction k6[] = {Sampler, SamplerCache, RenderCache, RenderCache, Urb};
    constexpr EUSharedFunction k7[] = {
        Sampler, SamplerCache, RenderCache, ConstantCache, DataCache, DataCache, DataCache};
    constexpr EUSharedFunction k7_5[] = {
        Sampler, SamplerCache, RenderCache, DataCache, DataCache1, DataCache1, DataCache1};
    SEUInstruction in{};
    SetCommon(in, EUOpcode::Send);
    in.Set(EUField::kSharedFunction, Chance(4)                     ? Gateway
                                     : Chance(4)                   ? Urb
                                     : generation_ == kGeneration6 ? Pick(k6)
                                     : generation_ == kGeneration7 ? Pick(k7)
                                                                   : Pick(k7_5));
    in.Set(EUField::kFlagRegister, Below(2));
    // The length goes into the immediate as well, so both uses must share one draw. With 0 no
    // destination is set, as nothing comes back.
    const uint32_t responseLength = Below(4);
    if (responseLength) {
        in.Set(EUField::kDestinationRegisterFile, EURegisterFile::General);
        in.Set(EUField::kDestinationRegister, PickRegister());
    }
    const bool isOld = generation_ == kGeneration6;
    in.Set(
        EUField::kSourceRegisterFile[0], isOld ? EURegisterFile::Message : EURegisterFile::General);
    in.Set(EUField::kSourceRegister[0], isOld ? 1 + Below(8) : PickRegister());
    in.Set(EUField::kSourceRegisterFile[1], EURegisterFile::Immediate);
    const uint32_t messageLength = 1 + Below(4);
    // The fields do not overlap: message length 1 to 4 from bit 25, response length 0 to 3 from
    // bit 20, four random bits from bit 14, and below them 14 bits with the lowest cleared.
    // Lengths 2 and 1 alone give 0x04000000 | 0x00100000 = 0x04100000.
    in.Set(EUField::kImmediate,
        messageLength << 25 | responseLength << 20 | Below(16) << 14 | (Below(0x4000) & ~1u));
    return in;
}

// Fields not set here stay zero: one lane, no predicate, and a source region that repeats a single
// element. The execution mask is ignored, so the move takes effect whichever lanes are active.
SEUInstruction CRandomBlock::MakeMove(EURegisterFile toFile, uint32_t to, EUType type) {
    SEUInstruction in{};
    in.Set(EUField::kOpcode, EUOpcode::Mov);
    in.Set(EUField::kNoMask, true);
    in.Set(EUField::kDestinationRegisterFile, toFile);
    in.Set(EUField::kDestinationRegister, to);
    in.Set(EUField::kDestinationType, type);
    in.Set(EUField::kDestinationHorizontalStride, 1);
    in.Set(EUField::kSourceRegisterFile[0], EURegisterFile::General);
    in.Set(EUField::kSourceRegister[0], PickRegister());
    in.Set(EUField::kSourceType[0], type);
    return in;
}

// Architecture registers by name, and what nothing may cross.
SEUInstruction CRandomBlock::MakeSpecial() {
    constexpr EUType kTypes[] = {EUType::UD, EUType::UW, EUType::UB};
    constexpr uint32_t kRegisters[] = {EURegister::kFlag, EURegister::kFlag, EURegister::kAddress};
    const EUType type = Pick(kTypes);
    const uint32_t architecture = Pick(kRegisters) + (generation_ == kGeneration6 ? 0 : Below(2));
    // The product is reduced modulo 4, so the offset stays aligned to the type: 0 for UD, 0 or 2
    // for UW, 0 to 3 for UB.
    const uint32_t subRegister = Below(4) * ElementOffset(1, type) % 4;
    SEUInstruction in = MakeMove(EURegisterFile::Architecture, architecture, type);
    // Of the eight values, one changes the control register, one waits, three read an architecture
    // register into a general one, and three keep the move made above, which writes it.
    switch (Below(8)) {
    case 0:
        // How floats are rounded from here on.
        in = MakeMove(EURegisterFile::Architecture, EURegister::kControl, EUType::UD);
        in.Set(EUField::kSourceRegisterFile[0], EURegisterFile::Immediate);
        in.Set(EUField::kImmediate, Below(4) << 4);
        break;
    case 1:
        in = MakeMove(EURegisterFile::Architecture, EURegister::kNotification, EUType::UD);
        in.Set(EUField::kOpcode, EUOpcode::Wait);
        in.Set(EUField::kSourceRegisterFile[0], EURegisterFile::Architecture);
        in.Set(EUField::kSourceRegister[0], EURegister::kNotification);
        break;
    case 2:
    case 3:
    case 4:
        in = MakeMove(EURegisterFile::General, PickRegister(), type);
        in.Set(EUField::kSourceRegisterFile[0], EURegisterFile::Architecture);
        in.Set(EUField::kSourceRegister[0], architecture);
        in.Set(EUField::kSourceSubRegister[0], subRegister);
        break;
    default:
        in.Set(EUField::kDestinationSubRegister, subRegister);
        break;
    }
    return in;
}

} // namespace Dovr3D
