#pragma once

#include <cstdint>

namespace Dovr3D {

class CShader;

// An if on a temporary with fewer instructions than the limit, its else counted, becomes predicated
// instructions. They need the predicate register: a shader that uses it stays as it is.
uint32_t PredicateShortBranches(CShader& shader, uint32_t limit);

} // namespace Dovr3D
