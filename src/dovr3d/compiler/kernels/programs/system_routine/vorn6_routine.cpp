// Generation 6 sends from its message registers, so those are saved first. m0 is the header of
// nearly every message, and is lost.
#include "dovr3d/compiler/kernels/programs/system_routine/routine_writer.h"

namespace Dovr3D {

namespace {

using namespace EURegister;

constexpr uint32_t kSize = CRoutineWriter::kRegisterSize;
constexpr uint32_t kBlock = CRoutineWriter::kMostRegisters;

// The save area begins with r0 and the message registers.
enum EOffset : uint32_t {
    kAtGeneral = 768,
    kAtAddress = 4864,
    kAtFlags = 4896, // the flags; the last doubleword tells which channels are switched on
    kAtState = 4928,
    kAtControl = 4960,
    kAtInstructionPointer = 4992,
    kAtNotification = 5024,
    kAtDependency = 5056,
    kAtAccumulators = 5088,
    kSaveSize = 5152,
};
constexpr uint32_t kFillSize = 16384;

constexpr SNativeOperand R(uint32_t number) {
    return GeneralRegister(number);
}

void SaveMessageRegisters(CRoutineWriter& w) {
    w.Move(w.Message(0), R(0));
    w.LocateArea(w.Offset(), kSaveSize);
    w.Write(w.Message(0), kBlock, kSize);
    w.Move(w.Message(1), R(0));
    w.Write(w.Message(0), 1, 0);
    // Saves the other message registers. Each message needs one of them as its header, and takes
    // one that has been saved already.
    constexpr std::pair<uint32_t, uint32_t> kRuns[] = {
        {4, 4}, {8, 4}, {12, 4}, {16, 4}, {20, 2}, {22, 1}};
    for (const auto& [header, count] : kRuns) {
        w.Move(w.Message(header), R(0));
        w.Write(w.Message(header), count, (header + 1) * kSize);
    }
}

void SaveArchitecture(CRoutineWriter& w) {
    const SNativeOperand header = w.Message(0), data = w.Message(1);
    const auto save = [&](uint32_t reg, uint32_t offset) {
        w.Move(data, ArchitectureRegister(reg));
        w.Write(header, 1, offset);
    };
    w.Move(data, ArchitectureRegister(kAccumulator));
    w.Move(w.Message(2), ArchitectureRegister(kAccumulator + 1));
    w.Write(header, 2, kAtAccumulators);
    save(kAddress, kAtAddress);
    save(kControl, kAtControl);

    w.Move(data, ArchitectureRegister(kFlag));
    w.BeginChannelTest();
    w.TestChannels(0);
    w.Move(R(4), ArchitectureRegister(kFlag), 1);
    w.Move(data.Skip(7), R(4), 1);
    w.Write(header, 1, kAtFlags);

    save(kNotification, kAtNotification);
    save(kState, kAtState);
    save(kInstructionPointer, kAtInstructionPointer);
    save(kThreadDependency, kAtDependency);
}

void SaveGeneralRegisters(CRoutineWriter& w) {
    for (uint32_t reg = 0; reg < w.GetGeneralRegisterCount(); reg += kBlock) {
        w.Move(w.Message(1), R(reg), 16);
        w.Move(w.Message(3), R(reg + 2), 16);
        w.Write(w.Message(0), kBlock, kAtGeneral + reg * kSize);
    }
}

void RestoreMessageRegisters(CRoutineWriter& w) {
    for (const uint32_t first : {1, 5, 9, 12, 16, 20}) {
        w.Read(w.Message(0), R(4), kBlock, first * kSize);
        w.Move(w.Message(first), R(4), 16);
        w.Move(w.Message(first + 2), R(6), first == 9 ? 8 : 16);
    }
}

} // namespace

uint32_t WriteVorn6Routine(CRoutineWriter& w) {
    const SNativeOperand header = w.Message(0);
    w.Enter();
    SaveMessageRegisters(w);
    // The general registers are saved first, before the test of the channels takes r4.
    SaveGeneralRegisters(w);
    SaveArchitecture(w);
    w.MarkAllReasons();
    w.Move(w.Message(1), R(0));
    w.LocateArea(w.Offset(), kSaveSize);
    w.Write(header, 1, kAtGeneral);

    w.LocateFillArea(kSaveSize, kFillSize);
    for (uint32_t offset = 0; offset < kFillSize; offset += kBlock * kSize) {
        const bool isLast = offset + kBlock * kSize == kFillSize;
        w.Write(header, kBlock, offset, w.Offset(), isLast ? R(4) : NullRegister());
    }
    w.Touch(R(4));
    w.WaitForDebugger();

    w.LocateArea(w.Offset(), kSaveSize);
    RestoreMessageRegisters(w);
    for (uint32_t reg = 2 * kBlock; reg < w.GetGeneralRegisterCount(); reg += kBlock)
        w.Read(header, R(reg), kBlock, kAtGeneral + reg * kSize);
    w.Read(header, R(4), 1, kAtAddress);
    w.Move(ArchitectureRegister(kAddress), R(4));
    w.Read(header, R(4), 1, kAtFlags);
    w.Move(ArchitectureRegister(kFlag), R(4));
    // The control register tells where the thread goes on.
    w.Read(header, R(4), 1, kAtControl);
    w.Move(ArchitectureRegister(kControl).Skip(2), R(4).Skip(2), 1);
    w.Read(header, R(4), kBlock, kAtGeneral + 4 * kSize);
    w.Touch(R(7));
    w.Read(header, R(0), kBlock, kAtGeneral);
    w.Touch(R(3));
    w.Touch(R(0));
    w.Leave();
    return kSaveSize + kFillSize;
}

} // namespace Dovr3D
