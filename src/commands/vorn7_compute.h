// The commands of the compute pipeline, and the record that describes its kernel.
#pragma once

#include "commands/field.h"

namespace V6HDL::Vorn7 {

struct ConfigureComputeFrontEnd : PipelineCommand<0x7000, 8> {
    static constexpr Offset kScratch{1, 31, 10};
    static constexpr Field<> kScratchSize{1, 3, 0};
    static constexpr Field<> kLastThread{2, 31, 16};
    static constexpr Field<> kUrbEntryCount{2, 15, 8};
    // The sizes of a URB entry and of the memory for constants, both in registers.
    static constexpr Field<> kUrbEntrySize{4, 31, 16};
    static constexpr Field<> kConstantSpaceLess1{4, 15, 0};

    constexpr ConfigureComputeFrontEnd() { words[2] = 0x44; }
};

// Loads constants or descriptors from a range of the dynamic heap. Offset and length are in bytes.
template <uint32_t Number>
struct LoadComputeState : PipelineCommand<Number, 4> {
    static constexpr Field<> kLength{2, 16, 0};
    static constexpr Word<> kOffset{3};
};
using LoadComputeConstants = LoadComputeState<0x7001>;
using LoadComputeDescriptors = LoadComputeState<0x7002>;

struct FlushComputeState : PipelineCommand<0x7004, 2> {};

struct ComputeDescriptor : Record<8> {
    static constexpr uint32_t kAlignment = 32;

    static constexpr Offset kKernel{0, 31, 6};
    static constexpr Offset kSamplers{2, 31, 5};
    static constexpr Field<> kSamplerGroups{2, 4, 2};
    static constexpr Offset kBindingTable{3, 31, 5};
    static constexpr Field<> kPrefetchedSurfaces{3, 4, 0};
    // How many registers of constants each thread gets.
    static constexpr Field<> kConstantLength{4, 31, 16};
    static constexpr Field<> kConstantOffset{4, 15, 0};
    static constexpr Field<> kBarrierRegister{5, 31, 24};
    static constexpr Flag kBarrier{5, 21};
    // The memory that a thread group shares, in units of 4 KiB.
    static constexpr Field<> kGroupMemory{5, 20, 16};
    static constexpr Field<> kBarrierByte{5, 15, 8};
    static constexpr Field<> kThreadsAtBarrier{5, 7, 0};

    constexpr ComputeDescriptor() { Set(kBarrierByte, 0xFF); }
};

struct DispatchThreadGroups : PipelineCommand<0x7105, 11> {
    // The GPU reads the counts of groups from registers.
    static constexpr Flag kIndirect{0, 10};
    static constexpr Flag kPredicated{0, 8};
    // How many channels a thread has: 8, doubled so many times.
    static constexpr Field<> kWidthCode{2, 31, 30};
    // The number of the group's last hardware thread along x, y or z.
    static constexpr Field<> LastThread(uint32_t axis) { return {2, 8 * axis + 5, 8 * axis}; }
    static constexpr Word<> FirstGroup(uint32_t axis) { return Word<>{3 + 2 * axis}; }
    static constexpr Word<> GroupCount(uint32_t axis) { return Word<>{4 + 2 * axis}; }
    // Which channels run in a group's last thread along x, and in the last along y.
    static constexpr Word<> kRightMask{9};
    static constexpr Word<> kBottomMask{10};
};

} // namespace V6HDL::Vorn7
