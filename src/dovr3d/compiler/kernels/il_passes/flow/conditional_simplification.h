#pragma once

#include <cstdint>

namespace Dovr3D {

class CShader;

// Leaves out the branches whose outcome is known, and the tests before those that remain. Sets
// `isChanged` when there were any.
uint32_t SimplifyConditionalExpressions(CShader& shader, bool& isChanged);

} // namespace Dovr3D
