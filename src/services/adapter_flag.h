// The bits by which the kernel-mode driver describes its adapter, each named once, in the order in
// which they stand in its information block. The list is long and grows: include it in source
// files, not in headers.
#pragma once

#include <cstdint>

// A flag is a bit of a 32-bit word; words count from the start of the block. Each comment tells
// what holds, or what the driver has to do, when the flag is set.
enum class EAdapterFlag : uint32_t {
    // The video engine decodes and encodes without kernels.
    MultiFormatEngine = 8 * 32 + 14,
    // The smaller model, with half the execution units and half the URB.
    HalfConfiguration = 8 * 32 + 19,
    // A fast depth clear needs every slice to begin at a multiple of four rows.
    AlignedFastDepthSlices = 8 * 32 + 20,
    // The larger model.
    FullConfiguration = 8 * 32 + 21,
    // The register that knows of the hull stage is written through its first address: always, or
    // on the smaller model.
    SamplerRegisterForAllSlices = 8 * 32 + 22,
    HalfSamplerRegisterForAllSlices = 8 * 32 + 24,
    // The models of generation 7.5, by the slices that share their threads.
    OneSlice = 8 * 32 + 29,
    TwoSlices = 8 * 32 + 30,
    FourSlices = 8 * 32 + 31,
    // The model with two execution units.
    SmallestConfiguration = 9 * 32 + 1,
    DesktopCompositorHardware = 10 * 32 + 14,
    // Each stage of generation 7 runs at most thirty threads.
    FewThreads = 10 * 32 + 17,
    // The deinterlacer of generation 7 always writes whole blocks.
    NoPartialDeinterlace = 12 * 32 + 1,
    // The display can show an overlay.
    Overlay = 13 * 32 + 1,
    MediaResetSetting = 13 * 32 + 7,
    // The video engine takes batches on a GPU context of its own.
    VideoEngineContext = 13 * 32 + 8,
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
    // The adapter is sold for design applications, which get their layers.
    Workstation = 16 * 32 + 16,
    MediaStateNotification = 18 * 32 + 22,
    LargeVideoHandling = 18 * 32 + 31,
    XvyccOutput = 20 * 32 + 11,
    FieldAdaptiveDeinterlace = 21 * 32 + 0,
    EdgeFilteringDeinterlace = 21 * 32 + 2,
    // What the decoders offer.
    DecodesToNv12 = 21 * 32 + 4,
    DecodeAvcMoComp = 21 * 32 + 5,
    DecodeAvcIdct = 21 * 32 + 6,
    DecodePrivateAvcVld = 21 * 32 + 7,
    DecodeAvcFilmGrain = 21 * 32 + 8,
    DecodeStatusReports = 21 * 32 + 9,
    DecodeAvcLongSlices = 21 * 32 + 10,
    DecodeAvcShortSlices = 21 * 32 + 11,
    DecodeAvcVariant = 21 * 32 + 12,
    DecodeAvcMultiview = 21 * 32 + 13,
    DecodeWmv9MoComp = 21 * 32 + 14,
    DecodeWmv9Idct = 21 * 32 + 15,
    DecodeVc1MoComp = 21 * 32 + 16,
    DecodeVc1Idct = 21 * 32 + 17,
    DecodePrivateVc1 = 21 * 32 + 18,
    DecodeSecondPrivateVc1 = 21 * 32 + 19,
    DecodeVc1Vld = 21 * 32 + 20,
    DecodeMpeg2MoComp = 21 * 32 + 21,
    DecodeMpeg2Idct = 21 * 32 + 22,
    DecodeMpeg2Vld = 21 * 32 + 23,
    // An MPEG-2 decoder follows the control panel.
    Mpeg2Settings = 21 * 32 + 24,
    DecodeJpeg = 21 * 32 + 25,
    // The GPU contexts of a decoder wait for each other.
    MediaSemaphores = 21 * 32 + 26,
    FilmModeDetection = 21 * 32 + 28,
    // What video processing has kernels for.
    HighQualityScaling = 21 * 32 + 29,
    PolyphaseScaling = 21 * 32 + 30,
    SmallFrameDenoise = 22 * 32 + 2,
    SmallFrameDetail = 22 * 32 + 3,
    // The video processor of DXVA-HD is offered.
    HighDefinitionVideoProcessing = 22 * 32 + 4,
    NonLinearStretch = 22 * 32 + 5,
    Vc1DecodesToNv12 = 22 * 32 + 19,
    Mpeg2DecodesToNv12 = 22 * 32 + 20,
    // Large frames get a cheaper deinterlacer.
    FastDeinterlace = 22 * 32 + 22,
    // The sampler denoises frames of any size, and deinterlaces with the frame before.
    SamplerDenoise = 22 * 32 + 23,
    ReferenceDeinterlace = 22 * 32 + 24,
    ChromaDenoise = 22 * 32 + 25,
    // The adaptive scaler; it can sharpen, and do so on large frames too.
    AdaptiveScaler = 22 * 32 + 26,
    ScalerSharpness = 22 * 32 + 27,
    LargeFrameSharpness = 22 * 32 + 28,
    // The media objects of a render pass are kept in a second-level batch.
    KeptMediaBatches = 22 * 32 + 29,
    // Generation 5 deinterlaces the field before the one that is shown, too.
    PreviousFieldDeinterlace = 22 * 32 + 30,
    AvcEncode = 22 * 32 + 31,
    SuperHme = 23 * 32 + 0,
    Mpeg2Encode = 23 * 32 + 1,
    FurtherEncode = 23 * 32 + 2,
    Mpeg2SearchOnly = 23 * 32 + 2,
    // A blit waits for the other GPU contexts that use its source.
    BlitsWaitForOtherContexts = 23 * 32 + 3,
    ColorControl = 23 * 32 + 4,
    GamutCompression = 23 * 32 + 5,
    // The video-processing sub-device prepares frames for an encoder, and copies decoded ones.
    PreProcessing = 23 * 32 + 6,
    FastCopy = 23 * 32 + 7,
    // Video processing manages 30 frames a second, not 60.
    HalfRateProcessing = 23 * 32 + 8,
    MediaHardwareContext = 23 * 32 + 9,
    StandaloneKernels = 23 * 32 + 10,
    // The deinterlacer can walk over a frame by itself.
    DeinterlaceWalker = 23 * 32 + 11,
    EncodeWalker = 23 * 32 + 12,
    FrameRateConversion = 23 * 32 + 13,
    ImageStabilization = 23 * 32 + 14,
    ProcessingModeRequests = 23 * 32 + 15,
    KernelExecution = 23 * 32 + 16,
    DesktopCompositor = 23 * 32 + 17,
    FilterPlugins = 23 * 32 + 18,
    ExtendedRateControl = 23 * 32 + 19,
    // Without a depth buffer the render target stands in as one.
    AlwaysBindDepthView = 31 * 32 + 8,
    // A thread's scratch memory is told in steps of 1 KiB, not in powers of two.
    LinearScratchSizes = 31 * 32 + 29,
    // Formats with channels of 16 and 32 bits are not offered.
    NoWideFormats = 32 * 32 + 1,
    // The results of the vertex stage must not be used again.
    NoVertexCache = 32 * 32 + 10,
    // The size of the constants is told twice.
    RepeatConstantUrbState = 32 * 32 + 11,
    // What hierarchical depth cannot be used for: fast clears, anything, pixels that may be
    // discarded, smooth lines.
    NoFastDepthClears = 32 * 32 + 16,
    NoHierarchicalDepth = 32 * 32 + 17,
    NoHierarchicalDepthWithDiscards = 32 * 32 + 18,
    NoHierarchicalDepthWithSmoothLines = 32 * 32 + 19,
    // A fast depth clear must be waited for.
    StallAfterFastDepthClear = 32 * 32 + 21,
    // The sampler does not keep the layer of an array within its limit.
    ClampArraySlice = 32 * 32 + 23,
    // Generation 7 runs at most eight pixel threads.
    EightPixelThreads = 32 * 32 + 25,
    // Generation 6 runs at most 24 pixel threads.
    FewPixelThreads = 32 * 32 + 26,
    // With several samples the pixel kernel runs for each.
    NoPerPixelDispatch = 32 * 32 + 27,
    // An alpha test stands in for alpha to coverage: with one sample, with four.
    AlphaTestForSingleSampleCoverage = 32 * 32 + 28,
    AlphaTestForMultisampleCoverage = 32 * 32 + 29,
    // A load from a layer that a multisampled surface lacks must be sent outside it.
    GuardMultisampledArrays = 32 * 32 + 30,
    // Alpha to coverage is not dithered.
    NoCoverageDither = 32 * 32 + 31,
    // The pixel stage is never told that blending reads a second colour.
    NoTwoSourceBlend = 33 * 32 + 0,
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
    // Every flush of generation 6 waits for all earlier work.
    StallWithEveryFlush = 33 * 32 + 7,
    // A resolve into one row less reads less of its source.
    ScaleResolveOfOddHeight = 33 * 32 + 8,
    // The geometry stage leaves more threads to the pixel stage.
    FewGeometryThreadsWhileRasterizing = 33 * 32 + 10,
    // A send whose payload was just written through an indirect source needs a thread switch.
    SwitchAfterIndirectPayload = 33 * 32 + 11,
    // Earlier work must end before the kind of positions is set.
    StallOnPositionMode = 33 * 32 + 12,
    // Small depth buffers with stencil may have hierarchical depth in all their levels.
    HierarchicalDepthWithStencilLevels = 33 * 32 + 13,
    // Eight stores follow a flush of all caches.
    StoresAfterCompleteFlush = 33 * 32 + 14,
    // Instructions with three sources read replicated values from registers of their own.
    KeepReplicatedOperands = 33 * 32 + 15,
    // The sampler is never told to leave components out.
    SampleAllComponents = 33 * 32 + 16,
    // A register says whether the pixel stage has more than sixteen attributes.
    AttributeCountRegister = 33 * 32 + 17,
    // A flush of read caches must follow one that writes.
    WriteBeforeReadCacheFlush = 33 * 32 + 18,
    // Every fourth flush of generation 7 waits for all earlier work.
    StallEveryFourthFlush = 33 * 32 + 19,
    // Writes to texels go out one by one.
    TypedWritesByChannel = 33 * 32 + 20,
    // What typed messages answer for pixels that are not drawn must not be used.
    KeepUndrawnTypedLoads = 33 * 32 + 21,
    // Memory messages that answer are for eight channels.
    SplitMemoryLoads = 33 * 32 + 23,
    // A geometry shader that picks the slice cannot draw into compressed samples.
    NoMultisampleControlWithSlices = 33 * 32 + 24,
    // The levels of a volume that is drawn into begin at multiples of four columns.
    NarrowAlignmentOfVolumeTargets = 33 * 32 + 25,
    // Loads of single samples take no texel offsets.
    NoMultisampledOffsets = 33 * 32 + 26,
    // Textures that are no cubes must name all six faces.
    CubeFacesOnAllTextures = 33 * 32 + 28,
    // The state caches are flushed when a range of depths changes.
    FlushOnDepthRange = 33 * 32 + 29,
    // Scratch access needs the base recomputed from the thread's payload.
    RecalculateScratchBase = 33 * 32 + 30,
    // The centroid of a pixel that is not covered is undefined: its centre stands in.
    PatchUnlitCentroids = 33 * 32 + 31,
    // Dot products of two components are computed as such of three.
    WidenDotProduct2 = 34 * 32 + 0,
    // A fraction may come out as -0.
    AbsoluteFraction = 34 * 32 + 1,
    // The fraction of a tiny negative number comes out as 1.
    ClampFraction = 34 * 32 + 2,
    // Signed bit fields are extracted by shifts.
    ExpandSignedBitFieldExtract = 34 * 32 + 4,
    // A flush of write caches must follow one that writes.
    WriteBeforeWriteCacheFlush = 34 * 32 + 5,
    // Pixel kernels add texel offsets to the coordinates themselves.
    KernelAddsTexelOffsets = 34 * 32 + 6,
    // Each register of a compute thread's numbers holds two values.
    PackedThreadIds = 34 * 32 + 7,
    // Pre-transformed vertices are clipped only when a vertex shader hands them on.
    ClipTransformedVerticesByShader = 34 * 32 + 8,
    // Kernels with functions begin with a call.
    CallBeforeLastInstruction = 34 * 32 + 12,
    // With several samples and a depth buffer, rectangles are whole blocks of 2 x 2 pixels.
    AlignMultisampledRectangles = 34 * 32 + 13,
    // Time stamps have 29 bits.
    ShortTimestamps = 34 * 32 + 14,
    // The sampler names a number of layers for surfaces that are no arrays.
    ClearUnusedResourceSize = 34 * 32 + 15,
    // With several samples, shaders below model 2 take their coordinates at the centroid.
    CentroidTexCoords = 34 * 32 + 16,
    // Multisampled targets are cleared by drawing every sample.
    NoFastMultisampleClears = 34 * 32 + 19,
    // Earlier work must end before the vertex stage is switched on or off.
    StallOnVertexStageSwitch = 34 * 32 + 22,
    // Sixteen channels are compared in two halves.
    SplitComparisons = 34 * 32 + 26,
    // Blend states name no alpha function without a test, and keep their write masks.
    StrictBlendStates = 34 * 32 + 28,
    // Atomic additions of all channels to one place are made once, with their sum.
    AddUniformAtomicsOnce = 34 * 32 + 29,
    // Constants may be read through the sampler.
    SamplerConstantLoad = 34 * 32 + 30,
    // Pixel kernels may compare a depth texture themselves.
    EmulateSamplerComparison = 34 * 32 + 31,
    // A dispatch without groups must not reach the hardware.
    PredicateEmptyDispatches = 35 * 32 + 0,
    // A batch ends with one sample a pixel.
    ResetSamplesAtBatchEnd = 35 * 32 + 2,
    // A comparison that writes the null register needs a thread switch.
    SwitchOnNullCompare = 35 * 32 + 3,
    // The binding table of a geometry shader has the entry of a stream output even without one.
    AlwaysBindStreamOutput = 37 * 32 + 14,
    // A decoder that hangs is not reset by itself.
    NoDecodeReset = 38 * 32 + 28,
    // 512 bytes are read behind the end of a second-level batch.
    PadMediaBatches = 38 * 32 + 30,
    // The data port reads constants through the sampler's cache: scattered ones, or all.
    ScatteredConstantsThroughSampler = 39 * 32 + 26,
    ConstantsThroughSampler = 39 * 32 + 27,
    // A new partition of the URB follows a smallest one and an empty draw.
    DrawBetweenUrbPartitions = 39 * 32 + 28,
    // The pixel stage is sent again with its constants.
    PixelStageWithConstants = 39 * 32 + 31,
    // Counters of stream output lie sixteen bytes apart.
    WideCounters = 40 * 32 + 0,
    // The state caches are flushed when the viewport transform or the scissor is switched on.
    FlushOnViewportEnable = 40 * 32 + 1,
    // Before the depth buffers change: a flush between two waits for the depth tests, a wait for
    // all work.
    DepthStallsAroundDepthState = 40 * 32 + 2,
    StallOnDepthState = 40 * 32 + 3,
    // The depth tests must end after the state of the pixel stage has changed.
    DepthStallAfterPixelState = 40 * 32 + 4,
    // Fewer pixel threads run while they may discard pixels or write depths.
    FewPixelThreadsWithDiscards = 40 * 32 + 6,
    // Earlier work must end before the depth bias changes.
    StallOnDepthBias = 40 * 32 + 7,
    // The levels of a surface with 96 bits a texel begin at multiples of two rows.
    ShortAlignmentOfWideTexels = 40 * 32 + 8,
    // While patches are drawn, all state ends with a flush.
    FlushWithTopologyFilter = 40 * 32 + 9,
    // A register says whether the hull stage runs.
    SamplerRegisterKnowsHullStage = 40 * 32 + 12,
    // An idle word follows the end of a second-level batch.
    IdleAfterMediaBatch = 41 * 32 + 16,
    // The overlay does not stretch what Direct3D 9 shows.
    OverlayWithoutScaling = 41 * 32 + 17,
    // Binding-table entries 0, 16, 32 ... stay empty.
    SpacedBindingTable = 41 * 32 + 31,
    // Stages fetch neither samplers nor surfaces ahead.
    NoStatePrefetch = 42 * 32 + 4,
    // The sampler answers 2 for a surface of four samples.
    SampleCodeTwoMeansFour = 42 * 32 + 5,
    // The sampler's codes for the numbers of samples begin at 1.
    SampleCodesFromOne = 42 * 32 + 6,
    // Pixel kernels are built for the samplers that have no levels to choose from.
    KernelsForSamplersWithoutMips = 42 * 32 + 10,
    // Fast clears of 16-bit depths go by sixteen columns.
    WideFastClearsOf16Bits = 42 * 32 + 14,
    // Buffers are not copied in elements of 16 bytes.
    NoWideBufferElements = 42 * 32 + 16,
    // Generation 6 needs at least six pixel threads.
    MorePixelThreadsAtLeast = 42 * 32 + 17,
    // A flush of read caches must write something.
    ReadCacheFlushWrites = 42 * 32 + 18,
    // A register says whether depth and stencil share their words.
    DepthFormatRegister = 42 * 32 + 19,
    // Generation 6 runs at most 29 geometry threads.
    FewGeometryThreads = 42 * 32 + 20,
    // A depth stall must follow a flush that writes.
    WriteBeforeDepthStall = 42 * 32 + 21,
    // The kernels of the vertex or the pixel stage read constants from buffers. What else they need
    // is pushed all the same. On generation 6 the first flag counts for both stages.
    NoVertexPushConstants = 42 * 32 + 22,
    NoPixelPushConstants = 42 * 32 + 23,
    // Depth tests must end before the number of pixel threads changes.
    DepthStallOnPixelThreads = 43 * 32 + 5,
    // Earlier work must end before a change of state that does not travel down the pipeline.
    StallOnUnpipelinedState = 43 * 32 + 21,
    // The flush that must come before another always waits.
    LeadingFlushStalls = 43 * 32 + 22,
    // A linear surface must not name a direction of tiles.
    NoTileWalkOfLinearSurfaces = 44 * 32 + 0,
    // The code below that of two samples stands for none.
    UnusedSampleCodeMeansNone = 44 * 32 + 1,
    // A register says whether the pixel stage reads a multisampled texture.
    MultisampledTextureRegister = 44 * 32 + 2,
    // Only textures whose sizes are powers of two have their levels at multiples of four rows.
    TallAlignmentForPowersOfTwo = 44 * 32 + 12,
    // Earlier work must end before the geometry stage is switched, or stream output changes.
    StallOnGeometryStageSwitch = 44 * 32 + 13,
    StallOnStreamOutput = 44 * 32 + 18,
    // The declarations of stream output name one component each; the list has its full length.
    StreamOutputByComponent = 44 * 32 + 19,
    FullStreamOutputList = 44 * 32 + 20,
    // After a draw of 64 vertices or more, a flush comes before the vertex stage changes.
    FlushAfterLargeDraws = 44 * 32 + 21,
    // Samplers name the better way to filter only when they are anisotropic.
    EllipticAnisotropyOnlyWhenUsed = 44 * 32 + 22,
    // The clipper culls nothing but lists of triangles.
    EarlyCullOfTriangleListsOnly = 44 * 32 + 23,
    // Channels that a target lacks must be masked.
    BlockAbsentChannels = 44 * 32 + 25,
    // A geometry thread that is told the number of its primitive works on that one alone.
    PrimitiveIdOfOnePrimitive = 44 * 32 + 29,
    // The end of a barrier is announced in a register, which the kernel keeps free.
    ReserveBarrierRegister = 44 * 32 + 30,
    // The first register of the payload stays as it is until the thread ends.
    KeepThreadHeader = 44 * 32 + 31,
    // Earlier work must end when the first of the hull and geometry stage starts or the last stops.
    StallOnOptionalStages = 45 * 32 + 20,
    // Counter reports are addressed through the global table.
    GlobalCounterReports = 46 * 32 + 12,
    // Only depth buffers and multisampled surfaces have their levels at multiples of four rows.
    NoTallAlignment = 46 * 32 + 14,
    // Decoders' targets of eight bits begin at multiples of 512 KiB.
    AlignPalettedDecodeTargets = 46 * 32 + 16,
    // The adapter has the oldest kernels for MPEG-2, which want a binding table of their own.
    FirstMpeg2Kernels = 47 * 32 + 2,
    DecodesToImc3 = 47 * 32 + 3,
    // The 3D pipeline must have state while the media pipeline runs.
    MediaNeedsPipelinedState = 47 * 32 + 4,
    // An object's data is fetched as if it were vertices.
    PrefetchMediaData = 47 * 32 + 5,
    // The motion types of frames select their kernels the other way round.
    SwapMpeg2Descriptors = 47 * 32 + 8,
    Mpeg2FrontEndScoreboard = 47 * 32 + 14,
    // The surface states of references do not say how their edges are repeated.
    NoVc1ReferenceBoundaryMode = 47 * 32 + 15,
    // The sub-blocks of a VC-1 transform are counted from the other end.
    ReorderVc1SubBlocks = 47 * 32 + 18,
    // An empty object comes before the scoreboard kernel.
    AvcScoreboardWarmUp = 47 * 32 + 19,
    // A prediction weight of 128 does not fit.
    NoAvcWeight128 = 47 * 32 + 20,
    AvcEmulationBytesByEntropyMode = 47 * 32 + 21,
    // Decoders that are offered only when the registry asks for them.
    HideVc1Vld = 47 * 32 + 22,
    HideAvcVld = 47 * 32 + 23,
    HideAvcIdct = 47 * 32 + 24,
    // A cube face is drawn to at its place inside its tile.
    CubeFacesAtOwnOrigin = 47 * 32 + 25,
    // Chroma planes of half the pitch are found by rows of that pitch.
    ChromaRowsInOwnPitch = 48 * 32 + 17,
    // The media front end must be told of a scoreboard, used or not.
    AlwaysUseScoreboard = 48 * 32 + 22,
    NoScalerWithLumaKey = 48 * 32 + 23,
    // The scaler's detail filter takes its strength in the second of its two forms.
    MappedSharpness = 48 * 32 + 24,
    // The deinterlacer's walker needs whole blocks in a linear surface.
    NoWalkerOnRaggedLinearSurfaces = 48 * 32 + 25,
    NoVc1Nv12Kernels = 47 * 32 + 26,
    // A slice must not end in zero bytes.
    TrimMpeg2Slices = 47 * 32 + 27,
    // The engine does not pass the bits before arithmetically coded macroblocks by itself.
    SkipCabacAlignment = 47 * 32 + 29,
    AlwaysAvcScoreboard = 47 * 32 + 31,
    // Buffers of the bitstream engine that begin at multiples of 32 KiB.
    AlignAvcRowStore = 48 * 32 + 0,
    AlignAvcDirectVectors = 48 * 32 + 1,
    // A jump to a batch does not say that it returns.
    NoSecondLevelVideoBatches = 48 * 32 + 3,
    LargeAvcFrameLimits = 48 * 32 + 4,
    GenericAvcEncodeKernels = 48 * 32 + 5,
    GenericMpeg2EncodeKernels = 48 * 32 + 6,
    // The engine must get an MPEG-2 picture whole, in however many calls it comes.
    PartialMpeg2Pictures = 48 * 32 + 7,
    // Fields of VC-1 frames with an odd number of macroblock rows need taller surfaces.
    PadOddVc1Fields = 48 * 32 + 8,
    // A slice without bytes begins at 0.
    ZeroEmptySlices = 48 * 32 + 9,
    // Macroblocks before the first slice need a slice that can be decoded.
    FillLeadingMpeg2Macroblocks = 48 * 32 + 10,
    // Slices out of order hang the engine.
    CheckMpeg2SliceOrder = 48 * 32 + 11,
    // There is no kernel for the second output of VC-1.
    NoVc1SecondOutput = 48 * 32 + 12,
    NoDecodeLockWithEncoder = 48 * 32 + 13,
    // The engine must decode a small picture of MPEG-2 after each of VC-1.
    Mpeg2PictureAfterVc1 = 48 * 32 + 14,
    // The engine must decode a small AVC picture after each AVC picture, for either of two reasons.
    ExtraAvcPicture = 48 * 32 + 15,
    ExtraAvcPictureToo = 48 * 32 + 16,
    // The length of a slice counts from the 64 bytes in which it begins.
    UnalignedVc1SliceLength = 48 * 32 + 18,
    // An empty object must run before a picture that uses the scoreboard.
    LeadingScoreboardObject = 48 * 32 + 19,
    NoEnhancementStatistics = 48 * 32 + 20,
    // A register is switched around the macroblocks of an AVC picture.
    AvcModeRegister = 48 * 32 + 21,
    VideoClockGating = 48 * 32 + 26,
    VariantAvcEncoder = 48 * 32 + 29,
    // On the larger model an encoder's URB entries have at most 480 registers.
    LimitEncodeUrbEntries = 48 * 32 + 30,
    Vc1DeblocksReferencesOnly = 48 * 32 + 31,
    NoEncodeCacheControl = 49 * 32 + 0,
    UncachedRowStores = 49 * 32 + 1,
    StallingEncodeScoreboard = 49 * 32 + 3,
    // The video engine of generation 7.5 takes addresses of one word.
    NarrowVideoAddresses = 49 * 32 + 4,
};
