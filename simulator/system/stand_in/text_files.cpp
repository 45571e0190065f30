#include "platform/text_files.h"

#include <unistd.h>

#include <string>
#include <string_view>

#include "platform/errors.h"
#include "simulator/system/disk.h"
#include "simulator/system/stand_in/open_file.h"
#include "simulator/system/text.h"

namespace sim {

namespace {

using FileReference = std::shared_ptr<COpenFile>;

ssize_t WriteText(void* cookie, const char* text, size_t size) {
    std::string lines;
    for (const char character : std::string_view(text, size)) {
        if (character == '\n')
            lines += '\r';
        lines += character;
    }
    for (std::string_view rest = lines; !rest.empty();) {
        const ssize_t count =
            write((*static_cast<FileReference*>(cookie))->Descriptor(), rest.data(), rest.size());
        if (count < 0)
            return 0;
        rest.remove_prefix(static_cast<size_t>(count));
    }
    return static_cast<ssize_t>(size);
}

int CloseText(void* cookie) {
    delete static_cast<FileReference*>(cookie);
    return 0;
}

} // namespace

} // namespace sim

std::FILE* _fsopen(const char* path, const char* mode, int shareFlag) {
    const std::string_view wanted = mode ? mode : "";
    if (!path || (wanted != "a" && wanted != "w") || shareFlag != _SH_DENYNO) {
        SetLastError(ERROR_INVALID_PARAMETER);
        return nullptr;
    }
    const bool append = wanted == "a";
    std::filesystem::path hostPath;
    sim::FileReference file;
    bool existed;
    DWORD error = sim::FindHostPath(sim::WideText(path), hostPath);
    if (error == ERROR_SUCCESS)
        error = sim::COpenFile::Open(hostPath, append ? FILE_APPEND_DATA : GENERIC_WRITE,
            FILE_SHARE_READ | FILE_SHARE_WRITE, append ? OPEN_ALWAYS : CREATE_ALWAYS, file,
            existed);
    if (error != ERROR_SUCCESS) {
        SetLastError(error);
        return nullptr;
    }
    auto* cookie = new sim::FileReference(std::move(file));
    std::FILE* stream = fopencookie(cookie, mode,
        {.read = nullptr, .write = sim::WriteText, .seek = nullptr, .close = sim::CloseText});
    if (!stream)
        sim::CloseText(cookie);
    return stream;
}
