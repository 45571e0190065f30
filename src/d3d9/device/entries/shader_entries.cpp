/*
 * Carries the runtime's calls for shaders, shader constants and vertex declarations to the
 * context. Pixel shaders are handled by the context and its shader state, vertex shaders and
 * declarations by the vertex processor's shader binding; the constants of both kinds sit in
 * constant arrays of the shader state. Entries that differ only in the method they call are
 * stamped out from templates. The two sides refuse differently: without a context or arguments,
 * pixel entries answer S_OK with an end event, vertex entries E_FAIL without one.
 */
#include "d3d9/device/context/device_context.h"
#include "d3d9/device/entries/device_entries.h"
#include "d3d9/device/entries/entry_guard.h"
#include "d3d9/shaders/shader_state.h"
#include "d3d9/state/vertex/vertex_processor.h"

namespace D3d {
namespace {

using Event = ETraceEvent;
using CConstantSetter = void (CConstantArray::*)(uint32_t first, uint32_t count, const void*);

// The three setters share one signature, with the data as an untyped pointer, so a single template
// parameter can select any of them.
constexpr CConstantSetter kFloats = &CConstantArray::SetFloatConstants;
constexpr CConstantSetter kIntegers = &CConstantArray::SetIntegerConstants;
constexpr CConstantSetter kBooleans = &CConstantArray::SetBooleanConstants;

// Without the new shader or declaration the application could not set it either, and the one before
// would stay.
HRESULT ReportMade(HANDLE object) {
    return object ? S_OK : E_OUTOFMEMORY;
}

HRESULT CreatePixelShader(HANDLE device, D3DDDIARG_CREATEPIXELSHADER* shader, const UINT* code) {
    return RunEntry(
        Event::CreatePixelShader, kIgnored, device, shader && code, [&](LH_D3DCONTEXT& context) {
            // The handle is written back even when creation fails, and is null then. ReportMade
            // turns that into E_OUTOFMEMORY, which RunEntry passes through ExplainFailure;
            // kIgnored keeps the end event for this failure too.
            shader->ShaderHandle = context.GetShaders().CreatePixelShader(shader->CodeSize, code);
            return ReportMade(shader->ShaderHandle);
        });
}

HRESULT DeletePixelShader(HANDLE device, HANDLE shader) {
    // Creation goes to the shader state, but deleting and setting go through the context itself.
    // The handle is not checked here, so null reaches the context as well.
    return RunEntry(Event::DeletePixelShader, kIgnored, device, true,
        [&](LH_D3DCONTEXT& context) { context.DeletePixelShader(shader); });
}

HRESULT SetPixelShader(HANDLE device, HANDLE shader) {
    return RunEntry(Event::SetPixelShader, kIgnored, device, true,
        [&](LH_D3DCONTEXT& context) { context.SetPixelShader(shader); });
}

// The event and the setter are template arguments because the runtime's table holds plain function
// pointers, which leave no room for extra parameters. Each combination thus becomes a function of
// its own with exactly the signature the table wants. Register and Count go to the setter without
// a range check here.
template <Event kEvent, CConstantSetter kSetter, class Value>
HRESULT SetPixelConstants(HANDLE device, const D3DDDI_SHADERCONSTRANGE* range, const Value* data) {
    return RunEntry(kEvent, kIgnored, device, range && data, [&](LH_D3DCONTEXT& context) {
        (context.GetShaders().GetPixelConstants().*kSetter)(range->Register, range->Count, data);
    });
}

// Differs from SetPixelConstants in the constant array it fills and in its refusal: a null range
// or null data is E_FAIL here, not S_OK.
template <Event kEvent, CConstantSetter kSetter, class Value>
HRESULT SetVertexConstants(HANDLE device, const D3DDDI_SHADERCONSTRANGE* range, const Value* data) {
    return RunEntry(kEvent, kFailed, device, range && data, [&](LH_D3DCONTEXT& context) {
        (context.GetShaders().GetVertexConstants().*kSetter)(range->Register, range->Count, data);
    });
}

// Does the work of the entries that take a handle alone.
template <Event kEvent, void (CShaderBinding::*kOperation)(HANDLE)>
HRESULT UseVertexHandle(HANDLE device, HANDLE handle) {
    // Deleting and setting, for shaders and declarations alike, have no argument structure, so
    // only a missing context is refused. A null handle reaches the chosen operation of the
    // binding.
    return RunEntry(kEvent, kFailed, device, true, [&](LH_D3DCONTEXT& context) {
        (context.GetVertexProcessor().GetShaderBinding().*kOperation)(handle);
    });
}

HRESULT CreateVertexShaderFunc(
    HANDLE device, D3DDDIARG_CREATEVERTEXSHADERFUNC* shader, const UINT* code) {
    return RunEntry(Event::CreateVertexShaderFunc, kFailed, device, shader && code,
        [&](LH_D3DCONTEXT& context) {
            CShaderBinding& binding = context.GetVertexProcessor().GetShaderBinding();
            // Unlike with pixel shaders, kFailed governs this entry, so a shader that could not be
            // made leaves the trace without an end event.
            shader->ShaderHandle = binding.CreateVertexShaderFunc(shader->Size, code);
            return ReportMade(shader->ShaderHandle);
        });
}

HRESULT CreateVertexShaderDecl(HANDLE device, D3DDDIARG_CREATEVERTEXSHADERDECL* declaration,
    const D3DDDIVERTEXELEMENT* elements) {
    return RunEntry(Event::CreateVertexShaderDecl, kFailed, device, declaration && elements,
        [&](LH_D3DCONTEXT& context) {
            CShaderBinding& binding = context.GetVertexProcessor().GetShaderBinding();
            // The element count comes from the declaration, and the binding sees both as one span;
            // `elements` must hold at least NumVertexElements entries.
            declaration->ShaderHandle =
                binding.D3dCreateVertexShaderDecl({elements, declaration->NumVertexElements});
            return ReportMade(declaration->ShaderHandle);
        });
}

} // namespace

void FillShaderEntries(D3DDDI_DEVICEFUNCS& functions) {
    functions.pfnCreatePixelShader = CreatePixelShader;
    functions.pfnDeletePixelShader = DeletePixelShader;
    functions.pfnSetPixelShader = SetPixelShader;
    // `Value` is not named here: the compiler deduces it from the type of the table's member,
    // which has float data for this one and integers or booleans for the next two.
    functions.pfnSetPixelShaderConst = SetPixelConstants<Event::SetPixelShaderConst, kFloats>;
    functions.pfnSetPixelShaderConstI = SetPixelConstants<Event::SetPixelShaderConstI, kIntegers>;
    functions.pfnSetPixelShaderConstB = SetPixelConstants<Event::SetPixelShaderConstB, kBooleans>;

    functions.pfnCreateVertexShaderFunc = CreateVertexShaderFunc;
    functions.pfnDeleteVertexShaderFunc =
        UseVertexHandle<Event::DeleteVertexShaderFunc, &CShaderBinding::DeleteVertexShaderFunc>;
    functions.pfnSetVertexShaderFunc =
        UseVertexHandle<Event::SetVertexShaderFunc, &CShaderBinding::D3dSetVertexShader>;
    functions.pfnSetVertexShaderConst = SetVertexConstants<Event::SetVertexShaderConst, kFloats>;
    functions.pfnSetVertexShaderConstI =
        SetVertexConstants<Event::SetVertexShaderConstI, kIntegers>;
    functions.pfnSetVertexShaderConstB =
        SetVertexConstants<Event::SetVertexShaderConstB, kBooleans>;

    functions.pfnCreateVertexShaderDecl = CreateVertexShaderDecl;
    functions.pfnDeleteVertexShaderDecl =
        UseVertexHandle<Event::DeleteVertexShaderDecl, &CShaderBinding::D3dDeleteVertexShaderDecl>;
    functions.pfnSetVertexShaderDecl =
        UseVertexHandle<Event::SetVertexShaderDecl, &CShaderBinding::D3dSetVertexShaderDecl>;
}

} // namespace D3d
