/*
 * Decodes a kernel when it is first needed, or when the code at its address has changed, and
 * otherwise hands out the one it has. For a new kernel it also estimates how many registers must
 * be filled before the thread starts, by walking the instructions in order and noting which
 * registers are read before they are written. The result is kept in SKernel beside the machine
 * that runs the code.
 */
#include "simulator/gpu/kernel_cache.h"

#include <bitset>

#include "simulator/gpu/bits.h"

namespace sim {
namespace {

using Registers = std::bitset<eu::kGeneralCount>;

Registers RegistersOf(const eu::SInstruction& in, const eu::SOperand& operand) {
    Registers registers;
    if (operand.file != eu::EFile::General || operand.isNull || operand.isIndirect)
        return registers;
    for (uint32_t lane = 0; lane < std::min(in.laneCount, eu::kMaxLanes); ++lane) {
        if (const uint32_t number = operand.offset[lane] / eu::kRegisterSize;
            number < registers.size())
            registers.set(number);
    }
    return registers;
}

// An indirect destination could be any register, so all of them count as written. For a message
// the length comes from its descriptor: length 2 at register 10 gives registers 10 and 11. If the
// descriptor isn't an immediate, eight registers are assumed.
Registers WrittenBy(const eu::SInstruction& in) {
    if (in.destination.isIndirect)
        return Registers().set();
    if (in.opcode->shape != eu::EShape::Send) {
        const Registers written = RegistersOf(in, in.destination);
        // Some mathematical functions write a second result into the registers behind the first.
        return in.opcode->code == eu::EOpcode::Math ? written | written << 1 | written << 2
                                                    : written;
    }
    const bool isLengthKnown = in.sources[1].file == eu::EFile::Immediate;
    const uint32_t length = isLengthKnown ? Bits(in.immediate[0], 24, 20) : 8;
    return Registers((1ull << length) - 1) << in.destination.offset[0] / eu::kRegisterSize;
}

// Finds the registers that must come with the thread: those on which the kernel computes without
// having written them. Behind a branch the order of the instructions says nothing; and to copy what
// is undefined does no harm.
void FindPayload(SKernel& kernel) {
    const eu::CKernel& code = kernel.machine.GetKernel();
    Registers writtenAnywhere, written;
    for (size_t i = 0; i < code.GetSize(); ++i)
        writtenAnywhere |= WrittenBy(code[i]);
    for (size_t i = 0; i < code.GetSize(); ++i) {
        const eu::SInstruction& in = code[i];
        const eu::EShape shape = in.opcode->shape;
        // A jump may have passed any of the writes, also those further down, so from here on every
        // register that is written somewhere counts as written.
        if (shape == eu::EShape::Branch)
            written = writtenAnywhere;
        const bool computes = (shape == eu::EShape::Compute || shape == eu::EShape::ThreeSources) &&
                              in.opcode->code != eu::EOpcode::Mov &&
                              in.opcode->code != eu::EOpcode::Sel;
        for (uint32_t source = 0; computes && source < in.sources.size(); ++source) {
            const Registers expected = RegistersOf(in, in.sources[source]) & ~written;
            // Counts up to the highest register expected: if register 5 is read and the count is
            // 2, it rises to 6, and this instruction becomes the farthest reader.
            while ((expected >> kernel.payloadRegisters).any()) {
                ++kernel.payloadRegisters;
                kernel.farthestReader = i;
            }
        }
        // Comes after the sources, so that an instruction which reads its own destination still
        // counts as a reader.
        written |= WrittenBy(in);
    }
}

} // namespace

SKernel& CKernelCache::Find(const CMemory& memory, uint32_t address, const char* stage) {
    const std::span<uint8_t> code = memory.From(address, "a kernel").bytes;
    std::unique_ptr<SKernel>& kernel = kernels_[address];
    // The address alone isn't enough, as other code may have been put there since.
    if (kernel && kernel->machine.GetKernel().IsAtStartOf(code))
        return *kernel;

    // Destroys the kernel that was decoded here before, so a reference from an earlier Find for
    // this address must no longer be used.
    kernel = std::make_unique<SKernel>(generation_);
    kernel->machine.SetInstructionLimit(10'000'000);
    if (const eu::COutcome loaded = kernel->machine.LoadFromStartOf(code); !loaded)
        Refuse("the ", stage, " kernel: ", loaded.message());
    FindPayload(*kernel);
    // Counts decodings, so changed code at a known address counts again, and is listed again.
    ++statistics_.kernels;
    if (onListing_) {
        std::ostringstream text;
        text << stage << " kernel at " << std::hex << address << ":\n"
             << kernel->machine.GetKernel().ListAll();
        onListing_(text.str());
    }
    return *kernel;
}

} // namespace sim
