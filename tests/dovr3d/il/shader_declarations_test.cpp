/*
 * Tests the lists that record which registers and other numbered objects a shader declares.
 * CShaderDecl keeps a range, whereas CShaderFiniteDecl tracks single indices up to a capacity, and
 * the more special lists add a record to an index or grow when an index lies beyond the end. A
 * finite list is used in a fixed order: Initialize, then declarations and records, then Finalize
 * where the list of indices is wanted.
 */
#include "dovr3d/il/shader_declarations.h"

#include <algorithm>
#include <vector>

#include <gmock/gmock.h>

#include "support/allocation_failures.h"

namespace {

using namespace Dovr3D;
using testing::ElementsAre;

TEST(ShaderDecl, OpenListKnowsTheLowestAndTheHighest) {
    CShaderDecl list;
    EXPECT_EQ(list.GetCount(), 0u);
    EXPECT_FALSE(list.IsDeclared(0));
    EXPECT_EQ(list.GetNextIndex(0), 1u);
    list.Declare(7);
    list.Declare(3);
    // The count is that of the whole range, 7 - 3 + 1 = 5, so index 5 passes as declared although
    // nobody declared it.
    EXPECT_EQ(list.GetCount(), 5u);
    EXPECT_TRUE(list.IsDeclared(5));
    EXPECT_FALSE(list.IsDeclared(8));
    // The next index lies above both the highest declared one and the argument: 8 for 0, but 21
    // for 20.
    EXPECT_EQ(list.GetNextIndex(0), 8u);
    EXPECT_EQ(list.GetNextIndex(20), 21u);
}

TEST(ShaderFiniteDecl, CountsAndForgets) {
    CShaderFiniteDecl list(16);
    ASSERT_EQ(list.Initialize(), kSuccess);
    // The second 2 is not counted again. 16 is just past the capacity and -1 becomes UINT32_MAX,
    // so both are ignored and three indices remain.
    for (uint32_t index : {9, 2, 5, 2, 16, -1})
        list.Declare(index);
    EXPECT_EQ(list.GetCount(), 3u);
    EXPECT_FALSE(list.IsDeclared(16));

    list.Undeclare(2);
    EXPECT_EQ(list.GetLowestIndex(), 5u);
    list.Undeclare(9);
    EXPECT_EQ(list.GetHighestIndex(), 5u);
    list.Undeclare(5);
    // Removing an index twice must not take the count below zero.
    list.Undeclare(5);
    EXPECT_EQ(list.GetCount(), 0u);
    // In an empty list the highest index is 0 and the lowest is the capacity, so the lowest lies
    // above the highest.
    EXPECT_EQ(list.GetHighestIndex(), 0u);
    EXPECT_EQ(list.GetLowestIndex(), 16u);
}

TEST(ShaderFiniteDecl, FinalisingCutsTheCapacityAndListsTheIndices) {
    CShaderFiniteDecl list(16);
    ASSERT_EQ(list.Initialize(), kSuccess);
    for (uint32_t index : {9, 2, 5})
        list.Declare(index);
    ASSERT_EQ(list.Finalize(), kSuccess);
    // The highest index is 9, so ten places are enough. The indices come out in ascending order,
    // whatever the order of their declaration.
    EXPECT_EQ(list.GetCapacity(), 10u);
    EXPECT_THAT(list.GetDeclaredIndices(), ElementsAre(2, 5, 9));
    EXPECT_TRUE(list.IsDeclared(9));

    CShaderFiniteDecl empty(16);
    ASSERT_EQ(empty.Initialize(), kSuccess);
    ASSERT_EQ(empty.Finalize(), kSuccess);
    // Once an empty list is finalised, an index that would have fitted before is ignored.
    empty.Declare(3);
    EXPECT_FALSE(empty.IsDeclared(3));
}

TEST(ShaderFiniteDecl, GrowsToPowersOfTwo) {
    CShaderFunctionBodyDecl list(16);
    ASSERT_EQ(list.Initialize(), kSuccess);
    list.Declare(20);
    EXPECT_EQ(list.GetCapacity(), 32u);
    EXPECT_TRUE(list.IsDeclared(20));
    // Index 32 needs 33 places, so the capacity of 32 no longer does and doubles to 64.
    list.Declare(32);
    EXPECT_EQ(list.GetCapacity(), 64u);
    // The size needed for this index, one more than its value, does not fit in 32 bits. The list
    // must ignore it and keep its two entries.
    list.Declare(UINT32_MAX);
    EXPECT_EQ(list.GetCount(), 2u);

    // Makes the allocation for the larger list fail. The list must then keep its old capacity and
    // contents, and the check of StopFailingAllocations makes sure that the failure really took
    // place.
    sim::FailAllocation(1);
    list.Declare(1000);
    EXPECT_TRUE(sim::StopFailingAllocations());
    EXPECT_FALSE(list.IsDeclared(1000));
    EXPECT_EQ(list.GetCapacity(), 64u);
    EXPECT_TRUE(list.IsDeclared(20));
}

TEST(ShaderFiniteDecl, FindsFreeIndicesAndMakesThemWhenItMayGrow) {
    CShaderFiniteDecl fixed(3);
    CShaderFunctionBodyDecl growable(3);
    // The cast gives both pointers one type, without which the element type of the braced list
    // could not be deduced.
    for (CShaderFiniteDecl* list : {&fixed, static_cast<CShaderFiniteDecl*>(&growable)}) {
        ASSERT_EQ(list->Initialize(), kSuccess);
        list->Declare(0);
        list->Declare(2);
        uint32_t index = 0;
        EXPECT_TRUE(list->FindFreeIndex(0, index));
        EXPECT_EQ(index, 1u);
    }
    uint32_t index = 0;
    // From index 2 on, the fixed list of three is full. The growable one offers 3, the first index
    // past its end.
    EXPECT_FALSE(fixed.FindFreeIndex(2, index));
    EXPECT_TRUE(growable.FindFreeIndex(2, index));
    EXPECT_EQ(index, 3u);
}

TEST(ShaderInputDecl, KeepsARecordAboutEachRegister) {
    CShaderInputDecl list(32);
    ASSERT_EQ(list.Initialize(), kSuccess);
    list.Declare(4);
    list.AddComponents(4, 0x1);
    list.AddComponents(4, 0x6);
    list.SetUsage(4, 0x3, EShaderUsage::FogCoordinate);
    list.SetUsage(4, 0x4, EShaderUsage::PrimitiveId);
    list.SetUsageIndex(4, 0x4, 2);
    list.SetInterpolation(4, EInterpolationMode::Linear);
    // Register 32 is one past the end, so this is ignored, and GetRecord(32) below still answers
    // with a record of unknown usage.
    list.SetUsage(32, 0xF, EShaderUsage::Position);
    ASSERT_EQ(list.Finalize(), kSuccess);

    const SShaderInputDeclType& record = list.GetRecord(4);
    EXPECT_EQ(record.componentMask, 7u);
    EXPECT_EQ(record.usages[1], EShaderUsage::FogCoordinate);
    EXPECT_THAT(record.usageIndices, ElementsAre(0, 0, 2, 0));
    EXPECT_EQ(record.interpolation, EInterpolationMode::Linear);
    EXPECT_EQ(record.summary, 0x11u);
    EXPECT_EQ(list.GetRecord(32).usages[0], EShaderUsage::Unknown);
}

TEST(ShaderOutputDecl, KnowsWhetherAnyRegisterMayBeIndexed) {
    CShaderOutputDecl list(8);
    ASSERT_EQ(list.Initialize(), kSuccess);
    list.SetIndexable(2, true);
    list.SetIndexable(3, true);
    // Out of range. If it were counted, HasIndexable would stay true after registers 2 and 3 have
    // been cleared.
    list.SetIndexable(8, true);
    list.SetIndexable(2, false);
    EXPECT_TRUE(list.HasIndexable());
    list.SetIndexable(3, false);
    EXPECT_FALSE(list.HasIndexable());
}

TEST(ShaderIndexedTemporaryArrayDecl, ForgetsTheSizeOfARemovedArray) {
    CShaderIndexedTemporaryArrayDecl list(4);
    ASSERT_EQ(list.Initialize(), kSuccess);
    list.Declare(1);
    list.SetRecord(1, {.size = 16, .isInRegisters = true});
    EXPECT_EQ(list.GetRecord(1).size, 16u);
    // Has to clear the record too, since GetRecord answers for an index that is no longer
    // declared.
    list.Undeclare(1);
    EXPECT_EQ(list.GetRecord(1).size, 0u);
}

TEST(ShaderInterfaceDecl, GivesAnArrayOneRecord) {
    CShaderInterfaceDecl list(6);
    ASSERT_EQ(list.Initialize(), kSuccess);
    const uint32_t tables[] = {11, 12};
    // An interface must be declared before it can be described, so this fails.
    EXPECT_FALSE(list.SetInterface(4, 3, 2, tables, 9));
    list.Declare(4);
    // Described again, and with more members than the list has room for.
    for (int i = 0; i < 2; ++i)
        ASSERT_TRUE(list.SetInterface(4, 3, 2, tables, 9));

    SShaderInterfaceDeclType record;
    EXPECT_FALSE(list.GetInterface(6, record));
    EXPECT_EQ(record.tables, nullptr);
    ASSERT_TRUE(list.GetInterface(5, record));
    EXPECT_EQ(record.number, 4u);
    EXPECT_EQ(record.instanceBase, 9u);
    EXPECT_THAT(std::span(record.tables, record.tableCount), ElementsAre(11, 12));
    // Two call sites times two tables make four entries, all UINT32_MAX until they are filled in.
    EXPECT_THAT(std::span(record.callSiteTable, 4), testing::Each(UINT32_MAX));
    EXPECT_THAT(std::span(record.callSites, 2), ElementsAre(0, 0));
}

TEST(ShaderFunctionTableDecl, GrowsItsRecordsToo) {
    CShaderFunctionTableDecl list(2);
    ASSERT_EQ(list.Initialize(), kSuccess);
    const uint32_t bodies[] = {5, 6, 7};
    // The capacity is 2, so the list grows here, and its records must grow with it or
    // SetFunctionTable would have no place for index 100.
    list.Declare(100);
    ASSERT_TRUE(list.SetFunctionTable(100, bodies));
    SShaderFunctionTableDeclType record;
    ASSERT_TRUE(list.GetFunctionTable(100, record));
    EXPECT_THAT(std::span(record.bodies, record.bodyCount), ElementsAre(5, 6, 7));
    EXPECT_THAT(std::span(record.bodyWords, 12), testing::Each(0));
}

TEST(ShaderDeclarations, EveryFailedAllocationIsReported) {
    const uint32_t numbers[] = {1, 2, 3};
    WithEachAllocationFailing([&] {
        CShaderInterfaceDecl* interfaces = nullptr;
        CShaderFunctionTableDecl* tables = nullptr;
        if (CShaderInterfaceDecl::Create(40, interfaces) == kSuccess) {
            interfaces->Declare(1);
            SShaderInterfaceDeclType record;
            const bool isSet = interfaces->SetInterface(1, 1, 1, numbers, 0);
            // The declaration outlives a failed SetInterface: the query succeeds, but its record
            // has no tables.
            EXPECT_TRUE(interfaces->GetInterface(1, record));
            EXPECT_EQ(record.tables != nullptr, isSet);
            const uint32_t result = interfaces->Finalize();
            EXPECT_EQ(interfaces->GetDeclaredIndices().size(), Succeeded(result) ? 1u : 0u);
        }
        if (CShaderFunctionTableDecl::Create(1, tables) == kSuccess) {
            tables->Declare(50);
            SShaderFunctionTableDeclType record;
            const bool isSet = tables->SetFunctionTable(50, numbers);
            // The result is not checked, because Declare may have failed to grow the list. The
            // record then keeps its body count of 0.
            tables->GetFunctionTable(50, record);
            EXPECT_EQ(record.bodyCount, isSet ? 3u : 0u);
        }
        Ktl::SafeDelete(interfaces);
        Ktl::SafeDelete(tables);
    });
}

} // namespace
