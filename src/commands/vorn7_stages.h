// The commands of the shader stages as generation 7 has them, and those that hand a stage its
// constants, samplers, surfaces and part of the URB.
#pragma once

#include "commands/field.h"
#include "commands/shader_stages.h"

namespace V6HDL::Vorn7 {

// In all these commands, the URB read lengths and offsets count pairs of rows of 16 bytes.

struct ConfigureHullStage : PipelineCommand<0x781B, 7> {
    static constexpr Field<> kSamplerGroups{1, 29, 27};
    static constexpr Field<> kPrefetchedSurfaces{1, 25, 18};
    static constexpr Field<> kLastThread{1, 6, 0};
    static constexpr Flag kEnable{2, 31};
    static constexpr Flag kStatistics{2, 29};
    static constexpr Field<> kLastInstance{2, 7, 0};
    static constexpr Offset kKernel{3, 31, 6};
    static constexpr Offset kScratch{4, 31, 10};
    static constexpr Field<> kScratchSize{4, 3, 0};
    static constexpr Flag kSingleFlow{5, 27};
    // The kernel reads its inputs itself, through the handles of the vertices.
    static constexpr Flag kPullsInputs{5, 24};
    static constexpr Field<> kFirstRegister{5, 23, 19};
    static constexpr Field<> kUrbReadLength{5, 16, 11};
    static constexpr Field<> kUrbReadOffset{5, 9, 4};
    // The first row of the part at the URB's end where the threads that work on a patch keep what
    // they need to wait for each other.
    static constexpr Field<> kUrbTailRow{6, 11, 0};
};

enum class EPartitioning : uint32_t { Integer, OddFractional, EvenFractional };

struct ConfigureTessellator : PipelineCommand<0x781C, 4> {
    static constexpr Field<EPartitioning> kPartitioning{1, 13, 12};
    static constexpr Field<> kOutputTopology{1, 9, 8};
    static constexpr Field<> kDomain{1, 5, 4};
    static constexpr Flag kEnable{1, 0};
    static constexpr Word<float> kGreatestOddFactor{2};
    static constexpr Word<float> kGreatestFactor{3};

    constexpr ConfigureTessellator() {
        Set(kGreatestOddFactor, 63.0f);
        Set(kGreatestFactor, 64.0f);
    }
};

struct ConfigureDomainStage : KernelStage<0x781D, 6> {
    static constexpr Field<> kFirstRegister{4, 24, 20};
    static constexpr Field<> kUrbReadLength{4, 17, 11};
    static constexpr Field<> kUrbReadOffset{4, 9, 4};
    static constexpr Field<> kLastThread{5, 31, 25};
    static constexpr Flag kStatistics{5, 10};
    // The tessellator computes the third coordinate of points in triangles.
    static constexpr Flag kComputesW{5, 2};
    static constexpr Flag kEnable{5, 0};
};

struct ConfigureGeometryStage : KernelStage<0x7811, 7> {
    static constexpr Field<> kVertexSizeLess1{4, 28, 23};
    static constexpr Field<> kOutputTopology{4, 22, 17};
    static constexpr Field<> kUrbReadLength{4, 16, 11};
    static constexpr Flag kPullsInputs{4, 10};
    static constexpr Field<> kUrbReadOffset{4, 9, 4};
    static constexpr Field<> kFirstRegister{4, 3, 0};
    static constexpr Field<> kLastThread{5, 31, 25};
    // The control data before the vertices says to which stream each vertex goes, and not where
    // strips are cut.
    static constexpr Flag kControlsStreams{5, 24};
    static constexpr Field<> kControlDataSize{5, 23, 20};
    static constexpr Field<> kLastInstance{5, 19, 15};
    static constexpr Field<> kDefaultStream{5, 14, 13};
    static constexpr Field<> kDispatchMode{5, 12, 11};
    static constexpr Flag kStatistics{5, 10};
    static constexpr Field<> kCountedRunsLess1{5, 9, 5};
    static constexpr Flag kNeedsPrimitiveId{5, 4};
    static constexpr Flag kRasterizing{5, 3};
    static constexpr Flag kReorder{5, 2};
    static constexpr Flag kDropAdjacency{5, 1};
    static constexpr Flag kEnable{5, 0};
    static constexpr Field<> kUrbTailRow{6, 11, 0};

    constexpr ConfigureGeometryStage() { Set(kOutputTopology, 1); }
};

enum class EComputedDepth : uint32_t { None, Any, NoLess, NoGreater };

// The tests before and after the pixel kernel. Six idle words follow the command.
struct ConfigurePixelTests : PipelineCommand<0x7814, 3, 9> {
    static constexpr Flag kStatistics{1, 31};
    static constexpr Flag kDepthClear{1, 30};
    static constexpr Flag kDispatch{1, 29};
    static constexpr Flag kDepthResolve{1, 28};
    static constexpr Flag kHierarchicalResolve{1, 27};
    static constexpr Flag kMayDiscard{1, 25};
    static constexpr Field<EComputedDepth> kComputedDepth{1, 24, 23};
    static constexpr Field<> kEarlyDepth{1, 22, 21};
    static constexpr Flag kNeedsDepth{1, 20};
    static constexpr Flag kNeedsW{1, 19};
    static constexpr Field<> kZWMode{1, 18, 17};
    static constexpr Field<> kBarycentricSets{1, 16, 11};
    static constexpr Flag kNeedsCoverage{1, 10};
    static constexpr Field<> kSmoothLineRegion{1, 9, 8};
    static constexpr Field<> kLineEndRegion{1, 7, 6};
    static constexpr Flag kPolygonStipple{1, 4};
    static constexpr Flag kLineStipple{1, 3};
    static constexpr Field<> kMultisampleMode{1, 1, 0};
    static constexpr Flag kPerPixel{2, 31};

    constexpr ConfigurePixelTests() { words[1] = 0x20000280; }
};

struct ConfigurePixelStage : KernelStage<0x7820, 8> {
    static constexpr Flag kHasSamplers{2, 30};
    static constexpr Field<> kLastThread{4, 31, 24};
    static constexpr Flag kHasPushConstants{4, 11};
    static constexpr Flag kHasAttributes{4, 10};
    static constexpr Flag kPayloadHasCoverage{4, 9};
    static constexpr Flag kFastClear{4, 8};
    static constexpr Flag kTwoSourceBlend{4, 7};
    static constexpr Flag kColorResolve{4, 6};
    static constexpr Field<> kXYOffsetMode{4, 4, 3};
    static constexpr Flag kDispatch32{4, 2};
    static constexpr Flag kDispatch16{4, 1};
    static constexpr Flag kDispatch8{4, 0};
    // The pixel stage can have up to three kernels, for different numbers of pixels. These are
    // their addresses, and the first register of each that gets data.
    static constexpr Offset kKernels[] = {{1, 31, 6}, {6, 31, 6}, {7, 31, 6}};
    static constexpr Field<> kFirstRegisters[] = {{5, 22, 16}, {5, 14, 8}, {5, 6, 0}};

    constexpr ConfigurePixelStage() {
        words[2] = 0x04010000;
        Set(kLastThread, 7);
    }
};

// The commands below exist once for each stage and differ in their number alone.
enum class EStage : uint32_t { Vertex, Hull, Domain, Geometry, Pixel };
inline constexpr uint32_t kStageCount = 5;

template <size_t WordCount>
struct StageCommand : Record<WordCount> {
    constexpr StageCommand(uint32_t vertexNumber, EStage stage)
        : StageCommand(vertexNumber + static_cast<uint32_t>(stage)) {}
    constexpr explicit StageCommand(uint32_t number)
        : Record<WordCount>{{HeaderWord(number << 16, WordCount)}} {}
};

struct PushConstants : StageCommand<7> {
    static constexpr uint32_t kNumbers[kStageCount] = {0x7815, 0x7819, 0x781A, 0x7816, 0x7817};

    // How many registers of 32 bytes the buffer fills.
    static constexpr Field<> RegisterCount(uint32_t buffer) {
        return {1 + buffer / 2, buffer % 2 * 16 + 15, buffer % 2 * 16};
    }
    static constexpr Offset Start(uint32_t buffer) { return {3 + buffer, 31, 5}; }
    static constexpr Field<> kCaching{3, 4, 0};

    constexpr explicit PushConstants(EStage stage)
        : StageCommand(kNumbers[static_cast<uint32_t>(stage)]) {
        Set(kCaching, 3);
    }
};

// The part of the push-constant space that a stage gets; both fields are in KiB.
struct ReservePushSpace : StageCommand<2> {
    static constexpr Field<> kStart{1, 19, 16};
    static constexpr Field<> kSize{1, 4, 0};

    constexpr explicit ReservePushSpace(EStage stage) : StageCommand(0x7912, stage) {}
};

struct BindSurfaces : StageCommand<2> {
    static constexpr Offset kOffset{1, 15, 5};

    constexpr explicit BindSurfaces(EStage stage) : StageCommand(0x7826, stage) {}
};

struct BindSamplers : StageCommand<2> {
    static constexpr Offset kOffset{1, 31, 5};

    constexpr explicit BindSamplers(EStage stage) : StageCommand(0x782B, stage) {}
};

// The URB entries of a stage; the pixel stage has none.
struct ReserveUrb : StageCommand<2> {
    // Where the stage's entries begin in the URB, in blocks of 8 KiB.
    static constexpr Field<> kStart{1, 29, 25};
    // The size of an entry less 1, in rows of 64 bytes.
    static constexpr Field<> kEntrySizeLess1{1, 24, 16};
    static constexpr Field<> kEntryCount{1, 15, 0};

    constexpr explicit ReserveUrb(EStage stage) : StageCommand(0x7830, stage) {
        Set(kEntryCount, stage == EStage::Vertex ? 32 : 0);
    }
};

} // namespace V6HDL::Vorn7
