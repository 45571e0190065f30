/*
 * Compiles the text of a compute shader and runs one thread group of it on the EU machine. The
 * constructor prepares the shader and builds the program, with a class of its own for generation
 * 6; RunGroup then gives each hardware thread a host thread. A mutex lets one of them run at a
 * time and is passed on at barriers, so the buffers and counters they share need no other lock.
 * The payload written before a run has to match the register layout chosen at compilation. At the
 * end stand the helpers that force a kernel to a given width and compare what it stored.
 */
#include "dovr3d/compiler/kernels/programs/compute_kernel.h"

#include <barrier>
#include <mutex>
#include <thread>

#include "dovr3d/compiler/backend/codegen/compute_context.h"
#include "dovr3d/compiler/decomposers/compute/vorn6_compute_decomposer.h"
#include "dovr3d/compiler/kernels/programs/compute/compute_program.h"
#include "dovr3d/compiler/kernels/programs/compute/compute_registers.h"
#include "dovr3d/compiler/kernels/programs/kernel_compile.h"
#include "services/adapter_flag.h"

namespace shader_run {

using namespace Dovr3D;

namespace {

constexpr uint32_t kScratchSize = 65536; // of a thread of generation 6, in bytes
// The hardware's numbers of the group, and of its first thread.
constexpr uint32_t kGroupNumber = 3;
// Neither this nor the group number is 0, so a kernel that leaves one out of an address reaches
// other memory than its own.
constexpr uint32_t kFirstThreadNumber = 2;
constexpr uint32_t kGroupMemorySize = 2048;

// The driver dispatches nothing on generation 6, so it has no program around that decomposer.
class CGeneration6Program final : public CComputeKernelProgram {
public:
    // Width and scratch size are set before Initialize, because Build and CreateSymbolTable read
    // the width from dispatch_.
    CGeneration6Program(const SProgramTarget& target, CComputeShader& shader, uint32_t width)
        : CComputeKernelProgram(target), shader_(shader) {
        dispatch_.simdWidth = width;
        scratchSpaceSize_ = kScratchSize;
    }

    uint32_t Initialize() {
        CVorn5_75ComputeShaderCodeGeneratorContext* context;
        uint32_t result =
            CVorn5_75ComputeShaderCodeGeneratorContext::Create(MakeStageSetup(shader_), context);
        if (Succeeded(result)) {
            context->SetScratchSpacePerThread(kScratchSize);
            // Copied before Build, which hands bindingTable_ to the decomposer.
            bindingTable_ = context->GetBindingTable();
            result = Build(*context);
        }
        SafeRelease(context);
        return result;
    }

private:
    using CSymbols = CVorn5_75ComputeShaderSymbolTable;
    using CDecomposer = CVorn6ComputeShaderDecomposer;

    // EndKernel closes what BeginKernel opened also when the compilation fails; FinishKernel runs
    // only after a success.
    uint32_t Build(CVorn4CodeGeneratorContext& context) {
        using F = SKernelCompileFlags;
        const uint32_t width = dispatch_.simdWidth;
        const SKernelRequest request = {.shader = shader_,
            .flags = {.passes = F::kCommonPasses | F::kPlaceMessagePayloads | F::kCoalesceJoins,
                .options = F::kAllOptions,
                .analyses = F::kDominatorSiblings},
            .dispatchWidth = width};
        context.BeginKernel(
            GetKernelBinary(), width == 8 ? EKernelKind::Compute8 : EKernelKind::Compute16, width);
        SKernelOutcome outcome;
        uint32_t result = CompileKernel<CSymbols, CDecomposer>(
            context, request, outcome, [&](CSymbols*& symbols, CDecomposer*& decomposer) {
                // The symbol table comes first because the decomposer is created with a reference
                // to it. If it fails, no decomposer is made and its result is passed on.
                const uint32_t created = CreateSymbolTable(symbols);
                return Succeeded(created)
                           ? CDecomposer::Create(
                                 {GetTarget().adapter, GetTarget().descriptor, width, *symbols},
                                 shader_, bindingTable_, decomposer)
                           : created;
            });
        // What the kernel spills must fit the space per thread that Initialize announced to the
        // context.
        EXPECT_LE(RoundScratchSpaceSize(outcome.scratchRegisters), kScratchSize);
        if (Succeeded(result))
            result = FinishKernel(context, request);
        context.EndKernel();
        return result;
    }

    // The order in which registers are taken here is the order of the payload: r0, r1, one value
    // for each axis, the offsets of the group memory, then the push constants. WritePayload fills
    // them in the same order for generation 6, so a change here needs one there.
    uint32_t CreateSymbolTable(CSymbols*& symbols) {
        uint32_t result = CreateComputeSymbolTable(shader_, dispatch_.simdWidth, symbols);
        if (!Succeeded(result))
            return result;
        symbols->threadHeader.Set(symbols->TakePayloadRegisters());
        symbols->threadPayload.Set(symbols->TakePayloadRegisters());
        for (uint32_t axis = 0; axis < 3; ++axis)
            symbols->threadIdsInGroup.Set(symbols->TakePayloadRegisters(), axis, 0, 0);
        const uint32_t offsetRegisters = LayoutGroupMemoryOffsets(shader_.GetInfo(), *symbols);
        // The mask has one bit for each offset register: one register gives 1, none gives 0.
        LayoutPushConstants(shader_, (1u << offsetRegisters) - 1, *symbols);
        result = LayoutCallStack(shader_, 1, *symbols);
        return Succeeded(result) ? LayoutComputeValues(shader_, *symbols) : result;
    }

    CComputeShader& shader_;
};

// Answers x, y, z and the index itself, so that 3 can stand for the flat index where an axis is
// expected. With size 5, 4, 3, index 27 gives 27 % 5 = 2, 5 % 4 = 1, 5 / 4 = 1 and 27.
std::array<uint32_t, 4> GetPlace(CSize size, uint32_t index) {
    return {index % size[0], index / size[0] % size[1], index / size[0] / size[1], index};
}

} // namespace

// What the threads of one RunGroup share. It lives on the stack of that call, which joins the
// threads before it ends.
struct CComputeKernel::SGroup {
    SGroup(CSize id, uint32_t threads) : id(id), barrier(threads) {}

    const CSize id;
    std::barrier<> barrier;
    // Held by the thread that runs.
    std::mutex turn;
    // Written only while `turn` is held, and read after the threads are joined. When several
    // threads fail, the last one's message remains.
    std::string problem;
};

// If Prepare fails, no program is created. GetCode, GetDispatch and GetView therefore call
// RequireSuccess before they touch program_.
CComputeKernel::CComputeKernel(
    std::string_view text, CSize size, const SSetup& setup, const SComputeWishes& wishes)
    : CKernelFixture(setup), buffers(setup.generation), size_(size), wishes_(wishes),
      shader_(il_text::MakeShader<CComputeShader>("")) {
    if (wishes.defersSize)
        shader_->DeferThreadGroupSize();
    shader_->SetThreadGroupSize(size[0], size[1], size[2]);
    if (Prepare(*shader_, text))
        CreateProgram();
}

void CComputeKernel::CreateProgram() {
    SProgramTarget target = GetTarget();
    // One thread on each unit makes the product of the two limits just the wished number. With 0
    // the target keeps its own limits.
    if (wishes_.threadsAtOnce) {
        target.caps.threadsPerExecutionUnit = 1;
        target.caps.executionUnitsPerGroup = wishes_.threadsAtOnce;
    }
    // A width other than 0 selects the generation 6 program, compiled at just that width.
    // Otherwise the driver's program picks the width itself. program_ owns either one.
    if (wishes_.generation6Width) {
        CGeneration6Program* program;
        result_ = CreateObject(program, target, *shader_, wishes_.generation6Width);
        program_.reset(program);
    } else {
        CVorn7ComputeShaderKernelProgram* program;
        result_ =
            CVorn7ComputeShaderKernelProgram::Create(target, {.shader = shader_.get()}, program);
        program_.reset(program);
    }
}

std::vector<uint8_t> CComputeKernel::GetCode() const {
    RequireSuccess();
    CKernelProgram::CKernelStream& code = program_->GetKernelBinary();
    const uint8_t* const bytes = code.GetLinearBuffer();
    // A copy, which is empty when the stream has no buffer.
    return bytes ? std::vector(bytes, bytes + code.GetSize()) : std::vector<uint8_t>();
}

const SComputeDispatch& CComputeKernel::GetDispatch() const {
    RequireSuccess();
    return program_->GetDispatch();
}

// Resizing keeps what is there and fills new bytes with 0, so a test can write its input before
// RunGroup, which calls this again for each declared view.
std::vector<uint8_t>& CComputeKernel::GetView(uint32_t view) {
    RequireSuccess();
    std::vector<uint8_t>& bytes = buffers.surfaces[program_->GetUavBindingIndex(view)];
    bytes.resize(kSurfaceSize);
    return bytes;
}

uint32_t CComputeKernel::Read(uint32_t view, uint32_t word) {
    return buffers.Read(program_->GetUavBindingIndex(view), 4 * word);
}

// On generation 6 the groups lie one behind the other in a single surface, so group 3 begins at 3
// * 2048 = 6144. Otherwise the address counts from the start of the surface.
uint32_t CComputeKernel::ReadGroupMemory(uint32_t address) {
    return buffers.Read(program_->GetBindingTable().groupMemory,
        IsGeneration6() * kGroupNumber * kGroupMemorySize + address);
}

void CComputeKernel::RunGroup(CSize id) {
    const uint32_t width = GetDispatch().simdWidth;
    // Rounds up, so that a last thread takes the rest: 60 channels make 8 threads at width 8, 4 at
    // width 16 and 2 at width 32.
    const uint32_t threadCount = (size_[0] * size_[1] * size_[2] + width - 1) / width;
    const SBindingTable& bindings = program_->GetBindingTable();
    for (const uint32_t view : shader_->GetData().writableResources.GetDeclaredIndices())
        GetView(view);
    if (shader_->GetInfo().groupMemory.GetCount())
        buffers.surfaces[bindings.groupMemory].resize(kSurfaceSize);
    if (shader_->GetInfo().threadMemory.GetCount())
        buffers.surfaces[bindings.threadMemory].resize(kSurfaceSize);
    // Thread numbers begin at 2, so the surface also has room for the numbers below. Four threads
    // need 6 * 65536 bytes, given here in words.
    memory.surfaces[bindings.scratch].resize((kFirstThreadNumber + threadCount) * kScratchSize / 4);

    SGroup group(id, threadCount);
    {
        // The block ends before `problem` is read, because the destructors of the threads wait for
        // them.
        std::vector<std::jthread> threads;
        for (uint32_t thread = 0; thread < threadCount; ++thread)
            threads.emplace_back([&, thread] { RunThread(group, thread); });
    }
    if (!group.problem.empty())
        throw std::runtime_error(group.problem);
}

// A fence needs no work here: one thread runs at a time and its stores are done when the handler
// returns. Generation 6 marks it by the commit bit, the others by the message type in bits 14 to
// 18.
bool CComputeKernel::IsFence(const eu::SMessage& message) const {
    constexpr uint32_t kCommit = 1 << 17;
    constexpr uint32_t kFence = 7;
    return IsGeneration6() ? (message.descriptor & kCommit) != 0
                           : (message.descriptor >> 14 & 0x1F) == kFence;
}

void CComputeKernel::RunThread(SGroup& group, uint32_t thread) {
    constexpr uint32_t kGateway = 3;
    constexpr uint32_t kScratchBlock = 1 << 18;
    // Taken before anything that is shared and given up only while waiting at a barrier, until the
    // thread is done.
    std::unique_lock turn(group.turn);
    eu::CMachine machine(setup_.generation, GetDispatch().simdWidth);
    SetUpMachine(machine);
    WritePayload(machine, group.id, thread);
    eu::CDataPort ownScratch(setup_.generation);
    // The pattern makes a read of scratch space that was not written before stand out from a plain
    // 0.
    ownScratch.surfaces[eu::CDataPort::kScratch].assign(
        program_->GetScratchSpaceSize() / 4, 0xDEADBEEF);

    machine.SetSendHandler([&](const eu::SMessage& message) {
        const uint32_t surface = message.descriptor & 0xFF;
        // WritePayload puts the group number into the top byte of element 2 of r0. Messages to the
        // gateway and those that end the thread must still carry it there.
        if ((message.function == kGateway || message.endsThread) &&
            message.Get<uint32_t>(0, 2) >> 24 != kGroupNumber)
            eu::Refuse("the header names another group");
        if (message.function == kGateway) {
            ++barriers;
            // Without giving up the turn the other threads could not reach the barrier, and the
            // group would wait forever. The notification is set only after the barrier has opened
            // and the turn is back.
            turn.unlock();
            group.barrier.arrive_and_wait();
            turn.lock();
            machine.SetElement(eu::kNotification, 0, 1u);
        } else if (message.endsThread || IsFence(message)) {
            return;
        } else if (surface == eu::CDataPort::kScratch || (message.descriptor & kScratchBlock)) {
            // These messages reach memory that belongs to this thread alone, whatever surface
            // those with the block bit name.
            ++scratchMessages;
            ownScratch(message);
        } else if (surface == program_->GetBindingTable().scratch) {
            // This scratch surface is shared by the threads of the group, so only the addresses
            // keep them apart.
            ++scratchMessages;
            memory(message);
        } else {
            // Scattered messages add it to their addresses.
            if (IsGeneration6() && (message.descriptor >> 25 & 0xF) > 1 &&
                message.Get<uint32_t>(0, 2))
                eu::Refuse("the header has an offset");
            buffers(message);
        }
    });
    const std::vector<uint8_t> code = GetCode();
    if (const auto ran = machine.Run(std::span(code)); !ran)
        group.problem = ran.message();
    // A thread that has ended or failed leaves the barrier, or the others would wait for it in
    // vain. Of four threads, the next barrier then expects three.
    group.barrier.arrive_and_drop();
}

void CComputeKernel::WritePayload(eu::CMachine& machine, CSize group, uint32_t thread) {
    const uint32_t width = GetDispatch().simdWidth;
    // The last thread may be only partly filled: with 60 channels at width 16, thread 3 has 60 -
    // 48 = 12 of them and the mask 0xFFF.
    const uint32_t channels = std::min(width, size_[0] * size_[1] * size_[2] - thread * width);
    // Shifted in 64 bits, since 32 channels would shift a 32-bit number by its full width, which
    // is undefined.
    const auto mask = uint32_t((uint64_t{1} << channels) - 1);
    const uint32_t number = kFirstThreadNumber + thread;
    machine.SetChannels(mask);

    uint32_t next = 1;
    if (IsGeneration6()) {
        machine.Set(eu::R(0), {0u, 0u, kGroupNumber << 24, 0u, 0u, number << 10, 0u, 0u});
        machine.Set(eu::R(next++),
            {group[0], group[1], group[2], size_[0], size_[1], size_[2], mask, kGroupMemorySize});
        // Each axis takes one register, as up to sixteen ids of 16 bits fit into it. Channels
        // beyond the group get ids too, but the mask keeps them off.
        for (uint32_t axis = 0; axis < 3; ++axis, ++next) {
            for (uint32_t i = 0; i < width; ++i)
                machine.SetElement(
                    eu::R(next), i, uint16_t(GetPlace(size_, thread * width + i)[axis]));
        }
    } else {
        machine.Set(
            eu::R(0), {0u, group[0], kGroupNumber << 24, 0u, 0u, number, group[1], group[2]});
    }
    // Has to come before the constants. When the prologue has no registers, `next` stays put and
    // what follows is written over the offsets.
    machine.Set(eu::R(next), dispatchOffsets);
    next = PushConstants(machine, *program_, next + program_->GetPushConstantPrologueCount());
    // Here the ids stand behind the constants, so their first register is known only after
    // PushConstants has answered.
    if (!IsGeneration6())
        WriteThreadIds(machine, next, thread * width);
}

// Writes the ids as a stream of 16-bit words from register `first` on, one plane after the other.
// Plane 3 is the flat index and comes before the axes; planes that the shader does not use take no
// room.
void CComputeKernel::WriteThreadIds(
    eu::CMachine& machine, uint32_t first, uint32_t firstThread) const {
    const SComputeShaderInfo& info = shader_->GetInfo();
    std::vector<uint32_t> planes;
    if (info.threadIndexInGroupMask)
        planes.push_back(3);
    for (uint32_t axis = 0; axis < 3; ++axis) {
        // The id within the group is also needed for the global id, so either use brings in the
        // axis.
        if ((info.threadIdMask | info.threadIdInGroupMask) >> axis & 1)
            planes.push_back(axis);
    }
    const uint32_t width = GetDispatch().simdWidth;
    uint32_t word = 0;
    for (const uint32_t plane : planes) {
        // Tells which planes have no partner to share a register with at width 8. With an odd
        // number it is the first; with two, both stand alone if one is the flat index; otherwise
        // they go in pairs.
        const bool isAlone =
            planes.size() % 2 ? plane == planes[0] : planes.size() == 2 && planes[0] == 3;
        // A wide id takes 32 bits with a zero upper half. Packed at width 8, planes 0, 1 and 2
        // take 16, 8 and 8 words: the first fills a register and the other two share the next.
        const bool isWide =
            !GetTarget().adapter.IsSet(EAdapterFlag::PackedThreadIds) || (width == 8 && isAlone);
        for (uint32_t i = firstThread; i < firstThread + width; ++i) {
            machine.SetElement(eu::R(first), word++, uint16_t(GetPlace(size_, i)[plane]));
            if (isWide)
                machine.SetElement(eu::R(first), word++, uint16_t(0));
        }
    }
    // Checks this layout against the compiler's count, which leaves out r0. Ids of 32 words that
    // begin in r3 give 3 - 1 + 2 = 4.
    EXPECT_EQ(first - 1 + word / 16, GetDispatch().payloadRegisterCount);
}

// ---- Tests at each width

// A barrier among few hardware threads makes the kernel wide, and more values than sixteen channels
// have room for make it narrow.
CComputeKernel CompileAtWidth(const SComputeCase& test, const std::string& declarations,
    const std::string& body, std::function<void(CShader&)> prepare) {
    const auto [generation, width, hasWorkarounds, inlinesCalls] = test;
    const bool isGeneration6 = generation == kGeneration6;
    SSetup setup = {.generation = generation, .options = kAsWritten, .prepare = prepare};
    if (hasWorkarounds) {
        setup.flags = {EAdapterFlag::PackedThreadIds, EAdapterFlag::RecalculateScratchBase,
            EAdapterFlag::ReserveBarrierRegister};
    }
    if (inlinesCalls)
        setup.options.passFlags |= SShaderCompileOptions::kInlineFunctions;
    std::string text = "dcl v0.x, threadindex \n dcl r0-r47 \n dcl ptr0-ptr5 \n"
                       "dcl u0, buffer, raw \n" +
                       declarations + "\n";
    std::string behindBarrier;
    // Seventeen vectors of four components stay live across the barrier. At width 16 they would
    // need 17 * 4 * 2 = 136 registers, more than the 128 there are; at width 8 they need 68.
    if (width == 8 && !isGeneration6) {
        for (uint32_t i = 1; i <= 17; ++i) {
            const std::string value = "r" + std::to_string(i);
            text += "ld_raw " + value + ", " + std::to_string(8192 + 16 * i) + ", u0 \n";
            behindBarrier += "or r1, r1, " + value + "\n";
        }
        // Using the values behind the barrier is what keeps them live. They lie from byte 8192 on,
        // well behind the 60 result vectors, which end at 960.
        behindBarrier += "store_raw u0, 8192, r1 \n";
    }
    // Each thread gets ptr1 to its own 16 bytes in u0, at its index times 16, where ExpectVectors
    // looks for the result; `body` goes on from there.
    text += "sync_sub3 \n" + behindBarrier +
            "shl r0.x, v0.x, 4 \n ptr_make ptr0, u0 \n ptr_add ptr1, ptr0, r0.x \n" + body;
    // The group has 5 * 4 * 3 = 60 channels that must wait at the barrier together. Two hardware
    // threads have to take 30 each, which calls for width 32, while eight get by with width 8. A
    // generation 6 width of 0 selects the driver's program.
    return CComputeKernel(text, {5, 4, 3}, setup,
        {.threadsAtOnce = width == 32 ? 2u : 8u, .generation6Width = isGeneration6 * width});
}

void ComputeTest::ExpectVectors(
    CComputeKernel& kernel, const std::function<SVector(uint32_t)>& expected, uint32_t view) const {
    // Shows that the measures of CompileAtWidth really led to the wanted width.
    EXPECT_EQ(kernel.GetDispatch().simdWidth, GetParam().width);
    for (uint32_t i = 0; i < kThreads; ++i) {
        const auto read = [&](uint32_t c) { return kernel.Read(view, 4 * i + c); };
        ASSERT_EQ(Ints(read(0), read(1), read(2), read(3)), expected(i)) << "thread " << i;
    }
    // The word behind the last vector must still be 0, so a store past the end is noticed.
    EXPECT_EQ(kernel.Read(view, 4 * kThreads), 0u);
}

// The name leaves out inlinesCalls, so cases of one suite must differ in generation, width or
// workarounds, as GoogleTest wants unique names.
std::string NameComputeCase(const testing::TestParamInfo<SComputeCase>& info) {
    return "Generation" + std::to_string(info.param.generation) + "Width" +
           std::to_string(info.param.width) + (info.param.hasWorkarounds ? "Workarounds" : "");
}

} // namespace shader_run
