// How the hardware starts the threads of a geometry, hull, domain or compute program: what the
// state processor reads of such a program beside what every program has. The stage's program
// derives CStageKernelProgram and fills the record while it compiles.
//
// Sizes in the URB count 32 bytes.
#pragma once

#include <array>
#include <cstdint>

#include "dovr3d/compiler/kernels/programs/kernel_program.h"

namespace Dovr3D {

struct SGeometryDispatch {
    uint32_t firstPayloadRegister = 0;
    // The hardware puts the vertices of a strip in order, and leaves out the adjacent ones.
    bool reordersVertices = false;
    bool dropsAdjacency = false;
    // Generation 6: the payload has the indices at which stream output goes on.
    bool readsStreamOutputIndex = false;

    // ---- From generation 7 on
    bool pullsInputs = false;
    bool needsUrbTail = false;
    // The control data before the vertices names their streams, not the cuts between them.
    bool controlsStreams = false;
    uint32_t controlDataSize = 0;
    // The size of an output vertex, in rows of 16 bytes: first for the kernel that only streams
    // out, then for the one that draws.
    std::array<uint32_t, 2> outputVertexSizes{1, 1};
    // The dispatch mode, as the hardware numbers it.
    uint32_t dispatchMode = 0;
    uint32_t defaultStream = 0;
};

struct SHullDispatch {
    uint32_t firstPayloadRegister = 0;
    uint32_t instanceCount = 1;
    bool pullsInputs = false;
    bool needsUrbTail = false;
    uint32_t inputControlPointCount = 0;
    // A patch has the program's output entry once for each of these points, and then its constants.
    uint32_t outputControlPointCount = 0;
    uint32_t patchConstantLength = 0;
    // What the shader declares for the tessellator.
    uint32_t domain = 0;
    uint32_t partitioning = 0;
    uint32_t outputTopology = 0;
};

struct SDomainDispatch {
    uint32_t firstPayloadRegister = 0;
    bool computesW = true;
};

struct SComputeDispatch {
    // The channels of a thread: 8, 16 or 32.
    uint32_t simdWidth = 0;
    // How many hardware threads a group has, and the numbers of the last ones along x, y and z.
    uint32_t threadsPerGroup = 0;
    std::array<uint32_t, 3> threadCounterMaximums{};
    // How many registers the payload of each thread has: the offsets of the group memory that the
    // dispatch places, its constants, then the numbers of its channels.
    uint32_t payloadRegisterCount = 0;
    bool needsGroupBarrier = false;
    uint32_t barrierRegister = 0;
    uint32_t barrierByte = 0;
    uint32_t sharedMemorySize = 0; // in bytes
};

template <class Dispatch>
class CStageKernelProgram : public CVorn6KernelProgram {
public:
    const Dispatch& GetDispatch() const { return dispatch_; }

protected:
    using CVorn6KernelProgram::CVorn6KernelProgram;

    Dispatch dispatch_;
};

using CGeometryKernelProgram = CStageKernelProgram<SGeometryDispatch>;
using CHullKernelProgram = CStageKernelProgram<SHullDispatch>;
using CDomainKernelProgram = CStageKernelProgram<SDomainDispatch>;
using CComputeKernelProgram = CStageKernelProgram<SComputeDispatch>;

} // namespace Dovr3D
