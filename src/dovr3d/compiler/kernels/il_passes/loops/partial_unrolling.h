// A loop whose count is not known runs several passes at a time for as long as so many are left.
// The loop itself stays behind that copy and runs the rest.
#pragma once

#include <cstdint>

namespace Dovr3D {

class CListRewrite;
class CShader;
class CShaderLoopInformation;

// Whether the loop's counter is an integer that rises to a bound which the body leaves alone.
bool CanUnrollPartially(CListRewrite& list, CShaderLoopInformation& loop, uint32_t factor);
// Appends the copy and the beginning of the loop that remains.
void UnrollPartially(
    CShader& shader, CListRewrite& list, const CShaderLoopInformation& loop, uint32_t factor);

} // namespace Dovr3D
