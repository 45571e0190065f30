/*
 * Compiles a compute shader into one kernel and works out how the dispatch must start its threads.
 * Build picks the narrowest usable width from the group size, then tries widths from wide to
 * narrow through CompileWidth until one is accepted. Each try gets a new symbol table, whose
 * payload registers are laid out before the virtual ones. The attempts share dispatch_: its
 * simdWidth stays 0 until a kernel has been appended, and that ends the search.
 */
#include "dovr3d/compiler/kernels/programs/compute/compute_program.h"

#include <algorithm>
#include <bit>
#include <limits>

#include "dovr3d/compiler/backend/codegen/compute_context.h"
#include "dovr3d/compiler/decomposers/compute/vorn7_compute_decomposer.h"
#include "dovr3d/compiler/kernels/programs/compute/compute_registers.h"
#include "dovr3d/compiler/kernels/programs/kernel_compile.h"
#include "dovr3d/shaders/compute_shader.h"
#include "services/adapter_flag.h"

namespace Dovr3D {

namespace {

using CProgram = CVorn7ComputeShaderKernelProgram;
using CSymbolTable = CVorn5_75ComputeShaderSymbolTable;
using F = SKernelCompileFlags;

constexpr uint32_t kRowWidth = 16;
constexpr uint32_t kDimensions = 3;
// How many threads the dispatch can count along one axis.
constexpr uint32_t kMostThreadsInLine = 64;

constexpr SKernelCompileFlags kCompileFlags = {
    .passes = F::kCommonPasses | 5u << F::kScatteredConstantModeShift | F::kCoalesceJoins |
              F::kScalarizeUniformAtomics | F::kFoldDoublePrecision | F::kSplitWideAlu,
    .options = F::kAllOptions,
    .analyses = F::kDominatorSiblings};

// Rounds up: 33 channels at width 16 give (33 + 15) / 16 = 3 threads. The divisor must not be 0.
constexpr uint32_t DivideUp(uint32_t value, uint32_t divisor) {
    return (value + divisor - 1) / divisor;
}

// The least divisor above 1; 0 for a prime number.
uint32_t FindDivisor(uint32_t number) {
    // A number that is not prime has a divisor no greater than its square root, so the search can
    // stop there. 65 answers 5; 67 passes 8 without a hit and answers 0.
    for (uint32_t divisor = 2; divisor * divisor <= number; ++divisor) {
        if (number % divisor == 0)
            return divisor;
    }
    return 0;
}

struct SWidthChoice {
    // The narrowest width at which a kernel can run the group.
    uint32_t narrowest;
    // In how many lines the dispatch arranges threads of eight channels; 0 for a single line.
    uint32_t lines = 0;
};

// Threads that wait for each other must all run at once.
SWidthChoice ChooseWidth(uint32_t groupSize, uint32_t threadsAtOnce, bool waits) {
    // With 56 threads at once, groups of up to 448 can run with 8 channels a thread, whether or
    // not their threads wait.
    if (groupSize <= 8 * threadsAtOnce)
        return {8};
    if (waits && groupSize > 16 * threadsAtOnce && groupSize > 32)
        return {32};
    if (waits && groupSize > 16)
        return {16};
    // What remains is bounded by the thread counters of the dispatch, not by how many threads run
    // at once.
    const uint32_t threads = groupSize / 8;
    // The division dropped a partly filled thread, hence the strict comparison: 511 channels give
    // 63 and need 64 threads, which still fit a line, while 513 give 64 and need 65. Such a group
    // is not split into lines, because its last thread is not full.
    if (groupSize % 8)
        return {threads < kMostThreadsInLine ? 8u : 16u};
    // 520 channels make 65 threads, which become 5 lines of 13. 536 make 67, a prime number, so
    // the group has to go to 16 channels. Up to 128 threads no line exceeds 64, since the divisor
    // is at least 2.
    const uint32_t lines = threads > kMostThreadsInLine ? FindDivisor(threads) : 0;
    return {lines ? 8u : 16u, lines};
}

// Lays out the numbers of the thread's channels. A plane has one number for each channel: the index
// in the group, then x, y and z. This ends the payload that the dispatch fills; the function
// answered sets the planes, of which some need virtual registers.
auto LayoutThreadIds(const SComputeShaderInfo& info, bool isPacked, CSymbolTable& symbols,
    SComputeKernelLayout& layout) {
    // A component that either mask names gets one plane, shared by both uses.
    const bool hasIndex = info.threadIndexInGroupMask != 0;
    const uint32_t components = (info.threadIdMask | info.threadIdInGroupMask) & 0x7;
    const uint32_t planes = hasIndex + std::popcount(components);
    const uint32_t planeSize = symbols.rows.GetCount() * symbols.GetHalfCount();
    // Packed numbers have 16 bits, so eight of them fill half a register, and two planes share one.
    // A plane that finds no other to share with comes with 32 bits a number.
    uint32_t widePlanes = isPacked ? 0 : planes;
    // At 8 channels a packed plane fills only half a register. Of three planes the first stays
    // wide and the other two share; an index with a single component does not share, so both stay
    // wide.
    if (isPacked && planeSize == 1)
        widePlanes = planes == 2 && hasIndex ? 2 : planes % 2;

    const uint32_t wideCount = widePlanes * planeSize;
    const uint32_t firstWide = symbols.TakePayloadRegisters(wideCount);
    // The halving leaves no remainder: either planeSize is even, or the line above has made the
    // number of packed planes even. Three packed planes at 16 channels take 3 * 2 / 2 = 3
    // registers.
    const uint32_t packedCount = (planes - widePlanes) * planeSize / 2;
    layout.packedIds = {symbols.TakePayloadRegisters(packedCount), packedCount};

    // Taking the virtual registers is put off because the payload is still open here. The function
    // holds references to symbols and layout, so both must outlive it.
    return [=, &symbols, &layout] {
        // A packed register holds sixteen numbers and needs two registers once they have 32 bits.
        layout.firstWidenedId = symbols.TakeVirtualRegisters(2 * packedCount);
        uint32_t next = 0;
        const auto place = [&](auto& block, auto... indices) {
            for (uint32_t i = 0; i < planeSize; ++i, ++next) {
                // The wide planes come first in the payload, so the running number tells the two
                // kinds apart. With index, x and y packed at 8 channels, the index stays in
                // firstWide, and x and y go to the first and second widened registers.
                block.Set(
                    next < wideCount ? firstWide + next : layout.firstWidenedId + next - wideCount,
                    indices..., i / symbols.GetHalfCount(), i % symbols.GetHalfCount());
            }
        };
        // The index must be placed before x, y and z, as next follows the order of the planes in
        // the payload.
        if (hasIndex)
            place(symbols.threadIndicesInGroup);
        for (uint32_t dimension = 0; dimension < kDimensions; ++dimension) {
            if (components >> dimension & 1)
                place(symbols.threadIdsInGroup, dimension);
        }
    };
}

} // namespace

uint32_t CProgram::Create(const SProgramTarget& target, const SKey& key, CProgram*& out) {
    out = nullptr;
    if (!key.shader || !key.shader->GetMainFunction() || !key.shader->GetInfo().hasThreadGroupSize)
        return kInvalidRequest;
    return CreateObject(out, target, key);
}

uint32_t CProgram::Initialize() {
    CContext* context;
    uint32_t result = CContext::Create(MakeStageSetup(*key_.shader), context);
    if (Succeeded(result)) {
        const CProgramBuildScope scope(
            EMetricsTimer::CompileComputeShader, ETraceEvent::CompileComputeShader);
        // The binding table has to be here before Build, because CompileWidth hands it to every
        // decomposer.
        bindingTable_ = context->GetBindingTable();
        bindingTableEntryCount_ = bindingTable_.GetEntryCount();
        result = Build(*context);
    }
    SafeRelease(context);
    return result;
}

uint32_t CProgram::GetGroupSize() const {
    const auto [x, y, z] = key_.shader->GetInfo().threadGroupSize;
    return x * y * z;
}

// A group that fits into one thread has nobody to wait for: 16 channels need no barrier at width
// 16, but do at width 8.
bool CProgram::NeedsBarrierAt(uint32_t width) const {
    return key_.shader->GetInfo().synchronizesThreads && GetGroupSize() > width;
}

uint32_t CProgram::Build(CContext& context) {
    constexpr uint32_t kLongestAt32 = 4096;
    constexpr uint32_t kLongestAt16 = 8192;
    constexpr uint32_t kCrowdedPercent = 85;
    const SKernelCaps& caps = GetTarget().caps;
    const uint32_t size = GetGroupSize();
    const uint32_t threadsAtOnce = caps.threadsPerExecutionUnit * caps.executionUnitsPerGroup;
    const SWidthChoice choice =
        ChooseWidth(size, threadsAtOnce, key_.shader->GetInfo().synchronizesThreads);
    // Such a group would take more than 85 percent of the threads at width 16. With 56 threads at
    // once the bound is 16 * 56 * 85 / 100 = 761, so a group of 762 tries 32 first. Width 16
    // remains the fallback.
    const bool isCrowded = choice.narrowest == 16 && NeedsBarrierAt(16) &&
                           size > 16 * threadsAtOnce * kCrowdedPercent / 100;

    for (uint32_t width = choice.narrowest == 32 || isCrowded ? 32 : 16; !dispatch_.simdWidth;
         width /= 2) {
        // The narrowest width is exempt from the length limits below, so a long shader still gets
        // its try. With 9000 instructions and a narrowest width of 8, width 16 is passed over.
        const bool mustFinish = width == choice.narrowest;
        if (!mustFinish &&
            key_.shader->GetInstructionCount() > (width == 32 ? kLongestAt32 : kLongestAt16))
            continue;
        if (const uint32_t result = CompileWidth(context, width, mustFinish); !Succeeded(result))
            return result;
    }

    // The lines were worked out for threads of eight channels and mean nothing when a wider kernel
    // was accepted.
    const uint32_t lines = dispatch_.simdWidth == 8 && choice.lines ? choice.lines : 1;
    dispatch_.threadsPerGroup = DivideUp(size, dispatch_.simdWidth);
    // The maximums are inclusive: 65 threads in 5 lines give 4, 0 and 12.
    dispatch_.threadCounterMaximums = {lines - 1, 0, dispatch_.threadsPerGroup / lines - 1};
    dispatch_.needsGroupBarrier = NeedsBarrierAt(dispatch_.simdWidth);
    dispatch_.sharedMemorySize = key_.shader->GetInfo().groupMemorySize;
    return FinishFunctionTables(context, *key_.shader);
}

uint32_t CProgram::CompileWidth(CContext& context, uint32_t width, bool mustFinish) {
    using CDecomposer = CVorn7_0ComputeShaderDecomposer;
    const SProgramTarget& target = GetTarget();
    const SKernelRequest request = {.shader = *key_.shader,
        .flags = kCompileFlags,
        .mustFinish = mustFinish,
        .dispatchWidth = width};
    CKernelStream code;
    // Each try writes to a stream of its own, which AppendKernel takes over only after acceptance.
    context.BeginKernel(code,
        width == 8    ? EKernelKind::Compute8
        : width == 16 ? EKernelKind::Compute16
                      : EKernelKind::Compute32,
        width);

    SComputeKernelLayout layout = {.writesTrace = key_.writesTrace == 1,
        .keepsBarrierRegister =
            target.adapter.IsSet(EAdapterFlag::ReserveBarrierRegister) && NeedsBarrierAt(width)};
    SKernelOutcome outcome;
    uint32_t result = CompileKernel<CSymbols, CDecomposer>(
        context, request, outcome, [&](CSymbols*& symbols, CDecomposer*& decomposer) {
            const uint32_t created = CreateSymbolTable(width, layout, symbols);
            // The decomposer works on at most 16 channels; at width 32 the symbol table has a
            // second row for the rest.
            return Succeeded(created)
                       ? CDecomposer::Create({target.adapter, target.descriptor,
                                                 std::min(width, kRowWidth), *symbols},
                             *key_.shader, bindingTable_, layout, decomposer)
                       : created;
        });
    uint32_t scratchSize = 0;
    if (Succeeded(result)) {
        // A kernel with two rows of channels that keeps values in memory is slower than twice as
        // many threads with one row.
        const bool isAccepted =
            outcome.fits && (mustFinish || width <= kRowWidth || !outcome.scratchRegisters) &&
            FindScratchSpaceSize(outcome.scratchRegisters, target.caps.scratchBudget, scratchSize);
        result = isAccepted ? FinishKernel(context, request) : kInvalidRequest;
    }
    if (Succeeded(result))
        result = AppendKernel(code);
    if (Succeeded(result)) {
        // Set only once the kernel is appended, since Build's loop stops as soon as the width is
        // not 0.
        dispatch_.simdWidth = width;
        dispatch_.barrierRegister = outcome.barrierRegister;
        scratchSpaceSize_ = scratchSize;
    } else {
        context.DropKernel();
    }
    context.EndKernel();
    return FinishOffer(result, mustFinish);
}

uint32_t CProgram::CreateSymbolTable(uint32_t width, SComputeKernelLayout& layout, CSymbols*& out) {
    const CComputeShader& shader = *key_.shader;
    const SComputeShaderInfo& info = shader.GetInfo();
    uint32_t result = CreateComputeSymbolTable(shader, width, out);
    if (!Succeeded(result))
        return result;
    CSymbols& symbols = *out;

    symbols.threadHeader.Set(symbols.TakePayloadRegisters());
    const uint32_t headerSize = symbols.GetPayloadRegisterCount();
    // The flags of the pushed constants have a bit for each register of group-memory offsets.
    const uint32_t offsetRegisters = LayoutGroupMemoryOffsets(info, symbols);
    // A shift by 32 or more would be undefined. Below that, two offset registers give the mask (1
    // << 2) - 1 = 3, and none gives 0.
    if (offsetRegisters >= std::numeric_limits<uint32_t>::digits)
        return kInvalidRequest;
    LayoutPushConstants(shader, (1u << offsetRegisters) - 1, symbols);
    const auto placeThreadIds = LayoutThreadIds(
        info, GetTarget().adapter.IsSet(EAdapterFlag::PackedThreadIds), symbols, layout);
    // The thread header is not counted. Each try overwrites this value, and the accepted try is
    // the last one.
    dispatch_.payloadRegisterCount = symbols.GetPayloadRegisterCount() - headerSize;
    result = LayoutCallStack(shader, 1, symbols);
    if (!Succeeded(result))
        return result;

    // Only now is the payload complete, so the widened numbers can take virtual registers behind
    // it.
    placeThreadIds();
    return LayoutComputeValues(shader, symbols);
}

} // namespace Dovr3D
