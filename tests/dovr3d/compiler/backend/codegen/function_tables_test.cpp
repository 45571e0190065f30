/*
 * Builds the tables that lead interface calls to function bodies and checks the distances in them.
 * Declarations come first, then a kernel records where bodies and calls lie, then compaction
 * settles their positions, and the distances are taken from those. It runs on two generations,
 * which count distances in different units.
 */
#include <gmock/gmock.h>

#include <vector>

#include "dovr3d/compiler/backend/codegen/test_kernel.h"
#include "dovr3d/il/shader_declarations.h"

namespace Dovr3D {
namespace {

using testing::Each;
using testing::ElementsAre;

TEST(FunctionTables, LeadEachCallToEachBody) {
    // Interface 2 has two calls, each through tables 0 and 1 to a body of its own; the second call
    // was optimised away.
    for (const uint32_t generation : {kGeneration7, kGeneration7_5}) {
        CShaderInterfaceDecl* interfaces;
        CShaderFunctionTableDecl* tables;
        CShaderFunctionBodyDecl* bodies;
        ASSERT_EQ(CShaderInterfaceDecl::Create(4, interfaces), kSuccess);
        ASSERT_EQ(CShaderFunctionTableDecl::Create(4, tables), kSuccess);
        ASSERT_EQ(CShaderFunctionBodyDecl::Create(8, bodies), kSuccess);
        interfaces->Declare(2);
        constexpr uint32_t kTables[] = {0, 1};
        ASSERT_TRUE(interfaces->SetInterface(2, 0, 2, kTables, 0));
        constexpr uint32_t kBodies[][2] = {{3, 5}, {4, 6}};
        SShaderInterfaceDeclType interface;
        ASSERT_TRUE(interfaces->GetInterface(2, interface));
        for (uint32_t table : kTables) {
            tables->Declare(table);
            ASSERT_TRUE(tables->SetFunctionTable(table, kBodies[table]));
            for (uint32_t site = 0; site < 2; ++site) {
                bodies->Declare(kBodies[table][site]);
                // One row for each call, one column for each table: call 1 through table 0 is
                // entry 2 and leads to body 5.
                interface.callSiteTable[site * 2 + table] = kBodies[table][site];
            }
        }

        CTestKernel kernel(generation);
        // With no call recorded there is nothing to fill in, and building succeeds with zeros.
        EXPECT_EQ(kernel->BuildFunctionTables(*interfaces, *tables, *bodies), kSuccess);
        const auto getWords = [&](uint32_t table) {
            SShaderFunctionTableDeclType record;
            EXPECT_TRUE(tables->GetFunctionTable(table, record));
            return std::vector<int32_t>(record.bodyWords, record.bodyWords + 8);
        };
        EXPECT_THAT(getWords(0), Each(0));

        kernel->EndKernel();
        CVorn4CodeGeneratorContext::CKernelStream stream;
        kernel->SetFunctionTableSet(1);
        kernel->BeginKernel(stream, EKernelKind::Pixel16, 16);
        // Body 3, two marks, the call, a mark, body 4.
        EXPECT_EQ(kernel->RecordFunctionBody(3), kSuccess);
        AddMark(kernel, 1);
        AddMark(kernel, 1);
        EXPECT_EQ(kernel->RecordCallSite(2, 0), kSuccess);
        kernel.Add({{0x00000021, 0x34000021, 0x000000A0, 0}});
        AddMark(kernel, 1);
        // At this point body 4 has no place yet, and the request is refused. Bodies 5 and 6 are
        // never recorded, but neither is their call, and the builds below succeed without them.
        EXPECT_EQ(kernel->BuildFunctionTables(*interfaces, *tables, *bodies), kInvalidRequest);
        EXPECT_EQ(kernel->RecordFunctionBody(4), kSuccess);
        AddMark(kernel, 1);
        ASSERT_EQ(kernel->CompactInstructions(), kSuccess);

        // Compacted, each mark takes one unit and the call two.
        const int32_t unit = generation == kGeneration7 ? 1 : 8;
        // Body 3 starts at 0, the call at 2 and body 4 at 2 + 2 + 1 = 5, so the distances from the
        // call are -2 and 3. The other 2 equals the length of the call. Generation 7 counts units
        // of 8 bytes and 7.5 single bytes. A second build must give the same words.
        for (uint32_t run = 0; run < 2; ++run) {
            ASSERT_EQ(kernel->BuildFunctionTables(*interfaces, *tables, *bodies), kSuccess);
            EXPECT_THAT(getWords(0), ElementsAre(0, -2 * unit, 0, 0, 0, 2 * unit, 0, 0));
            EXPECT_THAT(getWords(1), ElementsAre(0, 3 * unit, 0, 0, 0, 2 * unit, 0, 0));
        }
        SafeRelease(interfaces);
        SafeRelease(tables);
        SafeRelease(bodies);
    }
}

} // namespace
} // namespace Dovr3D
