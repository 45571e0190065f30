// Emits low-level instructions and runs the result, for tests that ask for values.
#pragma once

#include <gtest/gtest.h>

#include <algorithm>
#include <functional>
#include <span>
#include <vector>

#include "dovr3d/compiler/backend/codegen/channel_parallel_context.h"
#include "dovr3d/compiler/backend/codegen/compute_context.h"
#include "dovr3d/compiler/backend/codegen/geometry_context.h"
#include "dovr3d/compiler/backend/codegen/pixel_context.h"
#include "dovr3d/compiler/backend/codegen/test_kernel.h"
#include "dovr3d/compiler/lir/lir_instruction.h"
#include "dovr3d/compiler/passes/registers/channel_placement.h"
#include "simulator/eu/data_port.h"
#include "simulator/eu/machine.h"

namespace Dovr3D {

// The context of a pixel or compute shader, or of one for four channels, and a machine whose
// registers and memory each run finds as the last one left them.
class CEmission {
public:
    // Chooses the context that the constructor creates. A width of 4 overrides Pixel and Compute,
    // but not Vorn6Geometry.
    enum class EStage { Pixel, Compute, Vorn6Geometry };

    // The binding table lists other surfaces before the constant buffers.
    static constexpr uint32_t kFirstConstantBuffer = 3;
    // They take entries 3 to 6, so what follows begins at 7.
    static constexpr uint32_t kConstantBuffers = 4;
    // Behind them, each followed by its counter. Pixel shaders have them from generation 7 on.
    static constexpr uint32_t kFirstWritableResource = kFirstConstantBuffer + kConstantBuffers;
    // With their counters they take entries 7 to 10.
    static constexpr uint32_t kWritableResources = 2;
    // Of geometry shaders, behind an entry for the stream output as a whole.
    static constexpr uint32_t kFirstStreamOutputBuffer = kFirstWritableResource + 1;
    // Entries 8 and 9, behind entry 7 for the whole stream output.
    static constexpr uint32_t kStreamOutputBuffers = 2;
    static constexpr uint32_t kFirstStreamOutputDeclaration =
        kFirstStreamOutputBuffer + kStreamOutputBuffers;
    // Entries 10 to 12.
    static constexpr uint32_t kStreamOutputDeclarations = 3;

    CEmission(uint32_t generation, uint32_t width, std::initializer_list<EAdapterFlag> flags = {},
        EStage stage = EStage::Pixel)
        : machine(generation, width), memory(generation), adapter_(flags), generation_(generation),
          width_(width) {
        // These counts have to match the constants above, because tests use the constants to work
        // out which entry the emitted code should name.
        const SStageSetup setup = {.adapter = adapter_.GetFlags(),
            .descriptor = GetPlatform(),
            .caps = MakeTestCaps(),
            .bindings = {.resources = kFirstConstantBuffer,
                .constantBuffers = kConstantBuffers,
                .writableResources = kWritableResources}};
        // The order of the branches matters: geometry is asked for first, and width 4 comes before
        // the stage, so a compute shader for four channels gets the channel-parallel context.
        if (stage == EStage::Vorn6Geometry) {
            CVorn4GeometryShaderCodeGeneratorContext* context;
            const SStreamOutputBindings streamOutput = {.isPresent = true,
                .buffers = kStreamOutputBuffers,
                .declarations = kStreamOutputDeclarations};
            EXPECT_EQ(
                CVorn4GeometryShaderCodeGeneratorContext::Create(setup, streamOutput, context),
                kSuccess);
            context_ = context;
        } else if (width == 4) {
            CVorn7ChannelParallelCodeGeneratorContext* context;
            EXPECT_EQ(CVorn7ChannelParallelCodeGeneratorContext::Create(setup, context), kSuccess);
            context_ = context;
        } else if (stage == EStage::Compute) {
            CVorn5_75ComputeShaderCodeGeneratorContext* context;
            EXPECT_EQ(CVorn5_75ComputeShaderCodeGeneratorContext::Create(setup, context), kSuccess);
            context_ = context;
        } else {
            // Only the pixel context takes input declarations, and they must be initialized before
            // it is created.
            EXPECT_EQ(inputs.Initialize(), kSuccess);
            CVorn4PixelShaderCodeGeneratorContext* context;
            EXPECT_EQ(
                CVorn4PixelShaderCodeGeneratorContext::Create(setup, inputs, context), kSuccess);
            context_ = context;
        }
        // Gives each element a value of its own, so that a read from the wrong register or lane
        // shows, and so does a write to a channel that should have kept its contents.
        for (uint32_t reg = 0; reg < eu::kGeneralCount; ++reg) {
            for (uint32_t element = 0; element < 8; ++element)
                machine.SetElement(eu::R(reg), element, GetInitial(reg, element));
        }
        // The machine refers to the member memory, one reason why copying is deleted below. A test
        // may install another handler afterwards, as long as it does so before it runs code.
        machine.SetSendHandler(std::ref(memory));
    }
    ~CEmission() { SafeRelease(context_); }
    CEmission(const CEmission&) = delete;

    // What the elements of a register hold at first: four different bytes.
    static constexpr uint32_t GetInitial(uint32_t reg, uint32_t element) {
        // Register 2, element 3 holds 0x02ED03FD: the register, 0xF0 - 3, the element and 0xFF -
        // 2.
        return reg << 24 | (0xF0 - element) << 16 | element << 8 | (0xFF - reg);
    }
    SPlatformDescriptor GetPlatform() const { return PlatformOf(generation_); }
    uint32_t GetWidth() const { return width_; }

    // The first result that is no success; the code is then incomplete.
    template <class Instructions>
    uint32_t Emit(const Instructions& instructions, std::vector<SEUInstruction>& code) {
        CVorn4CodeGeneratorContext::CKernelStream stream;
        // The kind of kernel is the same for all stages and widths; the width goes in separately.
        context_->BeginKernel(stream, EKernelKind::Pixel8, width_);
        uint32_t result = kSuccess;
        for (CVorn4LIRInstruction* instruction : instructions) {
            // Remembered so that the check below sees just the code of this instruction. After a
            // failure nothing more is emitted, the later ranges are empty, and the check finds
            // nothing in them.
            const size_t first = context_->GetInstructions().size();
            if (Succeeded(result))
                result = instruction->EmitCode(*context_);
            ExpectHonestChannels(*instruction, context_->GetInstructions().subspan(first));
        }
        // Copied while the kernel is still open, so the caller's code doesn't depend on the
        // context's storage.
        const auto emitted = context_->GetInstructions();
        code.assign(emitted.begin(), emitted.end());
        context_->EndKernel();
        return result;
    }

    // Fails, too, when a register changes that no instruction writes.
    template <class Instructions>
    testing::AssertionResult Run(const Instructions& instructions) {
        std::vector<SEUInstruction> code;
        if (const uint32_t result = Emit(instructions, code); !Succeeded(result))
            return testing::AssertionFailure() << "emission answers " << result;
        // Instructions may emit nothing at all; then there is nothing to run and no register can
        // have changed.
        if (code.empty())
            return testing::AssertionSuccess();
        // This is a view of the machine's own registers and shows the new contents after the run.
        // The comparison needs the copy made on the next line.
        const auto registers = machine.GetGeneralRegisters();
        const std::vector<uint8_t> before(registers.begin(), registers.end());
        if (const auto result = machine.RunFragment(code); !result)
            return result;
        // Looks at whole registers: a change in any byte is accepted if some instruction lists the
        // register as written. Which channels changed within it is left to ExpectHonestChannels
        // and to the tests.
        for (uint32_t reg = 0; reg < eu::kGeneralCount; ++reg) {
            const auto first = reg * eu::kRegisterSize;
            if (!std::equal(
                    &before[first], &before[first] + eu::kRegisterSize, &registers[first]) &&
                !IsWritten(instructions, reg))
                return testing::AssertionFailure() << "r" << reg << " changes";
        }
        return testing::AssertionSuccess();
    }

    // Public so that tests can set registers, flags and channels before Run and read results after
    // it. Nothing is reset between runs.
    eu::CMachine machine;
    eu::CDataPort memory;
    CShaderInputDecl inputs{32};

private:
    // What writes other channels than those that run must say so, or it destroys what they keep.
    void ExpectHonestChannels(
        const CVorn4LIRInstruction& instruction, std::span<const SEUInstruction> code) const {
        // Tests that ask for no values may number nothing.
        const auto isElsewhere = [&](uint32_t reg, uint32_t destination) {
            // A register can belong to two destinations. If another one that is a fixed register
            // slot has it too, this destination isn't blamed for the write.
            for (uint32_t i = 0; i < instruction.GetDestinationCount(); ++i) {
                if (i != destination && instruction.IsFixedRegisterWrittenSlot(i) &&
                    std::ranges::count(instruction.DestinationRegisters(i), reg))
                    return true;
            }
            return false;
        };
        // Looks for code that writes the register whatever channels run: a direct write to a
        // general register with the mask switched off. The instruction names registers by the
        // compiler's numbers and the native code by those of the context, hence the translation.
        const auto ignoresMask = [&](uint32_t reg) {
            return std::ranges::any_of(code, [&](const SEUInstruction& native) {
                return !IsThreeSource(native.Get<EUOpcode>(EUField::kOpcode)) &&
                       native.Get(EUField::kNoMask) &&
                       native.Get<EURegisterFile>(EUField::kDestinationRegisterFile) ==
                           EURegisterFile::General &&
                       !native.Get(EUField::kDestinationIndirect) &&
                       native.Get(EUField::kDestinationRegister) ==
                           context_->GetRegisterNumber(reg);
            });
        };
        for (uint32_t i = 0; i < instruction.GetDestinationCount(); ++i) {
            const auto registers = instruction.DestinationRegisters(i);
            for (uint32_t k = 0; k < registers.size(); ++k) {
                // Two ways to declare it: for the destination as a whole, or through a partition
                // whose placement for this register is Any.
                const bool isDeclared = instruction.WritesAllChannels(i) ||
                                        GetChannelPlacement(instruction.GetWrittenSlotPartition(i),
                                            k) == EChannelPlacement::Any;
                EXPECT_TRUE(
                    isDeclared || isElsewhere(registers[k], i) || !ignoresMask(registers[k]))
                    << "kind " << int(instruction.GetKind()) << ", opcode "
                    << instruction.GetOpcode() << ", destination " << i;
            }
        }
    }
    template <class Instructions>
    bool IsWritten(const Instructions& instructions, uint32_t reg) const {
        // Translates each number in the same way before comparing, because the caller counts the
        // registers of the machine.
        return std::any_of(
            instructions.begin(), instructions.end(), [&](const CVorn4LIRInstruction* instruction) {
                const auto written = instruction->WrittenRegisters();
                return std::any_of(written.begin(), written.end(),
                    [&](uint32_t one) { return context_->GetRegisterNumber(one) == reg; });
            });
    }

    CTestAdapter adapter_;
    // Owned here and released by the destructor; Emit opens and closes a kernel on it for each
    // call.
    CVorn4CodeGeneratorContext* context_ = nullptr;
    const uint32_t generation_;
    const uint32_t width_;
};

} // namespace Dovr3D
