// The GPU keeps part of a cleared target or of a depth buffer outside the surface's own memory.
// Whoever goes to that memory, the processor, a blit or the display, calls these around it.
#pragma once

namespace D3d {

class D3DSUBRESOURCE;

// Brings the memory up to date. False when the hardware layer could not, or has lost a part of it.
[[nodiscard]] bool ResolveIntoMemory(D3DSUBRESOURCE& subresource);
// After a write: what the GPU keeps beside the memory is made from it anew. False when that fails
// for the stencil; the hierarchical depth can wait for the next draw.
[[nodiscard]] bool NoteMemoryWritten(D3DSUBRESOURCE& subresource);

} // namespace D3d
