/*
 * Opens text files as stdio streams that write each LF as CR LF. _fsopen finds the host path,
 * opens the file and gives fopencookie a heap-allocated shared reference to it. From then on stdio
 * calls WriteText to empty its buffer and CloseText to drop the reference. A refused argument or a
 * failed open sets the last error and answers null.
 */
#include "platform/text_files.h"

#include <unistd.h>

#include <string>
#include <string_view>

#include "platform/code_page.h"
#include "platform/disk.h"
#include "platform/errors.h"
#include "platform/open_file.h"

namespace platform {

namespace {

using FileReference = std::shared_ptr<COpenFile>;

ssize_t WriteText(void* cookie, const char* text, size_t size) {
    std::string lines;
    for (const char character : std::string_view(text, size)) {
        if (character == '\n')
            lines += '\r';
        lines += character;
    }
    // One write may take only part of the text, so the loop goes on with the rest.
    for (std::string_view rest = lines; !rest.empty();) {
        const ssize_t count =
            write((*static_cast<FileReference*>(cookie))->Descriptor(), rest.data(), rest.size());
        // A cookie's write function reports an error as 0, never as a negative number.
        if (count < 0)
            return 0;
        rest.remove_prefix(static_cast<size_t>(count));
    }
    // Counts the bytes stdio passed in, not those written: "a\n" goes out as three bytes but
    // answers 2.
    return static_cast<ssize_t>(size);
}

int CloseText(void* cookie) {
    delete static_cast<FileReference*>(cookie);
    return 0;
}

} // namespace

} // namespace platform

std::FILE* _fsopen(const char* path, const char* mode, int shareFlag) noexcept {
    const std::string_view wanted = mode ? mode : "";
    if (!path || (wanted != "a" && wanted != "w") || shareFlag != _SH_DENYNO) {
        SetLastError(ERROR_INVALID_PARAMETER);
        return nullptr;
    }
    const bool append = wanted == "a";
    std::filesystem::path hostPath;
    platform::FileReference file;
    bool existed;
    DWORD error = platform::FindHostPath(platform::WideText(path), hostPath);
    if (error == ERROR_SUCCESS)
        error = platform::COpenFile::Open(hostPath, append ? FILE_APPEND_DATA : GENERIC_WRITE,
            FILE_SHARE_READ | FILE_SHARE_WRITE, append ? OPEN_ALWAYS : CREATE_ALWAYS, file,
            existed);
    if (error != ERROR_SUCCESS) {
        SetLastError(error);
        return nullptr;
    }
    auto* cookie = new platform::FileReference(std::move(file));
    std::FILE* stream = fopencookie(cookie, mode,
        {.read = nullptr,
            .write = platform::WriteText,
            .seek = nullptr,
            .close = platform::CloseText});
    // Without a stream nothing would call CloseText later, so the reference is freed here.
    if (!stream)
        platform::CloseText(cookie);
    return stream;
}
