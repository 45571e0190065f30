/*
 * Creates, shares, selects and frees the shaders of a device. Acquire looks tokens up by hash, and
 * either adds a reference to an equal pixel shader or makes a new one and has it built, in the
 * background if there is a manager for that. Pixel shaders leave as chained handles that hold one
 * reference each, vertex shaders as the objects themselves. A shader has to be waited for before
 * use, and the fixed-function shader stands in when no pixel shader can be used. Initialize comes
 * before everything else.
 */
#include "d3d9/shaders/shader_state.h"

#include <algorithm>

#include "containers/release.h"
#include "d3d9/shaders/async_shader_manager.h"
#include "d3d9/shaders/pixel/fixed_function_shader.h"
#include "d3d9/shaders/pixel/pixel_shader_1_3.h"
#include "d3d9/shaders/vertex/vertex_shader.h"
#include "dovr3d/shaders/shader_hash.h"

namespace D3d {

namespace {

using Dovr3D::EShaderStage;

constexpr bool kSharesPixelShaders = true;
// The key covers the tokens alone, but a vertex shader also depends on its clip planes, so equal
// tokens don't make two of them equal.
constexpr bool kSharesVertexShaders = false;

constexpr uint32_t kVertexVersions[] = {D3DVS_VERSION(1, 0), D3DVS_VERSION(1, 1),
    D3DVS_VERSION(2, 0), D3DVS_VERSION(2, 1), D3DVS_VERSION(3, 0)};
constexpr uint32_t kLaterPixelVersions[] = {
    D3DPS_VERSION(1, 4), D3DPS_VERSION(2, 0), D3DPS_VERSION(2, 1), D3DPS_VERSION(3, 0)};

SShaderHashKey MakeKey(std::span<const uint32_t> tokens) {
    return {Dovr3D::ComputeShaderHash(tokens.data(), tokens.size()), tokens.size_bytes()};
}

std::span<const uint32_t> GetStream(uint32_t sizeInBytes, const uint32_t* tokens) {
    // Bytes that don't fill a token are dropped, so 10 bytes give 2 tokens. A null pointer gives
    // an empty stream, which Acquire turns down.
    return {tokens, tokens ? sizeInBytes / sizeof *tokens : 0};
}

} // namespace

// What the runtime gets for a pixel shader. All handles are chained, so that none outlives the
// device.
struct CShaderState::SPixelShaderHandle : Ktl::CObject<CAllocator> {
    D3DPIXELSHADER* shader = nullptr;
    SPixelShaderHandle* next = nullptr;
    // Either handles_ or the next of the handle before it, so that a handle can be unlinked
    // without a search.
    SPixelShaderHandle** link = nullptr; // the pointer that leads to this handle in the chain
};

bool CShaderState::Initialize(Dovr3D::CContext& context, const SShaderSettings& settings) {
    context_ = &context;
    settings_ = settings;
    // From here until Destroy there is a current pixel shader even when the runtime has set none.
    currentPixelShader_ = fixedFunctionShader_ =
        new DX7PIXELSHADER({settings_, context_, pixelConstants_});
    return fixedFunctionShader_;
}

void CShaderState::CreateAsyncShaderManager() {
    asyncManager_ = AsyncShaderMgr::Create();
}

void CShaderState::Destroy() {
    // Each call takes the first handle out of the chain. Deleting the current one falls back to
    // the fixed-function shader, which is therefore deleted later.
    while (handles_)
        DeletePixelShader(handles_);
    for (CShaderTable::CIterator next = shaders_.Begin(); next != shaders_.End();) {
        CShaderTable::CIterator entry = next;
        // The iterator moves on first, because its entry is about to be removed. What is left in
        // the table goes whatever its reference count.
        ++next;
        DeleteEntry(entry);
    }
    Ktl::SafeDelete(asyncManager_);
    Ktl::SafeDelete(fixedFunctionShader_);
    currentPixelShader_ = nullptr;
}

CD3dShader* CShaderState::CreateShader(EShaderStage stage, uint32_t version, uint32_t clipPlanes) {
    if (stage == EShaderStage::Vertex) {
        if (!std::ranges::count(kVertexVersions, version))
            return nullptr;
        return new CD3dVertexShader({settings_, context_, vertexConstants_}, version, clipPlanes);
    }
    const CD3dShader::SEnvironment environment{settings_, context_, pixelConstants_};
    // The versions 1.0 to 1.3 are consecutive numbers, so a range check is enough.
    if (version >= D3DPS_VERSION(1, 0) && version <= D3DPS_VERSION(1, 3))
        return new DX8PIXELSHADER1_3(environment, version);
    if (std::ranges::count(kLaterPixelVersions, version))
        return new D3DPIXELSHADER(environment, version);
    return nullptr;
}

CD3dShader* CShaderState::Acquire(
    EShaderStage stage, std::span<const uint32_t> tokens, uint32_t clipPlanes) {
    if (tokens.empty())
        return nullptr;
    const bool isPixelStage = stage == EShaderStage::Pixel;
    const SShaderHashKey key = MakeKey(tokens);
    CD3dShader* shader = nullptr;
    // Equal keys don't prove equal shaders. Stage and tokens are compared too, and after a mere
    // hash collision a new shader is made under the same key.
    if ((isPixelStage ? kSharesPixelShaders : kSharesVertexShaders) && shaders_.Get(key, shader) &&
        shader->IsPixelStage() == isPixelStage && std::ranges::equal(shader->GetTokens(), tokens)) {
        shader->IncRefCount();
        return shader;
    }

    shader = CreateShader(stage, tokens.front(), clipPlanes);
    if (!shader || !shader->StoreShaderFunction(tokens) || !shaders_.Add(key, shader)) {
        delete shader;
        return nullptr;
    }
    shader->IncRefCount();
    // The shader already has its tokens, its table entry and its reference when another thread may
    // begin with it. If it isn't accepted there, it is built here.
    if (!asyncManager_ || !asyncManager_->Submit(*shader))
        shader->Build();
    return shader;
}

void CShaderState::Release(CD3dShader* shader) {
    shader->DecRefCount();
    if (shader->GetRefCount() > 0)
        return;
    // Shaders that are not shared may have the same key; the older ones come behind the newest.
    CShaderTable::CIterator entry;
    shaders_.Find(CShaderTable::CHashKey(MakeKey(shader->GetTokens())), entry);
    // The walk has no end test: it relies on the shader being in the table, where Acquire put it.
    while (entry.GetValue() != shader)
        ++entry;
    DeleteEntry(entry);
}

void CShaderState::DeleteEntry(CShaderTable::CIterator entry) {
    CD3dShader* shader = entry.GetValue();
    shaders_.Remove(entry);
    // The entry is gone in either case, but the shader is deleted here only if Abandon permits it.
    if (AsyncShaderMgr::Abandon(*shader))
        delete shader;
}

void* CShaderState::CreatePixelShader(uint32_t sizeInBytes, const uint32_t* tokens) {
    auto* handle = settings_.hasPixelShaders ? new SPixelShaderHandle : nullptr;
    if (!handle)
        return nullptr;
    // The stage check in Acquire keeps a vertex shader from reaching this cast.
    handle->shader = static_cast<D3DPIXELSHADER*>(
        Acquire(EShaderStage::Pixel, GetStream(sizeInBytes, tokens), 0));
    if (!handle->shader) {
        delete handle;
        return nullptr;
    }
    handle->link = &handles_;
    handle->next = std::exchange(handles_, handle);
    // The former first handle is now reached through the new one, so its link has to follow.
    if (handle->next)
        handle->next->link = &handle->next;
    return handle;
}

bool CShaderState::DeletePixelShader(void* runtimeHandle) {
    auto* handle = static_cast<SPixelShaderHandle*>(runtimeHandle);
    if (!handle)
        return false;
    const bool wasCurrent = handle == currentHandle_;
    // The current shader must be replaced before its reference goes, or currentPixelShader_ could
    // point to a deleted object.
    if (wasCurrent)
        SetPixelShader(nullptr);
    Release(handle->shader);
    *handle->link = handle->next;
    if (handle->next)
        handle->next->link = handle->link;
    delete handle;
    // Tells the caller that the binding changed along with the deletion.
    return wasCurrent;
}

bool CShaderState::SetPixelShader(void* handle) {
    if (handle == currentHandle_)
        return false;
    // The handle is kept even if the fallback below is taken, so DeletePixelShader still
    // recognises it as the current one.
    currentHandle_ = handle;
    if (!handle) {
        currentPixelShader_ = fixedFunctionShader_;
        return true;
    }
    currentPixelShader_ = static_cast<SPixelShaderHandle*>(handle)->shader;
    if (!AsyncShaderMgr::Wait(*currentPixelShader_)) {
        currentPixelShader_ = fixedFunctionShader_;
        return true;
    }
    // A build that lacked memory gets another chance before the inputs are asked for.
    currentPixelShader_->RebuildIfDirty();
    currentPixelShader_->BindToStateProcessor();
    return true;
}

CD3dVertexShader* CShaderState::CreateVertexShader(
    uint32_t sizeInBytes, const uint32_t* tokens, uint32_t clipPlanes) {
    return static_cast<CD3dVertexShader*>(
        Acquire(EShaderStage::Vertex, GetStream(sizeInBytes, tokens), clipPlanes));
}

void CShaderState::WaitForVertexShader(CD3dVertexShader& shader) {
    // The first build is completed only if the wait succeeded.
    if (AsyncShaderMgr::Wait(shader))
        shader.CompleteFirstBuild();
}

void CShaderState::DeleteVertexShader(CD3dVertexShader* shader) {
    if (shader)
        Release(shader);
}

} // namespace D3d
