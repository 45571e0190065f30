// What a state record holds from generation 7 on.
#pragma once

namespace Dovr3D {

// The commands that generation 6 has not, or has in another form.
struct SVorn7Image {};

// What the validation keeps beside them.
struct SVorn7State {};

} // namespace Dovr3D
