/*
 * Compares selected rows of the opcode table with values written out by hand, and checks where
 * sampling instructions keep their resource and sampler. The table is read through GetOpcodeInfo,
 * while predication and the two slots have functions of their own.
 */
#include "dovr3d/il/opcode_table.h"

#include <gtest/gtest.h>

#include "support/il_text/opcode_names.h"

namespace {

using namespace Dovr3D;

TEST(OpcodeTable, SaysWhatAnInstructionConsistsOf) {
    const struct {
        // Given as a number and not by name, so that the test also notices when entries of the
        // table shift against the encoding.
        uint32_t opcode;
        uint32_t destinationCount;
        uint32_t sourceCount;
        ESourceDataType type;
        uint32_t minimumLevel;
        bool isPredicable;
    } cases[] = {
        {1, 1, 1, ESourceDataType::Float, 0, true},
        {9, 2, 3, ESourceDataType::Unsigned, 3, false},
        {88, 1, 1, ESourceDataType::UnsignedByte, 2, true},
        {121, 2, 2, ESourceDataType::UnsignedShort, 2, true},
        {194, 1, 2, ESourceDataType::Double, 3, false},
        {221, 1, 3, ESourceDataType::Signed, 1, false},
        {253, 1, 6, ESourceDataType::Float, 3, false},
        {317, 4, 1, ESourceDataType::None, 2, false},
        {321, 2, 2, ESourceDataType::Unsigned, 2, false},
        {329, 2, 0, ESourceDataType::None, 3, false},
        {330, 0, 0, ESourceDataType::None, 0, false},
        {511, 0, 0, ESourceDataType::None, 0, false},
    };
    for (const auto& row : cases) {
        // The braces turn the plain number into the enumeration without a cast, which works
        // because the type has a fixed underlying type.
        const EShaderOpcode opcode{row.opcode};
        const SOpcodeInfo& info = GetOpcodeInfo(opcode);
        EXPECT_EQ(info.destinationCount, row.destinationCount) << row.opcode;
        EXPECT_EQ(info.sourceCount, row.sourceCount) << row.opcode;
        EXPECT_EQ(info.sourceType, row.type) << row.opcode;
        EXPECT_EQ(info.minimumLevel, row.minimumLevel) << row.opcode;
        EXPECT_EQ(IsPredicableOpcode(opcode), row.isPredicable) << row.opcode;
    }
}

TEST(OpcodeTable, FindsSamplersAndResourcesOfSamplingOpcodesAlone) {
    const struct {
        EShaderOpcode opcode;
        uint32_t resourceSlot;
        uint32_t samplerSlot;
    } cases[] = {
        {EShaderOpcode::Sample, 1, 2},
        {EShaderOpcode::GatherCompare, 1, 2},
        {EShaderOpcode::GatherOffsetCompare, 2, 3},
        {EShaderOpcode::LoadMultisampled, 0, 0},
    };
    // Slot 0 means that there is none, as for LoadMultisampled. GatherOffsetCompare has both slots
    // one further on than GatherCompare, 2 and 3 instead of 1 and 2.
    for (const auto& [opcode, resourceSlot, samplerSlot] : cases) {
        EXPECT_EQ(GetResourceSlot(opcode), resourceSlot) << GetOpcodeName(opcode);
        EXPECT_EQ(GetSamplerSlot(opcode), samplerSlot) << GetOpcodeName(opcode);
    }
}

} // namespace
