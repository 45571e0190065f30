// The device functions whose work is done by the context and its members. Each of the functions
// below puts one group of them into the runtime's table.
#pragma once

#include "platform/d3dddi.h"

namespace D3d {

void FillStateEntries(D3DDDI_DEVICEFUNCS& functions);
void FillShaderEntries(D3DDDI_DEVICEFUNCS& functions);
// The functions that draw, set streams and clear.
void FillDrawEntries(D3DDDI_DEVICEFUNCS& functions);
void FillQueryEntries(D3DDDI_DEVICEFUNCS& functions);
// Functions that only trace their call: lights, transforms and the like, which the runtime turns
// into shaders, and palettes and patches, which the caps don't offer.
void FillTraceOnlyEntries(D3DDDI_DEVICEFUNCS& functions);

} // namespace D3d
