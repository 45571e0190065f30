/*
 * Makes the one instruction that a parsed statement names and sizes it from the statement's
 * suffixes and operand counts. AppendInstruction builds a CFactory, whose constructor parses the
 * suffixes and sets up the builder before any opcode is looked up. Create then finds the opcode by
 * name, among the common ones first and then among those of the target's kind of shader, and
 * passes it to the method that knows its instruction class. The builder keeps the result word, so
 * GetResult has a meaning only after Create.
 */
#include "support/lir_text/instruction_factory.h"

#include <algorithm>
#include <optional>
#include <string_view>
#include <unordered_map>

#include "dovr3d/compiler/lir/channel_serial/load_vorn7.h"
#include "dovr3d/compiler/lir/channel_serial/sample.h"
#include "dovr3d/compiler/lir/channel_serial/sample_operations.h"
#include "dovr3d/compiler/lir/channel_serial/store_vorn7.h"
#include "dovr3d/compiler/lir/common/cycle_counter.h"
#include "dovr3d/compiler/lir/common/data_movement.h"
#include "dovr3d/compiler/lir/common/end_of_thread.h"
#include "dovr3d/compiler/lir/common/flow_control.h"
#include "dovr3d/compiler/lir/common/join_instruction.h"
#include "dovr3d/compiler/lir/common/split_instruction.h"
#include "dovr3d/compiler/lir/common/sync_instruction.h"
#include "dovr3d/compiler/lir/lir_builder.h"
#include "dovr3d/compiler/lir/pixel/pixel_alu.h"
#include "dovr3d/compiler/lir/pixel/render_target_write.h"
#include "support/lir_text/names.h"

namespace lir_text {

using namespace Dovr3D;

// The given width is only the default, which a suffix such as w16 replaces. Flags add up and
// saturated destinations are collected, while for width, quarter and comparison the last suffix
// wins.
SModifiers ParseModifiers(const SStatement& statement, uint32_t simdWidth) {
    SModifiers modifiers{.simdWidth = simdWidth};
    for (const std::string& suffix : statement.suffixes) {
        // Only the last character counts as the number: sat1 gives 1, and plain sat gives 0, which
        // is the first destination.
        const uint32_t number =
            suffix.size() > 1 && std::isdigit(suffix.back()) ? suffix.back() - '0' : 0;
        // The tables want the whole word and come before the tests that look at a first letter or
        // a prefix, so a new flag or comparison in them takes precedence over those.
        if (const auto* flag = FindByText(kFlags, suffix))
            modifiers.flags |= flag->value;
        else if (const auto* comparison = FindByText(kComparisons, suffix))
            modifiers.comparison = comparison->value;
        else if (suffix[0] == 'w')
            modifiers.simdWidth = static_cast<uint32_t>(std::stoul(suffix.substr(1)));
        else if (suffix[0] == 'q')
            modifiers.quarter = number;
        else if (suffix.starts_with("sat"))
            modifiers.saturated.push_back(number);
        else if (suffix == "all")
            modifiers.needsAllChannels = true;
        else if (suffix == "dual")
            modifiers.hasDualOffsets = true;
        else if (suffix == "fixed")
            modifiers.isFixed = true;
        else if (suffix == "eot")
            modifiers.endsThread = true;
        else
            Fail(statement, "unknown suffix " + suffix);
    }
    return modifiers;
}

namespace {

// Of two opcodes with one name the first, or the last.
template <class Opcode>
std::optional<Opcode> FindOpcode(const std::string& name, bool wantsLast = false) {
    using CNumbers = std::unordered_map<std::string_view, std::pair<uint32_t, uint32_t>>;
    // Built once for each opcode enumeration, at the first lookup. The walk ends at the first
    // number without a name, so it relies on the opcodes being numbered from 0 without gaps.
    static const CNumbers numbers = [] {
        CNumbers all;
        uint32_t number = 0;
        while (const char* opcode = GetOpcodeName(static_cast<Opcode>(number))) {
            // The first sight of a name stores its number twice; a later one finds the entry and
            // replaces only the second half. A name at 5 and 9 ends as {5, 9}, a name at 5 alone
            // as {5, 5}, so first and last agree for it.
            all.try_emplace(opcode, number, number).first->second.second = number;
            ++number;
        }
        return all;
    }();
    const auto found = numbers.find(name);
    if (found == numbers.end())
        return std::nullopt;
    return static_cast<Opcode>(wantsLast ? found->second.second : found->second.first);
}

class CFactory {
public:
    // GetValueSize runs while builder_ is being initialized and reads statement_ and width_, and
    // width_ in turn comes from modifiers_. The members must therefore stay declared in this
    // order.
    CFactory(const SStatement& statement, const STarget& target, CVorn4LIRInstructionList& list)
        : statement_(statement), target_(target),
          modifiers_(ParseModifiers(statement, target.simdWidth)), width_(modifiers_.simdWidth),
          builder_(list, target.descriptor,
              {.width = width_,
                  .quarter = modifiers_.quarter,
                  .registerCount = GetValueSize(),
                  .isChannelParallel = target.isChannelParallel}) {}

    uint32_t GetResult() const { return builder_.GetResult(); }

    CVorn4LIRInstruction* Create() {
        // Some names stand for two opcodes, the first of them for generation 6 (of samples, for
        // older ones).
        const bool isGeneration6 = target_.descriptor.renderCoreGeneration == kGeneration6;
        // Common opcodes are tried first, so a name that is also in one of the other enumerations
        // means the common one.
        if (const auto opcode = FindOpcode<ECommonOpcode>(statement_.word, !isGeneration6))
            return CreateCommon(*opcode);
        // A channel-parallel target looks in its own enumeration only; a name that it lacks there
        // goes on to Fail, even when the serial or pixel opcodes have it.
        if (target_.isChannelParallel) {
            if (const auto opcode = FindOpcode<EParallelOpcode>(statement_.word))
                return CreateParallel(*opcode);
        } else if (const auto opcode = FindOpcode<EAluOpcode>(
                       statement_.word, !isGeneration6 || statement_.word.starts_with("SAMPLE"))) {
            // For samples the last of two opcodes is taken on generation 6 as well, because the
            // condition above holds for their names whatever the generation.
            return CreateSerial(*opcode);
        } else if (const auto pixelOpcode = FindOpcode<EPixelOpcode>(statement_.word)) {
            return CreateForPixels(*pixelOpcode);
        }
        Fail(statement_, "unknown opcode " + statement_.word);
    }

private:
    // Gives null when the instruction can't be made, with the reason left in the builder. Callers
    // that set something on the instruction must test the pointer first.
    template <class Instruction, class... Arguments>
    Instruction* Make(const Arguments&... arguments) const {
        return builder_.Add<Instruction>({}, {}, arguments...);
    }

    // Of a value that the text names whole, or else the usual one.
    uint32_t GetValueSize(const std::vector<SOperand>& operands) const {
        // The first operand named whole decides: r20-r23 gives 4, while r20 alone is passed over
        // because it says nothing about its size. 0 means that no operand was named whole.
        for (const SOperand& operand : operands) {
            if (operand.kind == SOperand::EKind::Register && operand.namesAll)
                return static_cast<uint32_t>(operand.registers.size());
        }
        return 0;
    }
    uint32_t GetValueSize() const {
        // Destinations come before sources. If neither has a whole name, the width decides: 1
        // register up to width 8 and 2 above it.
        for (const auto* operands : {&statement_.destinations, &statement_.sources}) {
            if (const uint32_t size = GetValueSize(*operands))
                return size;
        }
        return GetRegistersPerValue(width_);
    }

    CVorn4LIRInstruction* CreateCommon(ECommonOpcode opcode) {
        using enum ECommonOpcode;
        // The range tests in this method depend on the order of the enumeration, so an opcode
        // inserted between two bounds takes the same path.
        if (IsBetween(opcode, JOINREG, JOINFLAG)) {
            const auto parts = static_cast<uint32_t>(statement_.sources.size());
            // The group holds the registers of one part and of the whole. For r20-r23 = JOINREG
            // r10, r12 the whole is 4 and each of the 2 parts has 2. A flag join counts one for
            // each source instead. Without sources the part is 0, which avoids a division by zero.
            const uint32_t count = opcode == JOINFLAG ? parts : GetValueSize();
            return Make<CVorn4CommonJoinInstruction>(
                opcode, width_, SRegisterGroup{parts ? count / parts : 0, count});
        }
        if (IsBetween(opcode, CHANNELSPLITREG, SIMDSPLITREG)) {
            const auto parts = static_cast<uint32_t>(statement_.destinations.size());
            // Here the sources alone give the whole, since a destination named whole is just one
            // part. r20-r21, r22-r23 = CHANNELSPLITREG r10-r13 gives 4 registers in 2 parts of 2.
            const uint32_t count = std::max(GetValueSize(statement_.sources), 1u);
            return Make<CVorn4CommonSplitInstruction>(
                opcode, width_, SRegisterGroup{parts ? count / parts : 0, count});
        }
        if (IsBetween(opcode, IF_F, ENDLOOP_UCMP) || IsBetween(opcode, FORK, ENDFORK)) {
            // The comparison and the all-channels mark are set afterwards because CreateBranch
            // takes only the opcode and the label list, which is empty here.
            auto* flow = builder_.CreateBranch(opcode, {});
            if (flow) {
                flow->SetConditionalModifier(modifiers_.comparison);
                flow->SetAllChannels(modifiers_.needsAllChannels);
            }
            return flow;
        }
        if (opcode == EOT)
            return Make<CVorn7CommonEOTInstruction>(width_);
        if (opcode == SYNC_VORN6 || opcode == MEMORY_FENCE)
            return Make<CVorn6CommonSyncInstruction>(opcode, width_);
        if (opcode == SYNC || opcode == SYNC_BARRIER) {
            // The last argument says whether the text gives a second destination.
            return Make<CVorn7CommonSyncInstruction>(
                opcode, width_, statement_.destinations.size() > 1);
        }
        if (opcode == READCYCLECOUNTER)
            return Make<CVorn7CommonDebugInstruction>(width_, GetValueSize());
        // Whatever common opcode was not caught above is taken for data movement, so a new common
        // opcode of another class needs its own case before this line.
        auto* movement = Make<CVorn4CommonDataMovementInstruction>(opcode, width_, GetValueSize());
        if (movement) {
            movement->SetDualOffsets(modifiers_.hasDualOffsets);
            movement->SetFixedRegisters(modifiers_.isFixed);
        }
        return movement;
    }

    // Serves both the serial and the parallel enumeration. A comparison is told whether it has a
    // second destination, a computation whether the statement has a predicate.
    template <class Opcode>
    CVorn4LIRInstruction* CreateArithmetic(Opcode opcode, bool compares) {
        return compares ? builder_.CreateComparison(
                              opcode, modifiers_.comparison, statement_.destinations.size() > 1)
                        : builder_.CreateComputation(opcode, statement_.predicate.has_value());
    }

    CVorn4LIRInstruction* CreateSerial(EAluOpcode opcode) {
        using enum EAluOpcode;
        // Memory and sample opcodes must be sorted out first, since arithmetic is what remains for
        // every other opcode.
        if (const auto operation = GetMemoryOperation(opcode))
            return CreateMemoryAccess(opcode, *operation);
        const uint32_t generation = target_.descriptor.renderCoreGeneration;
        if (const SSampleOperation* operation = FindSampleOperation(opcode, generation))
            return CreateSample(*operation);
        return CreateArithmetic(
            opcode, opcode == DCMP || IsBetween(opcode, FCMP, DISCARD_KILLPIX_PREDICATED));
    }

    uint32_t GetSourceCount() const { return static_cast<uint32_t>(statement_.sources.size()); }

    // Without indices; with a header from generation 7 on. The coordinates are as many as are left
    // for them.
    CVorn4LIRInstruction* CreateSample(const SSampleOperation& operation) {
        // Counts the sources that are no coordinates: one for the header, except on generation 6,
        // and one for each value that the operation really has.
        uint32_t others = target_.descriptor.renderCoreGeneration != kGeneration6;
        for (const ESampleParameter value : operation.values)
            others += value != ESampleParameter::None;
        // The minimum keeps the unsigned difference from wrapping when the text has too few
        // sources; the count is then 0. With 4 sources on generation 7 and one further value, 2
        // coordinates are left.
        const uint32_t coordinates = GetSourceCount() - std::min(GetSourceCount(), others);
        // With gradients each coordinate takes three sources, so 6 that are left mean 2
        // coordinates.
        return Make<CVorn6CSSampleInstruction>(operation.opcode, width_,
            SSampleOptions{.registerCount = GetRegistersPerValue(width_),
                .coordinateCount = operation.hasGradients ? coordinates / 3 : coordinates});
    }
    CVorn4LIRInstruction* CreateMemoryAccess(EAluOpcode opcode, const SMemoryOperation& operation) {
        if (operation.hasAnswer)
            return Make<CVorn7CSLdInstruction>(opcode, width_, SMemoryOptions{});
        // A resource such as res1 is not among the stored values. Of the other sources the
        // addresses are taken off: res1, one address and two values give 3 - 1 = 2. The text must
        // therefore spell out all address operands.
        const auto operandCount = std::ranges::count_if(statement_.sources,
            [](const SOperand& operand) { return operand.kind != SOperand::EKind::Resource; });
        const SMemoryOptions options = {
            .valueCount = static_cast<uint32_t>(operandCount) - operation.addressCount};
        return Make<CVorn7CSStoreInstruction>(opcode, width_, options);
    }

    CVorn4LIRInstruction* CreateForPixels(EPixelOpcode opcode) {
        // Opcodes without a render target write form are ordinary pixel arithmetic.
        if (!GetRenderTargetWriteForm(opcode))
            return Make<CVorn6PSALUInstruction>(opcode, width_);
        // The eot suffix marks the write both as the last render target and as the end of the
        // thread. Any sat suffix saturates the color, whatever its number.
        return Make<CVorn6PSWriteRTInstruction>(opcode, width_,
            SRenderTargetWriteOptions{.isLastRenderTarget = modifiers_.endsThread,
                .endsThread = modifiers_.endsThread,
                .saturatesColor = !modifiers_.saturated.empty()});
    }

    CVorn4LIRInstruction* CreateParallel(EParallelOpcode opcode) {
        using enum EParallelOpcode;
        return CreateArithmetic(
            opcode, opcode == VFCMP || opcode == DCMP || IsBetween(opcode, FCMP, UCMP));
    }

    // The statement and the target are only referred to, so they must outlive the factory.
    const SStatement& statement_;
    const STarget& target_;
    const SModifiers modifiers_;
    const uint32_t width_;
    const CLirBuilder builder_;
};

} // namespace

uint32_t AppendInstruction(const SStatement& statement, const STarget& target,
    CVorn4LIRInstructionList& list, CVorn4LIRInstruction*& out) {
    // Create has to run before GetResult. If it throws, out keeps the value it had.
    CFactory factory(statement, target, list);
    out = factory.Create();
    return factory.GetResult();
}

} // namespace lir_text
