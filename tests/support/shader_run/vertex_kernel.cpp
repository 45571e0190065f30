/*
 * Runs a compiled vertex kernel on one or two vertices and reads their outputs back from its URB
 * writes. A thread has four channels per vertex, so two vertices lie side by side in each
 * register. RunThread places the pushed constants and then the declared inputs, WriteUrb gathers
 * the messages into one entry per vertex, and ReadVertex splits an entry into its named parts.
 */
#include "support/shader_run/vertex_kernel.h"

namespace shader_run {

using namespace Dovr3D;

namespace {

constexpr uint32_t kUrb = 6;
constexpr uint32_t kComponents = 4;

using CEntry = std::vector<SVector>;

// Behind the header each register has one vector of both vertices.
void WriteUrb(const eu::SMessage& message, uint32_t generation, std::vector<CEntry>& entries) {
    // The offset counts rows of two vectors, and both its place and its width in the descriptor
    // depend on the generation.
    const uint32_t row = generation == kGeneration6 ? message.descriptor >> 4 & 0x3F
                                                    : message.descriptor >> 3 & 0x7FF;
    // The first register of the payload is the header, so three registers carry two vectors for
    // each vertex.
    for (uint32_t i = 0; i + 1 < message.payload.size() / eu::kRegisterSize; ++i) {
        for (uint32_t vertex = 0; vertex < entries.size(); ++vertex) {
            for (uint32_t c = 0; c < kComponents; ++c) {
                // With offset 1, i = 2 lands in vector 4 of the entry. Component 2 of the second
                // vertex comes from element 6. A write past the entry's end throws.
                entries[vertex].at(2 * row + i).bits[c] =
                    message.Get<uint32_t>(1 + i, vertex * kComponents + c);
            }
        }
    }
}

} // namespace

// The entry must hold the header and the position at least. Distances take two vectors only if the
// shader writes them, and the declared outputs follow without gaps, in the order of their indices.
SVertex ReadVertex(const std::vector<SVector>& entry, const SShaderData& shader) {
    SVertex vertex = {.header = entry[0], .position = entry[1], .outputs = {}};
    size_t next = 2;
    if (shader.writesClipOrCullDistances)
        vertex.distances = {entry.at(next++), entry.at(next++)};
    for (const uint32_t reg : shader.outputs.GetDeclaredIndices())
        vertex.outputs[reg] = entry.at(next++);
    return vertex;
}

CVertexKernel::CVertexKernel(std::string_view text, const SSetup& setup, CProgram::SKey key)
    : CKernelFixture(setup), shader_(il_text::MakeShader<CVertexShader>("")) {
    if (!Prepare(*shader_, text))
        return;
    key.shader = shader_.get();
    CProgram* program;
    result_ = CProgram::Create(GetTarget(), key, program);
    program_.reset(program);
}

CVertexKernel::CProgram& CVertexKernel::GetProgram() const {
    RequireSuccess();
    return *program_;
}

std::span<const uint8_t> CVertexKernel::GetCode() const {
    CKernelProgram::CKernelStream& binary = GetProgram().GetKernelBinary();
    return {binary.GetLinearBuffer(), binary.GetSize()};
}

std::vector<SVertex> CVertexKernel::RunThread(std::vector<CRegisters> inputs) {
    const CProgram& program = GetProgram();
    eu::CMachine machine(setup_.generation, 2 * kComponents);
    SetUpMachine(machine);
    // One vertex gives 0xF, two give 0xFF.
    machine.SetChannels((1u << kComponents * inputs.size()) - 1);
    uint32_t next = PushConstants(machine, program, program.GetFirstPayloadRegister());
    for (const uint32_t reg : shader_->GetData().inputs.GetDeclaredIndices()) {
        for (uint32_t element = 0; element < kComponents * inputs.size(); ++element) {
            machine.SetElement(eu::R(next), element,
                inputs[element / kComponents][reg].bits[element % kComponents]);
        }
        ++next;
    }

    // The program counts its entry in rows of two vectors. The fill of -1 keeps a component that
    // the kernel never wrote from passing for 0.
    std::vector<CEntry> entries(
        inputs.size(), CEntry(2 * program.GetOutputEntryLength(), Ints(-1)));
    Execute(machine, program, GetCode(), [&](const eu::SMessage& message) {
        if (message.function == kUrb)
            WriteUrb(message, setup_.generation, entries);
        return message.function == kUrb;
    });
    std::vector<SVertex> vertices;
    for (const CEntry& entry : entries)
        vertices.push_back(ReadVertex(entry, shader_->GetData()));
    return vertices;
}

} // namespace shader_run
