// The device functions whose work is done by the context and its members. Each of these puts one
// group of them into the runtime's table.
#pragma once

#include "platform/d3dddi.h"

namespace D3d {

void FillStateEntries(D3DDDI_DEVICEFUNCS& functions);
void FillShaderEntries(D3DDDI_DEVICEFUNCS& functions);
// With the streams, and Clear.
void FillDrawEntries(D3DDDI_DEVICEFUNCS& functions);
void FillQueryEntries(D3DDDI_DEVICEFUNCS& functions);
// Lights, transforms and the like, which the runtime turns into shaders; palettes and patches,
// which the caps don't offer.
void FillTraceOnlyEntries(D3DDDI_DEVICEFUNCS& functions);

} // namespace D3d
