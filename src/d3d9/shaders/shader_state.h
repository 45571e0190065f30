// The shaders of one device and the application's constants for them.
//
// It owns every shader and every handle that it hands out, the fixed-function shader and the pool
// on which pixel shaders are built, and it knows which pixel shader is in use. Which vertex
// shader is bound, and what a change of shader means for the other state, it leaves to the context
// and the vertex processor.
#pragma once

#include <cstdint>
#include <span>

#include "containers/allocator.h"
#include "containers/hash_table.h"
#include "d3d9/shaders/constants/constant_array.h"
#include "d3d9/shaders/shader_settings.h"

namespace Dovr3D {
class CContext;
}

namespace D3d {

class AsyncShaderMgr;
class CD3dShader;
class CD3dVertexShader;
class D3DPIXELSHADER;
class DX7PIXELSHADER;

struct SShaderHashKey {
    uint64_t hash;
    uint64_t size; // in bytes
};
static_assert(sizeof(SShaderHashKey) == 16);

class CShaderState : public Ktl::CObject<CAllocator> {
public:
    CShaderState() = default;
    ~CShaderState() override { Destroy(); }
    CShaderState(const CShaderState&) = delete;
    CShaderState& operator=(const CShaderState&) = delete;

    // Makes the fixed-function shader, which is then in use but has no variant yet. False when
    // memory ran out.
    bool Initialize(Dovr3D::CContext& context, const SShaderSettings& settings);
    // Without a manager, shaders are built at once.
    void CreateAsyncShaderManager();
    // Deletes all that is left. The hardware layer's context must still be there.
    void Destroy();

    // An application's layer may change the settings before the first shader is created.
    SShaderSettings& GetSettings() { return settings_; }

    // ---- Pixel shaders

    // Answers the handle, or null. Equal token streams share one shader.
    void* CreatePixelShader(uint32_t sizeInBytes, const uint32_t* tokens);
    // Answers true when the handle was in use: the fixed-function shader takes its place.
    bool DeletePixelShader(void* handle);
    // Binds the shader. Null stands for the fixed-function shader, which the caller has generated
    // again. False when the handle is in use already.
    bool SetPixelShader(void* handle);

    // Never null after Initialize.
    D3DPIXELSHADER* GetCurrentPixelShader() const { return currentPixelShader_; }
    DX7PIXELSHADER* GetFixedFunctionShader() const { return fixedFunctionShader_; }
    // Null while the fixed-function shader is in use.
    void* GetCurrentPixelShaderHandle() const { return currentHandle_; }

    // ---- Vertex shaders. The handle is the shader's address.

    // Answers null on failure. The variant for `clipPlanes` is built ahead of the first draw.
    CD3dVertexShader* CreateVertexShader(
        uint32_t sizeInBytes, const uint32_t* tokens, uint32_t clipPlanes);
    // To be called before the shader is first looked at or bound.
    void WaitForVertexShader(CD3dVertexShader& shader);
    void DeleteVertexShader(CD3dVertexShader* shader);

    // ---- Constants and clip planes. Storing them is all there is to do: the shaders' uploads see
    // it.

    CConstantArray& GetPixelConstants() { return pixelConstants_; }
    CConstantArray& GetVertexConstants() { return vertexConstants_; }

private:
    struct SPixelShaderHandle;
    using CShaderTable = Ktl::CHashTable<SShaderHashKey, CD3dShader*, CAllocator>;

    static constexpr uint32_t kTableSize = 6151;

    // Finds or creates the shader for these tokens. Each call takes one reference, which Release
    // gives back.
    CD3dShader* Acquire(
        Dovr3D::EShaderStage stage, std::span<const uint32_t> tokens, uint32_t clipPlanes);
    void Release(CD3dShader* shader);
    void DeleteEntry(CShaderTable::CIterator entry);
    CD3dShader* CreateShader(Dovr3D::EShaderStage stage, uint32_t version, uint32_t clipPlanes);

    SShaderSettings settings_;
    Dovr3D::CContext* context_ = nullptr;
    AsyncShaderMgr* asyncManager_ = nullptr;
    // All shaders that the application created, of both stages.
    CShaderTable shaders_{kTableSize};
    SPixelShaderHandle* handles_ = nullptr;

    DX7PIXELSHADER* fixedFunctionShader_ = nullptr;
    D3DPIXELSHADER* currentPixelShader_ = nullptr;
    void* currentHandle_ = nullptr;

    CConstantArray pixelConstants_{Dovr3D::EShaderStage::Pixel};
    CConstantArray vertexConstants_{Dovr3D::EShaderStage::Vertex};
};

} // namespace D3d
