/*
 * Checks the tables in which the backend keeps the registers of a shader's symbols: where numbers
 * come from, how the blocks of registers are indexed, how scratch memory is laid out, and that
 * creation cleans up after a failure. Payload registers are taken first and virtual ones are
 * numbered on behind them, so the expected numbers depend on the order of the Take calls. Register
 * 0 is also the answer for whatever is not set or out of range.
 */
#include <gtest/gtest.h>

#include "containers/release.h"
#include "dovr3d/compiler/backend/symbols/compute_symbol_table.h"
#include "dovr3d/compiler/backend/symbols/domain_symbol_table.h"
#include "dovr3d/compiler/backend/symbols/geometry_symbol_table.h"
#include "dovr3d/compiler/backend/symbols/hull_symbol_table.h"
#include "dovr3d/compiler/backend/symbols/pixel_symbol_table.h"
#include "dovr3d/compiler/backend/symbols/vertex_symbol_table.h"
#include "support/allocation_failures.h"

namespace Dovr3D {
namespace {

// The expected numbers below follow from these counts: four inputs make input 4 the first one
// outside, and three indexed arrays make the fourth array's size count for nothing.
constexpr SDeclaredRegisters kDeclared = {
    .temporaries = 3, .inputs = 4, .outputs = 2, .indexedArrays = 3, .patchConstants = 2};

// Owns one table for the length of a test. It can't be copied, because both copies would release
// the same table.
template <class Table>
class CTable {
public:
    template <class... Arguments>
    explicit CTable(Arguments... arguments) {
        // Create takes the place for the new table as its last argument, behind those that differ
        // from one kind of table to the next.
        EXPECT_EQ(Table::Create(arguments..., table_), kSuccess);
    }
    ~CTable() { SafeRelease(table_); }
    CTable(const CTable&) = delete;
    Table* operator->() const { return table_; }

private:
    Table* table_ = nullptr;
};

using CPixelTable = CTable<CVorn4PixelShaderSymbolTable>;

// The payload takes registers 0 and 1, so the five for the inputs begin at 2 and the one for the
// source is 7. Set takes the register first and then the same indices as Get.
TEST(SymbolTables, AnswerTheRegistersThatWereSet) {
    CPixelTable table(2, 2, kDeclared);
    table->threadHeader.Set(table->TakePayloadRegisters());
    table->sourceDepths.Set(table->TakePayloadRegisters(), 1, 0);
    table->inputs.Set(table->TakeVirtualRegisters(5), 3, 2, 1, 0);
    table->sources.Set(table->TakeVirtualRegisters(), 8, 3, 1, 1);
    EXPECT_EQ(table->threadHeader.Get(), 0u);
    EXPECT_EQ(table->sourceDepths.Get(1, 0), 1u);
    EXPECT_EQ(table->inputs.Get(3, 2, 1, 0), 2u);
    EXPECT_EQ(table->sources.Get(8, 3, 1, 1), 7u);

    // Never set, and outside the block in each dimension.
    EXPECT_EQ(table->inputs.Get(3, 2, 1, 1), 0u);
    EXPECT_EQ(table->inputs.Get(4, 0, 0, 0), 0u);
    // Each index has to be checked by itself: with four components to an input, 2 * 4 + 6 and 3 *
    // 4 + 2 are the same place, and a check of the sum alone would find the register set above.
    EXPECT_EQ(table->inputs.Get(2, 6, 1, 0), 0u);
    EXPECT_EQ(table->sources.Get(9, 0, 0, 0), 0u);
    EXPECT_EQ(table->sources.Get(8, 3, 0, 3), 0u);
    table->sources.Set(7, 8, 3, 0, 3);
    table->inputs.Set(7, 4, 0, 0, 0);
    EXPECT_EQ(table->sources.Get(8, 3, 1, 1), 7u);

    // A register that doesn't exist any more.
    table->ResetVirtualRegisterCounters();
    // The reset takes back the virtual registers, so symbols that still name one answer 0. Payload
    // registers stay valid.
    EXPECT_EQ(table->sources.Get(8, 3, 1, 1), 0u);
    EXPECT_EQ(table->sourceDepths.Get(1, 0), 1u);
}

// Only the first register is stored and the rest is computed. Behind 10 payload registers the
// temporaries take 48, from 10 to 57: the last is 10 + 2 * 16 + 3 * 4 + 1 * 2 + 1 = 57. The pool
// follows at 58, so register 60 is its entry 2.
TEST(SymbolTables, KnowTemporariesAndPoolByTheirFirstRegister) {
    CPixelTable table(2, 2, kDeclared);
    table->TakePayloadRegisters(10);
    table->SetTemporaries(table->TakeVirtualRegisters(3 * 4 * 2 * 2), 3);
    table->SetPool(table->TakeVirtualRegisters(256));
    EXPECT_EQ(table->GetTemporary(0, 0, 0, 1), 11u);
    EXPECT_EQ(table->GetTemporary(2, 3, 1, 1), 57u);
    EXPECT_EQ(table->GetTemporary(3, 0, 0, 0), 0u);
    EXPECT_EQ(table->GetTemporary(0, 4, 0, 0), 0u);
    EXPECT_EQ(table->GetPoolRegister(255), 58u + 255);
    EXPECT_EQ(table->GetPoolRegister(256), 0u);
    EXPECT_EQ(table->FindInPool(60), 2u);

    CPixelTable narrow(1, 1, kDeclared);
    narrow->SetTemporaries(narrow->TakeVirtualRegisters(3 * 4 * 2), 3);
    // A component still takes two registers here, so temporary 1 begins at 1 * 4 * 2 = 8, but the
    // second of the two can't be asked for.
    EXPECT_EQ(narrow->GetTemporary(1, 0, 0, 0), 8u);
    EXPECT_EQ(narrow->GetTemporary(1, 0, 0, 1), 0u);
}

// Once rows are used one at a time, index 0 means the selected row, which is the first until
// another is selected. The same code can then run for each row without knowing which one it
// serves.
TEST(SymbolTables, AnswerForOneRowWhenTheKernelIsTranslatedOnceForEach) {
    CPixelTable table(2, 2, kDeclared);
    table->TakePayloadRegisters(10);
    table->rowHeaders.Set(3, 0);
    table->rowHeaders.Set(4, 1);
    EXPECT_EQ(table->rowHeaders.Get(1), 4u);
    table->rows.UseOneAtATime();
    EXPECT_EQ(table->rows.GetCount(), 1u);
    EXPECT_EQ(table->rowHeaders.Get(0), 3u);
    table->rows.Select(1);
    EXPECT_EQ(table->rowHeaders.Get(0), 4u);
}

TEST(SymbolTables, FindSymbolsByKey) {
    CPixelTable table(1, 1, kDeclared);
    // A key that was never inserted answers register 0 and is no error.
    EXPECT_EQ(table->LookupRegister(7).reg, 0u);
    ASSERT_EQ(table->InsertSymbol(7, {5, 9}), kSuccess);
    EXPECT_EQ(table->LookupRegister(7).reg, 5u);
    EXPECT_EQ(table->LookupRegister(7).element, 1u);
}

TEST(SymbolTables, LayOutScratchMemory) {
    CPixelTable table(1, 1, kDeclared);
    table->scratch = {.indexedInputs = 4, .indexedOutputs = 3, .extra = 2, .indexedArrays = 30};
    for (uint32_t array = 0; array < 4; ++array)
        table->SetIndexedArrayScratchSize(array, 10 + array);
    // Arrays begin behind the other areas, at 4 + 3 + 2 = 9, and each follows those before it.
    EXPECT_EQ(table->GetIndexedArrayScratchOffset(0), 9u);
    EXPECT_EQ(table->GetIndexedArrayScratchOffset(2), 9u + 10 + 11);
    // An index beyond the declared arrays ends up behind all three; the size set for a fourth was
    // ignored, as the answer 0 for it shows.
    EXPECT_EQ(table->GetIndexedArrayScratchOffset(50), 9u + 10 + 11 + 12);
    EXPECT_EQ(table->GetIndexedArrayScratchOffset(4096), 9u);
    EXPECT_EQ(table->GetIndexedArrayScratchSize(3), 0u);
    // Spill slots begin behind the space set aside for arrays, 9 + 30, and not behind the sum of
    // the arrays' sizes.
    EXPECT_EQ(table->TakeSpillSlot(), 39u);
    EXPECT_EQ(table->TakeSpillSlot(), 40u);
}

TEST(SymbolTables, CountTheHandlesOfAGeometryShadersVertices) {
    struct SCase {
        EGeometryDispatch dispatch;
        bool pullsInputs;
        uint32_t registers;
    };
    constexpr SCase kCases[] = {{EGeometryDispatch::Primitive, true, 4},
        {EGeometryDispatch::TwoPrimitives, true, 3}, {EGeometryDispatch::TwoInstances, true, 2},
        {EGeometryDispatch::Primitive, false, 0}};
    // Dispatch modes need different numbers of registers for the same argument of 10, and a shader
    // that doesn't pull its inputs needs none.
    for (const SCase& test : kCases) {
        CTable<CVorn7GeometryShaderSymbolTable> table(
            1, kDeclared, 10, test.dispatch, test.pullsInputs);
        EXPECT_EQ(table->inputHandles.GetCount(), test.registers);
    }
}

template <class Table, class... Arguments>
void CheckCreation(Arguments... arguments) {
    // Creates the table anew for each allocation that fails. The result and the pointer must
    // agree: either there is a whole table or the pointer is still null.
    const uint32_t allocations = WithEachAllocationFailing([&] {
        Table* table = nullptr;
        const uint32_t result = Table::Create(arguments..., table);
        EXPECT_EQ(result, table ? kSuccess : kOutOfMemory);
        SafeRelease(table);
    });
    // More than the table's own allocation must have failed, so that the cleanup of a half-made
    // table is covered.
    EXPECT_GT(allocations, 2u);
}

TEST(SymbolTables, AreMadeWholeOrNotAtAll) {
    CheckCreation<CVorn4PixelShaderSymbolTable>(2, 2, kDeclared);
    CheckCreation<CVorn5_75ComputeShaderSymbolTable>(2, 2, kDeclared, 2, 2);
    CheckCreation<CVorn4VertexShaderSymbolTable>(1, kDeclared);
    CheckCreation<CVorn4GeometryShaderSymbolTable>(2, kDeclared);
    CheckCreation<CVorn7GeometryShaderSymbolTable>(
        1, kDeclared, 3, EGeometryDispatch::Primitive, true);
    CheckCreation<CVorn7HullShaderSymbolTable>(1, kDeclared);
    CheckCreation<CVorn7DomainShaderSymbolTable>(1, kDeclared);
}

} // namespace
} // namespace Dovr3D
