// The kinds of low-level instructions. A kind names the class of an instruction, its family of
// opcodes, and the record that describes it to value numbering.
#pragma once

#include <cstdint>

namespace Dovr3D {

enum class EInstructionKind : uint32_t {
    DataMovement = 0,
    Join = 1,
    Split = 2,
    FlowControl = 3,
    Function = 4,
    EndOfThread = 5,
    Sync = 6,
    ChannelParallelAlu = 7,
    ChannelParallelComparison = 8,
    ChannelParallelSample = 9,
    ChannelParallelLoadVorn6 = 10,
    ChannelParallelLoadVorn7 = 11,
    UrbAccess = 12,
    UrbMessageHeader = 13,
    ControlPointHandle = 14,
    ChannelSerialAlu = 15,
    ChannelSerialComparison = 16,
    ChannelSerialSample = 17,
    ChannelSerialStoreVorn6 = 18,
    DoublePrecisionJoin = 20,
    DoublePrecisionSplit = 21,
    ChannelSerialLoadVorn6 = 22,
    ChannelSerialLoadVorn7 = 23,
    ChannelSerialStoreVorn7 = 24,
    VertexUrbWrite = 26,
    PixelAlu = 27, // also attribute evaluation
    RenderTargetWrite = 28,
    Init = 29,
    Label = 30,
    Phi = 32,
    GeometryAlu = 33,
    GeometryDataContainer = 34,
    StreamOutputWrite = 35,
    GeometryUrbWrite = 36,
    ComputeAlu = 37,
    ComputeControl = 38,
    ComputePointer = 39,
    HullAlu = 40,
    GeometryUrbHeader = 42,
    GeometryInstanceId = 43,
    RegisterIndex = 44,
    Debug = 45,
    KernelTrace = 46,
};

} // namespace Dovr3D
