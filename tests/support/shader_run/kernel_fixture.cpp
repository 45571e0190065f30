/*
 * Takes a shader from text to a run for the fixtures of the single stages. A stage calls Prepare,
 * creates its program for GetTarget and stores the outcome in result_, which RequireSuccess turns
 * into an exception. For a run it calls SetUpMachine, then writes its payload and PushConstants,
 * and then calls Execute, which renews the memory and hands out the messages.
 */
#include "support/shader_run/kernel_fixture.h"

#include <stdexcept>

#include "dovr3d/compiler/kernels/shader_limits.h"

namespace shader_run {

using namespace Dovr3D;

namespace {

constexpr uint32_t kRubbish = 0xDEADBEEF;

} // namespace

// Floats(1) begins with "(1 = 0x3f800000". Going back to std::dec keeps later numbers in the
// stream decimal.
std::ostream& operator<<(std::ostream& out, const SVector& vector) {
    for (size_t i = 0; i < 4; ++i)
        out << (i ? ", " : "(") << vector[i] << " = 0x" << std::hex << vector.bits[i] << std::dec;
    return out << ")";
}

// Flag 10 becomes bit 2 of byte 1. The memory is declared before setup_ and so is built first,
// which is why it takes the argument's generation.
CKernelFixture::CKernelFixture(const SSetup& setup) : memory(setup.generation), setup_(setup) {
    for (const EAdapterFlag flag : setup.flags) {
        const auto position = static_cast<uint32_t>(flag);
        adapter_[position / 8] |= 1 << position % 8;
    }
}

SProgramTarget CKernelFixture::GetTarget() const {
    const CAdapterFlags adapter(adapter_.data());
    SKernelCaps caps = GetShaderLimits(setup_.generation, adapter).kernel;
    if (setup_.wantsWidest)
        caps.threadsPerExecutionUnit = 0;
    return {adapter, {.renderCoreGeneration = setup_.generation}, caps};
}

bool CKernelFixture::Prepare(CShader& shader, std::string_view text) {
    il_text::FillShader(shader, std::string(text) + "\nend");
    if (setup_.prepare)
        setup_.prepare(shader);
    result_ = CShaderCompiler(setup_.generation, GetTarget().caps).Compile(shader, setup_.options);
    return Succeeded(result_);
}

void CKernelFixture::RequireSuccess() const {
    if (!Succeeded(result_))
        throw std::runtime_error("the shader was not compiled: result " + std::to_string(result_));
}

// Must come before any payload, which it would overwrite. Zeros at R0 let a stage set just the
// header fields it needs.
void CKernelFixture::SetUpMachine(eu::CMachine& machine) const {
    machine.Fill(eu::R(0), kRubbish, machine.GetGeneralRegisters().size() / sizeof kRubbish);
    machine.Fill(eu::R(0), 0u);
    machine.SetInstructionLimit(instructionLimit);
}

uint32_t CKernelFixture::PushConstants(
    eu::CMachine& machine, const CVorn6KernelProgram& program, uint32_t first) {
    uint32_t element = 0;
    for (const uint32_t constant : program.GetPushConstants()) {
        // A constant that the test did not set is pushed as zeros. Two fit in a register, so the
        // third begins at element 8.
        for (const uint32_t bits : constants[constant].bits)
            machine.SetElement(eu::R(first), element++, bits);
    }
    return first + program.GetPushConstantRegisterCount();
}

void CKernelFixture::Execute(eu::CMachine& machine, const CVorn6KernelProgram& program,
    std::span<const uint8_t> code, std::function<bool(const eu::SMessage&)> onOwnMessage) {
    // Filled anew so that a kernel cannot live on what an earlier run left in scratch.
    memory.surfaces[eu::CDataPort::kScratch].assign(
        program.GetScratchSpaceSize() / sizeof(uint32_t), kRubbish);
    for (const auto& [buffer, vectors] : constantBuffers) {
        std::vector<uint32_t>& words =
            memory.surfaces[program.GetConstantBufferBindingIndex(buffer)];
        words.clear();
        for (const SVector& vector : vectors)
            words.insert(words.end(), vector.bits.begin(), vector.bits.end());
    }
    // The test's handler goes first, then the stage's, then memory. The lambda refers to locals,
    // so the machine must not run again after Execute returns.
    machine.SetSendHandler([&](const eu::SMessage& message) {
        if (!(onMessage && onMessage(message)) && !onOwnMessage(message))
            memory(message);
    });
    if (const auto ran = machine.Run(code); !ran)
        throw std::runtime_error(ran.message());
}

std::string CKernelFixture::List(std::span<const uint8_t> code) const {
    eu::CKernel kernel;
    kernel.Load(code, setup_.generation);
    return kernel.List(0, 0, kernel.GetSize());
}

} // namespace shader_run
