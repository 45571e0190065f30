// Which declaration and which vertex shader are in force, and how the vertices' elements find their
// way through that shader to the pixel shader.
#pragma once

#include <cstdint>
#include <span>

#include "d3d9/state/vertex/vertex_format.h"

namespace D3d {

class LH_D3DCONTEXT;

// A declaration's handle is the address of its format, and a shader's handle that of the shader;
// creation answers null when it fails. CShaderState owns the shaders.
class CShaderBinding {
public:
    explicit CShaderBinding(LH_D3DCONTEXT& context) : context_(context) {}
    ~CShaderBinding();

    HANDLE D3dCreateVertexShaderDecl(std::span<const D3DDDIVERTEXELEMENT> elements);
    // A declaration that is in force stays so.
    void D3dDeleteVertexShaderDecl(HANDLE declaration);
    // Ignores a null handle.
    void D3dSetVertexShaderDecl(HANDLE declaration);

    HANDLE CreateVertexShaderFunc(uint32_t sizeInBytes, const uint32_t* tokens);
    void DeleteVertexShaderFunc(HANDLE shader);
    void D3dSetVertexShader(HANDLE shader);
    HANDLE GetVertexShaderHandle() const { return applicationShader_; }

    // The format of the declaration in force. Null before the first declaration.
    const CVertexFormat* GetFormat() const { return format_; }
    bool IsPreTransformed() const { return format_ && format_->IsPreTransformed(); }

    // --- The steps of a draw, in this order. There must be a format.

    // Chooses between the application's shader, the declaration's own and none.
    void SelectClipVariant(D3DPRIMITIVETYPE type);
    bool IsPassingThrough() const { return shader_ && IsPreTransformed(); }
    uint32_t GetDeclaredSamplers() const;
    // Called when the pixel shader has other inputs.
    void InvalidateLinkage() { isLinked_ = false; }
    // False when there is nothing to draw with, because the shader cannot be used.
    bool SetActiveVertexShader();
    // For this draw alone, the elements are fetched in their own order and not in the shader's.
    // No caller reaches this: it serves CVorn4VertexProcessor::DrawRectangles alone.
    void SendElementsAsDeclared();

private:
    void Link();
    void SendVertexFormat(std::span<const SShaderSemantic> inputs);
    void SendShaderSemanticsBindingState(std::span<const SShaderSemantic> pixelInputs);

    LH_D3DCONTEXT& context_;
    CVertexFormat* format_ = nullptr;
    CD3dVertexShader* applicationShader_ = nullptr;
    CD3dVertexShader* shader_ = nullptr; // chosen for the draw
    bool isLinked_ = false;
};

} // namespace D3d
