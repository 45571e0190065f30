/*
 * Formats what the scheduler knows about a kernel as text and writes it to files. For each block,
 * DumpDAG uses a CDAGPrinter, which walks the nodes, edges and timeline of the DAG and
 * disassembles instructions into a shared text; the file is written once that text is complete.
 * The summary and the timing need only the scheduler's list of blocks and are appended to files
 * that kernels share. Failures to create a folder or open a file are passed over, so dumps never
 * change the result of scheduling.
 */
#include "dovr3d/compiler/backend/isa_scheduler/scheduler_dumps.h"

#include <cstring>

#include "containers/release.h"
#include "dovr3d/compiler/backend/eu/instruction_decoder.h"
#include "dovr3d/compiler/backend/isa_scheduler/scheduler.h"
#include "platform/files.h"
#include "platform/modules.h"
#include "platform/process.h"
#include "platform/text_files.h"
#include "services/narrow_path.h"
#include "services/result.h"

namespace Dovr3D::ISAScheduler {

namespace {

using CText = Ktl::CString<CAllocator>;

// Looks up a name by the numeric value of an enumerator, so the names must stand in the order of
// the enumeration. A value past the end gives "[Invalid]": with four names, 3 is the last that has
// one.
template <size_t Count>
const char* Pick(const char* const (&names)[Count], auto code) {
    const auto index = static_cast<uint32_t>(code);
    return index < Count ? names[index] : "[Invalid]";
}

const char* GetEdgeKindName(EEdgeKind kind) {
    static constexpr const char* kNames[] = {"BARRIER", "RAW", "WAR", "WAW"};
    return Pick(kNames, kind);
}

const char* GetBundleKindName(EBundleKind kind) {
    static constexpr const char* kNames[] = {
        "NONE", "ACC BUNDLE", "WAW BUNDLE", "SEND WITH A0 INDIRECT", "ATOMIC SEND"};
    return Pick(kNames, kind);
}

const char* GetRegisterClassName(ERegisterClass registerClass) {
    // Follows the order of ERegisterClass. The last name, IMM, is therefore what edges through
    // Memory show.
    static constexpr const char* kNames[] = {
        "GRF", "MRF", "ARF_ACC", "ARF_FLAG", "ARF_OTHER", "IMM"};
    return Pick(kNames, registerClass);
}

// Answers how much shorter the new order is, in percent.
double GetImprovement(const SBasicBlock& block) {
    // Blocks that kept their order have lengths of 0; this answers 0 for them and avoids a
    // division by zero. Otherwise 200 cycles cut to 150 give 25, and a longer new order gives a
    // negative number.
    if (!block.emittedLength || !block.scheduledLength)
        return 0;
    return 100.0 - block.scheduledLength * 100.0 / block.emittedLength;
}

// Writes the text in one piece, because several threads may compile, and write, at a time.
void WriteFile(const CText& name, const char* mode, const CText& text) {
    // A text can be without memory, and then nothing is written.
    if (!name.GetText() || !text.GetText())
        return;
    // _SH_DENYNO lets others open the file while it is open here, which the shared summary and
    // timing files need.
    std::FILE* file = _fsopen(name.GetText(), mode, _SH_DENYNO);
    if (!file)
        return;
    std::fputs(text.GetText(), file);
    std::fclose(file);
}

void AppendToFile(const char* name, const CText& text) {
    CText path;
    GetDumpFolder(path);
    path.Append(name);
    WriteFile(path, "a", text);
}

// Writes the text of a dump about one block.
class CDAGPrinter {
public:
    // Keeps references only: the DAG, the decoder and the text must outlive the printer.
    CDAGPrinter(const CDependenceDAG& dag, CVorn6EUInstructionDecoder& decoder, CText& text)
        : dag_(dag), decoder_(decoder), text_(text) {}

    void PrintNode(const SDagNode& node);
    void PrintEdges(const SDagNode& node, uint32_t registerCount);
    void PrintSchedule();

private:
    // Takes the index of an instruction within the block, not the number of a node. The decoder is
    // pointed at a new instruction each time, so it can serve all of them.
    void PrintInstruction(uint32_t index) {
        decoder_.Attach(dag_.GetInstruction(index).GetInstruction());
        decoder_.Disassemble(text_);
    }

    const CDependenceDAG& dag_;
    CVorn6EUInstructionDecoder& decoder_;
    CText& text_;
};

// Names a node by the index of its first instruction, as the edges and the schedule do, so that
// the three lists can be matched. Further instructions of a bundle get lines of their own with the
// kind of bundle in place of the numbers.
void CDAGPrinter::PrintNode(const SDagNode& node) {
    text_.AppendFormat("ID_%-5uLAT:%4u|DEL:%5u|ET:%5u|CYC:%5u %4u| ", node.first, node.occupancy,
        node.height, node.releaseCycle, node.emittedCycle, node.scheduledCycle);
    for (uint32_t i = node.first; i < node.GetEnd(); ++i) {
        if (i != node.first)
            text_.AppendFormat("        [ %-30s ]          ", GetBundleKindName(node.bundle));
        text_.Append(dag_.GetInstruction(i).IsAnalyzable() ? "\t" : "[INDIRECT]");
        PrintInstruction(i);
    }
}

void CDAGPrinter::PrintEdges(const SDagNode& node, uint32_t registerCount) {
    for (const SEdge& edge : dag_.GetEdges(node)) {
        // edge.later is the number of a node and is translated to that node's first instruction,
        // because bundles make the two differ.
        text_.AppendFormat("ID_%u -> ID_%u\t(%s, L:%u, %s[", node.first,
            dag_.GetNodes()[edge.later].first, GetEdgeKindName(edge.kind), edge.latency,
            GetRegisterClassName(edge.registerClass));
        const CEdgeRegisters& registers = dag_.GetEdgeRegisters(edge);
        const char* separator = "";
        // The registers are a bit set in words of 32 bits: register 37 is bit 5 of word 1. The
        // second condition stops at the end of the set if the kernel has more registers than it
        // holds.
        for (uint32_t number = 0; number < registerCount && number / 32 < registers.size();
             ++number) {
            if (registers[number / 32] >> number % 32 & 1) {
                text_.AppendFormat("%s%u", separator, number);
                separator = ",";
            }
        }
        text_.Append("])\n");
    }
}

void CDAGPrinter::PrintSchedule() {
    text_.Append("\t// Scheduled kernel\n");
    // A block that kept its order has no timeline to walk, so its dump ends with the heading.
    if (!dag_.IsScheduled())
        return;
    const CIssueTimeline& schedule = dag_.GetSchedule();
    for (uint32_t number = schedule.GetFirst(); number != CIssueTimeline::kNone;
         number = schedule.GetNext(number)) {
        const SDagNode& node = dag_.GetNodes()[number];
        text_.AppendFormat("ID_%-5uT:%-6u:", node.first, node.scheduledCycle);
        for (uint32_t i = node.first; i < node.GetEnd(); ++i) {
            text_.Append("\t");
            PrintInstruction(i);
        }
    }
}

} // namespace

void GetDumpFolder(CText& folder) {
    constexpr uint32_t kPathSize = 1024;
    char drive[kPathSize] = "";
    // The call answers the length without the final zero on success, but the size it needs when
    // the buffer is too small. In that case the buffer's content can't be relied on and is
    // emptied; the path then starts with a backslash, at the root of the current drive.
    if (GetEnvironmentVariableA("SystemDrive", drive, sizeof(drive)) >= sizeof(drive))
        drive[0] = 0;
    folder.Format("%s\\Tavrik\\Dovr3D\\", drive);

    char executable[kPathSize];
    const DWORD length = GetModuleFileNameA(nullptr, executable, sizeof(executable));
    folder.AppendFormat("%s\\", length ? GetFileName(executable) : "unknownProcess");

    // Makes every folder on the way, but not the root: CreateDirectoryA makes one at a time.
    char path[2 * kPathSize];
    const char* text = folder.GetText();
    // A path that doesn't fit the buffer is still answered, but its folders are not made.
    if (!text || folder.GetLength() >= sizeof(path))
        return;
    for (const char* end = FindBackslash(text); end && (end = FindBackslash(end + 1));) {
        const auto size = static_cast<size_t>(end - text);
        std::memcpy(path, text, size);
        path[size] = 0;
        // The result is ignored because the call also fails when the folder exists, which is the
        // usual case. If a folder is really lacking, opening the file fails later.
        CreateDirectoryA(path, nullptr);
    }
}

void DumpDAG(const CDependenceDAG& dag, const CScheduler& scheduler) {
    const SSchedulerKernel& kernel = scheduler.GetKernel();
    CVorn6EUInstructionDecoder* decoder;
    // The empty list is tested first, so that no decoder has been created when this returns early.
    if (scheduler.GetBlocks().empty() ||
        !Succeeded(CVorn6EUInstructionDecoder::Create(kernel.platform, decoder)))
        return;
    const SBasicBlock& block = scheduler.GetBlocks().back();

    CText text;
    CDAGPrinter printer(dag, *decoder, text);
    for (const SDagNode& node : dag.GetNodes())
        printer.PrintNode(node);
    text.AppendFormat("\t// Scheduling results [cycles]: Original: %u, Scheduled: %u;",
        block.emittedLength, block.scheduledLength);
    text.AppendFormat(" %.2f%% improvement\n\t// Edges\n", GetImprovement(block));
    for (const SDagNode& node : dag.GetNodes())
        printer.PrintEdges(node, kernel.generalRegisterCount);
    printer.PrintSchedule();
    SafeRelease(decoder);

    CText name;
    GetDumpFolder(name);
    // The numbers of the scheduler and the block keep files of one process apart. A later run that
    // arrives at the same name replaces the file.
    name.AppendFormat("LIS_DAG_%04u_%04u_%04u_%s_%08x.txt", kernel.ilInstructionCount,
        scheduler.GetNumber(), block.number, GetKernelKindName(kernel.kind), kernel.shaderId);
    WriteFile(name, "w", text);
}

// Called once all blocks are done. Writes a heading for the kernel, then for each block the
// emitted length, the new length, the gain in percent and the number of instructions.
void DumpSummary(const CScheduler& scheduler) {
    const SSchedulerKernel& kernel = scheduler.GetKernel();
    CText text;
    text.Format("%-4u %-4s  [IL:%4u ISA:%4u]\n", scheduler.GetNumber(),
        GetKernelKindName(kernel.kind), kernel.ilInstructionCount,
        static_cast<uint32_t>(kernel.instructions.size()));
    for (const SBasicBlock& block : scheduler.GetBlocks())
        text.AppendFormat("  %4u: %6u %6u %6.2f%%  |  ISA:%5u\n", block.number, block.emittedLength,
            block.scheduledLength, GetImprovement(block), block.count);
    AppendToFile("LIS_Summary.txt", text);
}

void DumpTiming(const CScheduler& scheduler) {
    const SSchedulerKernel& kernel = scheduler.GetKernel();
    CText text;
    // One line of comma-separated values for each block, without a heading. Each repeats the
    // kernel's number, kind and IL count, so a line can be read by itself.
    for (const SBasicBlock& block : scheduler.GetBlocks())
        text.AppendFormat("%u,%u,%s,%u,%u,%u\n", scheduler.GetNumber(), block.number,
            GetKernelKindName(kernel.kind), kernel.ilInstructionCount, block.emittedLength,
            block.scheduledLength);
    AppendToFile("LIS_Timing.csv", text);
}

} // namespace Dovr3D::ISAScheduler
