// The last step of every way of showing a frame.
#pragma once

namespace D3d {

// Tells a performance tool that the frame has ended, if one collects.
void MarkEndOfFrame();

} // namespace D3d
