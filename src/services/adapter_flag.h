// The bits by which the kernel-mode driver describes its adapter, each named once, in the order in
// which they stand in its information block. The list is long and grows: include it in source
// files, not in headers.
#pragma once

#include <cstdint>

// A flag is a bit of a 32-bit word; words count from the start of the block.
enum class EAdapterFlag : uint32_t {
    // The smaller model, with half the execution units and half the URB.
    HalfConfiguration = 8 * 32 + 19,
    // The model with two execution units.
    SmallestConfiguration = 9 * 32 + 1,
    // Each stage of generation 7 runs at most thirty threads.
    FewThreads = 10 * 32 + 17,
    // The display can show an overlay.
    Overlay = 13 * 32 + 1,
    // Overlays cannot be shown on a rotated display.
    OverlayWithoutRotation = 13 * 32 + 23,
    // Overlay surfaces are synchronised between GPU contexts.
    OverlaySync = 15 * 32 + 12,
    // What the 3D pipeline offers to applications.
    ShaderModel3 = 16 * 32 + 3,
    FloatFormats = 16 * 32 + 4,
    MultipleRenderTargets = 16 * 32 + 5,
    HardwareVertexProcessing = 16 * 32 + 6,
    OcclusionQueries = 16 * 32 + 7,
    // The video processor of DXVA-HD is offered.
    HighDefinitionVideoProcessing = 22 * 32 + 4,
    // Vertex fetch reads 64 bytes ahead, and keeps what it has read.
    PadUploadedVertices = 26 * 32 + 14,
    // With several samples, shaders below model 2 take their coordinates at the centroid.
    CentroidTexCoords = 26 * 32 + 16,
    // The sampler can filter shadow maps by itself.
    ShadowFilter = 26 * 32 + 31,
    // A thread's scratch memory is told in steps of 1 KiB, not in powers of two.
    LinearScratchSizes = 31 * 32 + 29,
    // Formats with channels of 16 and 32 bits are not offered.
    NoWideFormats = 32 * 32 + 1,
    // The sampler does not keep the layer of an array within its limit.
    ClampArraySlice = 32 * 32 + 23,
    // Generation 6 runs at most 24 pixel threads.
    FewPixelThreads = 32 * 32 + 26,
    // A load from a layer that a multisampled surface lacks must be sent outside it.
    GuardMultisampledArrays = 32 * 32 + 30,
    // With several render targets the first one's write carries its alpha twice, too.
    AlphaWithEveryTarget = 33 * 32 + 1,
    // Pushed constants fill an even number of registers.
    EvenPushConstants = 33 * 32 + 2,
    // The cosine of an angle next to 0 does not come out as 1.
    ExactCosineOfSmallAngles = 33 * 32 + 4,
    // A render-target write with a depth needs the pixel mask in its header.
    HeaderWithDepthWrites = 33 * 32 + 5,
    // Powers are computed as exp2(log2(x) * y).
    ExpandPower = 33 * 32 + 6,
    // A send whose payload was just written through an indirect source needs a thread switch.
    SwitchAfterIndirectPayload = 33 * 32 + 11,
    // Instructions with three sources read replicated values from registers of their own.
    KeepReplicatedOperands = 33 * 32 + 15,
    // The sampler is never told to leave components out.
    SampleAllComponents = 33 * 32 + 16,
    // Writes to texels go out one by one.
    TypedWritesByChannel = 33 * 32 + 20,
    // What typed messages answer for pixels that are not drawn must not be used.
    KeepUndrawnTypedLoads = 33 * 32 + 21,
    // Memory messages that answer are for eight channels.
    SplitMemoryLoads = 33 * 32 + 23,
    // Loads of single samples take no texel offsets.
    NoMultisampledOffsets = 33 * 32 + 26,
    // Scratch access needs the base recomputed from the thread's payload.
    RecalculateScratchBase = 33 * 32 + 30,
    // The centroid of a pixel that is not covered is undefined: its centre stands in.
    PatchUnlitCentroids = 33 * 32 + 31,
    // A fraction may come out as -0.
    AbsoluteFraction = 34 * 32 + 1,
    // The fraction of a tiny negative number comes out as 1.
    ClampFraction = 34 * 32 + 2,
    // Signed bit fields are extracted by shifts.
    ExpandSignedBitFieldExtract = 34 * 32 + 4,
    // Pixel kernels add texel offsets to the coordinates themselves.
    KernelAddsTexelOffsets = 34 * 32 + 6,
    // Each register of a compute thread's numbers holds two values.
    PackedThreadIds = 34 * 32 + 7,
    // Pre-transformed vertices are clipped only when a vertex shader hands them on.
    ClipTransformedVerticesByShader = 34 * 32 + 8,
    // Kernels with functions begin with a call.
    CallBeforeLastInstruction = 34 * 32 + 12,
    // The sampler names a number of layers for surfaces that are no arrays.
    ClearUnusedResourceSize = 34 * 32 + 15,
    // Sixteen channels are compared in two halves.
    SplitComparisons = 34 * 32 + 26,
    // Atomic additions of all channels to one place are made once, with their sum.
    AddUniformAtomicsOnce = 34 * 32 + 29,
    // Constants may be read through the sampler.
    SamplerConstantLoad = 34 * 32 + 30,
    // Pixel kernels may compare a depth texture themselves.
    EmulateSamplerComparison = 34 * 32 + 31,
    // A comparison that writes the null register needs a thread switch.
    SwitchOnNullCompare = 35 * 32 + 3,
    // The binding table of a geometry shader has the entry of a stream output even without one.
    AlwaysBindStreamOutput = 37 * 32 + 14,
    // The data port reads constants through the sampler's cache: scattered ones, or all.
    ScatteredConstantsThroughSampler = 39 * 32 + 26,
    ConstantsThroughSampler = 39 * 32 + 27,
    // Binding-table entries 0, 16, 32 ... stay empty.
    SpacedBindingTable = 41 * 32 + 31,
    // The sampler answers 2 for a surface of four samples.
    SampleCodeTwoMeansFour = 42 * 32 + 5,
    // Its codes for the numbers of samples begin at 1.
    SampleCodesFromOne = 42 * 32 + 6,
    // Generation 6 needs at least six pixel threads.
    MorePixelThreadsAtLeast = 42 * 32 + 17,
    // Generation 6 runs at most 29 geometry threads.
    FewGeometryThreads = 42 * 32 + 20,
    // The code below that of two samples stands for none.
    UnusedSampleCodeMeansNone = 44 * 32 + 1,
    // The first register of the payload stays as it is until the thread ends.
    KeepThreadHeader = 44 * 32 + 31,
};
