// What a flush is to do, in words that are the same on every generation. The command processor
// turns them into the bits of its commands.
#pragma once

#include <cstdint>

namespace Dovr3D::FlushFlags {

// Caches that the GPU reads through: it forgets what they hold.
inline constexpr uint32_t kStateCaches = 1u << 0;
inline constexpr uint32_t kTextureCache = 1u << 1;
inline constexpr uint32_t kConstantCache = 1u << 4;
inline constexpr uint32_t kVertexCache = 1u << 5;
inline constexpr uint32_t kReadCaches =
    kStateCaches | kTextureCache | kConstantCache | kVertexCache;

// Caches that the GPU writes through: what they hold reaches memory.
inline constexpr uint32_t kRenderTargetCache = 1u << 2;
inline constexpr uint32_t kDepthCache = 1u << 3;
inline constexpr uint32_t kDataPortCache = 1u << 6; // from generation 7 on
inline constexpr uint32_t kWriteCaches = kRenderTargetCache | kDepthCache | kDataPortCache;

// Has the transport throw the batch away. Only for its Flush.
inline constexpr uint32_t kDiscardBatch = 1u << 17;

inline constexpr uint32_t kDepthStall = 1u << 20;
// Waits for all earlier work.
inline constexpr uint32_t kStall = 1u << 21;
inline constexpr uint32_t kPixelStall = 1u << 23; // from generation 7 on

inline constexpr uint32_t kAllCaches = kReadCaches | kWriteCaches;
// The flush that ends a batch.
inline constexpr uint32_t kEverything = kAllCaches | kStall;

} // namespace Dovr3D::FlushFlags
