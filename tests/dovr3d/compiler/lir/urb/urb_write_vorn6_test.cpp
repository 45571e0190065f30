// What vertex and geometry shaders of generation 6 write to the URB.
#include <gmock/gmock.h>

#include "dovr3d/compiler/lir/channel_parallel/vector_messages.h"
#include "dovr3d/compiler/lir/geometry/geometry_urb_write.h"
#include "dovr3d/compiler/lir/urb/vertex_urb_write.h"
#include "dovr3d/compiler/lir/values/register_immediate_map.h"
#include "dovr3d/compiler/lir/values/ssa_mapping_table.h"
#include "support/allocation_failures.h"

namespace Dovr3D {
namespace {

constexpr uint32_t kUrbFunction = 6;

// Creates a write with one source for each output and the header as the last source, and hands it
// over in a holder. Creation must succeed, so cases that are refused call Create directly.
CHolder<CVorn4VSWriteURBInstruction> MakeVertexWrite(
    CLIRPool& pool, uint32_t outputs, uint32_t offset = 0, bool endsThread = false) {
    CVorn4VSWriteURBInstruction* write;
    EXPECT_EQ(CVorn4VSWriteURBInstruction::Create(
                  pool, PlatformOf(kGeneration6), outputs, offset, endsThread, write),
        kSuccess);
    NumberVectorRegisters(*write);
    return CHolder<CVorn4VSWriteURBInstruction>(write);
}

TEST(VertexUrbWrite, SendsTheOutputsInTheirOrder) {
    constexpr struct {
        // The offset enters the descriptor from bit 4 on, so 7 shows up as 0x70. An offset of 64 +
        // 7 yields the same descriptor as 7.
        uint32_t outputs, offset;
        bool endsThread;
        uint32_t descriptor;
    } kCases[] = {
        {14, 0, false, 0x1E084400},
        {2, 0, true, 0x8608C400},
        {4, 7, true, 0x8A08C470},
        {4, 64 + 7, true, 0x8A08C470}, // the message has no room for more
        {0, 0, false, 0x6084400},
    };
    for (const auto& test : kCases) {
        SCOPED_TRACE(test.outputs);
        CLIRPool pool;
        CVectorEmission emission(kGeneration6, 8);
        const auto write = MakeVertexWrite(pool, test.outputs, test.offset, test.endsThread);
        EXPECT_EQ(write->IsEndOfThread(), test.endsThread);
        EXPECT_TRUE(write->HasSideEffects());
        const auto messages = SendVectors(emission, *write);
        ASSERT_EQ(messages.size(), 1u);
        EXPECT_EQ(messages[0].function, kUrbFunction);
        EXPECT_EQ(messages[0].descriptor, test.descriptor);
        EXPECT_EQ(messages[0].endsThread, test.endsThread);
        // The header is the last source but goes first: message register 0 comes from source
        // number outputs, and register i from source i - 1. With no outputs the loop still checks
        // the header.
        for (uint32_t i = 0; i <= test.outputs; ++i) {
            const uint32_t source = i ? i - 1 : test.outputs;
            for (uint32_t element = 0; element < 8; ++element) {
                EXPECT_EQ(messages[0].Get(i, element),
                    emission.Get(write->SourceRegisters(source)[0], element));
            }
        }
    }
}

TEST(VertexUrbWrite, CopiesNothingThatStandsInPlace) {
    CLIRPool pool;
    CVectorEmission emission(kGeneration6, 8);
    const auto write = MakeVertexWrite(pool, 3);
    // A constant has no source register to copy from, yet has to fill all elements of message
    // register 1.
    write->SetSourceImmediate(0, 0x3F800000);
    // The second output and the header are there already.
    write->passState.preloadedPayload = 0b101;
    write->DropPreloadedRegisters();
    // Known values in the registers declared as preloaded. A needless move would overwrite them,
    // and 70 and 72 would not turn up in the message.
    emission.machine.Fill(eu::M(kVectorMessageRegister), 70u);
    emission.machine.Fill(eu::M(kVectorMessageRegister + 2), 72u);
    const SSentVectors message = SendVectors(emission, *write).at(0);
    EXPECT_EQ(message.Get(0, 5), 70u);
    EXPECT_EQ(message.Get(1, 5), 0x3F800000u);
    EXPECT_EQ(message.Get(2, 5), 72u);
    EXPECT_EQ(message.Get(3, 5), emission.Get(write->SourceRegisters(2)[0], 5));
}

TEST(VertexUrbWrite, MovesVectorsOfFloatsAndSendsThemAsVectors) {
    CLIRPool pool;
    CVectorEmission emission(kGeneration6, 8);
    std::vector<SEUInstruction> code;
    ASSERT_EQ(emission.Emit(std::array{MakeVertexWrite(pool, 2).get()}, code), kSuccess);
    eu::CKernel kernel;
    kernel.Load(code, kGeneration6);
    // Two outputs and the header take a move each, and the send is the fourth.
    ASSERT_EQ(kernel.GetSize(), 4u);
    for (size_t i = 0; i < kernel.GetSize(); ++i) {
        EXPECT_TRUE(kernel[i].isAlign16) << i;
        if (kernel[i].opcode->code == eu::EOpcode::Mov) {
            EXPECT_EQ(kernel[i].destination.type, eu::EType::F) << i;
        }
    }
}

TEST(VertexUrbWrite, TakesOutputsThatAreOneConstant) {
    CLIRPool pool;
    CVorn4SSAMappingTable table(0);
    CVorn4RegImmedMap known;
    const auto write = MakeVertexWrite(pool, 4);
    // Records what is known of a source's register, starting with component x. A list of three
    // leaves w unknown.
    const auto learn = [&](uint32_t source, std::initializer_list<uint32_t> values) {
        uint32_t component = 0;
        for (const uint32_t value : values) {
            ASSERT_EQ(known.InsertComponent(write->SourceRegisters(source)[0], component++, value),
                kSuccess);
        }
    };
    learn(0, {1, 1, 1, 1});
    // The third component differs, so this source is not one constant and stays a register.
    learn(1, {1, 1, 2, 1});
    learn(2, {1, 1, 2, 1});
    // The register holds a 2 in z, but the swizzle never reads z. It selects 1, 1, 1, 1, which
    // makes the source a constant.
    write->Source(2).swizzle = 0b11'00'01'00; // x, y, x, w
    // Three equal components are not enough while w is unknown.
    learn(3, {1, 1, 1});
    CVorn4LIRInstruction* replacement;
    ASSERT_EQ(write->Simplify(replacement, table, known), kSuccess);
    // The write is changed in place, so there is nothing to replace it with.
    EXPECT_EQ(replacement, nullptr);
    // Bits 0 and 2 stand for the sources that became constants.
    EXPECT_EQ(write->GetImmediateMask(), 0b101u);
}

TEST(VertexUrbWrite, TellsWhenItCannotBeMade) {
    const auto create = [](uint32_t generation, uint32_t outputs) {
        CLIRPool pool;
        // Any address that isn't null will do. It is never used as a write, but shows that Create
        // resets the pointer when it fails.
        auto* write = reinterpret_cast<CVorn4VSWriteURBInstruction*>(&pool);
        const uint32_t result = CVorn4VSWriteURBInstruction::Create(
            pool, PlatformOf(generation), outputs, 0, false, write);
        EXPECT_EQ(write != nullptr, result == kSuccess);
        // Runs after failures too, when the pointer is null.
        SafeReleaseToPool(write);
        return result;
    };
    EXPECT_EQ(create(kGeneration6, 14), kSuccess);
    // With the header, 14 outputs fill 15 message registers, and one more is refused.
    EXPECT_EQ(create(kGeneration6, 15), kInvalidRequest);
    // Later ones have no message registers.
    EXPECT_EQ(create(kGeneration7, 14), kOutOfMemory);
    // The results are ignored here. What counts is the check inside create, that the pointer is
    // null exactly when the call has failed.
    WithEachAllocationFailing([&] { create(kGeneration6, 14); });
}

// ---- Geometry shaders

class GeometryUrbWriteTest : public testing::Test {
protected:
    CHolder<CVorn4GSURBInstruction> Make(
        EUrbWriteOpcode opcode, uint32_t values, const SVorn6UrbMessage& message) {
        CVorn4GSURBInstruction* write;
        EXPECT_EQ(CVorn4GSURBInstruction::Create(
                      pool, PlatformOf(kGeneration6), opcode, values, message, write),
            kSuccess);
        NumberVectorRegisters(*write);
        return CHolder<CVorn4GSURBInstruction>(write);
    }
    size_t CountInstructions(CVorn4LIRInstruction& write) {
        std::vector<SEUInstruction> code;
        EXPECT_EQ(emission.Emit(std::array{&write}, code), kSuccess);
        return code.size();
    }

    CLIRPool pool;
    // Geometry shaders of this generation are emitted 4 elements wide, so a vector register is
    // half a message register.
    CVectorEmission emission{kGeneration6, 4, {}, CEmission::EStage::Vorn6Geometry};
};

TEST_F(GeometryUrbWriteTest, PutsTwoVectorsInARegister) {
    const auto write = Make(EUrbWriteOpcode::URB_WRITE, 7,
        {.responseLength = 1, .globalOffset = 3, .complete = true, .allocate = true});
    // Returns a reference, so that the same helper places a source and looks it up later.
    const auto reg = [&](uint32_t source) -> uint32_t& {
        return write->SourceRegisters(source)[0];
    };
    reg(0) = 40; // a whole register
    reg(1) = 41;
    reg(2) = 42; // the same twice
    reg(3) = 42;
    // The neighbours 44 and 45 are in the wrong order for one move of a whole register, so this
    // pair takes two.
    reg(4) = 45; // exchanged
    reg(5) = 44;
    const auto messages = SendVectors(emission, *write, 50);
    ASSERT_EQ(messages.size(), 1u);
    EXPECT_EQ(messages[0].function, kUrbFunction);
    EXPECT_EQ(messages[0].descriptor, 0xA18A030u);
    for (uint32_t i = 0; i < 7; ++i) {
        for (uint32_t component = 0; component < 4; ++component) {
            // Source i goes to register 1 + i / 2, in the lower half if i is even and the upper
            // one if odd. Source 5 starts at element 4 of register 3.
            EXPECT_EQ(
                messages[0].Get(1 + i / 2, i % 2 * 4 + component), emission.Get(reg(i), component));
        }
    }
    // The header follows the seven values as source 7 and has two vectors. Element 5 is element 1
    // of the second.
    EXPECT_EQ(messages[0].Get(0, 5), emission.Get(write->SourceRegisters(7)[1], 1));
    // The answer counts up from 50, and its element 4 is the first one of the second result
    // vector.
    EXPECT_EQ(emission.Get(kFirstVectorResult + 1, 0), 54u);
    // Two pairs, three vectors, the header and the send.
    EXPECT_EQ(CountInstructions(*write), 7u);

    // Sources 0 and 1 both become 5, while 2 and 3 become 8 and 9.
    for (uint32_t i = 0; i < 4; ++i)
        write->SetSourceImmediate(i, i < 2 ? 5 : 6 + i);
    // The equal constants still share one instruction, but 8 and 9 need one each where the
    // repeated vector needed one for both. That makes one more than before.
    EXPECT_EQ(CountInstructions(*write), 8u);
    const SSentVectors message = SendVectors(emission, *write).at(0);
    EXPECT_EQ(message.Get(1, 7), 5u);
    EXPECT_EQ(message.Get(2, 3), 8u);
    EXPECT_EQ(message.Get(2, 4), 9u);
}

TEST_F(GeometryUrbWriteTest, WaitsForItsTurn) {
    const auto sync = Make(EUrbWriteOpcode::FF_SYNC, 0, {.responseLength = 1, .allocate = true});
    const SSentVectors message = SendVectors(emission, *sync).at(0);
    EXPECT_EQ(message.descriptor, 0x2182001u);
    // Without any values the header is the first source.
    EXPECT_EQ(message.Get(0, 1), emission.Get(kFirstVectorSource, 1));

    CVorn4GSURBInstruction* write;
    // An opcode that this instruction does not handle is an invalid request, whereas the wrong
    // generation below gives the same result as a failed allocation.
    EXPECT_EQ(CVorn4GSURBInstruction::Create(
                  pool, PlatformOf(kGeneration6), EUrbWriteOpcode::SETBITSET, 0, {}, write),
        kInvalidRequest);
    EXPECT_EQ(CVorn4GSURBInstruction::Create(
                  pool, PlatformOf(kGeneration7), EUrbWriteOpcode::URB_WRITE, 0, {}, write),
        kOutOfMemory);
}

} // namespace
} // namespace Dovr3D
