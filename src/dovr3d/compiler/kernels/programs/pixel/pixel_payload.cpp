// Where the values of a pixel kernel live: first the payload, as the hardware delivers it, then the
// virtual registers.

#include <algorithm>

#include "dovr3d/compiler/backend/symbols/pixel_symbol_table.h"
#include "dovr3d/compiler/decomposers/pixel/interpolation_mode.h"
#include "dovr3d/compiler/kernels/programs/channel_registers.h"
#include "dovr3d/compiler/kernels/programs/kernel_compile.h"
#include "dovr3d/compiler/kernels/programs/pixel/pixel_program.h"
#include "dovr3d/shaders/pixel_shader.h"

namespace Dovr3D {

namespace {

using CSymbols = CVorn4PixelShaderSymbolTable;

// Takes the payload registers in the order of delivery, so the order of the calls is the layout.
// The headers of all rows come first, then everything else row by row.
void LayoutRowPayloads(const SPixelInputs& inputs, bool hasPayloadPerHalf, CSymbols& symbols) {
    const uint32_t halves = symbols.GetHalfCount();
    for (uint32_t row = 0; row < symbols.rows.GetCount(); ++row)
        symbols.rowHeaders.Set(symbols.TakePayloadRegisters(), row);
    for (uint32_t row = 0; row < symbols.rows.GetCount(); ++row) {
        // A value that is absent takes no register, and those behind it move up.
        const auto take = [&](bool isPresent, uint32_t count, auto& block, auto... indices) {
            for (uint32_t i = 0; isPresent && i < count; ++i)
                block.Set(symbols.TakePayloadRegisters(), row, indices..., i);
        };
        // Each set has two coordinates for each half: with two halves, a set that is present takes
        // four registers in a row.
        for (uint32_t set = 0; set < kBarycentricModes.size(); ++set)
            take(inputs.barycentricModes[set], 2 * halves, symbols.barycentrics,
                kBarycentricModes[set]);
        take(inputs.usesSourceDepth, halves, symbols.sourceDepths);
        take(inputs.usesSourceW, halves, symbols.sourceWs);
        take(hasPayloadPerHalf, halves, symbols.pixelPairs);
    }
}

// Lays out the set-up data of an input, where two components share a register.
void LayoutAttribute(uint32_t reg, CSymbols& symbols) {
    // Components 0 and 1 get the first register, 2 and 3 the second. Both are taken even if the
    // shader reads a single component.
    const uint32_t first = symbols.TakePayloadRegisters(2);
    for (uint32_t component = 0; component < CSymbols::kComponents; ++component)
        symbols.attributes.Set(first + component / 2, reg, component);
}

// Gives set-up data to each declared register with at least one component that is an attribute, in
// the order of the declaration.
void LayoutAttributes(const CVorn6PixelShaderKernelProgram::SKey& key, CSymbols& symbols) {
    const CShaderInputDecl& inputs = key.shader->GetData().inputs;
    for (const uint32_t reg : inputs.GetDeclaredIndices()) {
        const SShaderInputDeclType& input = inputs.GetRecord(reg);
        for (uint32_t component = 0; component < CSymbols::kComponents; ++component) {
            if ((input.componentMask >> component & 1) && IsAttribute(input.usages[component])) {
                LayoutAttribute(reg, symbols);
                // One match is enough, as LayoutAttribute covers all four components; going on
                // would lay out the same register again.
                break;
            }
        }
    }
    // Fog may read a register that the shader never declared. A declared one is left to the loop
    // above, so that it is not laid out twice.
    if (key.ReadsFogInput() && !inputs.IsDeclared(key.fogRegister))
        LayoutAttribute(key.fogRegister, symbols);
}

// These values are computed by the kernel itself, so they take virtual registers and leave the
// payload as it is.
void LayoutComputedValues(const CPixelShader& shader, CSymbols& symbols) {
    const uint32_t halves = symbols.GetHalfCount();
    for (uint32_t row = 0; row < symbols.rows.GetCount(); ++row) {
        for (uint32_t half = 0; half < halves; ++half)
            symbols.fogs.Set(symbols.TakeVirtualRegisters(), row, half);
        for (uint32_t i = 0; i < 2 * halves; ++i)
            symbols.computedBarycentrics.Set(symbols.TakeVirtualRegisters(), row, i);
    }
    // The reciprocal size is kept for one resource alone, and its number is noted beside it.
    if (uint32_t resource; shader.GetMostOffsetSampledResource(resource)) {
        symbols.reciprocalSize.TakeAll(symbols);
        symbols.reciprocalSizeResource = resource;
    }
}

void LayoutIndexedInputs(const CShaderInputDecl& inputs, uint32_t pixels, CSymbols& symbols) {
    if (!inputs.HasIndexable())
        return;
    // Scratch is sized by the highest index, not by the number of declared inputs: inputs 0 and 5
    // take six vectors.
    if (AreIndexedInputsInScratch(inputs, pixels))
        symbols.scratch.indexedInputs = (inputs.GetHighestIndex() + 1) * GetVectorSize(symbols);
    else
        symbols.inputLookup.TakeAll(symbols);
}

} // namespace

// Settles where everything lives for one width. The payload must be complete before the virtual
// registers are handed out, and inputs_ must have been filled by then.
uint32_t CVorn6PixelShaderKernelProgram::CreateSymbolTable(EPixelWidth width, CSymbols*& out) {
    const CPixelShader& shader = *key_.shader;
    // Simd8 is one row of one half, Simd16 one row of two halves, and Simd32 two rows of two
    // halves.
    uint32_t result = CSymbols::Create(width == EPixelWidth::Simd32 ? 2 : 1,
        width == EPixelWidth::Simd8 ? 1 : 2, CountDeclaredRegisters(shader), out);
    if (!Succeeded(result))
        return result;
    CSymbols& symbols = *out;
    symbols.functionTableSet = static_cast<uint32_t>(width);

    symbols.threadHeader.Set(symbols.TakePayloadRegisters());
    LayoutRowPayloads(inputs_, HasPayloadPerHalf(), symbols);
    // Read between the row payloads and the first pushed value, because the count at this moment
    // is the number of the register where the pushed data begins.
    Kernel(width).dispatchStartRegister = symbols.GetPayloadRegisterCount();
    uint32_t prologue = 0;
    // The flags in prologue tell LayoutPushConstants which registers were taken ahead of the
    // constants, so each flag goes with one register.
    if (shader.GetInfo().readsSampleIndex) {
        prologue |= kPushesSamplePositions;
        symbols.samplePositions.Set(symbols.TakePayloadRegisters());
    }
    if (key_.hasFog) {
        prologue |= kPushesFogParameters;
        symbols.fogParameters.Set(symbols.TakePayloadRegisters());
    }
    // Constants go before the set-up data of the inputs, which ends the payload.
    LayoutPushConstants(shader, prologue, symbols);
    LayoutAttributes(key_, symbols);
    result = LayoutCallStack(shader, 1, symbols);
    if (!Succeeded(result))
        return result;

    LayoutComputedValues(shader, symbols);
    LayoutIndexedInputs(shader.GetData().inputs, GetPixelCount(width), symbols);
    LayoutStagingValues(symbols);
    return LayoutShaderValues(shader, symbols);
}

} // namespace Dovr3D
