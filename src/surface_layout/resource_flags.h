// The codes and flag bits that describe a resource. The kernel-mode driver reads the same ones;
// bits without a name here are its own and are carried unchanged.
#pragma once

#include <cstdint>

// Kinds from Kind7 on are made by the kernel-mode driver and the display side; those that no rule
// singles out have no name of their own.
enum class SarqType : uint32_t {
    Texture1D = 1,
    Texture2D = 2,
    Volume = 3,
    Cube = 4,
    LinearBlock = 5,
    Buffer = 6,
    Kind7 = 7,
    Primary = 8,
    Kind11 = 11,
    Kind16 = 16,
    Kind20 = 20,
};
inline constexpr uint32_t kSarqTypeCount = 27;

// How and where the resource is to lie. A description may ask for several tilings; its layout keeps
// one: Y before X before linear.
namespace SarqPlacement {
inline constexpr uint32_t kTileX = 1u << 0;
inline constexpr uint32_t kTileY = 1u << 1;
inline constexpr uint32_t kLinear = 1u << 2;
inline constexpr uint32_t kTilings = kTileX | kTileY | kLinear;
inline constexpr uint32_t kMipsBelow = 1u << 4;
inline constexpr uint32_t kMipsRight = 1u << 5;
inline constexpr uint32_t kShared = 1u << 8;
inline constexpr uint32_t kNotLockable = 1u << 9;
inline constexpr uint32_t kAperture = 1u << 13;
inline constexpr uint32_t kLocalMemory = 1u << 14;
inline constexpr uint32_t kSystemMemory = 1u << 15;
inline constexpr uint32_t kCpuCached = 1u << 17;
inline constexpr uint32_t kGpuCacheShift = 18;
inline constexpr uint32_t kGpuCacheMask = 0x1F;
inline constexpr uint32_t kGpuCacheModifier = 1u << 23;
inline constexpr uint32_t kFromGeneration6 = 1u << 26;
// The two fields of an NV12 picture lie apart, each with its own chroma.
inline constexpr uint32_t kSeparateFields = 1u << 27;
} // namespace SarqPlacement

namespace SarqUsage {
inline constexpr uint32_t kVertexBuffer = 1u << 0;
inline constexpr uint32_t kIndexBuffer = 1u << 1;
inline constexpr uint32_t kConstantBuffer = 1u << 2;
inline constexpr uint32_t kUsage3 = 1u << 3;
inline constexpr uint32_t kTexture = 1u << 4;
inline constexpr uint32_t kRenderTarget = 1u << 5;
inline constexpr uint32_t kMultisampleControl = 1u << 6;
inline constexpr uint32_t kDepth = 1u << 8;
inline constexpr uint32_t kSeparateStencil = 1u << 9;
inline constexpr uint32_t kHierarchicalDepth = 1u << 10;
inline constexpr uint32_t kUsage11 = 1u << 11;
inline constexpr uint32_t kVideo = 1u << 12;
inline constexpr uint32_t kUsage13 = 1u << 13;
inline constexpr uint32_t kDecodeBuffer = 1u << 14;
inline constexpr uint32_t kOverlay = 1u << 15;
inline constexpr uint32_t kFlipChain = 1u << 16;
inline constexpr uint32_t kStreamBuffer = 1u << 17;
inline constexpr uint32_t kUsage20 = 1u << 20;
inline constexpr uint32_t kText = 1u << 21;
inline constexpr uint32_t kStateBuffer = 1u << 22;
inline constexpr uint32_t kQueryBuffer = 1u << 23;
inline constexpr uint32_t kPresentable = 1u << 24;
// Both frames of a stereo pair lie in one tall buffer.
inline constexpr uint32_t kStereo = 1u << 25;
inline constexpr uint32_t kUsage31 = 1u << 31;
} // namespace SarqUsage

// Larger base alignments, granted where the platform allows them.
namespace SarqAlignmentRequest {
inline constexpr uint32_t k32KiB = 1u << 0;
inline constexpr uint32_t k32KiBAlternative = 1u << 1;
inline constexpr uint32_t k512KiB = 1u << 2;
} // namespace SarqAlignmentRequest
