// The parts of a compute kernel's symbol table that are the same on every generation.
#pragma once

#include <cstdint>

namespace Dovr3D {

class CComputeShader;
class CVorn5_75ComputeShaderSymbolTable;
struct SComputeShaderInfo;

// Answers a table for a dispatch of 8, 16 or 32 channels, with one reference and no register yet.
uint32_t CreateComputeSymbolTable(
    const CComputeShader& shader, uint32_t width, CVorn5_75ComputeShaderSymbolTable*& out);

// Adds to the payload a doubleword for each block of group memory that the dispatch places. Answers
// how many registers they take.
uint32_t LayoutGroupMemoryOffsets(
    const SComputeShaderInfo& info, CVorn5_75ComputeShaderSymbolTable& symbols);

// Lays out the virtual registers of the shader, of its pointers and of the decomposer.
uint32_t LayoutComputeValues(
    const CComputeShader& shader, CVorn5_75ComputeShaderSymbolTable& symbols);

} // namespace Dovr3D
