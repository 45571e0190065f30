/*
 * Runs shader builds on Windows thread pools, one for each stage that the settings ask for, and
 * takes the shaders back. Submit leaves a work item in the shader, and Wait and Abandon go by that
 * pointer alone: null means that the pool does not have the shader. Abandon waits for the callback
 * and clears the pointer; Wait does the same and then finishes the build on its own thread.
 */
#include "d3d9/shaders/async_shader_manager.h"

#include <utility>

#include "containers/release.h"
#include "d3d9/shaders/d3d_shader.h"
#include "services/process_end.h"

namespace D3d {

namespace {

TP_CALLBACK_ENVIRON OpenPool(uint32_t threadCount) {
    if (threadCount == 0) {
        SYSTEM_INFO system;
        GetSystemInfo(&system);
        threadCount = system.dwNumberOfProcessors;
    }
    TP_POOL* pool = CreateThreadpool(nullptr);
    // An environment whose Pool is null stands for a pool that could not be made; Submit then
    // refuses the shader.
    if (!pool)
        return {};
    SetThreadpoolThreadMaximum(pool, threadCount);
    if (!SetThreadpoolThreadMinimum(pool, threadCount)) {
        CloseThreadpool(pool);
        return {};
    }
    return {.Pool = pool, .Flags = TP_CALLBACK_LONG_FUNCTION};
}

void BuildShader(TP_CALLBACK_INSTANCE*, void* shader, TP_WORK*) {
    static_cast<CD3dShader*>(shader)->Build();
}

} // namespace

AsyncShaderMgr* AsyncShaderMgr::Create(const SAsyncShaderSettings& settings) {
    auto* manager = new AsyncShaderMgr;
    if (!manager)
        return nullptr;
    if (settings.buildsVertexShaders)
        manager->vertexPool_ = OpenPool(settings.threadCount);
    if (settings.buildsPixelShaders)
        manager->pixelPool_ = OpenPool(settings.threadCount);
    // One pool is enough to keep the manager.
    if (!manager->vertexPool_.Pool && !manager->pixelPool_.Pool)
        Ktl::SafeDelete(manager);
    return manager;
}

AsyncShaderMgr::~AsyncShaderMgr() {
    if (IsProcessEnding())
        return;
    for (TP_POOL* pool : {vertexPool_.Pool, pixelPool_.Pool}) {
        if (pool)
            CloseThreadpool(pool);
    }
}

bool AsyncShaderMgr::Submit(CD3dShader& shader) {
    TP_CALLBACK_ENVIRON& environment = shader.IsPixelStage() ? pixelPool_ : vertexPool_;
    if (environment.Pool)
        shader.workItem = CreateThreadpoolWork(BuildShader, &shader, &environment);
    if (shader.workItem)
        SubmitThreadpoolWork(shader.workItem);
    return shader.workItem;
}

bool AsyncShaderMgr::Wait(CD3dShader& shader) {
    if (!shader.workItem)
        return true;
    if (!Abandon(shader))
        return false;
    shader.FinishBuild();
    return true;
}

bool AsyncShaderMgr::Abandon(CD3dShader& shader) {
    if (!shader.workItem)
        return true;
    if (IsProcessEnding())
        return false;
    // FALSE lets a callback that is still queued run instead of cancelling it, so Build has
    // returned before Wait calls FinishBuild.
    WaitForThreadpoolWorkCallbacks(shader.workItem, FALSE);
    CloseThreadpoolWork(std::exchange(shader.workItem, nullptr));
    return true;
}

} // namespace D3d
