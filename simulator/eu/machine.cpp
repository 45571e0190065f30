#include "simulator/eu/machine.h"

#include <bit>
#include <cfenv>
#include <sstream>

#include "simulator/eu/refusal.h"

namespace eu {
namespace {

// These bits of the control register tell how floats are rounded.
constexpr uint32_t kRoundingShift = 4;
constexpr uint32_t kRoundingMask = 3;
constexpr int kRoundingModes[] = {FE_TONEAREST, FE_UPWARD, FE_DOWNWARD, FE_TOWARDZERO};

constexpr uint32_t kUnitSize = 8; // bytes

// Puts the caller's rounding mode back when a run ends.
class CRoundingGuard {
public:
    ~CRoundingGuard() { std::fesetround(mode_); }

private:
    const int mode_ = std::fegetround();
};

// Gives every channel the flag on which its group agrees: whether any of them is set, or all.
uint32_t Combine(uint32_t flags, uint32_t groupSize, bool needsAll) {
    uint32_t result = 0;
    const uint32_t group = (1u << groupSize) - 1;
    for (uint32_t first = 0; first < 32; first += groupSize) {
        const uint32_t members = flags >> first & group;
        if (needsAll ? members == group : members != 0) {
            result |= group << first;
        }
    }
    return result;
}

uint32_t Replicate(uint32_t flags, uint32_t component) {
    constexpr uint32_t kFirstOfEachVector = 0x11111111;
    return (flags >> component & kFirstOfEachVector) * 0xF;
}

} // namespace

COutcome CMachine::HoldsTheSameAs(const CMachine& other) const {
    constexpr uint32_t kElements = kRegisterSize / sizeof(uint32_t);
    constexpr uint32_t kListed = 8;
    std::ostringstream differences;
    uint32_t count = 0;
    for (uint32_t i = 0; i < kGeneralCount * kElements; ++i) {
        const uint32_t here = GetElement<uint32_t>(R(0), i);
        const uint32_t there = other.GetElement<uint32_t>(R(0), i);
        if (here != there && ++count <= kListed) {
            differences << "  r" << i / kElements << '.' << i % kElements << std::hex << ": 0x"
                        << here << " and 0x" << there << std::dec << '\n';
        }
    }
    return count ? COutcome(std::to_string(count) + " elements differ:\n" + differences.str())
                 : COutcome();
}

COutcome CMachine::Failure(const CRefusal& refusal, size_t instruction) const {
    return COutcome("instruction " + std::to_string(instruction) + ": " + refusal.what() + '\n' +
                    kernel_.List(instruction));
}

COutcome CMachine::Run(SCode code, bool isFragment) {
    try {
        kernel_.Load(code, generation_);
    } catch (const CRefusal& refusal) {
        return Failure(refusal, kernel_.GetFaultyInstruction());
    }
    return RunLoaded(isFragment);
}

COutcome CMachine::LoadFromStartOf(SCode memory) {
    try {
        kernel_.LoadFromStartOf(memory, generation_);
        return {};
    } catch (const CRefusal& refusal) {
        return Failure(refusal, kernel_.GetFaultyInstruction());
    }
}

COutcome CMachine::RunLoaded() {
    return RunLoaded(false);
}

COutcome CMachine::RunLoaded(bool isFragment) {
    const CRoundingGuard guard;
    try {
        Execute(isFragment);
        return {};
    } catch (const CRefusal& refusal) {
        return Failure(refusal, current_);
    }
}

void CMachine::Execute(bool isFragment) {
    channels_.Start(dispatched_);
    executed_ = 0;
    current_ = 0;
    ApplyRoundingMode();
    bool isDone = false;
    while (!isDone) {
        channels_.Arrive(current_);
        if (current_ == kernel_.GetSize()) {
            if (!isFragment) {
                Refuse("the kernel runs past its last instruction");
            }
            break;
        }
        if (++executed_ > limit_) {
            Refuse("more than ", limit_, " instructions were executed");
        }
        const SInstruction& in = kernel_[current_];
        switch (in.opcode->shape) {
        case EShape::Compute:
        case EShape::ThreeSources:
            current_ = Compute(in);
            break;
        case EShape::Branch:
            current_ = Branch(in);
            break;
        case EShape::Wait:
            Wait(in);
            ++current_;
            break;
        case EShape::Send:
            isDone = Send(in);
            current_ += isDone ? 0 : 1;
            break;
        case EShape::Nothing:
            ++current_;
            break;
        }
    }
    if (channels_.GetWaiting()) {
        Refuse("the end, but channels wait elsewhere: mask ", channels_.GetWaiting());
    }
}

size_t CMachine::Compute(const SInstruction& in) {
    UpdateState();
    const uint32_t lanes = in.GetLanes();
    const uint32_t predicate = GetPredicate(in) >> in.firstChannel & lanes;
    uint32_t enabled = in.ignoresMask ? lanes : channels_.GetRunning() >> in.firstChannel & lanes;
    enabled &= in.writableLanes;
    const EOpcode code = in.opcode->code;
    const bool hasCondition = code != EOpcode::Math && in.GetCondition() != ECondition::None;
    // Without a condition of its own "sel" chooses by the predicate, which then masks nothing.
    if (code != EOpcode::Sel || hasCondition) {
        enabled &= predicate;
    } else if (in.predicate == 0) {
        Refuse("\"sel\" has nothing to choose by");
    }

    const uint32_t holds = alu_.Execute(in, enabled, predicate);
    // Integers are never unordered: a kernel that asks for that keeps the flags that it has just
    // computed.
    const bool isMoot = in.GetCondition() == ECondition::Unordered && in.computesOn == kIntegers;
    if (hasCondition && code != EOpcode::Sel && !isMoot) {
        SetFlags(in, enabled, holds);
    }

    if (in.destination.file == EFile::Architecture && !in.destination.isNull) {
        const uint32_t offset = in.destination.offset[0];
        const uint32_t pointer = CRegisterFile::GetOffset(kInstructionPointer);
        if (offset == pointer && enabled) {
            const uint32_t address = registers_.Read<uint32_t>(pointer);
            if (address % kUnitSize) {
                Refuse("jumps to byte ", address);
            }
            return kernel_.FindInstruction(address / kUnitSize);
        }
        if (offset == CRegisterFile::GetOffset(kControl)) {
            ApplyRoundingMode();
        }
    }
    return current_ + 1;
}

// Writes the registers in which a kernel can read about itself.
void CMachine::UpdateState() {
    registers_.Write(
        CRegisterFile::GetOffset(kInstructionPointer), kernel_.GetPosition(current_) * kUnitSize);
    registers_.Write(CRegisterFile::GetOffset(kChannelEnable), channels_.GetRunning());
}

void CMachine::ApplyRoundingMode() const {
    const uint32_t control = registers_.Read<uint32_t>(CRegisterFile::GetOffset(kControl));
    std::fesetround(kRoundingModes[control >> kRoundingShift & kRoundingMask]);
}

// Answers which channels the predicate lets run. Flags have one bit for each channel of the
// dispatch. On generation 6 a sub-register is a half that serves any sixteen channels; later the
// second half of the channels has the second half of the bits.
uint32_t CMachine::GetPredicate(const SInstruction& in) const {
    if (in.predicate == 0) {
        return ~0u;
    }
    const uint32_t flags = registers_.Read<uint32_t>(
        CRegisterFile::GetOffset(kFlag0) + in.flagRegister * kRegisterSize);
    uint32_t values = flags >> 16 * in.flagSubRegister;
    if (generation_ == kGeneration6) {
        values = (values & 0xFFFF) * 0x10001;
    }

    constexpr uint32_t kNormal = 1;
    if (in.predicate != kNormal) {
        if (in.isAlign16) {
            constexpr uint32_t kFirstComponent = 2, kAnyOfVector = 6;
            values = in.predicate < kAnyOfVector ? Replicate(values, in.predicate - kFirstComponent)
                                                 : Combine(values, 4, in.predicate != kAnyOfVector);
        } else {
            constexpr uint32_t kAnyVertical = 2, kAllVertical = 3, kAnyOfTwo = 4;
            const uint32_t upper = flags >> 16, lower = flags & 0xFFFF;
            if (in.predicate == kAnyVertical) {
                values = lower | upper;
            } else if (in.predicate == kAllVertical) {
                values = lower & upper;
            } else {
                values = Combine(values, 2u << (in.predicate - kAnyOfTwo) / 2, in.predicate % 2);
            }
        }
    }
    return in.invertsPredicate ? ~values : values;
}

void CMachine::SetFlags(const SInstruction& in, uint32_t enabled, uint32_t values) {
    const uint32_t firstChannel =
        generation_ == kGeneration6 ? in.firstChannel % 16 : in.firstChannel;
    const uint32_t shift = 16 * in.flagSubRegister + firstChannel;
    const uint32_t offset = CRegisterFile::GetOffset(kFlag0) + in.flagRegister * kRegisterSize;
    const uint32_t kept = registers_.Read<uint32_t>(offset) & ~(enabled << shift);
    registers_.Write(offset, kept | (values & enabled) << shift);
}

size_t CMachine::Branch(const SInstruction& in) {
    const uint32_t running = channels_.GetRunning();
    // Only channels that the instruction covers can branch; the others run on beside it.
    const uint32_t covered = running & in.GetLanes() << in.firstChannel;
    const size_t near = size_t(in.nearTarget);
    uint32_t holds = GetPredicate(in);
    switch (in.opcode->code) {
    case EOpcode::If:
    case EOpcode::Case:
    case EOpcode::While:
        if (in.GetCondition() != ECondition::None) {
            holds &= alu_.Compare(in, covered >> in.firstChannel) << in.firstChannel;
        }
        if (in.opcode->code != EOpcode::While) {
            return Leave(covered & ~holds, near, near);
        }
        if (!(covered & holds)) {
            return current_ + 1;
        }
        channels_.Park(covered & ~holds, current_ + 1);
        return near;
    case EOpcode::Else:
        return Leave(covered, near, near);
    case EOpcode::Endif:
        return Leave(0, near, near);
    case EOpcode::Break: {
        // From generation 7 on the far target of "break" is the loop's end, and the channel must
        // not loop again there.
        size_t far = size_t(in.farTarget);
        const bool isAtLoopEnd =
            far < kernel_.GetSize() && kernel_[far].opcode->code == EOpcode::While;
        far += generation_ != kGeneration6 && isAtLoopEnd;
        return Leave(covered & holds, far, near);
    }
    case EOpcode::Cont:
    case EOpcode::Halt:
        return Leave(covered & holds, size_t(in.farTarget), near);
    case EOpcode::Jmpi:
        return holds >> in.firstChannel & 1 ? near : current_ + 1;
    case EOpcode::Brd:
    case EOpcode::Brc:
        return BranchFar(in, running & holds);
    case EOpcode::Call:
        return Call(in, running & holds);
    case EOpcode::Ret:
        return Return(in, running & holds);
    default:
        return Fork(in);
    }
}

// Sends channels to where they go on. The thread stays here as long as any channel does.
size_t CMachine::Leave(uint32_t channels, size_t to, size_t near) {
    channels_.Park(channels, to);
    const size_t next = current_ + 1;
    return channels_.GetRunning() || channels_.GetWaitingAt(next) ? next : near;
}

// The execution size of far branches, of calls and of returns counts what they read or write, not
// the channels: all channels that run take part.
size_t CMachine::BranchFar(const SInstruction& in, uint32_t channels) {
    if (in.sources[0].file == EFile::Immediate) {
        return Leave(channels, size_t(in.farTarget), size_t(in.nearTarget));
    }
    const auto read = [&](uint32_t lane) {
        return registers_.Read<int32_t>(alu_.GetAddress(in.sources[0], lane));
    };
    int32_t near = read(0), far = near;
    if (generation_ == kGeneration7) {
        far = in.opcode->code == EOpcode::Brc ? near >> 16 : int16_t(near);
        near = int16_t(near);
    } else {
        far = in.opcode->code == EOpcode::Brc ? read(1) : near;
        if (near % int32_t(kUnitSize) || far % int32_t(kUnitSize)) {
            Refuse("branches by ", near, " and ", far, " bytes");
        }
        near /= int32_t(kUnitSize);
        far /= int32_t(kUnitSize);
    }
    return Leave(channels, kernel_.FindInstruction(int64_t{in.position} + far),
        kernel_.FindInstruction(int64_t{in.position} + near));
}

// Leaves two doublewords for the return: where to go on, and which channels called.
size_t CMachine::Call(const SInstruction& in, uint32_t channels) {
    if (!channels) {
        return current_ + 1;
    }
    if (!in.destination.isNull) {
        registers_.Write(
            alu_.GetAddress(in.destination, 0), kernel_.GetPosition(current_ + 1) * kUnitSize);
        registers_.Write(alu_.GetAddress(in.destination, 1), channels);
    }
    channels_.Park(channels_.GetRunning() & ~channels, current_ + 1);
    return size_t(in.nearTarget);
}

size_t CMachine::Return(const SInstruction& in, uint32_t channels) {
    const uint32_t address = registers_.Read<uint32_t>(alu_.GetAddress(in.sources[0], 0));
    const uint32_t callers = registers_.Read<uint32_t>(alu_.GetAddress(in.sources[0], 1));
    if (address % kUnitSize || !callers) {
        Refuse("returns to byte ", address, " for the channels ", callers);
    }
    const size_t to = kernel_.FindInstruction(address / kUnitSize);
    channels_.Park(channels, to);
    // The thread goes back to the call only when all channels that called have returned.
    return callers & ~channels_.GetWaitingAt(to) ? current_ + 1 : to;
}

// Lets those of sixteen channels run whose bits are set in a mask; the others wait at the target.
// That way a kernel runs its code once for each half of a dispatch that is wider than its
// instructions.
size_t CMachine::Fork(const SInstruction& in) {
    if (in.sources[0].isNull) {
        return current_ + 1;
    }
    constexpr uint32_t kChannels = 0xFFFF;
    const uint32_t mask = registers_.Read<uint16_t>(in.sources[0].offset[0]);
    channels_.Start(mask);
    return Leave(kChannels & ~mask, size_t(in.nearTarget), size_t(in.nearTarget));
}

void CMachine::Wait(const SInstruction& in) {
    const uint32_t counter = alu_.GetAddress(in.destination, 0);
    const uint32_t count = registers_.Read<uint32_t>(counter);
    if (count == 0) {
        Refuse("waits for a notification that nobody has sent");
    }
    registers_.Write(counter, count - 1);
}

bool CMachine::Send(const SInstruction& in) {
    const uint32_t lanes = in.GetLanes();
    const uint32_t running =
        in.ignoresMask ? lanes : channels_.GetRunning() >> in.firstChannel & lanes;
    const uint32_t enabled = running & GetPredicate(in) >> in.firstChannel;
    const bool endsThread = in.words[field::kEndsThread];
    if (!enabled && !endsThread) {
        return false;
    }

    const uint32_t descriptor = in.sources[1].file == EFile::Immediate
                                    ? in.immediate[0]
                                    : registers_.Read<uint32_t>(CRegisterFile::GetOffset(kAddress));
    const uint32_t length = descriptor >> 25 & 0xF;
    const uint32_t responseLength = descriptor >> 20 & 0x1F;
    const SOperand& from = in.sources[0];
    const uint32_t end = CRegisterFile::GetOffset(
        from.file == EFile::Message ? SRegister{EFile::Architecture, 0} : M(0));
    if (length == 0 || from.offset[0] + length * kRegisterSize > end) {
        Refuse("a message of ", length, " registers");
    }
    if (responseLength &&
        (in.destination.isNull || in.destination.offset[0] + responseLength * kRegisterSize >
                                      CRegisterFile::GetOffset(M(0)))) {
        Refuse("no room for a response of ", responseLength, " registers");
    }
    if (!handler_ && !endsThread) {
        Refuse("a message to shared function ", uint32_t{in.function}, " and no send handler");
    }
    if (handler_) {
        // The message is copied, because the response may go to the registers that it comes from.
        std::array<uint8_t, 16 * kRegisterSize> payload;
        std::memcpy(payload.data(), registers_.GetBytes(from.offset[0]), length * kRegisterSize);
        handler_({.function = in.function,
            .descriptor = descriptor,
            .endsThread = endsThread,
            .channels = enabled << in.firstChannel,
            .firstChannel = in.firstChannel,
            .instruction = current_,
            .payload = std::span(payload).first(length * kRegisterSize),
            .response = {
                registers_.GetBytes(in.destination.offset[0]), responseLength * kRegisterSize}});
    }
    return endsThread;
}

} // namespace eu
