// What the fixtures of vertex_kernel.h and pixel_kernel.h share: a shader is written as text (see
// il_text/parser.h; the final `end` may be left out), goes through the shader compiler and its
// stage's kernel program, and the kernel runs on the EU machine.
//
// Only what a shader computes shows. What cannot be compiled or run throws, unless the test asks
// GetResult first.
#pragma once

#include <array>
#include <bit>
#include <functional>
#include <map>
#include <ostream>
#include <string>
#include <vector>

#include "dovr3d/compiler/kernels/programs/kernel_program.h"
#include "dovr3d/compiler/kernels/shader_compiler/shader_compiler.h"
#include "simulator/eu/data_port.h"
#include "support/il_text/shader.h"

namespace shader_run {

// The four components of a register, as bits.
struct SVector {
    std::array<uint32_t, 4> bits{};

    float operator[](size_t component) const { return std::bit_cast<float>(bits[component]); }
    bool operator==(const SVector&) const = default;
};
constexpr SVector Floats(float x, float y, float z, float w) {
    return {std::bit_cast<std::array<uint32_t, 4>>(std::array{x, y, z, w})};
}
constexpr SVector Floats(float all) {
    return Floats(all, all, all, all);
}
constexpr SVector Ints(int64_t x, int64_t y, int64_t z, int64_t w) {
    return {{uint32_t(x), uint32_t(y), uint32_t(z), uint32_t(w)}};
}
constexpr SVector Ints(int64_t all) {
    return Ints(all, all, all, all);
}
std::ostream& operator<<(std::ostream& out, const SVector& vector);

// By register number.
using CRegisters = std::map<uint32_t, SVector>;

inline constexpr uint32_t kGenerations[] = {
    Dovr3D::kGeneration6, Dovr3D::kGeneration7, Dovr3D::kGeneration7_5};

struct SSetup {
    uint32_t generation = Dovr3D::kGeneration7;
    std::vector<EAdapterFlag> flags{};
    // With no passes and a predication limit of 0 the translators get the text as it stands.
    Dovr3D::SShaderCompileOptions options{};
    // For what the text cannot say. Called before the shader is compiled.
    std::function<void(Dovr3D::CShader&)> prepare{};
    // Generation 6 makes the kernel for 32 pixels wherever it can, whether or not that pays.
    bool wantsWidest = false;
};
// Switches alone are lowered, as generation 7 has none.
inline constexpr Dovr3D::SShaderCompileOptions kAsWritten = {
    .passFlags = Dovr3D::SShaderCompileOptions::kLowerSwitches, .predicationLimit = 0};

class CKernelFixture {
public:
    CKernelFixture(const CKernelFixture&) = delete;

    // Of the shader compiler, or else of the kernel program.
    uint32_t GetResult() const { return result_; }

    // ---- What a run finds

    CRegisters constants;
    std::map<uint32_t, std::vector<SVector>> constantBuffers;
    // Scratch memory and the constant buffers are filled before each run; other surfaces are the
    // test's.
    eu::CDataPort memory;
    // Sees each message first and answers whether it has dealt with it: samples, stores, atomics.
    std::function<bool(const eu::SMessage&)> onMessage;
    uint64_t instructionLimit = 1'000'000;

protected:
    explicit CKernelFixture(const SSetup& setup);

    Dovr3D::SProgramTarget GetTarget() const;
    // Fills the shader and takes it through the shader compiler. False when that fails.
    bool Prepare(Dovr3D::CShader& shader, std::string_view text);
    // Every register holds rubbish at first.
    void SetUpMachine(eu::CMachine& machine) const;
    // From that register on; answers the one behind them.
    uint32_t PushConstants(
        eu::CMachine& machine, const Dovr3D::CVorn6KernelProgram& program, uint32_t first);
    // `onOwnMessage` answers whether a message is one of the stage's.
    void Execute(eu::CMachine& machine, const Dovr3D::CVorn6KernelProgram& program,
        std::span<const uint8_t> code, std::function<bool(const eu::SMessage&)> onOwnMessage);
    void RequireSuccess() const;
    std::string List(std::span<const uint8_t> code) const;

    const SSetup setup_;
    uint32_t result_ = Dovr3D::kSuccess;

private:
    std::array<uint8_t, Dovr3D::CAdapterFlags::kBlockSize> adapter_{};
};

template <class Program>
struct SProgramReleaser {
    void operator()(Program* program) const { Dovr3D::SafeRelease(program); }
};
template <class Program>
using CProgramPtr = std::unique_ptr<Program, SProgramReleaser<Program>>;

} // namespace shader_run
