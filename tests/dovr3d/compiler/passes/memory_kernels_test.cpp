// Kernels written by chance, which load constants and read and write memory, compute the same on
// the machine with each of the passes that save them work, and with all.
#include <gtest/gtest.h>

#include <sstream>
#include <stdexcept>

#include "dovr3d/compiler/backend/codegen/test_kernel.h"
#include "dovr3d/compiler/lir/channel_serial/surface_memory.h"
#include "dovr3d/compiler/lir/lir_instruction.h"
#include "dovr3d/compiler/passes/loads/constant_buffer_merging.h"
#include "dovr3d/compiler/passes/loads/load_coalescing.h"
#include "dovr3d/compiler/passes/loads/scattered_constants.h"
#include "dovr3d/compiler/passes/registers/register_passes.h"
#include "dovr3d/compiler/passes/simplify/dead_code.h"
#include "dovr3d/compiler/passes/simplify/immediate_propagation.h"
#include "dovr3d/compiler/passes/simplify/value_numbering.h"
#include "dovr3d/compiler/passes/ssa/pass_order.h"
#include "simulator/eu/data_port.h"
#include "simulator/system/host.h"
#include "support/lir_model/random_kernel.h"

namespace Dovr3D {
namespace {

using CKernel = lir_text::CKernel;

// The same in all channels, so that constants can be found by it.
constexpr uint32_t kUniformInput = 7;

// A pass with the name that is reported when it fails. It gets a kernel already in SSA form and
// returns a result code.
struct SPass {
    const char* name;
    uint32_t (*run)(const CKernel& kernel);
};

// Used in this order when a kernel goes through all of them, so each pass also meets what the ones
// before it produced.
constexpr SPass kPasses[] = {
    {"the merging of scattered constants",
        [](const CKernel& kernel) {
            SScatteredConstants constants;
            const uint32_t result = GroupScatteredConstantLoads(
                kernel.GetGraph(), EScatteredConstantMode::PairsAnywhere, constants);
            return Succeeded(result) ? RewriteScatteredConstantLoads(
                                           kernel.GetGraph(), kernel.GetSymbols(), constants, false)
                                     : result;
        }},
    {"the merging of constants",
        [](const CKernel& kernel) {
            // The merging only records which registers stand for which. The readers change when
            // the replacements are applied, so both steps make up the pass.
            CRegisterReplacements replacements;
            const uint32_t result = MergeConstantBufferLoads(kernel.GetGraph(),
                {.mergesDirectLoads = true, .mergesIndexedLoads = true}, kernel.GetSymbols(),
                replacements);
            return Succeeded(result) ? ApplyRegisterReplacements(kernel.GetGraph(), replacements)
                                     : result;
        }},
    {"immediate propagation",
        [](const CKernel& kernel) { return PropagateImmediates(kernel.GetGraph()); }},
    {"value numbering", [](const CKernel& kernel) { return NumberValues(kernel.GetGraph()); }},
    {"the coalescing of loads",
        [](const CKernel& kernel) {
            return CoalesceLoads(kernel.GetGraph(), kernel.GetSymbols());
        }},
    {"the removal of dead code",
        [](const CKernel& kernel) {
            // Gives no result to pass on, so it counts as a success.
            EliminateDeadCode(kernel.GetGraph());
            return kSuccess;
        }},
};

// Throws instead of using a gtest assertion, so that FindDifference can report a failing pass as a
// difference and the shrinking can reject a kernel that no longer compiles.
void Require(bool isTrue, const char* what) {
    if (!isTrue)
        throw std::runtime_error(what);
}

// The memory, and what the last instructions name.
using CShown = std::vector<uint32_t>;

// Emits the allocated kernel, runs it on the simulated machine and returns the 64 words of memory
// followed by the registers named by the last shownCount USEREG lines. Two compilations of one
// text thus yield lists of the same layout that can be compared directly.
CShown RunKernel(const CKernel& kernel, const lir_text::SSetup& setup, uint32_t shownCount) {
    CTestKernel native(setup.generation, setup.simdWidth);
    Require(kernel.GetFunctions().EmitCode(*native) == kSuccess, "emission");
    Require(native->ResolveLabels() == kSuccess, "labels");

    eu::CMachine machine(setup.generation, setup.simdWidth);
    for (uint32_t reg = 1; reg < lir_text::kFirstVirtualRegister; ++reg) {
        // The inputs differ between channels, so mixed up channels show: r5 holds 0, 5, 10, 2, 7,
        // 12, 4, 9. Only r7 holds 3 throughout.
        for (uint32_t element = 0; element < 8; ++element)
            machine.SetElement(eu::R(reg), element, reg == kUniformInput ? 3 : reg * element % 13);
    }
    // One surface of each kind is all that there is.
    eu::CDataPort blocks(setup.generation);
    // No two words are equal, so a load from the wrong place shows: word 21 holds 64, word 22
    // holds 67.
    for (uint32_t i = 0; i < 400; ++i)
        blocks.surfaces[0].push_back(i * 3 + 1);
    blocks.surfaces[eu::CDataPort::kScratch].resize(4096);
    CSurfaceMemory memory(setup.generation);
    memory.surfaces[0].words.resize(64, 5);
    // Bits 14 to 17 of the descriptor hold the type of the message. Untyped reads and writes go to
    // the memory that is compared afterwards, the message that ends the thread is dropped, and the
    // rest goes to the block surfaces.
    machine.SetSendHandler([&](const eu::SMessage& message) {
        constexpr uint32_t kDataCache = 10, kUntypedRead = 5, kUntypedWrite = 13;
        const uint32_t type = message.descriptor >> 14 & 0xF;
        if (message.function == kDataCache && (type == kUntypedRead || type == kUntypedWrite))
            memory(message);
        else if (!message.endsThread)
            blocks(message);
    });
    if (const auto result = machine.Run(native.GetCode()); !result)
        throw std::runtime_error(result.message());

    CShown shown = memory.surfaces[0].words;
    // Starts at the last instruction of the exit block and steps back before each read, so the
    // USEREG lines are visited from the last to the first. Their registers are read after the run,
    // by the numbers that allocation gave them.
    auto last = --kernel.GetGraph().exit->GetInstructions().End();
    for (uint32_t i = 0; i < shownCount; ++i) {
        const CVorn4LIRInstruction& use = **--last;
        const auto elements = machine.Get<uint32_t>(eu::R(use.ReadRegisters()[0]));
        // Components that nobody reads may hold anything.
        const uint32_t swizzle =
            setup.isChannelParallel ? use.ReadSlots()[0].swizzle : kIdentitySwizzle;
        for (uint32_t element = 0; element < elements.size(); ++element)
            shown.push_back(elements[element / 4 * 4 + (swizzle >> element % 4 * 2 & 3)]);
    }
    return shown;
}

// How many lines before the last one show something.
uint32_t CountShown(const std::string& text) {
    std::istringstream lines(text);
    uint32_t count = 0;
    for (std::string word, line; std::getline(lines, line);) {
        std::istringstream(line) >> word;
        if (word != "end")
            count = word == "USEREG" ? count + 1 : 0;
    }
    return count;
}

// Takes a text through SSA form, the given passes, the way out of SSA form and register
// allocation, then runs it. With no passes it yields the result to compare with. A step that fails
// throws, with its name as the message.
CShown Compile(const std::string& text, const lir_text::SSetup& setup,
    std::span<const SPass> passes, std::string* changed = nullptr) {
    const CKernel kernel(text, setup);
    const CPassOrder order(kernel);
    // The calls in a braced list are made from left to right, so the order written here is the
    // order in which the steps run.
    for (const uint32_t result : {order.Prepare(), order.EnterSSA()})
        Require(result == kSuccess, "SSA form");
    // A kernel that reads an undefined value has no single right result, so a difference would
    // prove nothing.
    Require(kernel.Print().find("init") == std::string::npos, "something is undefined");
    for (const SPass& pass : passes)
        Require(pass.run(kernel) == kSuccess, pass.name);
    // Taken before SSA form is left, so the caller still has the text when a later step throws.
    if (changed)
        *changed = kernel.PrintBlocks();
    for (const uint32_t result :
        {order.Refresh(), order.Isolate(), order.Refresh({.narrowsMasks = true}), order.LeaveSSA()})
        Require(result == kSuccess, "leaving SSA form");
    // A negative result means that allocation failed. Generation 6 gets two flags to work with,
    // the others four.
    Require(CRegisterPasses(kernel, true)
                    .Allocate({.budget = 128,
                        .flagCount = setup.generation == kGeneration6 ? 2u : 4u}) >= 0,
        "registers");
    return RunKernel(kernel, setup, CountShown(text));
}

// Empty when the passes change nothing.
std::string FindDifference(
    const std::string& text, const lir_text::SSetup& setup, std::span<const SPass> passes) {
    // Stands outside the try block on purpose: when the kernel fails even without passes, the
    // exception goes to the caller and is not taken for a fault of the passes.
    const CShown expected = Compile(text, setup, {});
    std::string changed;
    try {
        return Compile(text, setup, passes, &changed) == expected ? std::string() : changed;
    } catch (const std::exception& problem) {
        return changed + problem.what();
    }
}

// Every other kernel goes through a single pass, the others through all.
void CompareKernels(const lir_model::SKernelWishes& wishes, lir_text::SSetup setup) {
    constexpr uint32_t kSeeds = 600;
    // The generator and the compiler have to agree on this, so it is taken from the wishes.
    setup.isChannelParallel = wishes.isChannelParallel;
    setup.flags.analyses = SKernelCompileFlags::kDominatorSiblings;
    for (uint32_t seed = 0; seed < kSeeds; ++seed) {
        lir_model::CRandomKernel random(seed, wishes);
        std::span<const SPass> passes = kPasses;
        // Halving the odd seeds first reaches each of the six passes, 50 times in 600 seeds: seed
        // 1 takes the first, seed 3 the second, seed 13 the first again. An odd seed modulo 6
        // would give only 1, 3 and 5.
        if (seed % 2)
            passes = passes.subspan(seed / 2 % passes.size(), 1);
        if (FindDifference(random.Print(), setup, passes).empty())
            continue;
        // Keeps a shorter text only if it still shows a difference, which need not be the one
        // first found. The report below is made from what remains, and FAIL ends the test at the
        // first such seed.
        random.Shrink([&](const std::string& text) {
            try {
                return !FindDifference(text, setup, passes).empty();
            } catch (const std::exception&) {
                return false; // what is left makes no sense
            }
        });
        FAIL() << "seed " << seed << ", " << (passes.size() > 1 ? "all passes" : passes[0].name)
               << '\n'
               << random.Print() << "becomes\n"
               << FindDifference(random.Print(), setup, passes);
    }
}

// With fixed sources, these compute the same value wherever they recur, which gives value
// numbering something to find.
const std::vector<std::string> kRepeated = {
    "r$v = IADD r3, 1", "r$v = IADD r3, r5", "r$v = XOR r5, r6"};

std::vector<std::string> WithRepeated(std::vector<std::string> patterns) {
    patterns.insert(patterns.end(), kRepeated.begin(), kRepeated.end());
    return patterns;
}

// The patterns are made to suit the passes. The index from r7 is (3 + 1) * 4 = 16 in each channel,
// so its constants can share a load. The loads at r8 + 16 and r8 + 24 use the doublewords at 16,
// 20 and 28, which fit into one load. The store may fall between them, and its mask of 60 keeps it
// to multiples of four up to 60.
const lir_model::SKernelWishes& GetSerialWishes() {
    static const lir_model::SKernelWishes wishes = {.hasSubroutines = false,
        .isForMachine = true,
        .patterns = WithRepeated({
            "r$a, r$b = LOADBLOCKCONSTANT_I cb2, r0, $n\n"
            "r$v = REPLICATECOMPONENT r$a[2]",
            "r$a = IADD r7, 1\nr$b = SHL r$a, 2\n"
            "r$v, r$c = LOADSCATTEREDCONSTANT cb2.y, r$b, $n",
            "r$a = AND r$s, 60\nr$b = STORE_RAW_UAV res1, r$a, r$s",
            "r$b = IADD r8, 16\n"
            "r$c, r$d = LD_RAW_UAV res1, r$b\n"
            "r$d, r$d+1, r$d+2, r$d+3 = CHANNELSPLITREG r$c-r$c+3\n"
            "r$v = IADD r$d, r$d+1",
            "r$b = IADD r8, 24\n"
            "r$c, r$d = LD_RAW_UAV res1, r$b\n"
            "r$d, r$d+1, r$d+2, r$d+3 = CHANNELSPLITREG r$c-r$c+3\n"
            "r$v = COPYREG r$d+1",
        })};
    return wishes;
}

TEST(MemoryKernels, ComputeTheSame) {
    CompareKernels(GetSerialWishes(), {});
}

TEST(MemoryKernels, ComputeTheSameOnGeneration6) {
    // Here constants are addressed by number alone, and loads of x, y and z may meet on the same
    // one.
    CompareKernels({.hasSubroutines = false,
                       .isForMachine = true,
                       .patterns = WithRepeated({
                           "r$v = LOADSCATTEREDCONSTANT_I cb2.z, r0, $n",
                           "r$v = LOADSCATTEREDCONSTANT_I cb2.x, r0, $n",
                           "r$a = LOADBLOCKCONSTANT_I cb2, r0, $n\n"
                           "r$v = REPLICATECOMPONENT r$a[1]",
                       })},
        {.generation = kGeneration6});
}

// Whose conditions would need one component to be chosen.
TEST(MemoryKernels, ComputeTheSameOnVectors) {
    // The indices differ in how far they must be followed. In r4.wyzx + 2, y is still r4.y + 2.
    // Where only xz is summed, y comes from r5, so that index equals the one of the last pattern.
    CompareKernels({.hasSubroutines = false,
                       .hasBranches = false,
                       .isChannelParallel = true,
                       .isForMachine = true,
                       .patterns = WithRepeated({
                           "r$a, r$b = LOADBLOCKCONSTANT_I cb2, r0, $n\n"
                           "r$v = REPLICATEVECTOR r$a[0]",
                           "r$v, r$b = LOADDUALCONSTANT cb2, r4.yyyy, $n",
                           "r$a = IADD r4.wyzx, 2\nr$v, r$b = LOADDUALCONSTANT cb2, r$a.yyyy, $n",
                           "r$a.xz = IADD r4, 3 | r5.yw\n"
                           "r$v, r$b = LOADDUALCONSTANT cb2, r$a.yyyy, $n",
                           "r$v, r$b = LOADDUALCONSTANT cb2, r5.yyyy, -1",
                       })},
        {});
}

// Makes the first allocation of a pass fail, then the second, and so on until the pass gets
// through. A pass with n allocations thus takes n + 1 rounds, each on a new kernel, since a pass
// that gave up may have changed part of it.
TEST(MemoryKernels, TellWhenThereIsNoMemoryForAPass) {
    const std::string text = lir_model::CRandomKernel(4, GetSerialWishes()).Print();
    for (const SPass& pass : kPasses) {
        uint32_t result = kOutOfMemory;
        for (uint32_t allocation = 1; !Succeeded(result); ++allocation) {
            const CKernel kernel(text);
            const CPassOrder order(kernel);
            ASSERT_TRUE(Succeeded(order.Prepare()) && Succeeded(order.EnterSSA()));
            // Set only after SSA form is reached, so that the count begins with the allocations of
            // the pass itself.
            sim::FailAllocation(allocation);
            result = pass.run(kernel);
            const bool hasFailed = sim::StopFailingAllocations();
            // Exactly one of the two must hold. A pass that succeeds although an allocation failed
            // has swallowed the error, and one that fails without such a cause is wrong as well.
            ASSERT_NE(Succeeded(result), hasFailed) << pass.name << ", allocation " << allocation;
        }
    }
}

} // namespace
} // namespace Dovr3D
