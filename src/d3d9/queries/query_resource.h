// Resources that stand for queries. The runtime lets no private query type through, so a
// performance tool makes a surface in the format of the type, as large as the answer: a read-only
// lock brackets what it measures, and a lock without flags fetches the answer.
//
// Each function leaves other resources alone.
#pragma once

#include <cstdint>

namespace D3d {

class D3DRESOURCE;

// False when the format names no query, or one whose answer has another size.
bool AttachQuery(D3DRESOURCE& resource);
void DetachQuery(D3DRESOURCE& resource);

// `flags` are D3DDDI_LOCKFLAGS. False while the answer is not there.
bool OnQueryLocked(D3DRESOURCE& resource, uint32_t flags, void* memory);
void OnQueryUnlocked(D3DRESOURCE& resource);

} // namespace D3d
