// What every way of showing a frame ends with.
#pragma once

namespace D3d {

// For a performance tool, if one collects.
void MarkEndOfFrame();

} // namespace D3d
