// From generation 7 on messages are made in general registers, so the first of those are saved
// first, in a message with r0 as its header. Later messages have r1 as header, and r4 while the
// architecture registers are saved.
#include "dovr3d/compiler/kernels/programs/system_routine/routine_writer.h"

namespace Dovr3D {

namespace {

using namespace EURegister;

constexpr uint32_t kSize = CRoutineWriter::kRegisterSize;
constexpr uint32_t kBlock = CRoutineWriter::kMostRegisters;

// The save area begins with the general registers.
enum EOffset : uint32_t {
    kAtAddress = 4096,
    kAtFlags = 4128, // the flags; the last doubleword tells which channels are switched on
    kAtState = 4160,
    kAtControl = 4192,
    kAtInstructionPointer = 4224,
    kAtNotification = 4256,
    kAtDependency = 4288,
    kAtAccumulators = 4320,
    kAtTimestamp = 4384,
    kSaveSize = 4416,
};
constexpr uint32_t kFillSize = 0x40000;

constexpr SNativeOperand R(uint32_t number, EUType type = EUType::UD) {
    return GeneralRegister(number, type);
}
constexpr SNativeOperand kSecondAccumulator = ArchitectureRegister(kAccumulator + 1, EUType::F);

void SaveGeneralRegisters(CRoutineWriter& w) {
    // The first message needs its offset in doubleword 2 of r0. What stood there waits in
    // doubleword 4 meanwhile.
    const SNativeOperand headerOffset = R(0).Skip(2), kept = R(0).Skip(4);
    w.Move(kept, headerOffset, 1);
    w.LocateArea(headerOffset, kSaveSize);
    w.Write(R(0), kBlock, kSize, headerOffset);
    w.Move(R(1), R(0));
    w.LocateArea(R(1).Skip(2), kSaveSize);
    w.Move(headerOffset, kept, 1);
    w.MarkAllReasons();
    w.Move(R(2), R(0));
    w.Write(R(1), 1, 0, R(1).Skip(2));

    w.LocateArea(w.Offset(), kSaveSize);
    for (uint32_t reg = kBlock; reg < w.GetGeneralRegisterCount(); reg += kBlock) {
        w.Move(R(2), R(reg), 16);
        w.Move(R(4), R(reg + 2), 16);
        w.Write(R(1), kBlock, reg * kSize);
    }
}

void SaveArchitecture(CRoutineWriter& w) {
    const SNativeOperand header = R(4), data = R(5);
    const auto save = [&](uint32_t reg, uint32_t count, uint32_t offset) {
        w.Move(data, ArchitectureRegister(reg), count);
        w.Write(header, 1, offset);
    };
    const auto saveOneByOne = [&](uint32_t reg, uint32_t offset) {
        for (uint32_t i = 0; i < 3; ++i)
            w.Move(data.Skip(i), ArchitectureRegister(reg).Skip(i), 1);
        w.Write(header, 1, offset);
    };
    saveOneByOne(kControl, kAtControl);
    save(kState, 4, kAtState);
    save(kInstructionPointer, 1, kAtInstructionPointer);
    saveOneByOne(kNotification, kAtNotification);
    save(kAddress, 8, kAtAddress);
    w.Move(data, ArchitectureRegister(kAccumulator));
    w.Move(R(6, EUType::F), kSecondAccumulator);
    w.Write(header, 2, kAtAccumulators);

    w.Move(data, ArchitectureRegister(kFlag), 1);
    w.Move(data.Skip(1), ArchitectureRegister(kFlag + 1), 1);
    w.BeginChannelTest();
    for (const uint32_t half : {0, 1}) {
        w.TestChannels(half);
        w.Move(R(6, EUType::UW).Skip(half), ArchitectureRegister(kFlag, EUType::UW).Skip(half), 1);
    }
    w.Move(data.Skip(7), R(6), 1);
    w.Write(header, 1, kAtFlags);
    save(kThreadDependency, 8, kAtDependency);
    save(kTimestamp, 8, kAtTimestamp);
}

void RestoreArchitecture(CRoutineWriter& w) {
    w.Read(R(1), R(4), 2, kAtAccumulators);
    w.Move(ArchitectureRegister(kAccumulator), R(4));
    w.Move(kSecondAccumulator, R(5, EUType::F));
    w.Read(R(1), R(4), 1, kAtFlags);
    w.Move(ArchitectureRegister(kFlag), R(4), 1);
    w.Move(ArchitectureRegister(kFlag + 1), R(4).Skip(1), 1);
    w.Read(R(1), R(4), 1, kAtAddress);
    w.Move(ArchitectureRegister(kAddress), R(4));
    // The control register tells where the thread goes on.
    w.Read(R(1), R(4), 1, kAtControl);
    w.Move(ArchitectureRegister(kControl).Skip(2), R(4).Skip(2), 1);
}

} // namespace

uint32_t WriteVorn7Routine(CRoutineWriter& w) {
    w.Enter();
    SaveGeneralRegisters(w);
    SaveArchitecture(w);

    // The writes below are not answered. To wait for them, the last block is read again: a read
    // comes after all writes before it.
    w.LocateFillArea(kSaveSize, kFillSize);
    for (uint32_t offset = 0; offset < kFillSize; offset += kBlock * kSize)
        w.Write(R(1), kBlock, offset);
    w.Read(R(1), R(4), 1, kFillSize - kBlock * kSize);
    w.Touch(R(4));
    w.WaitForDebugger();

    w.LocateArea(w.Offset(), kSaveSize);
    RestoreArchitecture(w);
    for (uint32_t reg = kBlock; reg < w.GetGeneralRegisterCount(); reg += kBlock)
        w.Read(R(1), R(reg), kBlock, reg * kSize);
    w.Read(R(1), R(1), kBlock, kSize);
    w.Touch(R(4));
    w.Read(R(0), R(0), 1, 0);
    w.Touch(R(0));
    w.Leave();
    return kSaveSize + kFillSize;
}

} // namespace Dovr3D
