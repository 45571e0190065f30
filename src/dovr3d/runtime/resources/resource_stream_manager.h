// Room in graphics memory for data that the GPU reads once: pieces are taken one after the other
// from a chunk. A full chunk is locked again with discard, so nobody ever waits for the GPU.
#pragma once

#include <cstdint>

#include "dovr3d/runtime/resources/private_resource.h"

namespace Dovr3D {

class CPrivateResourceManager;

struct SStreamPiece {
    // The chunk belongs to the manager: take a reference to keep it.
    CPrivateResource* chunk = nullptr;
    uint32_t offset = 0;
    uint8_t* data = nullptr;
};

class CResourceStreamManager final : public Ktl::CObject<CAllocator> {
public:
    static uint32_t Create(EPrivateBufferKind kind, uint32_t chunkSize,
        CPrivateResourceManager& resourceManager, CResourceStreamManager*& out) {
        return CreateObject(out, kind, chunkSize, resourceManager);
    }
    CResourceStreamManager(
        EPrivateBufferKind kind, uint32_t chunkSize, CPrivateResourceManager& resourceManager)
        : resourceManager_(resourceManager), kind_(kind), chunkSize_(chunkSize) {}
    ~CResourceStreamManager() override { SafeRelease(chunk_); }
    uint32_t Initialize() { return kSuccess; }

    // A piece larger than a chunk is an invalid request. Starting over may flush the command
    // buffer, and gives the chunk another handle.
    uint32_t Allocate(uint32_t size, uint32_t alignment, SStreamPiece& piece);
    // The next piece begins a fresh chunk.
    uint32_t Restart();
    // Gives the chunk up once the GPU is done with it. False when there was none.
    bool RetireChunk();
    void Resize(uint32_t chunkSize);

    uint32_t GetChunkSize() const { return chunkSize_; }

private:
    uint32_t CreateChunk();

    CPrivateResourceManager& resourceManager_;
    const EPrivateBufferKind kind_;
    CPrivateResource* chunk_ = nullptr;
    uint32_t chunkSize_;
    uint32_t used_ = 0;
};

} // namespace Dovr3D
