// Builds new shaders on threads of a pool, away from the thread that draws.
//
// It owns a pool for each stage that is built so. Between Submit and Wait a shader belongs to the
// pool, whose thread changes nothing else; Wait finishes the build on the caller's thread.
#pragma once

#include <cstdint>

#include "containers/allocator.h"
#include "containers/object.h"
#include "platform/thread_pool.h"

namespace D3d {

class CD3dShader;

struct SAsyncShaderSettings {
    bool buildsVertexShaders = false;
    bool buildsPixelShaders = true;
    uint32_t threadCount = 1; // 0: as many as there are processors
};

class AsyncShaderMgr final : public Ktl::CObject<CAllocator> {
public:
    // Null when there is no pool.
    static AsyncShaderMgr* Create(const SAsyncShaderSettings& settings = {});
    // Every shader must have been waited for.
    ~AsyncShaderMgr() override;

    // False when no pool takes the shader: the caller builds it.
    bool Submit(CD3dShader& shader);
    // Does nothing for a shader that is not on the pool. False when the process ends and the pool's
    // thread with it: the shader may be half built, so nobody may use it, nor delete it.
    [[nodiscard]] static bool Wait(CD3dShader& shader);
    // Like Wait, but for a shader that is about to be deleted: its build is not finished.
    [[nodiscard]] static bool Abandon(CD3dShader& shader);

private:
    AsyncShaderMgr() = default;

    TP_CALLBACK_ENVIRON vertexPool_;
    TP_CALLBACK_ENVIRON pixelPool_;
};

} // namespace D3d
