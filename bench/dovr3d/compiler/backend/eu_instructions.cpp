// What the native form of a kernel of 2,000 instructions costs: encoding it and compacting it. The
// column "each" is the time of one instruction.
#include <benchmark/benchmark.h>

#include <cstring>
#include <random>
#include <vector>

#include "containers/release.h"
#include "dovr3d/compiler/backend/eu/compaction_block.h"
#include "dovr3d/compiler/backend/eu/instruction_encoder_align1.h"

namespace Dovr3D {
namespace {

// Sizes the vectors, bounds the loop in Encode and feeds the counters, so these cannot drift
// apart.
constexpr uint32_t kInstructions = 2000;

// One instruction's choices, drawn in advance so that the timed loop holds no random numbers. The
// registers are the destination and the two sources, in this order.
struct SOperation {
    EUOpcode opcode;
    uint32_t channels;
    EUType type;
    uint32_t registers[3];
    bool isImmediate;
};

// The seed is fixed and the generator's sequence is laid down by the standard, so each run
// measures the same kernel. The braces below evaluate from left to right, which keeps the order of
// the draws fixed too.
std::vector<SOperation> MakeOperations() {
    constexpr EUOpcode kOpcodes[] = {EUOpcode::Mov, EUOpcode::Add, EUOpcode::Mul, EUOpcode::Cmp};
    // F stands here three times, so about three in five operations are of that type.
    constexpr EUType kTypes[] = {EUType::F, EUType::F, EUType::F, EUType::D, EUType::UD};
    std::mt19937 random(1);
    // Gives 0 to bound - 1; the bound must not be zero.
    const auto below = [&](uint32_t bound) -> uint32_t { return random() % bound; };
    std::vector<SOperation> operations(kInstructions);
    for (SOperation& operation : operations)
        operation = {kOpcodes[below(4)], below(2) ? 16u : 8u, kTypes[below(5)],
            {below(128), below(128), below(128)}, below(4) == 0};
    return operations;
}

// Writes by index and does not grow the vector, so both vectors must already hold kInstructions
// elements. Begin opens each instruction, and the finished form is taken once the operands are
// set.
void Encode(const std::vector<SOperation>& operations, CVorn6EUInstructionEncoder_Align1& encoder,
    std::vector<SEUInstruction>& code) {
    constexpr auto kGeneral = EURegisterFile::General;
    for (uint32_t index = 0; index < kInstructions; ++index) {
        const SOperation& operation = operations[index];
        const auto& [destination, source0, source1] = operation.registers;
        encoder.Begin(operation.opcode, operation.channels);
        encoder.SetCompressionControl(0);
        encoder.SetMaskControlChecked(0);
        encoder.SetDestination(kGeneral, destination, 0, operation.type);
        encoder.SetSource(0, kGeneral, source0, 0, operation.type);
        // For about one operation in four the number drawn as a register, 0 to 127, is itself the
        // immediate value.
        if (operation.isImmediate)
            encoder.SetImmediateSource(1, source1, operation.type);
        else
            encoder.SetSource(1, kGeneral, source1, 0, operation.type);
        code[index] = encoder.GetNativeInstruction();
    }
}

class CKernel {
public:
    // Encodes once right away, because BM_Compact reads the code without calling Encode.
    CKernel() : operations_(MakeOperations()), code_(kInstructions) {
        SPlatformDescriptor platform = {};
        platform.renderCoreGeneration = kGeneration7;
        CVorn6EUInstructionEncoder_Align1::Create(platform, encoder_);
        Encode();
    }
    ~CKernel() { SafeRelease(encoder_); }

    // The qualified name is needed: inside the class, plain Encode would find this method and not
    // the free function.
    void Encode() { Dovr3D::Encode(operations_, *encoder_, code_); }
    const std::vector<SEUInstruction>& GetCode() const { return code_; }

private:
    std::vector<SOperation> operations_;
    std::vector<SEUInstruction> code_;
    CVorn6EUInstructionEncoder_Align1* encoder_ = nullptr;
};

// The library multiplies the count by the iterations, divides by the time and inverts the result.
// With 1,000 iterations in 0.02 seconds, 2,000,000 instructions give 100 million a second, or 10
// nanoseconds each.
benchmark::Counter TimeOfEach() {
    using benchmark::Counter;
    return Counter(kInstructions, Counter::kIsIterationInvariantRate | Counter::kInvert);
}

void BM_Encode(benchmark::State& state) {
    CKernel kernel;
    for (auto _ : state) {
        kernel.Encode();
        // Nothing reads the code afterwards. These two lines make the compiler assume that
        // something does, so it cannot drop the writes.
        benchmark::DoNotOptimize(kernel.GetCode().data());
        benchmark::ClobberMemory();
    }
    state.counters["each"] = TimeOfEach();
}
BENCHMARK(BM_Encode);

// Compaction works in place, so each round copies the kernel first; the copy is a small part.
void BM_Compact(benchmark::State& state) {
    const CKernel kernel;
    std::vector<SEUInstruction> code(kInstructions);
    auto* bytes = reinterpret_cast<uint8_t*>(code.data());
    // In bytes, as both the copy and the compaction expect, not in instructions.
    const uint32_t size = kInstructions * kNativeInstructionSize;
    for (auto _ : state) {
        std::memcpy(bytes, kernel.GetCode().data(), size);
        CVorn6InstCompactBlock(kGeneration7, bytes, size).Compact();
        benchmark::ClobberMemory();
    }
    state.counters["each"] = TimeOfEach();
}
BENCHMARK(BM_Compact);

} // namespace
} // namespace Dovr3D
