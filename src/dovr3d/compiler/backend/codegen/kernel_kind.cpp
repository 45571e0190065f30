/*
 * Answers a kernel kind's short name from an array in the enumeration's order; entry 0 serves
 * numbers beyond its end.
 */
#include "dovr3d/compiler/backend/codegen/kernel_kind.h"

#include <iterator>

namespace Dovr3D {

const char* GetKernelKindName(EKernelKind kind) {
    static constexpr const char* kNames[] = {"UNKNOWN", "VS", "HS", "DS", "GS", "CLP", "SF", "PS8",
        "PS16", "PS32", "CS8", "CS16", "CS32"};
    const auto index = static_cast<uint32_t>(kind);
    return kNames[index < std::size(kNames) ? index : 0];
}

} // namespace Dovr3D
