// Ends a run when a kernel asks for something that the hardware would not do.
#pragma once

#include <sstream>
#include <stdexcept>

namespace eu {

struct CRefusal : std::runtime_error {
    using std::runtime_error::runtime_error;
};

template <class... Parts>
[[noreturn]] void Refuse(const Parts&... parts) {
    std::ostringstream text;
    (text << ... << parts);
    throw CRefusal(text.str());
}

} // namespace eu
