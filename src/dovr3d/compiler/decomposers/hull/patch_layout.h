// A patch's entry in the URB, which a hull kernel writes and a domain kernel reads: a row with the
// tessellation factors, the patch's constants, and the control points one after the other. A row
// has two vectors.
#pragma once

#include <cstdint>

#include "dovr3d/shaders/patch_declarations.h"

namespace Dovr3D {

struct SPatchLayout {
    static constexpr uint32_t kVectorsPerRow = 2;
    static constexpr uint32_t kHeaderRows = 1;

    SPatchLayout(const CShaderDecl& constants, const CShaderDecl& controlPoint)
        : constantRows(CountPatchRows(constants)), rowsPerPoint(CountPatchRows(controlPoint)) {}

    uint32_t GetFirstPointRow() const { return kHeaderRows + constantRows; }

    // ---- Places in the entry, counted in vectors

    static constexpr uint32_t LocateConstant(uint32_t reg) {
        return kHeaderRows * kVectorsPerRow + reg;
    }
    uint32_t LocatePoints() const { return GetFirstPointRow() * kVectorsPerRow; }
    uint32_t GetPointSize() const { return rowsPerPoint * kVectorsPerRow; }

    uint32_t constantRows;
    uint32_t rowsPerPoint;
};

} // namespace Dovr3D
