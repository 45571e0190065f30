#include "dovr3d/compiler/kernels/programs/compute/compute_program.h"

#include <gtest/gtest.h>

#include "../../lir/compute/pointer_memory.h"
#include "dovr3d/shaders/compute_shader.h"
#include "services/adapter_flag.h"
#include "support/shader_run/kernel_fixture.h"

namespace Dovr3D {
namespace {

using namespace shader_run;
using CSize = std::array<uint32_t, 3>;

constexpr uint32_t kGroupMemory = 254;
constexpr uint32_t kSurfaceSize = 16384;

// Runs the threads of a group one after the other, so a barrier lets each pass at once.
class CComputeKernel : public CKernelFixture {
public:
    // The width is brought about by how many threads the hardware is said to run at once.
    CComputeKernel(
        std::string_view text, CSize size, const SSetup& setup, uint32_t threadsAtOnce = 0)
        : CKernelFixture(setup), buffers(setup.generation), size_(size),
          shader_(il_text::MakeShader<CComputeShader>("")) {
        shader_->SetThreadGroupSize(size[0], size[1], size[2]);
        if (!Prepare(*shader_, text))
            return;
        SProgramTarget target = GetTarget();
        if (threadsAtOnce) {
            target.caps.threadsPerExecutionUnit = 1;
            target.caps.executionUnitsPerGroup = threadsAtOnce;
        }
        CVorn7ComputeShaderKernelProgram* program;
        result_ =
            CVorn7ComputeShaderKernelProgram::Create(target, {.shader = shader_.get()}, program);
        program_.reset(program);
    }

    const SComputeDispatch& GetDispatch() const {
        RequireSuccess();
        return program_->GetDispatch();
    }
    uint32_t Read(uint32_t view, uint32_t word) {
        return buffers.Read(program_->GetUavBindingIndex(view), 4 * word);
    }
    void RunGroup(CSize group = {}) {
        const uint32_t threads = GetDispatch().threadsPerGroup;
        for (const uint32_t surface :
            {program_->GetUavBindingIndex(0), program_->GetUavBindingIndex(1), kGroupMemory})
            buffers.surfaces[surface].resize(kSurfaceSize);
        for (uint32_t thread = 0; thread < threads; ++thread)
            RunThread(group, thread);
    }

    CPointerMemory buffers;
    uint32_t barriers = 0;

private:
    void RunThread(CSize group, uint32_t thread) {
        constexpr uint32_t kGateway = 3;
        constexpr uint32_t kFence = 7;
        const uint32_t width = GetDispatch().simdWidth;
        const uint32_t channels = std::min(width, size_[0] * size_[1] * size_[2] - thread * width);
        eu::CMachine machine(setup_.generation, width);
        SetUpMachine(machine);
        machine.SetChannels(uint32_t((uint64_t{1} << channels) - 1));
        machine.Set(eu::R(0), {0u, group[0], 0u, 0u, 0u, 0u, group[1], group[2]});
        WriteThreadIds(machine, PushConstants(machine, *program_, 1), thread * width);

        CKernelProgram::CKernelStream& code = program_->GetKernelBinary();
        Execute(machine, *program_, {code.GetLinearBuffer(), code.GetSize()},
            [&](const eu::SMessage& message) {
                if (message.function == kGateway) {
                    ++barriers;
                    machine.SetElement(eu::kNotification, 0, 1u);
                } else if (!message.endsThread && (message.descriptor >> 14 & 0x1F) != kFence) {
                    if ((message.descriptor >> 18 & 1) ||
                        (message.descriptor & 0xFF) == eu::CDataPort::kScratch)
                        return false;
                    buffers(message);
                }
                return true;
            });
    }

    void WriteThreadIds(eu::CMachine& machine, uint32_t first, uint32_t firstThread) const {
        const SComputeShaderInfo& info = shader_->GetInfo();
        std::vector<uint32_t> planes;
        if (info.threadIndexInGroupMask)
            planes.push_back(3);
        for (uint32_t axis = 0; axis < 3; ++axis) {
            if ((info.threadIdMask | info.threadIdInGroupMask) >> axis & 1)
                planes.push_back(axis);
        }
        const uint32_t width = GetDispatch().simdWidth;
        uint32_t word = 0;
        for (const uint32_t plane : planes) {
            const bool isAlone =
                planes.size() % 2 ? plane == planes[0] : planes.size() == 2 && planes[0] == 3;
            const bool isWide = !GetTarget().adapter.IsSet(EAdapterFlag::PackedThreadIds) ||
                                (width == 8 && isAlone);
            for (uint32_t i = firstThread; i < firstThread + width; ++i) {
                const uint32_t ids[] = {
                    i % size_[0], i / size_[0] % size_[1], i / size_[0] / size_[1], i};
                machine.SetElement(eu::R(first), word++, uint16_t(ids[plane]));
                if (isWide)
                    machine.SetElement(eu::R(first), word++, uint16_t(0));
            }
        }
        EXPECT_EQ(first - 1 + word / 16, GetDispatch().payloadRegisterCount);
    }

    const CSize size_;
    il_text::CShaderPtr<CComputeShader> shader_;
    CProgramPtr<CVorn7ComputeShaderKernelProgram> program_;
};

struct SCase {
    uint32_t generation;
    uint32_t width;
    bool hasWorkarounds;
};

class ComputeProgram : public testing::TestWithParam<SCase> {
protected:
    static constexpr CSize kSize = {5, 4, 3};
    static constexpr uint32_t kThreads = 60;

    // The body finds the thread's index in v0.x, and 16 times that in r0.x. A barrier among few
    // hardware threads makes the kernel wide, and a subroutine narrow.
    CComputeKernel Compile(const std::string& declarations, const std::string& body) const {
        const auto [generation, width, hasWorkarounds] = GetParam();
        SSetup setup = {.generation = generation, .options = kAsWritten};
        if (hasWorkarounds) {
            setup.flags = {EAdapterFlag::PackedThreadIds, EAdapterFlag::RecalculateScratchBase,
                EAdapterFlag::ReserveBarrierRegister};
        }
        std::string text = "dcl v0.x, threadindex \n dcl r0-r5 \n dcl u0, buffer, raw \n" +
                           declarations + "\n ishl r0.x, v0.x, 4 \n sync_sub3 \n" + body;
        if (width == 8)
            text += "\n call l1 \n ret \n label l1 \n mov r0.y, 1 \n ret";
        return CComputeKernel(text, kSize, setup, width == 32 ? 2 : 8);
    }
    void ExpectVectors(CComputeKernel& kernel, const auto& expected, uint32_t view = 0) const {
        EXPECT_EQ(kernel.GetDispatch().simdWidth, GetParam().width);
        for (uint32_t i = 0; i < kThreads; ++i) {
            const auto read = [&](uint32_t c) { return kernel.Read(view, 4 * i + c); };
            ASSERT_EQ(Ints(read(0), read(1), read(2), read(3)), expected(i)) << "thread " << i;
        }
        EXPECT_EQ(kernel.Read(view, 4 * kThreads), 0u);
    }
};

TEST_P(ComputeProgram, NumbersItsThreads) {
    CComputeKernel kernel = Compile("dcl v1.xyz, threadid \n dcl v2.xyz, groupid \n"
                                    "dcl v3.y, threadidingroup \n dcl c1",
        R"(mov r1.xyz, v1
           iadd r1.w, v2.z, v3.y
           iadd r1.w, r1.w, c1.y
           store_raw u0, r0.x, r1)");
    kernel.constants[1] = Ints(0, 1000, 0, 0);
    kernel.RunGroup({2, 3, 7});
    ExpectVectors(kernel,
        [](uint32_t i) { return Ints(10 + i % 5, 12 + i / 5 % 4, 21 + i / 20, 1007 + i / 5 % 4); });
}

TEST_P(ComputeProgram, SumsInGroupMemoryBehindABarrier) {
    CComputeKernel kernel = Compile("dcl gm0[16], raw, 4 \n dcl gm1[16], raw, 4",
        R"(atomic_add gm1, 4, v0.x
           sync_sub3
           ld_raw r1, 0, gm1
           store_raw u0, 0, r1)");
    kernel.RunGroup();
    const SComputeDispatch& dispatch = kernel.GetDispatch();
    EXPECT_EQ(kernel.Read(0, 1), kThreads * (kThreads - 1) / 2);
    EXPECT_EQ(kernel.buffers.Read(kGroupMemory, 20), kernel.Read(0, 1));
    EXPECT_EQ(kernel.barriers, 2 * dispatch.threadsPerGroup);
    EXPECT_TRUE(dispatch.needsGroupBarrier);
    EXPECT_EQ(dispatch.sharedMemorySize, 32u);
    EXPECT_EQ(dispatch.barrierRegister != 0, GetParam().hasWorkarounds);
}

TEST_P(ComputeProgram, PacksAndUnpacks) {
    CComputeKernel kernel = Compile("", R"(pack8 r1.x, v0.x, 2, 3, 4
        pack16 r1.y, 7, v0.x
        unpack8 r2.x, r2.y, r1.z, r2.z, r1.x
        unpack16 r2.x, r1.w, r1.y
        store_raw u0, r0.x, r1)");
    kernel.RunGroup();
    ExpectVectors(kernel, [](uint32_t i) { return Ints(0x04030200 + i, i << 16 | 7, 3, i); });
}

TEST_P(ComputeProgram, ReachesMemoryThroughPointers) {
    CComputeKernel kernel = Compile("dcl ptr0-ptr2", R"(ptr_make ptr0, u0
        ptr_add ptr1, ptr0, r0.x
        ptr_store ptr1.xy, v0.x
        ptr_add ptr2, ptr1, 1
        ptr_store8 ptr2.x, 0x155
        ptr_fetch_cmpxchg r1.x, ptr1, 9, 0x5503
        ptr_ld r1.z, ptr2.x
        ptr_sub r1.w, ptr2, ptr0
        ptr_store ptr1.zw, r1)");
    kernel.RunGroup();
    ExpectVectors(kernel, [](uint32_t i) {
        const uint32_t first = i == 3 ? 9 : 0x5500 + i;
        return Ints(first, i, first >> 8 | i << 24, 16 * i + 1);
    });
}

TEST_P(ComputeProgram, ServesChannelsThatPointIntoDifferentSurfaces) {
    CComputeKernel kernel = Compile("dcl u1, buffer, raw \n dcl ptr0-ptr2", R"(ptr_make ptr0, u0
        ptr_make ptr1, u1
        and r1.x, v0.x, 1
        movc_nz ptr2, r1.x, ptr1, ptr0
        ptr_add ptr2, ptr2, r0.x
        ptr_store ptr2.x, v0.x
        ptr_fetch_add r1.y, ptr2, 100
        ptr_ld r1.z, ptr2.x
        ptr_setp_ge r1.w, ptr2, ptr1
        ptr_store ptr2.yzw, r1)");
    kernel.RunGroup();
    for (const uint32_t view : {0u, 1u}) {
        const auto expected = [&](uint32_t i) {
            return i % 2 == view ? Ints(i + 100, i, i + 100, view ? -1 : 0) : Ints(0);
        };
        ExpectVectors(kernel, expected, view);
    }
}

TEST_P(ComputeProgram, KeepsPointersInGroupMemory) {
    CComputeKernel kernel = Compile("dcl gm0[8], raw, 4 \n dcl gm1[1024], raw, 4 \n dcl ptr0-ptr2",
        R"(ptr_make ptr0, gm1
           ptr_add ptr0, ptr0, r0.x
           ptr_make ptr1, u0
           ptr_add ptr1, ptr1, r0.x
           ptr_store ptr0.x, ptr1
           ptr_ld ptr2, ptr0.x
           ptr_store16 ptr2.xy, v0.x
           ptr_ld16 r1.y, ptr2.y
           ptr_store ptr2.yz, r1.y
           ptr_add ptr2, ptr2, 8
           ptr_fetch_add r1.x, ptr2, -v0.x)");
    kernel.RunGroup();
    ExpectVectors(kernel, [](uint32_t i) { return Ints(i << 16 | i, i, 0, 0); });
    EXPECT_EQ(kernel.buffers.Read(kGroupMemory, 8 + 16 * 3), 16u * 3);
}

TEST_P(ComputeProgram, KeepsArraysInScratchMemory) {
    CComputeKernel kernel = Compile("dcl r0[4]", R"(mov r0[0], 5
        iadd r0[1], v0.x, (1, 2, 3, 4)
        and r1.x, v0.x, 1
        mov r2, r0[r1.x]
        store_raw u0, r0.x, r2)");
    kernel.RunGroup();
    ExpectVectors(
        kernel, [](uint32_t i) { return i % 2 ? Ints(i + 1, i + 2, i + 3, i + 4) : Ints(5); });
}

TEST(ComputeSpills, KeepTheirValues) {
    constexpr uint32_t kValues = 40;
    std::string text = "dcl v0.x, threadindex \n dcl r0-r41 \n dcl u0, buffer, raw \n";
    for (uint32_t i = 1; i <= kValues; ++i)
        text += "ld_raw r" + std::to_string(i) + ", " + std::to_string(1024 + 16 * i) + ", u0 \n";
    text += "sync_sub9 \n mov r0, v0.x \n";
    for (uint32_t i = 1; i <= kValues; ++i)
        text += "iadd r0, r0, r" + std::to_string(i) + "\n";
    text += "ishl r41.x, v0.x, 4 \n store_raw u0, r41.x, r0";
    for (const auto& flags :
        {std::vector<EAdapterFlag>{}, std::vector{EAdapterFlag::RecalculateScratchBase}}) {
        CComputeKernel kernel(text, {8, 1, 1}, {.flags = flags, .options = kAsWritten});
        kernel.buffers.surfaces[0].assign(kSurfaceSize, 1);
        kernel.RunGroup();
        EXPECT_FALSE(kernel.memory.surfaces[eu::CDataPort::kScratch].empty());
        for (uint32_t word = 0; word < 32; ++word)
            EXPECT_EQ(kernel.Read(0, word), kValues * 0x01010101 + word / 4);
    }
}

INSTANTIATE_TEST_SUITE_P(Widths, ComputeProgram,
    testing::Values(SCase{9, 8, false}, SCase{9, 16, false}, SCase{9, 32, false}, SCase{9, 8, true},
        SCase{10, 16, true}, SCase{10, 32, true}));

TEST(ComputeWidths, FollowTheSizeOfTheGroup) {
    const struct {
        uint32_t size;
        const char* text;
        uint32_t width;
        CSize lastThread;
    } kCases[] = {{64, "", 16, {0, 0, 3}}, {1024, "", 16, {0, 0, 63}},
        {1024, "dcl r0 \n call l1 \n ret \n label l1 \n mov r0, 1 \n ret", 8, {1, 0, 63}},
        {600, "sync_sub1", 16, {0, 0, 37}}, {900, "sync_sub1", 32, {0, 0, 28}}};
    for (const auto& [size, text, width, lastThread] : kCases) {
        const CComputeKernel kernel(text, {size, 1, 1}, {.options = kAsWritten}, 64);
        EXPECT_EQ(kernel.GetDispatch().simdWidth, width) << size << text;
        EXPECT_EQ(kernel.GetDispatch().threadCounterMaximums, lastThread) << size << text;
    }
    EXPECT_EQ(
        CComputeKernel("", {8, 1, 1}, {.generation = kGeneration6}).GetResult(), kInvalidRequest);
}

} // namespace
} // namespace Dovr3D
