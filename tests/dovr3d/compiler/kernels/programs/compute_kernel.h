// Compiles a compute shader that was written as text, and runs a group of its threads on the EU
// machine. They take turns, and wait for each other at barriers.
#pragma once

#include <gtest/gtest.h>

#include <array>
#include <string>

#include "dovr3d/compiler/kernels/programs/stage_dispatch.h"
#include "dovr3d/compiler/lir/compute/pointer_memory.h"
#include "dovr3d/shaders/compute_shader.h"
#include "support/shader_run/kernel_fixture.h"

namespace shader_run {

using CSize = std::array<uint32_t, 3>;

struct SComputeWishes {
    // From generation 7 on the width is brought about by how many threads the hardware is said to
    // run at once. On generation 6 it is asked for.
    uint32_t threadsAtOnce = 0;
    uint32_t generation6Width = 0;
    bool defersSize = false;
};

class CComputeKernel : public CKernelFixture {
public:
    static constexpr uint32_t kSurfaceSize = 16384;

    CComputeKernel(
        std::string_view text, CSize size, const SSetup& setup, const SComputeWishes& wishes = {});

    // Once more, of the shader as it stands.
    void CreateProgram();
    std::vector<uint8_t> GetCode() const;
    const Dovr3D::SComputeDispatch& GetDispatch() const;
    // Of u0 or u1.
    std::vector<uint8_t>& GetView(uint32_t view);
    uint32_t Read(uint32_t view, uint32_t word);
    uint32_t ReadGroupMemory(uint32_t address);
    void RunGroup(CSize group = {});

    Dovr3D::CPointerMemory buffers;
    // Of the blocks of group memory that the dispatch places.
    std::vector<uint32_t> dispatchOffsets;
    uint32_t barriers = 0;
    uint32_t scratchMessages = 0;

private:
    struct SGroup;

    bool IsGeneration6() const { return setup_.generation == Dovr3D::kGeneration6; }
    void RunThread(SGroup& group, uint32_t thread);
    void WritePayload(eu::CMachine& machine, CSize group, uint32_t thread);
    void WriteThreadIds(eu::CMachine& machine, uint32_t first, uint32_t firstThread) const;
    bool IsFence(const eu::SMessage& message) const;

    const CSize size_;
    const SComputeWishes wishes_;
    il_text::CShaderPtr<Dovr3D::CComputeShader> shader_;
    CProgramPtr<Dovr3D::CComputeKernelProgram> program_;
};

struct SComputeCase {
    uint32_t generation;
    uint32_t width;
    bool hasWorkarounds = false;
    bool inlinesCalls = false;
};

// For a group of 60 threads, whose last hardware thread is not full. The body finds the thread's
// index in v0.x, and 16 times that in r0.x. ptr0 points to u0 and ptr1 to the thread's vector
// there.
CComputeKernel CompileAtWidth(const SComputeCase& test, const std::string& declarations,
    const std::string& body, std::function<void(Dovr3D::CShader&)> prepare = {});

class ComputeTest : public testing::TestWithParam<SComputeCase> {
protected:
    static constexpr uint32_t kThreads = 60;

    CComputeKernel Compile(const std::string& declarations, const std::string& body,
        std::function<void(Dovr3D::CShader&)> prepare = {}) const {
        return CompileAtWidth(GetParam(), declarations, body, prepare);
    }

    void ExpectVectors(CComputeKernel& kernel, const std::function<SVector(uint32_t)>& expected,
        uint32_t view = 0) const;
};

std::string NameComputeCase(const testing::TestParamInfo<SComputeCase>& info);

inline constexpr SComputeCase kLaterComputeCases[] = {
    {9, 8}, {9, 16}, {9, 32}, {9, 8, true}, {10, 16, true}, {10, 32, true}};
inline constexpr SComputeCase kGeneration6ComputeCases[] = {{8, 8}, {8, 16}};

} // namespace shader_run
