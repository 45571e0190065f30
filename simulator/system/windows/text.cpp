#include "simulator/system/text.h"

#include "platform/text.h"

namespace sim {

std::u16string WideText(std::string_view text) {
    const int length = static_cast<int>(text.size());
    std::u16string wide(text.size(), u'\0');
    wide.resize(text.empty()
                    ? 0
                    : MultiByteToWideChar(CP_ACP, 0, text.data(), length, wide.data(), length));
    return wide;
}

} // namespace sim
