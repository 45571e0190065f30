// The GPU keeps part of a cleared target or of a depth buffer outside the surface's own memory.
// Whoever goes to that memory, the processor, a blit or the display, calls these around it.
#pragma once

namespace D3d {

class D3DSUBRESOURCE;

// Brings the memory up to date. False when the hardware layer could not.
bool ResolveIntoMemory(D3DSUBRESOURCE& subresource);
// After a write: what the GPU keeps beside the memory is made from it anew.
void NoteMemoryWritten(D3DSUBRESOURCE& subresource);

} // namespace D3d
