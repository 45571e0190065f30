/*
 * GoogleTest checks for the compiler's data movement instructions: which operands a combination of
 * opcode, generation, width and options gets, which combinations are refused, and what later
 * passes learn from an instruction. Most tests build instructions through a fixture that allocates
 * them from a pool and releases them when the test ends. They then set registers or immediates by
 * hand, call one query or pass hook, and compare the outcome with literal values. The constant
 * place arithmetic and creation under failing allocations are tested without the fixture.
 */
#include "dovr3d/compiler/lir/common/data_movement.h"

#include <gmock/gmock.h>

#include "dovr3d/compiler/backend/eu/created.h"
#include "dovr3d/compiler/lir/constant_place.h"
#include "dovr3d/compiler/lir/value_numbering_keys.h"
#include "dovr3d/compiler/lir/values/register_immediate_map.h"
#include "dovr3d/compiler/lir/values/ssa_mapping_table.h"
#include "dovr3d/compiler/passes/graph/block_contents.h"
#include "support/allocation_failures.h"

namespace Dovr3D {
namespace {

using enum ECommonOpcode;
using testing::ElementsAre;
using testing::IsEmpty;

class DataMovement : public testing::Test {
protected:
    // Runs before the members are destroyed, so the pool is still alive when the instructions go
    // back to it.
    ~DataMovement() override {
        for (auto* movement : movements_)
            movement->Release();
    }
    // The fixture keeps ownership, so a test must not release the result. The vector stores
    // pointers, so earlier references stay valid when later calls make it grow.
    CVorn4CommonDataMovementInstruction& Make(uint32_t generation, ECommonOpcode opcode,
        uint32_t simdWidth, const SDataMovementOptions& options = {}) {
        CVorn4CommonDataMovementInstruction* movement;
        EXPECT_EQ(CVorn4CommonDataMovementInstruction::CreateWithOptions(
                      pool, PlatformOf(generation), opcode, simdWidth, options, movement),
            kSuccess);
        movements_.push_back(movement);
        return *movement;
    }

    // Has to outlive every instruction created from it.
    CLIRPool pool;

private:
    std::vector<CVorn4CommonDataMovementInstruction*> movements_;
};

TEST_F(DataMovement, HasTheOperandsOfItsOpcodeAndGeneration) {
    struct SCase {
        uint32_t generation;
        ECommonOpcode opcode;
        uint32_t width;
        SDataMovementOptions options;
        std::vector<uint32_t> sources;
        std::vector<uint32_t> destinations; // the last may be a payload
    };
    // Operand sizes are in registers. The first two rows show the effect of the generation: the
    // same load with registerCount 2 has sources {1, 2} and one destination on generation 6, but a
    // single source and a second destination of 2 on generation 7. The block scratch write sends
    // its 3 data registers plus one, so 4, and hasLongPayload makes that 5. In the dual write the
    // single registers are rounded up to two: 2 + 2 + 2 = 6.
    const SCase cases[] = {
        {kGeneration6, LOADSCATTEREDCONSTANT, 16, {.registerCount = 2}, {1, 2}, {2}},
        {kGeneration7, LOADSCATTEREDCONSTANT, 16, {.registerCount = 2}, {2}, {2, 2}},
        {kGeneration7_5, LOADBLOCKCONSTANT_I, 8, {.hasDynamicSurfaceIndex = true}, {1, 1}, {1, 1}},
        {kGeneration6, LOADINDIRECTINPUT, 8,
            {.registerCount = 2, .inputCount = 2, .tableRegisterCount = 4}, {1, 8, 2, 1, 1}, {1}},
        {kGeneration7, USEREG, 8, {}, {1}, {}},
        {kGeneration7, WRITEBLOCKSCRATCHREG_I, 8, {.registerCount = 3}, {1, 3}, {4}},
        {kGeneration7, WRITEBLOCKSCRATCHREG_I, 8, {.registerCount = 3, .hasLongPayload = true},
            {1, 3}, {5}},
        // Header and payload fill whole registers of the hardware: two of the compiler's each.
        {kGeneration7, WRITEDUALSCRATCHREG, 4, {}, {2, 1, 1}, {6}},
        {kGeneration7, WRITEBLOCKSCRATCHREG_SPILL_I, 4, {}, {2, 1}, {4}},
    };
    for (const SCase& test : cases) {
        SCOPED_TRACE(GetOpcodeName(test.opcode));
        const auto& movement = Make(test.generation, test.opcode, test.width, test.options);
        std::vector<uint32_t> sources, destinations;
        for (uint32_t i = 0; i < movement.GetSourceCount(); ++i)
            sources.push_back(movement.Source(i).count);
        for (uint32_t i = 0; i < movement.GetDestinationCount(); ++i)
            destinations.push_back(movement.Destination(i).count);
        EXPECT_EQ(sources, test.sources);
        EXPECT_EQ(destinations, test.destinations);
        // A payload length is set exactly for the instructions that are messages, so neither may
        // change without the other.
        EXPECT_EQ(movement.passState.payloadLength != 0, movement.IsMessage());
    }
}

TEST_F(DataMovement, IsNotMadeWhereTheGenerationLacksIt) {
    struct SCase {
        uint32_t generation;
        ECommonOpcode opcode;
        uint32_t width;
        SDataMovementOptions options;
        uint32_t result;
    };
    // An unsupported generation yields kOutOfMemory, the same code as a failed allocation, while
    // an opcode, width or option that does not fit a supported generation yields kInvalidRequest.
    // The first row is the accepted counterpart of the second, one generation below the limit.
    const SCase cases[] = {
        {kLastCompilerGeneration, COPYREG, 8, {}, kSuccess},
        {kLastCompilerGeneration + 1, COPYREG, 8, {}, kOutOfMemory},
        {kGeneration5_75, COPYREG, 8, {}, kOutOfMemory},
        {kGeneration7, LOADSCATTEREDCONSTANT_I, 8, {}, kInvalidRequest},
        {kGeneration6, GET_ACTIVE_CHANNEL, 8, {}, kInvalidRequest},
        {kGeneration7, WRITESCATTEREDSCRATCHREG, 4, {}, kInvalidRequest},
        {kGeneration6, LOADINDIRECTINPUT, 16, {}, kInvalidRequest},
        {kGeneration7, JOINREG, 8, {}, kInvalidRequest},
        {kGeneration6, READBLOCKSCRATCHREG_FILL_SSS_I, 4, {}, kInvalidRequest},
        {kGeneration7, COPYREG, 8, {.hasDynamicSurfaceIndex = true}, kInvalidRequest},
        {kGeneration7, WRITEBLOCKSCRATCHREG, 8, {.hasLongPayload = true}, kInvalidRequest},
    };
    for (const SCase& test : cases) {
        // Starts as a non-null address that is only a marker, so the null check below proves that
        // a refused creation clears the pointer itself.
        auto* movement = reinterpret_cast<CVorn4CommonDataMovementInstruction*>(&pool);
        EXPECT_EQ(CVorn4CommonDataMovementInstruction::CreateWithOptions(pool,
                      PlatformOf(test.generation), test.opcode, test.width, test.options, movement),
            test.result)
            << GetOpcodeName(test.opcode) << " on " << test.generation;
        EXPECT_EQ(movement != nullptr, test.result == kSuccess);
        SafeReleaseToPool(movement);
    }
}

TEST_F(DataMovement, DescribesTheConstantsItReads) {
    auto& load = Make(kGeneration6, LOADDUALCONSTANT, 8, {.registerCount = 3});
    load.SetConstantBuffer(5);
    load.SetImmediate(0, static_cast<uint32_t>(-1));
    SConstantBufferBlockDesc block;
    // Offset -1 is row -1, component 2. Three registers from there would need bits 2 to 4, and the
    // block of 4 ends after bit 3, which leaves 0b1100.
    EXPECT_EQ(load.FillConstantBlockAccess(4, 77, 0x55, block), kSuccess);
    EXPECT_EQ(block.slot, 5u);
    EXPECT_TRUE(block.isIndirect);
    EXPECT_EQ(block.indexRegister, 77u);
    EXPECT_EQ(block.indexSwizzle, 0x55);
    EXPECT_EQ(block.offset, -1);
    EXPECT_EQ(block.row, -1);
    EXPECT_EQ(block.mask, 0b1100u) << "cut off at the end of the block";

    // The range uses the offset passed in, not the stored -1: 5 is row 1, component 1, and three
    // registers from there give 0b1110.
    EXPECT_EQ(load.FillConstantRange(4, 5, block), kSuccess);
    EXPECT_EQ(block.row, 1);
    EXPECT_EQ(block.mask, 0b1110u);

    EXPECT_EQ(load.FillConstantAccess(0, block), kInvalidRequest);
    // With blocks of 8, 11 is 1 * 8 + 3, hence row 1 and bit 3. The same description is reused, so
    // isIndirect has to be reset from the earlier indirect access.
    load.SetImmediate(0, 11);
    EXPECT_EQ(load.FillConstantAccess(8, block), kSuccess);
    EXPECT_EQ(block.row, 1);
    EXPECT_EQ(block.mask, 0b1000u);
    EXPECT_FALSE(block.isIndirect);
}

// For a negative offset, row * size + component is one lower than the offset: -1 becomes -1 * 4 +
// 2 = -2, and -4 becomes -2 * 4 + 3 = -5. From zero up it is the plain division, 5 = 1 * 4 + 1.
// Code that turns a place back into an offset must go through GetConstantOffset to undo this.
TEST(ConstantPlace, LeadsBackToTheOffset) {
    static_assert(GetConstantPlace(-1, 4) == SConstantPlace{-1, 2});
    static_assert(GetConstantPlace(-4, 4) == SConstantPlace{-2, 3});
    static_assert(GetConstantPlace(-3, 4) == SConstantPlace{-1, 0});
    static_assert(GetConstantPlace(5, 4) == SConstantPlace{1, 1});
    // Begins one above INT32_MIN, where the one-lower value still fits in 32 bits.
    for (const int32_t offset : {INT32_MIN + 1, -9, -8, -7, -1, 0, 1, 7, 8, INT32_MAX}) {
        for (const uint32_t size : {1u, 4u, 8u})
            EXPECT_EQ(GetConstantOffset(GetConstantPlace(offset, size), size), offset);
    }
}

TEST_F(DataMovement, KnowsWhenACopyIsNoMultiple) {
    auto& copy = Make(kGeneration7, COPYREG, 8);
    copy.SourceRegisters(0)[0] = 10;
    copy.DestinationRegisters(0)[0] = 20;
    CRegisterSet nonMultiples;
    bool changed = false;
    // Nothing is known against register 10 yet, so the destination is not added and the flag stays
    // false. Once 10 is in the set, the same call carries the mark over to 20 and reports the
    // change.
    copy.UpdateNonMultipleSet(4, nonMultiples, changed);
    EXPECT_FALSE(changed);
    nonMultiples.SetBit(10);
    copy.UpdateNonMultipleSet(4, nonMultiples, changed);
    EXPECT_TRUE(changed);
    EXPECT_TRUE(nonMultiples.IsSet(20));

    // Both constants write register 30 and share one set, so 16 goes first, while bit 30 is still
    // clear; 6 leaves a remainder of 2 and sets it.
    for (const uint32_t value : {16u, 6u}) {
        auto& constant = Make(kGeneration7, COPYREG, 8);
        constant.SetSourceImmediate(0, value);
        constant.DestinationRegisters(0)[0] = 30;
        constant.UpdateNonMultipleSet(4, nonMultiples, changed);
        EXPECT_EQ(nonMultiples.IsSet(30), value % 4 != 0);
    }
}

TEST_F(DataMovement, PassesOnWhatIsKnownOfItsSources) {
    auto& copy = Make(kGeneration7, COPYREG, 16, {.registerCount = 2});
    copy.SourceRegisters(0)[0] = 10;
    copy.SourceRegisters(0)[1] = 11;
    copy.DestinationRegisters(0)[0] = 20;
    copy.DestinationRegisters(0)[1] = 21;
    CVorn4RegImmedMap known;
    known.Insert(10, 7);
    // Only one component of register 11 is known. The copy must pass on just that: a lookup of the
    // whole register 21 finds nothing, while component 2 gives 8.
    known.InsertComponent(11, 2, 8);
    CVorn4SSAMappingTable table(0);
    // Set to the copy beforehand, so the null seen afterwards was written by Simplify.
    CVorn4LIRInstruction* replacement = &copy;
    EXPECT_EQ(copy.Simplify(replacement, table, known), kSuccess);
    EXPECT_EQ(replacement, nullptr);
    EXPECT_EQ(known.Lookup(20), 7u);
    EXPECT_EQ(known.Lookup(21), std::nullopt);
    EXPECT_EQ(known.LookupComponent(21, 2), 8u);
}

TEST_F(DataMovement, TakesAFormForAllChannels) {
    auto& narrow = Make(kGeneration7, COPYREG, 8);
    CVorn4CommonDataMovementInstruction* scalar;
    // A copy of one register needs no second instruction: it is switched to NoMask in place and
    // the variant comes back null. Callers must handle both outcomes.
    EXPECT_EQ(narrow.CreateScalarVariant(PlatformOf(kGeneration7), scalar), kSuccess);
    EXPECT_EQ(scalar, nullptr);
    EXPECT_TRUE(narrow.IsNoMask());

    auto& wide = Make(kGeneration7, COPYREG, 16, {.registerCount = 2});
    wide.SourceRegisters(0)[0] = 10;
    wide.DestinationRegisters(0)[0] = 20;
    wide.SetQuarter(2);
    // The two-register copy stays masked and a separate instruction is returned, which keeps the
    // quarter but reads and writes only the first register of each operand.
    EXPECT_EQ(wide.CreateScalarVariant(PlatformOf(kGeneration7), scalar), kSuccess);
    ASSERT_NE(scalar, nullptr);
    EXPECT_FALSE(wide.IsNoMask());
    EXPECT_TRUE(scalar->IsNoMask());
    EXPECT_TRUE(scalar->Source(0).isScalar);
    EXPECT_EQ(scalar->passState.uniformMark, SPassState::kScalarForm);
    EXPECT_EQ(scalar->GetQuarter(), 2u);
    EXPECT_THAT(scalar->ReadRegisters(), ElementsAre(10));
    EXPECT_THAT(scalar->WrittenRegisters(), ElementsAre(20));
    // The variant was not made through Make, so the fixture does not know it and the test has to
    // release it.
    scalar->Release();
}

TEST_F(DataMovement, TellsItsValuesApartByTheirKeys) {
    using CKey = SVorn4CommonDataMovementValueNumberingHashKey;
    // Builds two identical loads, applies the change to the second only, and compares the raw
    // bytes of their keys. The keys start zeroed because the comparison covers the whole struct,
    // whatever part of it the call fills in.
    const auto isTwin = [&](auto change, ECommonOpcode opcode = LOADBLOCKCONSTANT) {
        CKey keys[2] = {};
        for (CKey& key : keys) {
            key.kind = CKey::kKind;
            auto& load = Make(kGeneration6, opcode, 8);
            load.SetImmediate(0, 3);
            if (&key != keys)
                change(load);
            EXPECT_EQ(load.GetValueNumberingHashKey(key), kSuccess);
        }
        return std::memcmp(&keys[0], &keys[1], sizeof(CKey)) == 0;
    };
    using CLoad = CVorn4CommonDataMovementInstruction;
    // The destination is where the value goes, not what it is, so it must stay out of the key.
    // Each property changed below has to make the keys differ, or two different loads would be
    // taken for one value.
    EXPECT_TRUE(isTwin([](CLoad& load) { load.DestinationRegisters(0)[0] = 5; }));
    EXPECT_FALSE(isTwin([](CLoad& load) { load.SetImmediate(0, 4); }));
    EXPECT_FALSE(isTwin([](CLoad& load) { load.SetConstantBuffer(1); }));
    EXPECT_FALSE(isTwin([](CLoad& load) { load.SetDualOffsets(true); }));
    EXPECT_FALSE(isTwin([](CLoad& load) { load.SetSpillWriteCount(1); }));
    EXPECT_FALSE(isTwin([](CLoad& load) { load.SourceRegisters(1)[0] = 5; }));
    EXPECT_FALSE(isTwin([](CLoad& load) { load.Source(1).subRegister = 5; }));
    EXPECT_FALSE(isTwin([](CLoad& load) { load.Source(1).swizzle = 0; }));

    // Too long for a key: it must not seem equal to another.
    CKey key = {};
    auto& long_ = Make(kGeneration6, LOADINDIRECTINPUT, 8, {.inputCount = 40});
    EXPECT_EQ(long_.GetValueNumberingHashKey(key), kInvalidRequest);
}

// Needs both halves to be blocked: a read of scratch memory and a block that writes it. The second
// and third checks each take one half away.
TEST_F(DataMovement, StaysOnItsSideOfAWriteToScratchMemory) {
    const SBlockContents writes = {.writesScratch = true};
    EXPECT_FALSE(Make(kGeneration6, READBLOCKSCRATCHREG, 8).CanMoveAcrossBarrier(writes));
    EXPECT_TRUE(Make(kGeneration6, READBLOCKSCRATCHREG, 8).CanMoveAcrossBarrier({}));
    EXPECT_TRUE(Make(kGeneration6, COPYREG, 8).CanMoveAcrossBarrier(writes));
}

TEST(DataMovementCreation, ReportsEveryFailedAllocation) {
    for (const uint32_t generation : kEUGenerations) {
        const uint32_t allocations = WithEachAllocationFailing([&] {
            // Created inside the callback, so each run starts with a fresh pool and its
            // allocations are repeated.
            CLIRPool pool;
            auto* movement = reinterpret_cast<CVorn4CommonDataMovementInstruction*>(&pool);
            const uint32_t result = CVorn4CommonDataMovementInstruction::Create(
                pool, PlatformOf(generation), COPYREG, 8, 300, movement);
            // Success and a non-null pointer must go together, whichever allocation failed.
            EXPECT_EQ(result, movement ? kSuccess : kOutOfMemory);
            SafeReleaseToPool(movement);
        });
        // Pins the number of allocations per run; a change to how creation allocates has to update
        // it.
        EXPECT_EQ(allocations, 3u);
    }
}

} // namespace
} // namespace Dovr3D
